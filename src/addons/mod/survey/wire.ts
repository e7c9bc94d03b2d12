import type {} from '../../../core/sites/wire.ts'

export interface SurveyRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: { filename: string; fileurl: string; filesize?: number; timemodified?: number }[]
  /** Set once the user has answered. */
  surveydone?: number | boolean
  /** Question ids, as a list or separated by commas. */
  questions?: string | number[]
}

export interface SurveyQuestion {
  id: number
  text: string
  /** The explanation below a header. */
  intro?: string
  /**
   * Of a header, what its sub-questions ask: 1 what the user found, 2 what they prefer, otherwise both.
   * Of a single question: 0 for a text, above 0 for one of the options.
   */
  type: number
  /** The id of the header; 0 at the top level. */
  parent: number
  /** Not empty for a header. This and `options` are usually separated by commas. */
  multi: string | string[] | null
  options: string | string[] | null
}

export interface SurveyAnswer {
  /** "q" and the question's id; "qP" for what the user prefers. */
  key: string
  value: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_survey_get_surveys_by_courses: { surveys: SurveyRecord[] }
    mod_survey_get_questions: { questions: SurveyQuestion[] }
    mod_survey_submit_answers: { status: boolean }
    mod_survey_view_survey: { status: boolean }
  }
}
