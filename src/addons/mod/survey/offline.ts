import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { escapeHTML } from '@/core/text/markup'
import type { SurveyAnswer } from './wire'

export const qxaModSurveyAnswersStore = 'qxa_mod_survey_answers'

export const answersSchema: StoreSchema = {
  name: qxaModSurveyAnswersStore,
  keyPath: ['surveyid', 'userid'],
  indexes: indexesOn('surveyid', 'courseid', 'userid', 'timecreated'),
}

/** A user's answers to a survey that have not been sent yet. */
export interface WaitingAnswers {
  surveyid: number
  /** The survey's name, for warnings. */
  name: string
  courseid: number
  userid: number
  answers: SurveyAnswer[]
  /** Milliseconds. */
  timecreated: number
}

export class SurveyOffline {
  readonly answers: WaitingStore<WaitingAnswers>

  constructor(qx: Services) {
    // An answer that is not a number is a text that the user has typed.
    this.answers = new WaitingStore(qx, answersSchema, {
      textsOf: ({ answers }) =>
        answers.map(({ value }) => !/^-?\d+$/.test(value) && escapeHTML(value)),
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModSurveyOffline: SurveyOffline
  }
}
