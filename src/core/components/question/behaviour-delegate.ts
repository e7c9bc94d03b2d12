import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { QuestionState } from './states'
import type { AnsweredQuestion, ShownQuestion } from './types'

/** False when the state does not change. */
export type StateChange = QuestionState | false

/** One behaviour: how a question is run within an attempt. */
export interface QuestionBehaviourHandler extends Handler {
  /** Takes its controls out of the question, and names the components that show them. */
  handleQuestion(question: ShownQuestion): string[] | undefined
  /** The state after answers given offline. It is asked before those answers are stored. */
  determineQuestionState?(
    component: string,
    attemptId: number,
    question: AnsweredQuestion,
    siteId?: string,
  ): StateChange | Promise<StateChange>
}

export class QuestionBehaviourDelegate extends HandlerRegistry<QuestionBehaviourHandler> {
  protected override readonly kind = 'question behaviour handler'

  /** Returns false, and keeps the first handler, when the behaviour is taken. */
  registerHandler(
    _addon: string,
    behaviour: string,
    handler: HandlerSource<QuestionBehaviourHandler>,
  ): boolean {
    return this.register(behaviour, handler)
  }

  updateQuestionBehaviourHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  /** Looks up this very behaviour, whereas the other methods first let the question's type replace it. */
  isBehaviourSupported(behaviour: string): boolean {
    return this.has(behaviour)
  }

  handleQuestion(question: ShownQuestion, behaviour: string): string[] | undefined {
    const name = this.qx.$qxQuestionDelegate.getBehaviourForQuestion(question, behaviour)
    return this.get(name)?.handleQuestion(question)
  }

  /** The question's state after these answers. Works for any site, not only the current one. */
  async determineQuestionState(
    behaviour: string,
    component: string,
    attemptId: number,
    question: AnsweredQuestion,
    siteId?: string,
  ): Promise<StateChange> {
    const name = this.qx.$qxQuestionDelegate.getBehaviourForQuestion(question, behaviour)
    const handler = this.getRegistered(name)
    return handler?.determineQuestionState?.(component, attemptId, question, siteId) ?? false
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxQuestionBehaviourDelegate: QuestionBehaviourDelegate
  }
}
