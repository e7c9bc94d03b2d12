import type { StateChange } from '@/core/components/question/behaviour-delegate'
import { extractQbehaviourSeenInput } from '@/core/components/question/extract'
import { getState } from '@/core/components/question/states'
import type { AnsweredQuestion, ShownQuestion } from '@/core/components/question/types'
import { Behaviour } from './behaviour'

const element = 'qxa-qbehaviour-information-item'

/** The question is complete once it has been seen. */
export class InformationItem extends Behaviour {
  override readonly components = { [element]: () => import('./ui/SeenField.vue') }

  override handleQuestion(question: ShownQuestion) {
    return extractQbehaviourSeenInput(question) ? [element] : undefined
  }

  determineQuestionState(
    _component: string,
    _attemptId: number,
    { answers }: AnsweredQuestion,
  ): StateChange {
    return !!answers['-seen'] && getState('complete')
  }
}
