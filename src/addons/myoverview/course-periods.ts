import type { Course } from '@/core/components/courses/wire'
import type { Texts } from '@/core/text'

export const coursePeriods = ['inprogress', 'future', 'past'] as const

export type CoursePeriod = (typeof coursePeriods)[number]

/** Whether a course is past, in progress or in the future. `now` is in seconds. */
export function periodOf({ startdate = 0, enddate }: Course, now: number): CoursePeriod {
  if (startdate > now) return 'future'
  return enddate && enddate < now ? 'past' : 'inprogress'
}

/** The courses of each period, sorted by name. */
export function splitByPeriod<C extends Course>(
  texts: Texts,
  courses: C[],
  now: number,
): Record<CoursePeriod, C[]> {
  // Once for each course, not for each comparison, since `plain` may have to parse HTML.
  const names = new Map(courses.map((each) => [each, texts.plain(each.fullname).toLowerCase()]))
  const nameOf = (course: C) => names.get(course) ?? ''
  const sorted = courses.toSorted((a, b) => nameOf(a).localeCompare(nameOf(b)))
  const groups = Object.groupBy(sorted, (course) => periodOf(course, now))
  return { inprogress: [], future: [], past: [], ...groups }
}
