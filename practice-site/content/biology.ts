import type { CourseModule } from '../state.ts'
import { biologyId } from './courses.ts'

type Details = Partial<CourseModule>

function activity(id: number, section: number, type: string, name: string, details: Details = {}) {
  // `instance` defaults to 1; further activities of a type must set their own.
  return { id, course: biologyId, section, modname: type, instance: 1, name, ...details }
}

export const makeBiology = (): CourseModule[] => [
  activity(136, 13, 'workshop', 'Review a poster', { maxgrade: 50 }),
]
