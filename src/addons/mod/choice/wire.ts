/*
 * Describes the data of choices as the site sends it, and adds the answer of each web service
 * function to the shared `Answers` interface. The empty import loads nothing at run time; it only
 * refers to the module that is extended at the end.
 */
import type {} from '../../../core/sites/wire.ts'

/** When students see the results: the values of `showresults`. */
export const qxaModChoiceResultsNot = 0
export const qxaModChoiceResultsAfterAnswer = 1
export const qxaModChoiceResultsAfterClose = 2
export const qxaModChoiceResultsAlways = 3

export interface ChoiceRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: { filename: string; fileurl: string; filesize?: number }[]
  /** Seconds; 0 for none. */
  timeopen: number
  timeclose: number
  allowupdate: boolean
  allowmultiple: boolean
  limitanswers: boolean
  showresults: number
  /** Whether the results name who chose what. */
  publish: boolean
}

export interface ChoiceOption {
  id: number
  text: string
  maxanswers: number
  countanswers: number
  /** Whether the user has chosen it. */
  checked: boolean
  disabled: boolean
}

export interface ChoiceResult {
  text: string
  numberofuser: number
  /**
   * Can arrive as text, so convert it before calculating or comparing.
   */
  percentageamount: number | string
  userresponses: { userid: number; fullname: string; profileimageurl?: string }[]
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_choice_get_choices_by_courses: { choices: ChoiceRecord[] }
    mod_choice_get_choice_options: { options: ChoiceOption[] }
    mod_choice_get_choice_results: { options: ChoiceResult[] }
    mod_choice_submit_choice_response: { answers?: unknown[] }
    /**
     * An answer can arrive normally and still carry false here, so a completed request alone does
     * not prove the removal.
     */
    mod_choice_delete_choice_responses: { status: boolean }
    mod_choice_view_choice: { status: boolean }
  }
}
