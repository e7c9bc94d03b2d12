import { getBasicAnswers, type Answers } from '@/core/components/question/answers'
import type { Question } from '@/core/components/question/types'
import { MultiPartType } from './type'

export class DdimageortextType extends MultiPartType {
  readonly element = 'qxa-qtype-ddimageortext'
  readonly component = () => import('./ui/DragOntoImage.vue')
}

export class DdwtosType extends MultiPartType {
  readonly element = 'qxa-qtype-ddwtos'
  readonly component = () => import('./ui/DragIntoText.vue')
}

export class DdmarkerType extends MultiPartType {
  readonly element = 'qxa-qtype-ddmarker'
  readonly component = () => import('./ui/DragMarkers.vue')

  /** Whether any marker was placed. One is enough: the others may belong nowhere. */
  override isCompleteResponse(question: Question, answers: Answers): boolean {
    return this.isGradableResponse(question, answers)
  }

  /** Whether anything was placed. Ignores extras, such as the sequence check. */
  override isGradableResponse(_question: Question, answers: Answers): boolean {
    return Object.values(getBasicAnswers(answers)).some(Boolean)
  }
}
