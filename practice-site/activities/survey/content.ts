/*
 * Seeds one survey and declares how surveys are kept in the state. Its questions form two levels:
 * a heading lists its children in `multi`, and they point back with `parent`, where 0 means none.
 * The answers start empty and are filled by submissions.
 */
import type { SurveyQuestion } from '../../../src/addons/mod/survey/wire.ts'
import { day } from '../../content/dates.ts'
import type { SiteState } from '../../state.ts'
import { addModule } from '../seed.ts'

export interface Survey {
  /** The module's `instance`. */
  id: number
  questions: SurveyQuestion[]
  /** By user id, then by the answer's key. */
  answers: Record<number, Record<string, string>>
  /** When it was last answered. */
  timeanswered: number
}

/**
 * Merges the list into the shared type, so that `state.surveys` is typed.
 */
declare module '../../state.ts' {
  interface ActivityRecords {
    surveys: Survey[]
  }
}

/**
 * Commas separate the options, so a label cannot contain one.
 */
const frequencies = 'Almost never,Seldom,Sometimes,Often,Almost always'

/**
 * Gives a question of the top level with the frequency options, unless `details` says otherwise.
 */
function question(id: number, text: string, details: Partial<SurveyQuestion>): SurveyQuestion {
  return { id, text, intro: '', type: 1, parent: 0, multi: '', options: frequencies, ...details }
}

export function seedSurveys(state: SiteState) {
  const { instance: id } = addModule(state, {
    id: 135,
    section: 13,
    instance: 1,
    modname: 'survey',
    name: 'About your learning',
    intro: '<p>Help us to plan next term. There are no right or wrong answers.</p>',
  })
  // Both directions have to agree: question 1 lists "2,3", and 2 and 3 have parent 1. Whoever adds
  // a child must change both.
  const questions = [
    question(1, 'Relevance', { type: 3, multi: '2,3', intro: 'In this course…' }),
    question(2, 'lessons start from things that I can see outdoors.', { parent: 1 }),
    question(3, 'I can follow questions of my own.', { parent: 1 }),
    question(4, 'Working together', { multi: '5,6', intro: 'In our field group…' }),
    question(5, 'I explain my observations to the others.', { parent: 4 }),
    question(6, 'We check each other’s measurements.', { parent: 4 }),
    question(7, 'How long did these questions take you?', {
      options: 'Under 2 minutes,2 to 5 minutes,More than 5 minutes',
    }),
    question(8, 'Is there anything else that we should know?', { type: 0, options: '' }),
  ]
  state.surveys = [{ id, questions, answers: {}, timeanswered: day(-1) }]
}
