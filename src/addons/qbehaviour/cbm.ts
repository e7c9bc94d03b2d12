import type { Answers } from '@/core/components/question/answers'
import type { Verdict } from '@/core/components/question/delegate'
import { extractQbehaviourButtons, extractQbehaviourCBM } from '@/core/components/question/extract'
import type { Question, ShownQuestion } from '@/core/components/question/types'
import { Behaviour } from './behaviour'
import { DeferredFeedback } from './deferred'

/* Certainty-based marking: with each answer the user says how sure they are. */

const element = 'qxa-qbehaviour-deferred-cbm'
const components = { [element]: () => import('./ui/Certainty.vue') }

function takeCertainty(question: ShownQuestion): string[] | undefined {
  return extractQbehaviourCBM(question) ? [element] : undefined
}

export class DeferredCbm extends DeferredFeedback {
  override readonly components = components

  override handleQuestion(question: ShownQuestion) {
    return takeCertainty(question)
  }

  protected override isSameResponse(question: Question, prevAnswers: Answers, newAnswers: Answers) {
    return (
      super.isSameResponse(question, prevAnswers, newAnswers) &&
      String(prevAnswers['-certainty']) === String(newAnswers['-certainty'])
    )
  }

  protected override isCompleteResponse(question: Question, answers: Answers): Verdict {
    const isComplete = this.qx.$qxQuestion.isCompleteResponse(question, answers)
    return isComplete === true ? !!answers['-certainty'] : isComplete
  }
}

export class ImmediateCbm extends Behaviour {
  override readonly components = components

  override handleQuestion(question: ShownQuestion) {
    extractQbehaviourButtons(question)
    return takeCertainty(question)
  }
}
