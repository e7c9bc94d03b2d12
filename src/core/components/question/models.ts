import { getContentsOfElement } from '@/core/util/elements'
import { parseInertly } from '@/core/util/inert'
import { toControl, unwrapLinks } from './markup'
import type { Control, Field, Question } from './types'

/*
 * These functions turn a question's HTML into the model that a type's component shows. Each returns
 * nothing when the HTML lacks what it needs.
 */

/** 1 for right, 0 for wrong; absent until the site has marked the answer. */
export type Correctness = 0 | 1 | undefined

export interface TextInput extends Field {
  id: string
  readOnly: boolean
  isCorrect: Correctness
}

export interface MatchOption {
  value: string
  /** Plain text. */
  label: string
  selected: boolean
}

export interface MatchRow extends Omit<Control, 'value'> {
  text: string
  options: MatchOption[]
  selected: MatchOption | undefined
  isCorrect: Correctness
  accessibilityLabel?: string
}

export interface Choice extends Control {
  text: string
  checked: boolean
  isCorrect?: Correctness
  feedback?: string
}

/** The parsed question, which is the caller's to change, and the HTML of its text. */
export function directiveInit(question: Question) {
  const root = parseInertly(question.html)
  const text = getContentsOfElement(root, '.qtext')
  return text === undefined ? undefined : { root, text }
}

export function inputTextDirective(question: Question) {
  const root = parseInertly(question.html)
  const field = root.querySelector<HTMLInputElement>('input[type=text][name*=answer]')
  if (!field) return undefined
  const { id, name, value, readOnly } = field
  const input: TextInput = { id, name, value, readOnly, isCorrect: correctnessOf(field) }
  // A field inside the text would be in the form twice, and one of the two answers would be lost.
  findLabel(root, field)?.remove()
  if (field.nextElementSibling?.matches('.questioncorrectnessicon')) {
    field.nextElementSibling.remove()
  }
  field.replaceWith('_____')
  const text = getContentsOfElement(root, '.qtext')
  return text === undefined ? undefined : { text, input }
}

export function matchingDirective(question: Question) {
  const start = directiveInit(question)
  if (!start) return undefined
  // Tables in the question text, or inside a stem, are the teacher's own.
  const rows = [...start.root.querySelectorAll<HTMLTableRowElement>('tr:not(.qtext tr, tr tr)')]
  const models = rows.map(readMatchRow)
  return isComplete(models) ? { text: start.text, rows: models } : undefined
}

function readMatchRow(row: HTMLTableRowElement): MatchRow | undefined {
  const [stem, answer] = row.querySelectorAll(':scope > td')
  const select = answer?.querySelector('select')
  if (!select?.options.length) return undefined
  const { id, name, disabled } = select
  const options = [...select.options].map(({ value, text, selected }) => {
    return { value, label: text, selected }
  })
  return {
    id,
    name,
    disabled,
    text: stem.innerHTML,
    options,
    selected: options.find(({ selected }) => selected),
    isCorrect: correctnessOf(answer),
    accessibilityLabel: answer.querySelector('label.accesshide')?.textContent,
  }
}

export function multiChoiceDirective(question: Question) {
  const start = directiveInit(question)
  if (!start) return undefined
  const { root, text } = start
  // Fields in the question text are the teacher's own.
  const find = (type: string) =>
    root.querySelectorAll<HTMLInputElement>(`input[type=${type}]:not(.qtext *)`)
  const multi = !find('radio').length
  const inputs = find(multi ? 'checkbox' : 'radio')
  const options = [...inputs].map((input) => readChoice(root, input))
  const prompt = getContentsOfElement(root, '.prompt')
  return isComplete(options) ? { text, prompt, multi, options } : undefined
}

function readChoice(root: Element, input: HTMLInputElement): Choice | undefined {
  const label = findLabel(root, input)
  if (!label) return undefined
  // Unwraps links that only work with the site's own script, such as "Clear my choice".
  unwrapLinks(label, 'a[href="#"], a:not([href])')
  const choice = { ...toControl(input), checked: input.checked, text: label.innerHTML }
  if (!input.checked) return choice
  const row = input.parentElement
  const feedback = getContentsOfElement(row, '.specificfeedback')
  return { ...choice, isCorrect: correctnessOf(row), feedback }
}

function findLabel(root: Element, { id }: HTMLInputElement): Element | null {
  return root.querySelector(`label[for="${CSS.escape(id)}"]`)
}

function isComplete<T>(list: (T | undefined)[]): list is T[] {
  return list.length > 0 && !list.includes(undefined)
}

/** "partiallycorrect" counts as right. */
function correctnessOf(element: Element | null): Correctness {
  if (element?.className.includes('incorrect')) return 0
  return element?.className.includes('correct') ? 1 : undefined
}
