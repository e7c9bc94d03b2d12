import { parseInertly } from '@/core/util/inert'
import { removeQuestionPrefix, type Answers, type AnswerValue } from './answers'
import { editHtml } from './markup'
import type { ShownQuestion } from './types'

type AnswerControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

function answerControls(container: Element): AnswerControl[] {
  return [...container.querySelectorAll<AnswerControl>('input, select, textarea')].filter(
    ({ name, type }) => name && !name.endsWith('_:flagged') && type !== 'submit',
  )
}

function isCheckable(control: AnswerControl): control is HTMLInputElement {
  return control.type === 'checkbox' || control.type === 'radio'
}

/** The names of a question's fields, without prefix. */
export function getAllInputNamesFromHtml(html: string): Record<string, true> {
  const controls = answerControls(parseInertly(html))
  return Object.fromEntries(controls.map(({ name }) => [removeQuestionPrefix(name), true]))
}

/**
 * The answers by their full names. Of controls that share a name the last one wins: the site puts a
 * hidden "0" before each checkbox.
 */
export function getAnswersFromForm(form?: Element | null): Answers {
  const answers: Answers = {}
  for (const control of form ? answerControls(form) : []) {
    if (!isCheckable(control)) answers[control.name] = control.value
    else if (control.type === 'checkbox') answers[control.name] = control.checked
    else if (control.checked) answers[control.name] = control.value
  }
  return answers
}

/** Writes the answers stored on the device into a question's HTML, replacing those of the site. */
export function loadLocalAnswersInHtml(question: ShownQuestion) {
  const stored = new Map(Object.entries(question.localAnswers ?? {}))
  if (!stored.size) return
  question.html = editHtml(question.html, (root) => {
    for (const control of answerControls(root)) {
      const value = stored.get(removeQuestionPrefix(control.name))
      if (value !== undefined) writeAnswer(control, value)
    }
  })
}

/** Writes an answer into a control's attributes, since its properties are not serialised. */
function writeAnswer(control: AnswerControl, value: AnswerValue) {
  if (control instanceof HTMLTextAreaElement) control.textContent = String(value)
  else if (control instanceof HTMLSelectElement) selectOption(control, String(value))
  else if (isCheckable(control)) control.toggleAttribute('checked', isChosen(control, value))
  // A boolean is for the checkbox, not for the hidden "0" of the same name.
  else if (typeof value !== 'boolean')
    (control as HTMLInputElement).setAttribute('value', String(value))
}

function selectOption({ options }: HTMLSelectElement, value: string) {
  const chosen = [...options].find((option) => option.value === value)
  if (!chosen) return
  for (const option of options) option.toggleAttribute('selected', option === chosen)
}

function isChosen(input: HTMLInputElement, value: AnswerValue): boolean {
  if (typeof value !== 'boolean') return input.value === String(value)
  return input.type === 'checkbox' ? value : Number(input.value) === Number(value)
}
