/*
 * Reads the HTML of lesson pages into plain data for the app's own controls, and turns the edited
 * data back into values to send. `getQuestionFromPageData` picks a reader by the page's type, and
 * that reader returns the part of the form that its controls describe. The user's edits go into
 * the form's `model`, which `prepareQuestionModel` later reduces to what a posted form would hold.
 * The remaining functions trim or restyle HTML that is shown as it is.
 */
import { formatHtmlLines } from '@/core/text/markup'
import { removeElementFromHtml } from '@/core/util/html'
import { parseInertly } from '@/core/util/inert'
import { toPlainNumber } from '@/core/util/numbers'
import { copy } from '@/core/util/records'
import {
  LESSON_PAGE_ESSAY,
  LESSON_PAGE_MATCHING,
  LESSON_PAGE_MULTICHOICE,
  LESSON_PAGE_NUMERICAL,
  LESSON_PAGE_SHORTANSWER,
  LESSON_PAGE_TRUEFALSE,
} from '../constants'
import type { Submitted } from '../engine/types'
import type { PageData } from '../wire'

export interface PageButton {
  id: string
  title: string
  /** The label, shown as plain text. */
  content: string
  /**
   * The values of the form's other inputs, sent when the button is pressed.
   */
  data: Submitted
}

interface Control {
  name: string
  disabled: boolean
}

/** A question page's form, read from the HTML that the site has rendered. */
export interface QuestionForm {
  /** What the controls edit, beginning with the page's hidden values. */
  model: Submitted
  submitLabel?: string
  /**
   * True for checkboxes, where the model holds a boolean per name; false for radio buttons, where
   * it holds the chosen value.
   */
  multi?: boolean
  options?: (Control & { value: string; text: string })[]
  input?: {
    name: string
    type: 'text' | 'number'
    maxlength?: number
    readonly: boolean
  }
  /** The text is `model[name][property]`. */
  textarea?: { fullName: string; name: string; property: string }
  /** An essay that was handed in already. */
  useranswer?: string
  rows?: (Control & { text: string; options: { value: string; label: string }[] })[]
}

type Fields = Partial<QuestionForm>

/**
 * Joins the types into one selector, so the inputs come in document order, whatever the order of
 * the arguments. An input without a `type` attribute is not matched.
 */
const inputsOf = (root: Element, ...types: string[]) => [
  ...root.querySelectorAll<HTMLInputElement>(types.map((type) => `input[type="${type}"]`).join()),
]
/**
 * When names repeat, the last value wins.
 */
const valuesOf = (inputs: HTMLInputElement[]) =>
  Object.fromEntries(inputs.map(({ name, value }) => [name, value]))

/**
 * Falls back to the page's own contents only if the HTML has no `.contents` element; an empty one
 * gives an empty string.
 */
export function getPageContentsFromPageData({ pagecontent = '', page }: PageData): string {
  return (
    parseInertly(pagecontent).querySelector('.contents')?.innerHTML.trim() ?? page?.contents ?? ''
  )
}

export function getPageButtonsFromHtml(html = ''): PageButton[] {
  const root = parseInertly(html)
  // Without the button container the whole page is searched, but only if a form in it has a submit
  // input. Otherwise there is no area, and the result is empty.
  const area =
    root.querySelector('.branchbuttoncontainer') ??
    (root.querySelector('form input[type="submit"]') && root)
  return [...(area?.querySelectorAll('form') ?? [])].flatMap((form) => {
    const submit = form.querySelector<HTMLInputElement | HTMLButtonElement>(
      ':is(input, button)[type="submit"]',
    )
    const inputs = [...form.querySelectorAll('input')]
    // A form needs both a submit control and at least one input, or it gives no button.
    if (!submit || !inputs.length) return []
    return {
      id: submit.id,
      title: submit.title || submit.value,
      content: submit.localName === 'input' ? submit.value : (submit.textContent ?? '').trim(),
      data: valuesOf(inputs.filter(({ type }) => type !== 'submit')),
    }
  })
}

/**
 * A type that is not listed has no reader, and its form then holds just the hidden values and the
 * submit label.
 */
const readers: Record<number, ((container: Element) => Fields) | undefined> = {
  [LESSON_PAGE_TRUEFALSE]: readChoices,
  [LESSON_PAGE_MULTICHOICE]: readChoices,
  [LESSON_PAGE_SHORTANSWER]: (container) => readInput(container, 'text'),
  [LESSON_PAGE_NUMERICAL]: (container) => readInput(container, 'number'),
  [LESSON_PAGE_ESSAY]: readEssay,
  [LESSON_PAGE_MATCHING]: readRows,
}

export function getQuestionFromPageData({ pagecontent = '', page }: PageData): QuestionForm {
  const root = parseInertly(pagecontent)
  const container = root.querySelector('.fcontainer')
  const hidden = valuesOf(inputsOf(root, 'hidden'))
  const submitLabel = inputsOf(root, 'submit').at(0)?.value
  // Null or undefined without a container, page or reader. The spreads below accept both.
  const fields = container && page && readers[page.qtype]?.(container)
  // The reader's model comes last, so a control's value replaces a hidden value of the same name.
  return { ...fields, submitLabel, model: { ...hidden, ...fields?.model } }
}

function readChoices(container: Element): Fields {
  const radios = inputsOf(container, 'radio')
  // Radio buttons decide the kind. Without any, the question counts as multiple choice, even if it
  // has no checkboxes either.
  const multi = !radios.length
  const inputs = multi ? inputsOf(container, 'checkbox') : radios
  const options = inputs.map((input) => {
    // The parent must be taken before `remove()`, which detaches the input. The parent's HTML is
    // then the option's text without its control: `<p><input> <b>A</b></p>` gives `<b>A</b>`.
    const { name, value, disabled, parentElement } = input
    input.remove()
    return { name, value, disabled, text: parentElement?.innerHTML.trim() ?? '' }
  })
  const chosen = inputs.filter(({ checked }) => checked)
  // A ticked checkbox `b` gives `{ b: true }`, and a chosen radio button `r` with value 12 gives
  // `{ r: '12' }`.
  const model = Object.fromEntries(chosen.map(({ name, value }) => [name, multi || value]))
  return { multi, options, model }
}

function readInput(container: Element, type: 'text' | 'number'): Fields {
  const control = inputsOf(container, 'text', 'number').at(0)
  if (!control) return {}
  const { name, value, maxLength, readOnly } = control
  // The DOM reports a `maxLength` of -1 when there is no limit, which becomes undefined here. An
  // empty control adds nothing to the model.
  return {
    input: { name, type, maxlength: maxLength < 0 ? undefined : maxLength, readonly: readOnly },
    model: value ? { [name]: type === 'number' ? parseFloat(toPlainNumber(value)) : value } : {},
  }
}

function readEssay(container: Element): Fields {
  const control = container.querySelector('textarea')
  // Without a text area there is nothing to edit, so no model is returned, only the essay shown
  // for review, if there is one.
  if (!control) return { useranswer: container.querySelector('.reviewessay')?.innerHTML }
  const fullName = control.name || 'answer[text]'
  // `answer[text]` splits into `answer`, `text` and an empty rest. A plain `answer` has no second
  // part, so its property becomes `text`.
  const [outer, inner] = fullName.split(/[[\]]/)
  const textarea = { fullName, name: outer || 'answer', property: inner || 'text' }
  // The empty object must exist, since the text is written to a property inside it.
  return { textarea, model: { [textarea.name]: {} } }
}

function readRows(container: Element): Fields {
  const model: Submitted = {}
  const rows = [...container.querySelectorAll('.answeroption')].flatMap((row) => {
    const label = row.querySelector('label')
    const select = row.querySelector('select')
    // A row without a label or without options cannot be answered here and is left out, along with
    // its model entry.
    if (!label || !select?.options.length) return []
    const { name, disabled } = select
    // The model starts with the current selection, so a row that the user does not touch is still
    // sent.
    model[name] = select.value
    const options = [...select.options].map(({ value, text }) => ({ value, label: text }))
    return { name, disabled, text: label.innerHTML.trim(), options }
  })
  return { rows, model }
}

/** The values to send. As in a posted form, a box that is not ticked is left out. */
export function prepareQuestionModel(
  { model, textarea }: QuestionForm,
  isRichText: boolean,
): Submitted {
  // Only `false` is dropped. Empty strings, zeros and empty objects stay.
  const values = Object.fromEntries(
    Object.entries(copy(model)).filter(([, value]) => value !== false),
  )
  if (!textarea || isRichText) return values
  // `Object` returns an object as it is, so the change below reaches `values`. For a missing
  // answer it makes a new empty object, and nothing is formatted.
  const essay: Record<string, string> = Object(values[textarea.name])
  // Plain text gets its line breaks as HTML: `a`, a newline and `b` become `<p>a<br>b</p>`.
  if (essay[textarea.property]) essay[textarea.property] = formatHtmlLines(essay[textarea.property])
  return values
}

/** The feedback repeats the question, which the user has just read. */
export function removeQuestionFromFeedback(html = ''): string {
  // A box that also has the class `feedback` or `correctanswer` is kept, as it holds more than the
  // question.
  return removeElementFromHtml(html, '.generalbox:not(.feedback, .correctanswer)').trim()
}

export function formatActivityLink(html: string): string {
  const root = parseInertly(html)
  const link = root.querySelector('a')
  link?.classList.add('button', 'button-block')
  // Without a link the given string is returned, not the parser's rendering of it.
  return link ? root.innerHTML : html
}
