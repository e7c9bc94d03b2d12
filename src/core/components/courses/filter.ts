import type { Texts } from '@/core/text'
import type { Course } from './wire'

/** Lists of up to this many courses offer no filter. */
const maxUnfiltered = 5

export function needsFilter(courses: readonly Course[]): boolean {
  return courses.length > maxUnfiltered
}

/** The courses whose name, as it is shown, contains the text in any case. */
export function filterByName<C extends Course>(
  texts: Texts,
  courses: readonly C[],
  text: string,
): C[] {
  const wanted = fold(text)
  return courses.filter(({ fullname }) => fold(texts.plain(fullname)).includes(wanted))
}

/** A text for comparing: lower case, in one width. Japanese keyboards write letters and digits in two. */
function fold(text: string): string {
  return text.normalize('NFKC').toLowerCase()
}
