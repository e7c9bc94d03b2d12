/*
 * Both types share the rules for answers with several fields. The second keeps the preferred
 * behaviour, where the first turns "interactive" into "interactivecountback".
 */
import type { Question } from '@/core/components/question/types'
import { MultiPartType } from './type'

export class MatchType extends MultiPartType {
  readonly element: string = 'qxa-qtype-match'
  readonly component = () => import('./ui/Matching.vue')
}

export class RandomSaMatchType extends MatchType {
  override readonly element = 'qxa-qtype-random-sa-match'

  override getBehaviour(_question: Question, behaviour: string): string {
    return behaviour
  }
}
