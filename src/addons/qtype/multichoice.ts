/*
 * Choice questions, which share one component. The inherited rules look at "answer" alone, so the
 * type that can have checkboxes replaces two of them with rules over the names that `fieldNames`
 * finds.
 */
import type { Answers } from '@/core/components/question/answers'
import type { Question } from '@/core/components/question/types'
import { sameAtKeyMissingIsBlank } from '@/core/util/records'
import { SingleFieldType } from './type'

abstract class ChoiceType extends SingleFieldType {
  readonly component = () => import('./ui/MultipleChoice.vue')
}

export class TruefalseType extends ChoiceType {
  readonly element = 'qxa-qtype-truefalse'
}

export class CalculatedMultiType extends ChoiceType {
  readonly element = 'qxa-qtype-calculated-multi'
}

/** Either one radio group, "answer", or checkboxes named "choice0", "choice1" and so on. */
export class MultichoiceType extends ChoiceType {
  readonly element = 'qxa-qtype-multichoice'

  override isGradableResponse(_question: Question, answers: Answers): boolean {
    return fieldNames(answers).some((name) => answers[name])
  }

  /**
   * The names come from the new answers, so a box found in the previous ones alone is not
   * compared.
   */
  override isSameResponse(_question: Question, prevAnswers: Answers, newAnswers: Answers): boolean {
    return fieldNames(newAnswers).every((name) =>
      sameAtKeyMissingIsBlank(prevAnswers, newAnswers, name),
    )
  }
}

/**
 * Any checkbox, even an unticked one, rules out "answer"; {} gives ["answer"].
 */
function fieldNames(answers: Answers): string[] {
  const checkboxes = Object.keys(answers).filter((name) => name.includes('choice'))
  return checkboxes.length ? checkboxes : ['answer']
}
