import { replacePluginfileUrls } from '@/core/text/plugin-files'
import { parseJSON } from '@/core/util/decoding'
import { parseChoices, selectedPositions, takesSeveralChoices } from './choices'
import type { AnsweredItem, Responses } from './pages'
import {
  currentTimestamp,
  FEEDBACK_LINE_SEP,
  FEEDBACK_MULTICHOICE_HIDENOSELECT,
  FEEDBACK_MULTICHOICERATED_VALUE_SEP,
  MODE_CATEGORY,
  MODE_COURSE,
  MODE_RESPONSETIME,
} from './wire'

const defaultLength = 255

export interface Choice {
  /** The position from 1; 0 stands for no answer. */
  value: number
  label: string
  checked?: boolean
}

/** An item with all that a screen needs to show and edit it. */
export interface ItemForm extends AnsweredItem {
  /** Such as "textfield" or "multichoice-r"; a page break has none. */
  template?: string
  value?: string | number
  rangefrom?: number
  rangeto?: number
  length?: number
  choices?: Choice[]
  captcha?: { challengehash: string; imageurl: string; jsurl: string; recaptchapublickey: string }
  /** Required, but not answered. */
  isEmpty?: boolean
  /** Out of range. */
  hasError?: boolean
}

export interface FormTexts {
  notSelected: string
  /** Formats a time, by default the present time at the site. */
  formatTime(milliseconds?: number): string
}

/** What a screen needs to show an item; undefined if it is not shown. Only a preview shows page breaks. */
export function getItemForm(
  item: AnsweredItem,
  preview: boolean,
  texts: FormTexts,
): ItemForm | undefined {
  if (item.typ === 'pagebreak') return preview ? { ...item } : undefined
  const details = describe(item, texts)
  return details && { ...item, template: item.typ, ...details }
}

function describe(item: AnsweredItem, texts: FormTexts): Partial<ItemForm> | undefined {
  const { presentation, rawValue = '' } = item
  const [first, second] = String(presentation).split(FEEDBACK_LINE_SEP).map(toNumber)
  switch (item.typ) {
    case 'label':
      return { name: '', presentation: replacePluginfileUrls(presentation, item.itemfiles) }
    case 'info':
      return describeInfo(item, first, texts)
    case 'numeric':
      return { rangefrom: first, rangeto: second, value: toNumber(rawValue) ?? '' }
    case 'textfield':
      return { length: second ?? defaultLength, value: rawValue }
    case 'textarea':
      return { value: rawValue }
    case 'multichoice':
    case 'multichoicerated':
      return describeChoices(item, texts)
    case 'captcha':
      return { value: '', captcha: parseCaptcha(item) }
  }
  return undefined
}

function describeInfo(item: AnsweredItem, mode: number | undefined, { formatTime }: FormTexts) {
  if (mode === MODE_COURSE || mode === MODE_CATEGORY) {
    const text = item.otherdata ?? ''
    return { template: 'label', presentation: text, value: item.rawValue ?? text }
  }
  if (mode !== MODE_RESPONSETIME) return undefined
  // On a page that waits on the device, the answer is a placeholder. It shows as the present time.
  const time = Number(item.rawValue) * 1000 || undefined
  return { template: 'label', presentation: formatTime(time), value: currentTimestamp }
}

function describeChoices(item: AnsweredItem, { notSelected }: FormTexts): Partial<ItemForm> {
  const { subtype, texts } = parseChoices(item)
  const template = `multichoice-${subtype}`
  const choices = texts.map((text, index) => ({ value: index + 1, label: labelOf(text) }))
  if (subtype === 'c') {
    const ticked = selectedPositions(item.rawValue)
    const boxes = choices.map((choice) => ({ ...choice, checked: ticked.includes(choice.value) }))
    return { template, choices: boxes, value: '' }
  }
  const value = toNumber(item.rawValue)
  const offersNone =
    subtype === 'd' ||
    (subtype === 'r' && !item.options?.includes(FEEDBACK_MULTICHOICE_HIDENOSELECT))
  if (!offersNone) return { template, choices, value: value ?? '' }
  const none = { value: 0, label: subtype === 'r' ? notSelected : '' }
  return { template, choices: [none, ...choices], value: value ?? 0 }
}

function labelOf(choice: string): string {
  const [weight, text] = choice.split(FEEDBACK_MULTICHOICERATED_VALUE_SEP)
  return text === undefined ? choice : `(${weight}) ${text}`
}

export function parseCaptcha({ otherdata }: AnsweredItem): ItemForm['captcha'] {
  const data = parseJSON(otherdata)
  if (!Array.isArray(data) || data.length < 4) return undefined
  const [challengehash, imageurl, jsurl, recaptchapublickey] = data
  return { challengehash, imageurl, jsurl, recaptchapublickey }
}

function toNumber(text: unknown): number | undefined {
  const number = parseFloat(String(text))
  return Number.isNaN(number) ? undefined : number
}

/** The answers of a page as the site takes them. */
export function getPageItemsResponses(items: ItemForm[]): Responses {
  return Object.fromEntries(items.flatMap(fieldsOf))
}

function fieldsOf(item: ItemForm): [string, string | number][] {
  const { typ, value = '', choices = [], captcha } = item
  const name = `${typ}_${item.id}`
  if (typ === 'captcha') {
    return Object.entries({
      [name]: 1,
      ...(captcha && { recaptcha_challenge_field: captcha.challengehash }),
      recaptcha_response_field: value,
      recaptcha_element: 'dummyvalue',
    })
  }
  if (!item.hasvalue) return []
  if (takesSeveralChoices(item)) {
    const positions = [0, ...choices.map((choice) => (choice.checked ? choice.value : 0))]
    return positions.map((position, index) => [`${name}[${index}]`, position])
  }
  if (typ === 'multichoice') return [[`${name}[0]`, value || 0]]
  return [[name, typ === 'multichoicerated' ? value || 0 : value]]
}

/** Sets `isEmpty` and `hasError` on the items; tells whether any has either. */
export function markErrors(items: ItemForm[]): boolean {
  for (const item of items) {
    const { value, rangefrom = -Infinity, rangeto = Infinity } = item
    const takesAnswer = !!item.hasvalue || item.typ === 'captcha'
    item.isEmpty = takesAnswer && !!item.required && !isAnswered(item)
    item.hasError = typeof value === 'number' && (value < rangefrom || value > rangeto)
  }
  return items.some(({ isEmpty, hasError }) => isEmpty || hasError)
}

function isAnswered({ value = '', choices }: ItemForm): boolean {
  return choices ? !!value || choices.some(({ checked }) => checked) : !!String(value).trim()
}

/** Whether answers are the same. Texts count as numbers only as a whole: "12 apples" is not "12 pears". */
export function hasSameResponses(current: Responses, initial: Responses): boolean {
  const normalise = (value: string | number = '') => {
    const text = String(value)
    return text.trim() && Number.isFinite(Number(text)) ? Number(text) : text
  }
  return Object.keys(current).every((name) => normalise(current[name]) === normalise(initial[name]))
}
