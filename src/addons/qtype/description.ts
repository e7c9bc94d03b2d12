import { QuestionType } from './type'

/** A text between the questions, which asks nothing. */
export class DescriptionType extends QuestionType {
  readonly element = 'qxa-qtype-description'
  readonly component = () => import('./ui/Description.vue')

  getBehaviour(): string {
    return 'informationitem'
  }

  /** There is no answer that could conflict with the site's. */
  validateSequenceCheck(): boolean {
    return true
  }
}
