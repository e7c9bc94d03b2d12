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
  const wanted = text.toLowerCase()
  return courses.filter(({ fullname }) => texts.plain(fullname).toLowerCase().includes(wanted))
}
