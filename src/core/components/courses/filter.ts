import type { Course } from './wire'

/** Lists of up to this many courses offer no filter. */
const maxUnfiltered = 5

export function needsFilter(courses: readonly Course[]): boolean {
  return courses.length > maxUnfiltered
}

/** The courses whose name contains the text, in any case. */
export function filterByName<C extends Course>(courses: readonly C[], text: string): C[] {
  const wanted = text.toLowerCase()
  return courses.filter(({ fullname }) => fullname.toLowerCase().includes(wanted))
}
