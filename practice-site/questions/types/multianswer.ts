/*
 * Sets several small questions into one text, each with its own kind of control. Everything rests
 * on rightResponseOf: its keys are the names of a part's fields and its values the expected
 * entries, so the list of fields, the check for an answer and the check for a right one all follow
 * from it. Parts count from 0 in the code but from 1 in the text and in field names.
 */
import { html, raw, type Markup } from '../../html.ts'
import { checkboxes, hiddenLabel, radioButtons, selectList, textInput } from '../controls.ts'
import {
  countBack,
  fillGaps,
  isTicked,
  type QuestionBase,
  type QuestionType,
  type Response,
  type View,
} from '../question-type.ts'
import { isSameText } from './typed.ts'

interface Part {
  control: 'text' | 'select' | 'radio' | 'checkbox'
  /** The right texts; only checkboxes have several. */
  right: string[]
  choices?: string[]
}

/** In the text, `[[1]]` stands for the first part. */
export interface MultianswerQuestion extends QuestionBase {
  parts: Part[]
}

const prefixOf = (index: number) => `sub${index + 1}_`

/**
 * Text parts expect the right text itself, lists and radio buttons its position among the choices.
 * For index 1, choices "a" and "b" and right text "b", a list gives sub2_answer "1", while
 * checkboxes give sub2_choice0 "false" and sub2_choice1 "true".
 */
function rightResponseOf({ control, right, choices = [] }: Part, index: number): Response {
  if (control !== 'checkbox') {
    const answer = control === 'text' ? right[0] : String(choices.indexOf(right[0]))
    return { [`${prefixOf(index)}answer`]: answer }
  }
  return Object.fromEntries(
    choices.map((text, box) => [`${prefixOf(index)}choice${box}`, String(right.includes(text))]),
  )
}

/**
 * All or nothing: one wrong box ticked, or one right box left empty, fails the whole part.
 */
function isRight(part: Part, index: number, response: Response): boolean {
  return Object.entries(rightResponseOf(part, index)).every(([field, right]) =>
    part.control === 'checkbox'
      ? isTicked(response[field]) === isTicked(right)
      : isSameText(response[field], right),
  )
}

/**
 * Checkboxes need isTicked here, because the string "false" would pass a plain truth test.
 */
function isAnswered(part: Part, index: number, response: Response): boolean {
  return Object.keys(rightResponseOf(part, index)).some((field) =>
    part.control === 'checkbox' ? isTicked(response[field]) : !!response[field],
  )
}

function renderPart(part: Part, index: number, view: View): Markup {
  const { control, right, choices = [] } = part
  const field = `${prefixOf(index)}answer`
  const feedback = `The correct answer is: ${right.join(', ')}`
  if (control === 'radio' || control === 'checkbox') {
    const rows = choices.map((text) => ({ text, fraction: Number(right.includes(text)) }))
    const list =
      control === 'radio'
        ? radioButtons(view, field, rows)
        : checkboxes(view, `${prefixOf(index)}choice`, rows)
    return html`
      ${list}${
        view.isMarked &&
        html`
          <div class="outcome">${feedback}</div>
        `
      }
    `
  }
  const fraction = Number(isRight(part, index, view.response))
  // The first choice has the value "0", a string that is truthy and so counts as answered; the
  // empty value of the prompt does not.
  const options = [['', 'Choose...'], ...choices.map((text, value) => [`${value}`, text])]
  const input =
    control === 'text'
      ? textInput(view, field, fraction, 12)
      : html`
          ${selectList(view, field, options, view.mark(fraction))}${view.icon(fraction)}
        `
  const label = hiddenLabel(view, field, `Answer ${index + 1}`)
  const hiddenFeedback =
    view.isMarked &&
    html`
      <span class="feedbackspan accesshide">${feedback}</span>
    `
  return html`
    <span class="subquestion">${label}${input}${hiddenFeedback}</span>
  `
}

export const multianswer: QuestionType<MultianswerQuestion> = {
  behaviour: countBack,
  validationError: 'Please answer all parts of the question.',
  fields: (question) => Object.keys(multianswer.rightResponse(question)),
  render: ({ text, parts }, view) =>
    raw(fillGaps(text, (n) => renderPart(parts[n - 1], n - 1, view))),
  isComplete: ({ parts }, response) => parts.every((part, at) => isAnswered(part, at, response)),
  // One answered part is enough for grading, although a complete response needs them all.
  isGradable: ({ parts }, response) => parts.some((part, at) => isAnswered(part, at, response)),
  // Unanswered parts count as wrong: two right parts out of three give 2/3.
  grade: ({ parts }, response) =>
    parts.filter((part, at) => isRight(part, at, response)).length / parts.length,
  rightResponse: ({ parts }) => Object.assign({}, ...parts.map(rightResponseOf)),
}
