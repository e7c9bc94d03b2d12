import type { SiteQuestion } from '../../../core/components/question/wire.ts'

export const GRADEHIGHEST = 1
export const GRADEAVERAGE = 2
export const ATTEMPTFIRST = 3
export const ATTEMPTLAST = 4

/** Values of the review option `marks`. */
export const QUESTION_OPTIONS_MAX_ONLY = 1
export const QUESTION_OPTIONS_MARK_AND_MAX = 2

export const ATTEMPT_IN_PROGRESS = 'inprogress'
export const ATTEMPT_OVERDUE = 'overdue'
export const ATTEMPT_FINISHED = 'finished'
export const ATTEMPT_ABANDONED = 'abandoned'

/** Times and durations are seconds; 0 or absent means none. */
export interface QuizRecord {
  id: number
  course: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: { fileurl: string; filename?: string; timemodified?: number }[]
  timeclose?: number
  timelimit?: number
  /** For how long after its due date an overdue attempt may still be submitted. */
  graceperiod?: number
  autosaveperiod?: number
  /** "sequential" when the user may not go back to earlier pages. */
  navmethod?: string
  allowofflineattempts?: number
  preferredbehaviour?: string
  /** The maximum grade. */
  grade?: number
  /** The sum of the questions' marks. */
  sumgrades?: number
  decimalpoints?: number
  grademethod?: number
  /** Attempts allowed; 0 for any number. */
  attempts?: number
  hasquestions?: number
  hasfeedback?: number
}

export interface AttemptRecord {
  id: number
  quiz: number
  userid: number
  /** Its number among the user's attempts. */
  attempt: number
  /** Slot numbers, each page closed by a 0: "1,2,0,3,0". */
  layout: string
  /** From 0. */
  currentpage: number
  preview?: number
  state: string
  timestart: number
  timefinish: number
  timemodified: number
  /** The marks, once it has been graded. */
  sumgrades?: number | null
}

export interface QuizQuestion extends SiteQuestion {
  page: number
}

export interface QuizAccess {
  canattempt: boolean
  canpreview: boolean
  canreviewmyattempts: boolean
  /** The rules in words. */
  accessrules: string[]
  activerulenames: string[]
  preventaccessreasons: string[]
}

export interface AttemptAccess {
  /** 0 or absent when the attempt has no end. */
  endtime?: number
  /** No further attempt is possible. */
  isfinished: boolean
  preventnewattemptreasons: string[]
}

export interface BestGrade {
  hasgrade: boolean
  grade?: number
}

export interface AttemptPage {
  attempt: AttemptRecord
  questions: QuizQuestion[]
  /** -1 after the last page. */
  nextpage: number
}

export interface AttemptReview {
  attempt: AttemptRecord
  questions: QuizQuestion[]
  grade?: number | string | null
  additionaldata?: { title: string; content: string }[]
}

export type Options = { name: string; value: number }[]

export interface Warned {
  warnings?: { message: string }[]
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_quiz_get_quizzes_by_courses: { quizzes: QuizRecord[] }
    mod_quiz_get_user_attempts: { attempts: AttemptRecord[] }
    mod_quiz_get_quiz_access_information: QuizAccess
    mod_quiz_get_attempt_access_information: AttemptAccess
    mod_quiz_get_quiz_required_qtypes: { questiontypes: string[] }
    mod_quiz_get_combined_review_options: { someoptions: Options; alloptions: Options }
    mod_quiz_get_user_best_grade: BestGrade
    mod_quiz_get_quiz_feedback_for_grade: { feedbacktext?: string | null }
    mod_quiz_get_attempt_data: AttemptPage
    mod_quiz_get_attempt_summary: { questions: QuizQuestion[] }
    mod_quiz_get_attempt_review: AttemptReview
    mod_quiz_start_attempt: Warned & { attempt?: AttemptRecord }
    mod_quiz_save_attempt: Warned & { status?: boolean }
    mod_quiz_process_attempt: Warned & { state?: string }
  }
}
