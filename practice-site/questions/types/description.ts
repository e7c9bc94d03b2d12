/*
 * Shows a text that asks nothing, so it has no fields and overrides the attempt's behaviour.
 */
import { questionText, type QuestionBase, type QuestionType } from '../question-type.ts'

export const description: QuestionType<QuestionBase> = {
  behaviour: () => 'informationitem',
  fields: () => [],
  render: ({ text }) => questionText(text),
  isComplete: () => false,
  grade: () => 0,
  rightResponse: () => ({}),
}
