/*
 * Defines two question types in which items are dragged to places, either gaps in a text or zones
 * on an image. Both reduce to a list of right items, one for each place, from which the fields
 * "p1", "p2" and so on, the grading rules and the right answer follow. The draggable items are
 * drawn apart from the places, and hidden inputs hold the choice made for each place.
 */
import { html, raw, type Markup } from '../../html.ts'
import {
  fillGaps,
  gapsOf,
  partRules,
  questionText,
  type QuestionBase,
  type QuestionType,
  type Response,
  type View,
} from '../question-type.ts'

interface DragItem {
  /** With an `image`, its description. */
  text: string
  image?: string
  /** 1 when absent. */
  group?: number
  infinite?: boolean
}

/** In the text, `[[2]]` is a gap whose right answer is the second item. */
export interface DragIntoTextQuestion extends QuestionBase {
  items: DragItem[]
}

export interface DragOntoImageQuestion extends QuestionBase {
  background: { url: string; alt: string }
  items: DragItem[]
  /** `right` counts the items from 1; `xy` is the zone's top left corner. */
  zones: { right: number; xy: string; label: string }[]
}

/** Choices are numbered within their group. */
function numberItems(items: DragItem[]) {
  // Items of groups 1, 2 and 1 get the choices 1, 1 and 2, and the numbers 1, 2 and 3. A missing
  // group counts as 1 on both sides of the comparison.
  return items.map(({ group = 1, ...item }, index) => {
    const choice = items.slice(0, index + 1).filter((other) => (other.group ?? 1) === group).length
    return { ...item, group, choice, number: index + 1 }
  })
}

type Item = ReturnType<typeof numberItems>[number]

/** The right item of each place. */
function rightItems(question: DragIntoTextQuestion | DragOntoImageQuestion): Item[] {
  const items = numberItems(question.items)
  const numbers =
    'zones' in question ? question.zones.map(({ right }) => right) : gapsOf(question.text)
  // Every number must name an existing item, from 1 up; otherwise the entry is undefined and
  // callers fail when they destructure it.
  return numbers.map((number) => items[number - 1])
}

/**
 * Values are choice numbers within a group, not item numbers: with groups 1, 2 and 1, a gap
 * `[[3]]` expects "2". Image questions can be passed as well, since they have a text and items,
 * and `rightItems` tells them apart by their zones.
 */
function rightResponse(question: DragIntoTextQuestion): Response {
  const entries = rightItems(question).map(({ choice }, index) => [`p${index + 1}`, `${choice}`])
  return Object.fromEntries(entries)
}

function rightAnswer(question: DragIntoTextQuestion): string {
  return rightItems(question)
    .map(({ text }) => text)
    .join(', ')
}

/**
 * An empty place holds "0", which `isChosen` treats as no choice, so untouched places do not make
 * a response gradable.
 */
function placeInputs(question: DragIntoTextQuestion, view: View): Markup[] {
  return Object.keys(rightResponse(question)).map(
    (field) => html`
      <input
        type="hidden"
        id="${view.id(field)}"
        name="${view.name(field)}"
        value="${view.response[field] ?? '0'}"
      />
    `,
  )
}

/** The homes, in one container for each group. */
function homes(
  items: DragItem[],
  container: string,
  home: (item: Item, classes: string) => Markup,
) {
  const numbered = numberItems(items)
  const classesOf = ({ group, choice, infinite }: Item) =>
    `draghome group${group} choice${choice}${infinite ? ' infinite' : ''}`
  // Groups appear in the order of their first item, and the group number ends the container's
  // class, as in "draggrouphomes2".
  return [...new Set(numbered.map(({ group }) => group))].map((group) => {
    const own = numbered.filter((item) => item.group === group)
    return html`
      <div class="${container}${group}">${own.map((item) => home(item, classesOf(item)))}</div>
    `
  })
}

export const dragIntoText: QuestionType<DragIntoTextQuestion> = {
  ...partRules(rightResponse),
  rightAnswer,

  render(question, view) {
    const right = rightItems(question)
    // Looks up the item by the gap's place, not by its number, because `right` is already in the
    // order of the gaps. Only the item's group reaches the markup, not the choice that is
    // expected.
    const text = fillGaps(question.text, (_, place) => {
      const { group, choice } = right[place - 1]
      const fraction = Number(view.response[`p${place}`] === String(choice))
      // Without white space, which would stand before a full stop.
      const classes = `drop place${place} group${group} ${view.mark(fraction)}`
      // `view.icon` gives false while nothing is marked, and without the fallback the word "false"
      // would be printed.
      return `<span class="${classes}">&nbsp;</span>${String(view.icon(fraction) || '').trim()}`
    })
    const home = ({ text }: Item, classes: string) => html`
      <span class="${classes}">${raw(text)}</span>
    `
    return html`
      ${questionText(text)}
      <div class="answercontainer ${view.readonly ? 'readonly' : 'notreadonly'}">
        ${homes(question.items, 'draggrouphomes', home)}
      </div>
      ${placeInputs(question, view)}
    `
  },
}

function imageHome({ text, image, number }: Item, classes: string): Markup {
  // Unlike the choice, this number runs across all groups, so it identifies a single item.
  const all = `${classes} dragitemhomes${number}`
  return image
    ? html`
        <img class="${all}" src="${image}" alt="${text}" />
      `
    : html`
        <div class="${all}">${raw(text)}</div>
      `
}

export const dragOntoImage: QuestionType<DragOntoImageQuestion> = {
  ...partRules(rightResponse),
  rightAnswer,

  render(question, view) {
    const { text, background, items } = question
    return html`
      ${questionText(text)}
      <div class="ddarea">
        <div class="droparea">
          <img class="dropbackground" src="${background.url}" alt="${background.alt}" />
        </div>
        <div class="dragitems">${homes(items, 'dragitemgroup', imageHome)}</div>
        <div class="dropzones"></div>
        ${placeInputs(question, view)}
      </div>
    `
  },

  // The zones are not in the markup, where "dropzones" stays empty; their positions go to the page
  // script instead. Keys count from 1 to match the places, and `fieldname` equals the name of the
  // hidden input that `placeInputs` draws for the same place.
  initData(question, view) {
    const right = rightItems(question)
    const drops = question.zones.map(({ xy, label }, index) => [
      index + 1,
      { group: right[index].group, text: label, xy, fieldname: view.name(`p${index + 1}`) },
    ])
    return { drops: Object.fromEntries(drops), readonly: view.readonly }
  },
}
