import type {
  AccessInformation,
  EndEntry,
  LessonRecord,
  Message,
  Page,
  PageAnswer,
  PossibleJump,
} from '../wire'

/** The values of a page's form. Nested values come as records, or as flat keys such as "answer[5]". */
export type Submitted = Record<string, unknown>

export type PageIndex = Record<number, Page | undefined>

/** Where the site has calculated each jump to lead, by page id and jump value. */
export type Jumps = Record<number, Record<number, PossibleJump | undefined>>

/** Translates one of the lesson's texts, named without the "qxa.mod_lesson." prefix. */
export type Translate = (name: string, value?: unknown) => string

/** What stays the same while a retake is played. */
export interface Setting {
  lesson: LessonRecord
  access: AccessInformation
  review: boolean
  pages: PageIndex
  jumps: Jumps
  text: Translate
}

export interface Question {
  page: Page
  /** In the site's order. */
  answers: PageAnswer[]
}

/** The verdict on a submitted page. */
export interface Verdict {
  answerid: number
  noanswer: boolean
  correctanswer: boolean
  isessayquestion: boolean
  inmediatejump: boolean
  response: string
  /** The raw jump of the deciding answer, so 0 is "this page". */
  newpageid: number
  /** The answer as it is shown back; HTML when `studentanswerformat` is 1. */
  studentanswer: string | number
  studentanswerformat?: 1
  /** The answer as it is recorded. */
  userresponse: unknown
}

/** A question attempt, whether the site or the device has it. */
export interface Attempt {
  pageid: number
  answerid?: number
  correct: boolean
  useranswer?: unknown
}

export interface Grade {
  /** Pages with at least one attempt. */
  nquestions: number
  attempts: number
  total: number
  earned: number
  /** Percent. */
  grade: number
  /** Essays, which a teacher grades, and their points. */
  nmanual: number
  manualpoints: number
}

export interface RetakeEnd {
  data: Record<string, EndEntry | undefined>
  messages?: Message[]
}
