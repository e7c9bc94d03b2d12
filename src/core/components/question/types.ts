import type { Answers } from './answers'
import type { SiteQuestion } from './wire'

/** A question as its owner, the quiz, hands it to the engine. */
export interface Question extends SiteQuestion {
  id?: number
  /** The attempt's behaviour. The question's type may replace it. */
  preferredBehaviour?: string
  infoHtml?: string
}

/** A question with the answers that are being saved, by names without prefix. */
export interface AnsweredQuestion extends Question {
  answers: Answers
}

export interface Field {
  name: string
  value: string
}

export interface Control extends Field {
  id: string
  disabled: boolean
}

export interface CertaintyOption extends Control {
  text: string
}

/** `QxQuestion`'s own copy of a question. Its `html` lacks the parts that have been moved to other fields. */
export interface ShownQuestion extends Question {
  /** The answers stored on the device, by names without prefix. */
  localAnswers?: Answers
  scriptsCode?: string
  /** What the site's script passes to the type's `init_question`; `[]` when there is no such call. */
  initObjects?: unknown
  behaviourButtons?: Control[]
  behaviourCertaintyOptions?: CertaintyOption[]
  behaviourCertaintySelected?: string
  behaviourSeenInput?: Field
  validationError?: string
  feedbackHtml?: string
  commentHtml?: string
}

/**
 * What the component of a question type or behaviour is given. None of it changes while the component
 * lives. It answers only through native controls that carry the site's field names.
 */
export interface QuestionProps {
  question: ShownQuestion
  /** The owner of the question's files and stored answers. */
  component?: string
  componentId?: number | string
  attemptId?: number
  offlineEnabled?: boolean
  /** Gives the whole attempt up. Call it through `showDirectiveError`, which tells the user why. */
  abort: () => void
}
