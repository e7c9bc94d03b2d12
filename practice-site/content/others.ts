/*
 * Builds the activity list of the history course, through a helper that turns positional arguments
 * plus optional extra details into a module record.
 */
import type { CourseModule } from '../state.ts'
import { historyId } from './courses.ts'

const activity = (
  id: number,
  course: number,
  section: number,
  modname: string,
  instance: number,
  name: string,
  details: Partial<CourseModule> = {},
): CourseModule => ({ id, course, section, modname, instance, name, ...details })

/** The activities of all courses but biology. */
export const makeOthers = (): CourseModule[] => [
  activity(213, historyId, 21, 'quiz', 2, 'Dates and names', { maxgrade: 20 }),
]
