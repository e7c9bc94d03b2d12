import type { LessonRecord, QuestionAttempt } from '../../../src/addons/mod/lesson/wire.ts'

export interface Answer {
  id: number
  answer: string
  response: string
  jumpto: number
  score: number
}

export interface Page {
  id: number
  qtype: number
  qoption: number
  title: string
  contents: string
  answers: Answer[]
}

export interface Attempt extends QuestionAttempt {
  /** The ids of the chosen answers, the typed text, or the choice in each row. */
  given: string[]
}

/** One run of a user through a lesson. It is also the timer. */
export interface Retake {
  userid: number
  starttime: number
  /** When the user last did anything in it. */
  lessontime: number
  isFinished: boolean
  attempts: Attempt[]
  views: { pageid: number; answerid: number; timeseen: number }[]
  /** Where the last submitted page led. */
  nextpageid?: number
}

export type Settings = Omit<LessonRecord, 'id' | 'coursemodule' | 'name'>

export interface Lesson {
  /** The module's `instance`. */
  id: number
  settings: Settings
  password?: string
  deadline?: number
  /** In lesson order. */
  pages: Page[]
  retakes: Retake[]
}

declare module '../../state.ts' {
  interface ActivityRecords {
    lessons: Lesson[]
  }
}
