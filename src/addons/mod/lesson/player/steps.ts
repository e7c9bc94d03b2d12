/*
 * Builds the steps that the lesson player shows: a page to read with its buttons, a question page
 * with an editable form, or the feedback to an answer. A question step holds the reactive form
 * beside a copy of its first values. hasChangedAnswer compares the two to tell whether an answer
 * has been edited. Nothing here loads or sends data.
 */
import { reactive } from 'vue'
import { copy } from '@/core/util/records'
import type { RetakeEnd, Submitted } from '../engine/types'
import {
  getPageButtonsFromHtml,
  getPageContentsFromPageData,
  getQuestionFromPageData,
  prepareQuestionModel,
  removeQuestionFromFeedback,
  type PageButton,
  type QuestionForm,
} from '../markup/page'
import { isQuestionPage } from '../rules'
import type { LessonRecord, ProcessResult } from '../wire'
import type { ShownPage } from './offline-retake'

export interface PageStep {
  kind: 'page'
  data: ShownPage
  content: string
  buttons: PageButton[]
  question?: QuestionForm
  /** The question's values before the user changed any. */
  unchanged?: Submitted
}

export interface FeedbackStep {
  kind: 'feedback'
  result: ProcessResult
  feedback: string
  /** Each `label` is a language key. */
  buttons: { label: string; pageid: number }[]
}

/** What the player shows. */
export type Step = PageStep | FeedbackStep | { kind: 'end'; end: RetakeEnd }

export function pageStep(data: ShownPage): PageStep {
  const step = { kind: 'page', data, content: getPageContentsFromPageData(data) } as const
  if (!isQuestionPage(data.page.type))
    return { ...step, buttons: getPageButtonsFromHtml(data.pagecontent) }
  // The form changes as the user types, so the starting values have to be copied now; a shared
  // object would make every comparison come out equal.
  const question = reactive(getQuestionFromPageData(data))
  return { ...step, buttons: [], question, unchanged: copy(question.model) }
}

export function hasChangedAnswer(step?: Step): boolean {
  if (step?.kind !== 'page' || !step.question) return false
  // A field that was typed into and emptied again is unchanged.
  const serialise = (values?: Submitted) =>
    JSON.stringify(values, (_key, value) => (value === '' ? undefined : value))
  return serialise(prepareQuestionModel(step.question, true)) !== serialise(step.unchanged)
}

export function feedbackStep(
  lesson: LessonRecord,
  pageId: number,
  result: ProcessResult,
): FeedbackStep {
  const { correctanswer, noanswer, isessayquestion, maxattemptsreached, reviewmode } = result
  const mayRetry =
    lesson.review && !correctanswer && !noanswer && !isessayquestion && !maxattemptsreached
  const back = { label: 'qxa.mod_lesson.reviewquestionback', pageid: pageId }
  const label = mayRetry ? 'qxa.mod_lesson.reviewquestioncontinue' : 'qxa.mod_lesson.continue'
  const next = { label, pageid: result.newpageid }
  // With pageId 5 and newpageid 7, a wrong answer in a lesson with review gets two buttons, back
  // to 5 and on to 7. If newpageid is 5 too, only the first is left. In review mode there is one
  // button, which leads to newpageid.
  const offersRetry = mayRetry && !reviewmode
  return {
    kind: 'feedback',
    result,
    feedback: removeQuestionFromFeedback(result.feedback),
    buttons: offersRetry ? (next.pageid === pageId ? [back] : [back, next]) : [next],
  }
}
