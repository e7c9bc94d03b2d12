/*
 * Covers questions with one text field, whose entry is compared either as text or as a number
 * within a tolerance, optionally with a unit. Both types pass the fraction from their own grade to
 * renderField, so the marking shown agrees with the grade. isSameText also serves the text parts
 * of multianswer.
 */
import { html, type Markup } from '../../html.ts'
import { hiddenLabel, radioButtons, selectList, textInput } from '../controls.ts'
import { questionText, type QuestionBase, type QuestionType, type View } from '../question-type.ts'

export interface ShortAnswerQuestion extends QuestionBase {
  /** Compared without regard to case. The first is the model answer. */
  answers: { text: string; fraction: number; feedback?: string }[]
}

export interface NumericalQuestion extends QuestionBase {
  value: number
  tolerance?: number
  /** Offered beside the number; the first is the right one. */
  units?: { control: 'radio' | 'select'; names: string[] }
}

/** A row of underscores in the text stands for the field; without one it goes below. */
const blank = /_{5,}/

function renderField(text: string, view: View, fraction: number, unit?: Markup): Markup {
  const field = html`
    ${hiddenLabel(view, 'answer', 'Answer')}${textInput(view, 'answer', fraction)} ${unit}
  `
  // The replacement is a function so that a dollar sign in the field's markup is not read as a
  // replacement pattern. Only the first row of underscores is replaced.
  if (blank.test(text)) return questionText(text.replace(blank, () => field.text.trim()))
  return html`
    ${questionText(text)}
    <div class="ablock"><span class="answer">${field}</span></div>
  `
}

export function isSameText(typed: string | undefined, expected: string): boolean {
  // Only the typed text is trimmed, so expected texts must have no spaces at their ends. An
  // undefined entry matches nothing.
  return typed?.trim().toLowerCase() === expected.toLowerCase()
}

function findAnswer({ answers }: ShortAnswerQuestion, typed: string | undefined) {
  // The first match wins, so order matters if two answers differ only in case.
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
  // Only the first comma is converted: "1 234,5" gives 1234.5, but "1,234,5" gives NaN. Empty
  // input is caught separately because Number('') is 0.
  const compact = typed.replaceAll(' ', '').replace(',', '.')
  return compact ? Number(compact) : NaN
}

function renderUnits({ units }: NumericalQuestion, view: View): Markup | undefined {
  if (!units) return undefined
  const { control, names } = units
  if (control === 'radio') {
    return radioButtons(
      view,
      'unit',
      names.map((text) => ({ text })),
    )
  }
  // Values count from 0, so the right unit, which comes first, is "0"; grade relies on that.
  const options = names.map((name, index) => [String(index), name])
  return html`
    ${hiddenLabel(view, 'unit', 'Select one unit')}${selectList(view, 'unit', [['', ''], ...options])}
  `
}

/** Also the calculated types: their variables were filled in when the bank was written. */
export const numerical: QuestionType<NumericalQuestion> = {
  validationError: 'You must enter a valid number. Do not include a unit.',
  fields: ({ units }) => (units ? ['answer', 'unit'] : ['answer']),
  render: (question, view) => {
    const fraction = numerical.grade(question, view.response)
    return renderField(question.text, view, fraction, renderUnits(question, view))
  },
  isComplete: ({ units }, { answer, unit }) =>
    !Number.isNaN(toNumber(answer)) && (!units || !!unit),
  // Looser than isComplete: an entry such as "12 cm" is not a valid number but can still be
  // graded, and earns 0.
  isGradable: (_, { answer }) => !!answer?.trim(),
  // With value 50 and tolerance 2, "51,5" earns 1 and "53" earns 0. NaN fails the comparison, and
  // a wrong or missing unit loses the whole mark.
  grade: ({ value, tolerance = 0, units }, { answer, unit }) =>
    Number(Math.abs(toNumber(answer) - value) <= tolerance && (!units || unit === '0')),
  rightResponse: ({ value, units }) => ({ answer: String(value), ...(units && { unit: '0' }) }),
  // Without units the join leaves a trailing space, which trim removes.
  rightAnswer: ({ value, units }) => [value, units?.names[0]].join(' ').trim(),
}
