import type { Answers } from '@/core/components/question/answers'
import type { Question } from '@/core/components/question/types'
import { MultiPartType } from './type'

export class GapSelectType extends MultiPartType {
  readonly element = 'qxa-qtype-gap-select'
  readonly component = () => import('./ui/GapSelect.vue')

  /** Whether any gap was filled. Unlike in matching, "0" is an answer here. */
  override isGradableResponse(_question: Question, answers: Answers): boolean {
    return Object.values(answers).some(Boolean)
  }
}
