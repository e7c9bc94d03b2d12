import { qxCoursesEnrolInvalidKey } from './constants'
import type { Course, OptionsAnswer } from './wire'

/** Whether each option of a course is available, by the site's name for it, such as "grades". */
export type OptionMap = Record<string, boolean | undefined>

export type OptionMapsByCourse = Record<number, OptionMap | undefined>

/** A course that may carry its option maps, which saves the options registry two requests. */
export interface CourseWithOptions extends Course {
  navOptions?: OptionMap
  admOptions?: OptionMap
}

/** How a self enrolment fails when the enrolment key is missing or wrong. */
export interface InvalidKey {
  code: typeof qxCoursesEnrolInvalidKey
  message: string
}

export function isInvalidKey(failure: unknown): failure is InvalidKey {
  return (failure as Partial<InvalidKey> | undefined)?.code === qxCoursesEnrolInvalidKey
}

export function toOptionMaps({ courses }: OptionsAnswer): OptionMapsByCourse {
  return Object.fromEntries(
    courses.map(({ id, options }) => [
      id,
      Object.fromEntries(options.map(({ name, available }) => [name, available])),
    ]),
  )
}

/** Compares courses by their sort order. Those without one come last, the newest first. */
export function bySortOrder(a: Course, b: Course): number {
  if (a.sortorder === undefined) return b.sortorder === undefined ? b.id - a.id : 1
  return b.sortorder === undefined ? -1 : a.sortorder - b.sortorder
}

/** The whole percentage, or false where the course tracks no completion. */
export function progressOf({ progress }: Course): number | false {
  const percent = parseInt(String(progress), 10)
  return Number.isNaN(percent) ? false : percent
}
