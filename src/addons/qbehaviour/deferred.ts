import { ignore } from '@/kernel/log'
import {
  convertAnswersArrayToObject,
  getBasicAnswers,
  type Answers,
} from '@/core/components/question/answers'
import type { StateChange } from '@/core/components/question/behaviour-delegate'
import type { Verdict } from '@/core/components/question/delegate'
import { getState, type StateName } from '@/core/components/question/states'
import type { AnsweredQuestion, Question } from '@/core/components/question/types'
import { Behaviour } from './behaviour'

/** Answers are only saved until the attempt ends, so their state can be worked out offline. */
export class DeferredFeedback extends Behaviour {
  async determineQuestionState(
    component: string,
    attemptId: number,
    question: AnsweredQuestion,
    siteId?: string,
  ): Promise<StateChange> {
    const { $qxQuestion: store } = this.qx
    const { slot, answers } = question
    const stored = await store
      .getQuestion(component, attemptId, slot, siteId)
      .catch(ignore('find a stored question state'))
    if (getState((stored ?? question).state)?.finished) return false

    const earlier = await store.getQuestionAnswers(component, attemptId, slot, false, siteId)
    const prevAnswers = convertAnswersArrayToObject(earlier, true)
    if (this.isSameResponse(question, prevAnswers, answers)) return false

    const isComplete = this.isCompleteResponse(question, answers)
    if (isComplete === -1) return getState('unknown')
    return getState(isComplete ? 'complete' : this.stateOfIncomplete(question))
  }

  /** Whether the answer has stayed the same. Gets all answers, including extras such as the certainty. */
  protected isSameResponse(question: Question, prevAnswers: Answers, newAnswers: Answers): boolean {
    const [before, after] = [prevAnswers, newAnswers].map(getBasicAnswers)
    return this.qx.$qxQuestion.isSameResponse(question, before, after)
  }

  protected isCompleteResponse(question: Question, answers: Answers): Verdict {
    return this.qx.$qxQuestion.isCompleteResponse(question, getBasicAnswers(answers))
  }

  protected stateOfIncomplete(question: AnsweredQuestion): StateName {
    const basicAnswers = getBasicAnswers(question.answers)
    const isGradable = this.qx.$qxQuestion.isGradableResponse(question, basicAnswers)
    if (isGradable === -1) return 'unknown'
    return isGradable ? 'invalid' : 'todo'
  }
}

/** A teacher judges the answer, so it is never invalid. */
export class ManualGraded extends DeferredFeedback {
  protected override stateOfIncomplete(): StateName {
    return 'todo'
  }
}
