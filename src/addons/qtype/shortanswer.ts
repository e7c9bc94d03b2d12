/*
 * One text field, whose answer is gradable, and thereby complete, unless it is empty. The number 0
 * is let through explicitly, as it is falsy, unlike "0".
 */
import type { Answers } from '@/core/components/question/answers'
import type { ComponentLoader } from '@/core/components/question/components'
import type { Question } from '@/core/components/question/types'
import { SingleFieldType } from './type'

export class ShortAnswerType extends SingleFieldType {
  readonly element: string = 'qxa-qtype-short-answer'
  readonly component: ComponentLoader = () => import('./ui/ShortAnswer.vue')

  override isGradableResponse(_question: Question, { answer }: Answers): boolean {
    return !!answer || answer === 0
  }
}
