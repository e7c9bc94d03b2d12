import {
  getQuestionSlotFromName,
  type Answers,
  type AnswerValue,
} from '@/core/components/question/answers'
import type { Verdict } from '@/core/components/question/delegate'
import type { Question } from '@/core/components/question/types'
import { toASCII } from '@/core/util/numbers'
import { ShortAnswerType } from './shortanswer'

const number = String.raw`[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?`
const startsWithNumber = new RegExp(`^${number}`)
const endsWithNumber = new RegExp(`${number}$`)
const exponent = /(?:[eE]|[x*×]10(?:\^|\*\*))([+-]?\d+)/

/** Whether an answer begins and ends with a number, which means that it has no unit. */
export function validateUnits(answer: AnswerValue | undefined): boolean {
  if (!answer) return false
  const compact = String(answer).replaceAll(' ', '').replace(exponent, 'e$1')
  const hasThousandsSeparators = compact.includes('.') || /,.*,/.test(compact)
  const text = compact.replaceAll(',', hasThousandsSeparators ? '' : '.')
  return startsWithNumber.test(text) && endsWithNumber.test(text)
}

export class NumericalType extends ShortAnswerType {
  override readonly element: string = 'qxa-qtype-numerical'
  override readonly component = () => import('./ui/Numerical.vue')
  readonly validateUnits = validateUnits

  /** Unknown for a bare number: only the site knows whether the answer needs a unit. */
  override isCompleteResponse(_question: Question, { answer }: Answers): Verdict {
    return validateUnits(answer) ? -1 : false
  }

  /** Rewrites digits of other scripts, since sites read only ASCII digits. */
  prepareAnswers({ slot }: Question, answers: Answers) {
    for (const [name, value] of Object.entries(answers)) {
      const isNumber = name.endsWith('_answer') && getQuestionSlotFromName(name) === slot
      if (isNumber) answers[name] = toASCII(String(value))
    }
  }
}

export class CalculatedType extends NumericalType {
  override readonly element = 'qxa-qtype-calculated'
}

export class CalculatedSimpleType extends NumericalType {
  override readonly element = 'qxa-qtype-calculated-simple'
}
