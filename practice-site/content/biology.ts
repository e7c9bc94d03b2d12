import type { CourseModule } from '../state.ts'
import { biologyId } from './courses.ts'

type Details = Partial<CourseModule>

function activity(id: number, section: number, type: string, name: string, details: Details = {}) {
  // `instance` defaults to 1; further activities of a type must set their own.
  return { id, course: biologyId, section, modname: type, instance: 1, name, ...details }
}

export const makeBiology = (): CourseModule[] => [
  activity(114, 11, 'glossary', 'Words of the cell', {
    intro: '<p>Every new word gets its own entry.</p>',
  }),

  activity(132, 13, 'data', 'Species we found', { groupmode: 2 }),
  activity(133, 13, 'wiki', 'Pond diary', { indent: 1 }),
  activity(136, 13, 'workshop', 'Review a poster', { maxgrade: 50 }),
]
