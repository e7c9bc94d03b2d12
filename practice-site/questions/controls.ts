/*
 * Builds the form controls that question types share. The view supplies the prefixed names and
 * ids, the stored values and the marking, so a control needs only the bare field name and cannot
 * show a mark before the view allows it. Radio buttons and checkboxes differ in how they name
 * fields and read the response, then hand each row to the same function.
 */
import { html, raw, type Markup } from '../html.ts'
import { isTicked, type View } from './question-type.ts'

export function hiddenLabel(view: View, field: string, text: string): Markup {
  return html`
    <label class="accesshide" for="${view.id(field)}">${text}</label>
  `
}

export function textInput(view: View, field: string, fraction: number, size = 30): Markup {
  const input = html`
    <input
      type="text"
      id="${view.id(field)}"
      name="${view.name(field)}"
      value="${view.response[field]}"
      size="${size}"
      class="${view.mark(fraction)}"
      ${view.readonly && 'readonly'}
    />
  `
  return html`
    ${input}${view.icon(fraction)}
  `
}

/** `options` are values with their labels; the first stands for no choice. */
export function selectList(view: View, field: string, options: string[][], className = ''): Markup {
  const option = ([value, label]: string[]) => html`
    <option value="${value}" ${view.response[field] === value && 'selected'}>${label}</option>
  `
  // HTML has no read-only state for selects, so this one is disabled, and browsers leave disabled
  // controls out of the submitted form. If no option matches the response, the browser shows the
  // first.
  return html`
    <select
      id="${view.id(field)}"
      name="${view.name(field)}"
      class="${className}"
      ${view.readonly && 'disabled'}
    >
      ${options.map(option)}
    </select>
  `
}

export interface Choice {
  text: string
  /** Its share of the mark; negative for a wrong box among several. 0 when absent. */
  fraction?: number
  feedback?: string
}

/** Radio buttons named `field`, whose values count from 0. */
export function radioButtons(view: View, field: string, choices: Choice[]): Markup {
  const rows = choices.map((choice, index) => {
    // The shared name lets the browser allow only one choice, while the index keeps the ids apart
    // for the labels.
    const control = { type: 'radio', name: view.name(field), id: view.id(field + index) }
    const isChecked = view.response[field] === String(index)
    return choiceRow(view, choice, { ...control, value: index, isChecked })
  })
  return html`
    <div class="answer">${rows}</div>
  `
}

/** Checkboxes named `field` and a number, each after a hidden "0" of the same name. */
export function checkboxes(view: View, field: string, choices: Choice[]): Markup {
  const rows = choices.map((choice, index) => {
    const control = { type: 'checkbox', name: view.name(field + index), id: view.id(field + index) }
    const isChecked = isTicked(view.response[field + index])
    // Browsers send nothing for an unticked box. Without the hidden "0", a form whose last tick
    // was removed would hold none of the fields, and `responseIn` would keep the old answer.
    return html`
      ${
        !view.readonly &&
        html`
          <input type="hidden" name="${control.name}" value="0" />
        `
      }
      ${choiceRow(view, choice, { ...control, value: 1, isChecked })}
    `
  })
  return html`
    <div class="answer">${rows}</div>
  `
}

interface ChoiceControl {
  type: string
  name: string
  id: string
  value: number
  isChecked: boolean
}

function choiceRow(view: View, choice: Choice, control: ChoiceControl): Markup {
  const { type, name, id, value, isChecked } = control
  // Any positive share counts as 1 here, so a box worth 0.5 gets a full tick rather than the
  // partial mark.
  const fraction = Number((choice.fraction ?? 0) > 0)
  // `view.mark` and `view.icon` check `isMarked` themselves, but this feedback comes straight from
  // the choice and has to be held back here.
  const feedback = isChecked && view.isMarked && choice.feedback
  return html`
    <div class="${isChecked && view.mark(fraction)}">
      <input
        type="${type}"
        name="${name}"
        id="${id}"
        value="${value}"
        ${isChecked && 'checked'}
        ${view.readonly && 'disabled'}
      />
      <label for="${id}">${raw(choice.text)}</label>
      ${isChecked && view.icon(fraction)}
      ${
        feedback &&
        html`
          <div class="specificfeedback">${raw(feedback)}</div>
        `
      }
    </div>
  `
}
