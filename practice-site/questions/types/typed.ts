import { html, type Markup } from '../../html.ts'
import { hiddenLabel, textInput } from '../controls.ts'
import { questionText, type QuestionBase, type QuestionType, type View } from '../question-type.ts'

export interface ShortAnswerQuestion extends QuestionBase {
  /** Compared without regard to case. The first is the model answer. */
  answers: { text: string; fraction: number; feedback?: string }[]
}

export interface NumericalQuestion extends QuestionBase {
  value: number
  tolerance?: number
}

/** A row of underscores in the text stands for the field; without one it goes below. */
const blank = /_{5,}/

function renderField(text: string, view: View, fraction: number): Markup {
  const field = html`
    ${hiddenLabel(view, 'answer', 'Answer')}${textInput(view, 'answer', fraction)}
  `
  if (blank.test(text)) return questionText(text.replace(blank, () => field.text.trim()))
  return html`
    ${questionText(text)}
    <div class="ablock"><span class="answer">${field}</span></div>
  `
}

export function isSameText(typed: string | undefined, expected: string): boolean {
  return typed?.trim().toLowerCase() === expected.toLowerCase()
}

function findAnswer({ answers }: ShortAnswerQuestion, typed: string | undefined) {
  return answers.find(({ text }) => isSameText(typed, text))
}

export const shortAnswer: QuestionType<ShortAnswerQuestion> = {
  validationError: 'Please enter an answer.',
  fields: () => ['answer'],
  render: (question, view) =>
    renderField(question.text, view, shortAnswer.grade(question, view.response)),
  isComplete: (_, { answer }) => !!answer?.trim(),
  grade: (question, { answer }) => findAnswer(question, answer)?.fraction ?? 0,
  feedback: (question, { answer }) => findAnswer(question, answer)?.feedback,
  rightResponse: ({ answers }) => ({ answer: answers[0].text }),
  rightAnswer: ({ answers }) => answers[0].text,
}

/** NaN for anything but a number, which may have a decimal comma. */
function toNumber(typed = ''): number {
  const compact = typed.replaceAll(' ', '').replace(',', '.')
  return compact ? Number(compact) : NaN
}

/** Also the calculated types: their variables were filled in when the bank was written. */
export const numerical: QuestionType<NumericalQuestion> = {
  validationError: 'You must enter a valid number. Do not include a unit.',
  fields: () => ['answer'],
  render: (question, view) =>
    renderField(question.text, view, numerical.grade(question, view.response)),
  isComplete: (_, { answer }) => !Number.isNaN(toNumber(answer)),
  isGradable: (_, { answer }) => !!answer?.trim(),
  grade: ({ value, tolerance = 0 }, { answer }) =>
    Number(Math.abs(toNumber(answer) - value) <= tolerance),
  rightResponse: ({ value }) => ({ answer: String(value) }),
  rightAnswer: ({ value }) => String(value),
}
