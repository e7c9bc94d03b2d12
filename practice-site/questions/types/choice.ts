/*
 * Defines the question type in which choices are ticked or picked. One setting, `multiple`,
 * decides the field names, the controls and how a response is read, and these must agree:
 * "choice0", "choice1" and so on for boxes, a single "answer" holding an index for radio buttons.
 * Completeness and grade both rest on the choices that the response selects.
 */
import { html } from '../../html.ts'
import { checkboxes, radioButtons, type Choice } from '../controls.ts'
import {
  isTicked,
  questionText,
  type QuestionBase,
  type QuestionType,
  type Response,
} from '../question-type.ts'

export interface ChoiceQuestion extends QuestionBase {
  choices: Choice[]
  /** Checkboxes instead of radio buttons. */
  multiple?: boolean
}

/**
 * A partly right choice counts as right too, so it appears in the right answer.
 */
const isRight = ({ fraction = 0 }: Choice) => fraction > 0

function chosen({ choices, multiple }: ChoiceQuestion, response: Response): Choice[] {
  return choices.filter((_, index) =>
    multiple ? isTicked(response[`choice${index}`]) : response.answer === String(index),
  )
}

/** Multiple choice, and with two choices true/false. */
export const choice: QuestionType<ChoiceQuestion> = {
  validationError: 'Please select an answer.',
  fields: ({ choices, multiple }) =>
    multiple ? choices.map((_, index) => `choice${index}`) : ['answer'],

  render: ({ text, choices, multiple }, view) => html`
    ${questionText(text)}
    <div class="ablock">
      <div class="prompt">${multiple ? 'Select one or more:' : 'Select one:'}</div>
      ${multiple ? checkboxes(view, 'choice', choices) : radioButtons(view, 'answer', choices)}
    </div>
  `,

  isComplete: (question, response) => chosen(question, response).length > 0,

  grade(question, response) {
    const sum = chosen(question, response).reduce((sum, { fraction = 0 }) => sum + fraction, 0)
    // Wrong boxes take marks away, but not below zero: 0.5 + 0.5 - 0.5 gives 0.5, and -0.5 alone
    // gives 0.
    return Math.max(0, sum)
  },

  rightResponse({ choices, multiple }) {
    if (!multiple) return { answer: String(choices.findIndex(isRight)) }
    // Yields "true" or "false"; `isTicked` reads "false" as unticked, just like "0".
    return Object.fromEntries(
      choices.map((choice, index) => [`choice${index}`, String(isRight(choice))]),
    )
  },

  rightAnswer: ({ choices }) =>
    choices
      .filter(isRight)
      .map(({ text }) => text)
      .join(', '),
}
