import { QuestionType } from './type'

/** A text between the questions, which asks nothing. */
export class DescriptionType extends QuestionType {
  readonly element = 'qxa-qtype-description'
  readonly component = () => import('./ui/Description.vue')

  getBehaviour(): string {
    return 'informationitem'
  }

  /** Always valid, as there is no answer that could conflict with the site's. */
  validateSequenceCheck(): boolean {
    return true
  }
}
