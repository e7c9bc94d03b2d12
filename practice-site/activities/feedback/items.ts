/*
 * Interprets feedback items: their choices, the wording of answers, the pages they form and
 * whether an answer is acceptable. Form and reports share these rules, so both read a stored value
 * in the same way. Conditions and checks rest on the wording, not on the raw value.
 */
import { MODE_COURSE, type FeedbackItem } from '../../../src/addons/mod/feedback/wire.ts'
import { areaOf } from '../../areas.ts'
import { describeFile, filesIn } from '../../files/files.ts'
import type { Call } from '../../functions/define.ts'
import type { Opened } from './access.ts'
import type { Answers, Item } from './content.ts'

export const hasValue = ({ typ }: Item) => !['label', 'pagebreak', 'captcha'].includes(typ)
export const hasChoices = ({ typ }: Item) => typ.startsWith('multichoice')

export function describeItem(call: Call, opened: Opened, item: Item): FeedbackItem {
  const { module, course, feedback } = opened
  const area = areaOf('module', module.id, 'mod_feedback', `item/${item.id}`)
  const namesCourse = item.typ === 'info' && Number(item.presentation) === MODE_COURSE
  // Defaults come before the item's own properties and give way to them; those after it always
  // win. The number counts only items with a value, so in the field trip item 6 is number 4, and a
  // label gets null.
  return {
    required: false,
    dependitem: 0,
    dependvalue: '',
    options: '',
    ...item,
    label: '',
    hasvalue: Number(hasValue(item)),
    itemnumber: feedback.items.filter(hasValue).indexOf(item) + 1 || null,
    otherdata: namesCourse ? course.fullname : null,
    itemfiles: filesIn(call.state, area).map((file) => describeFile(call.site, file)),
  }
}

export function choicesOf({ presentation }: Item): { text: string; weight?: number }[] {
  // Strips the leading type and the trailing settings: 'r>>>>>Yes|No' leaves Yes and No, and
  // '3####Good' gives the text Good with weight 3.
  const choices = presentation.replace(/^.?>>>>>|<<<<<.*$/g, '').split('|')
  return choices.map((choice) => {
    const [first, text] = choice.split('####')
    return text === undefined ? { text: first } : { text, weight: Number(first) }
  })
}

/** An answer in words: the chosen texts, or what was typed. */
export function textsOf(item: Item, value = ''): string[] {
  if (!hasChoices(item)) return value ? [value] : []
  // Positions count from 1. An empty value or an unknown position yields no text.
  return value.split('|').flatMap((position) => choicesOf(item)[Number(position) - 1]?.text ?? [])
}

/** The pages of a form, without the items that the answers on earlier pages hide. */
export function shownPages(items: Item[], values: Answers['values'] = {}): Item[][] {
  const pages: Item[][] = [[]]
  // Holds only items before the latest page break. A condition on an item of the same page
  // therefore finds no parent, and the item is shown.
  let earlier: Item[] = []
  for (const [index, item] of items.entries()) {
    const parent = earlier.find(({ id }) => id === item.dependitem)
    if (item.typ === 'pagebreak') {
      earlier = items.slice(0, index)
      // The page is added even if it stays empty, which keeps page numbers stable whatever is
      // answered.
      pages.push([])
    } else if (!parent || textsOf(parent, values[parent.id]).includes(item.dependvalue ?? '')) {
      pages[pages.length - 1].push(item)
    }
  }
  return pages
}

export function isValid(item: Item, value = ''): boolean {
  // An empty answer is fine unless the item is required, which also lets labels pass.
  if (!textsOf(item, value).length) return !item.required
  if (item.typ !== 'numeric') return true
  // Both bounds are allowed: with '0|7.5', 7.5 passes and 8 fails. A bound that is not a number
  // sets no limit.
  const [min, max] = item.presentation.split('|').map((bound) => parseFloat(bound))
  return !(Number(value) < min || Number(value) > max)
}
