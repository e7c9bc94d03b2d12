import { extractQuestionInfoBox } from '@/core/components/question/extract'
import type { Question } from '@/core/components/question/types'
import { parseInertly } from '@/core/util/inert'
import type { QuizQuestion, QuizRecord } from '../wire'

/** A question as the player and the review show it. */
export interface PageQuestion extends Question {
  page: number
  /** HTML, such as "Marked out of 2.00". */
  readableMark?: string
}

function getQuestionMarkFromHtml(html: string): string | undefined {
  return parseInertly(html).querySelector('.grade')?.innerHTML
}

/** Whether the question has to wait for the one before it. */
function isQuestionBlocked({ html }: QuizQuestion): boolean {
  return !!parseInertly(html).querySelector('.mod_quiz-blocked_question_warning')
}

export function toPageQuestion(quiz: QuizRecord, sent: QuizQuestion): PageQuestion {
  const question: PageQuestion = {
    ...sent,
    type: isQuestionBlocked(sent) ? 'description' : sent.type,
    readableMark: getQuestionMarkFromHtml(sent.html),
    preferredBehaviour: quiz.preferredbehaviour,
  }
  extractQuestionInfoBox(question, '.info')
  return question
}
