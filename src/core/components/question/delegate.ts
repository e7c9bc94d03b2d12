import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { Answers, AnswerValue } from './answers'
import type { Question } from './types'

/** -1 when only the site can tell. It is truthy, so test for it first. */
export type Verdict = boolean | -1

/** One question type. Its `is…Response` methods get one question's answers, by names without prefix. */
export interface QuestionTypeHandler extends Handler {
  /** The name of its component in `$qxQuestionComponents`. */
  getDirectiveName(question: Question): string
  /** The behaviour to use instead of the attempt's. */
  getBehaviour?(question: Question, behaviour: string): string | undefined
  /** The language key of a reason why the attempt cannot be submitted from the application. */
  getPreventSubmitMessage?(question: Question): string | undefined
  isCompleteResponse?(question: Question, answers: Answers): Verdict
  isGradableResponse?(question: Question, answers: Answers): Verdict
  isSameResponse?(question: Question, prevAnswers: Answers, newAnswers: Answers): boolean
  /** Changes a whole page's answers in place, under their full names, before they are saved. */
  prepareAnswers?(question: Question, answers: Answers, offline: boolean, siteId?: string): unknown
  /** Whether answers stored with this sequence check still fit the site's question. */
  validateSequenceCheck?(question: Question, offlineSequenceCheck?: AnswerValue): boolean
}

/**
 * The question types. Showing a question needs a handler that the current site has enabled. Answers
 * are judged by any registered one, because synchronisation also runs for other sites, or with none.
 */
export class QuestionDelegate extends HandlerRegistry<QuestionTypeHandler> {
  protected override readonly kind = 'question type handler'

  /** `questionType` is like "qtype_essay". Returns false, and keeps the first, when it is taken. */
  registerHandler(
    _addon: string,
    questionType: string,
    handler: HandlerSource<QuestionTypeHandler>,
  ): boolean {
    return this.register(questionType, handler)
  }

  updateQuestionHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  isQuestionSupported(type: string): boolean {
    return this.has(`qtype_${type}`)
  }

  getDirectiveForQuestion(question: Question): string | undefined {
    return this.get(`qtype_${question.type}`)?.getDirectiveName(question)
  }

  /** Whether there is a handler to judge stored answers. Without one, they must not be discarded. */
  canJudge(question: Question): boolean {
    return !!this.#handlerOf(question)
  }

  getBehaviourForQuestion(question: Question, behaviour: string): string {
    return this.#handlerOf(question)?.getBehaviour?.(question, behaviour) || behaviour
  }

  getPreventSubmitMessage(question: Question): string | undefined {
    return this.#handlerOf(question)?.getPreventSubmitMessage?.(question)
  }

  isCompleteResponse(question: Question, answers: Answers): Verdict {
    return this.#handlerOf(question)?.isCompleteResponse?.(question, answers) ?? -1
  }

  isGradableResponse(question: Question, answers: Answers): Verdict {
    return this.#handlerOf(question)?.isGradableResponse?.(question, answers) ?? -1
  }

  isSameResponse(question: Question, prevAnswers: Answers, newAnswers: Answers): boolean {
    return this.#handlerOf(question)?.isSameResponse?.(question, prevAnswers, newAnswers) ?? false
  }

  async prepareAnswersForQuestion(
    question: Question,
    answers: Answers,
    offline: boolean,
    siteId?: string,
  ): Promise<unknown> {
    return this.#handlerOf(question)?.prepareAnswers?.(question, answers, offline, siteId)
  }

  validateSequenceCheck(question: Question, offlineSequenceCheck?: AnswerValue): boolean {
    const handler = this.#handlerOf(question)
    if (!handler) return false
    return (
      handler.validateSequenceCheck?.(question, offlineSequenceCheck) ??
      Number(question.sequencecheck) === Number(offlineSequenceCheck)
    )
  }

  #handlerOf({ type }: Question): QuestionTypeHandler | undefined {
    return this.getRegistered(`qtype_${type}`)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxQuestionDelegate: QuestionDelegate
  }
}
