import { isMultipleChoice, parseChoices, selectedPositions, takesSeveralChoices } from './choices'
import {
  FEEDBACK_LINE_SEP,
  FEEDBACK_MULTICHOICERATED_VALUE_SEP,
  type CurrentValue,
  type FeedbackItem,
  type ItemPage,
  type PageResult,
} from './wire'

/** A page's answers by field name, such as "numeric_12" or "multichoice_7[0]". */
export type Responses = Record<string, string | number>

/** What follows when a page is left. */
export interface Step extends PageResult {
  /** The answers wait on the device. */
  offline?: true
  /**
   * The teacher has changed the page since it was shown. Its answers are saved, but it was not left:
   * the form has to show it again.
   */
  isOutdated?: true
}

export interface AnsweredItem extends FeedbackItem {
  /** The user's current answer; absent when there is none. */
  rawValue?: string | number
}

/** Copies the items and adds their answers. One that waits on the device overrides the site's. */
export function fillValues(
  items: FeedbackItem[],
  saved: CurrentValue[],
  waiting: Responses[],
): AnsweredItem[] {
  const savedValues = new Map(saved.map(({ item, value }) => [Number(item), value]))
  const fields = Map.groupBy(waiting.flatMap(Object.entries), ([name]) => itemIdOf(name))
  return items.map((item) => {
    if (!item.hasvalue) return { ...item }
    const values = fields.get(Number(item.id))?.map(([, value]) => value)
    if (!values) return { ...item, rawValue: savedValues.get(Number(item.id)) }
    const ticked = values.filter((value) => Number(value) > 0).join(FEEDBACK_LINE_SEP)
    return { ...item, rawValue: takesSeveralChoices(item) ? ticked : values[0] }
  })
}

/** The answers to a page as the site lists them once it has taken them. */
export function toCurrentValues(responses: Responses): CurrentValue[] {
  const fields = Map.groupBy(Object.entries(responses), ([name]) => itemIdOf(name))
  return [...fields].map(([item, answers]) => {
    const values = answers.map(([, value]) => value)
    const isChoice = answers[0][0].endsWith(']')
    const ticked = values.filter((value) => Number(value) > 0).join(FEEDBACK_LINE_SEP)
    return { item, value: isChoice ? ticked : String(values[0]) }
  })
}

export function itemIdOf(fieldName: string): number {
  return parseInt(fieldName.split('_')[1], 10)
}

/**
 * The answers to a page. Of the `earlier` ones, which they replace, those to questions that a teacher has
 * moved to another page are kept, and those to hidden questions of this page are dropped.
 */
export function withOtherAnswers(
  form: FeedbackItem[],
  page: number,
  responses: Responses,
  earlier: Responses,
): Responses {
  const here = form.filter((_, index) => lastPageOf(form.slice(0, index)) === page)
  const others = withoutAnswers(earlier, [
    ...Object.keys(responses).map(itemIdOf),
    ...here.map(({ id }) => Number(id)),
  ])
  return { ...others, ...responses }
}

/**
 * The waiting pages with only the newest answer to each question: the teacher may have moved one to another
 * page since it was answered.
 */
export function newestAnswers<R extends Dated>(waiting: R[]): R[] {
  return waiting.map((record) => {
    const newer = waiting.filter(({ timemodified }) => timemodified > record.timemodified)
    const answered = newer.flatMap(({ responses }) => Object.keys(responses).map(itemIdOf))
    return { ...record, responses: withoutAnswers(record.responses, answered) }
  })
}

interface Dated {
  responses: Responses
  timemodified: number
}

/** The responses without the answers to these questions. */
function withoutAnswers(responses: Responses, itemIds: number[]): Responses {
  const others = Object.entries(responses).filter(([name]) => !itemIds.includes(itemIdOf(name)))
  return Object.fromEntries(others)
}

/** The number, from 0, of the form's last page. */
export function lastPageOf(items: FeedbackItem[]): number {
  return items.filter(({ typ }) => typ === 'pagebreak').length
}

/**
 * Splits the answers to a page by the pages that their questions are on now. The teacher may have moved
 * them since, and the site drops an answer that is sent with another page.
 */
export function byCurrentPage(
  form: FeedbackItem[],
  page: number,
  responses: Responses,
): [page: number, responses: Responses][] {
  // A teacher may have deleted the last pages. An empty form is one that could not be read.
  const nearest = form.length ? Math.min(page, lastPageOf(form)) : page
  const pageOf = ([name]: [string, unknown]) => {
    const index = form.findIndex(({ id }) => Number(id) === itemIdOf(name))
    return index < 0 ? nearest : lastPageOf(form.slice(0, index))
  }
  const pages = Map.groupBy(Object.entries(responses), pageOf)
  if (!pages.size) return [[nearest, responses]]
  return [...pages]
    .sort(([a], [b]) => a - b)
    .map(([current, fields]) => [current, Object.fromEntries(fields)])
}

/**
 * Whether the user has to see a page again before leaving it, since the teacher has changed it: a question
 * has moved to another page or, when going forwards, a required one was added.
 */
export function isOutdated(
  form: FeedbackItem[],
  page: number,
  responses: Responses,
  goPrevious: boolean,
): boolean {
  if (byCurrentPage(form, page, responses).some(([current]) => current !== page)) return true
  if (goPrevious) return false
  const answered = new Set(Object.keys(responses).map(itemIdOf))
  return form.some(
    ({ id, hasvalue, required, dependitem }, index) =>
      hasvalue &&
      required &&
      // A question that depends on another may be hidden, which only the site can tell.
      !(dependitem > 0) &&
      !answered.has(Number(id)) &&
      lastPageOf(form.slice(0, index)) === page,
  )
}

/** A copy of the form in which these answers replace the earlier ones. */
export function withResponses(form: AnsweredItem[], responses: Responses): AnsweredItem[] {
  return fillValues(form, [], [responses]).map((item, index) =>
    item.rawValue === undefined ? form[index] : item,
  )
}

/** Cuts one page out of the whole form. Only answers on earlier pages can hide its items. */
export function buildPage(form: AnsweredItem[], page: number): ItemPage<AnsweredItem> {
  const pages: AnsweredItem[][] = [[]]
  for (const item of form) {
    if (item.typ === 'pagebreak') pages.push([])
    else pages[pages.length - 1].push(item)
  }
  const earlier = pages.slice(0, page).flat()
  const isShown = ({ dependitem, dependvalue }: AnsweredItem) => {
    const parent = earlier.find(({ id }) => Number(id) === Number(dependitem))
    return !parent || isAnsweredWith(parent, dependvalue)
  }
  return {
    items: pages[page]?.filter(isShown) ?? [],
    hasprevpage: page > 0,
    hasnextpage: page < pages.length - 1,
  }
}

function isAnsweredWith(item: AnsweredItem, wanted: string): boolean {
  const { typ, rawValue } = item
  if (typ === 'label' || rawValue === undefined) return false
  if (!isMultipleChoice(item)) {
    return rawValue === (typeof rawValue === 'number' ? Number(wanted) : wanted)
  }
  const labels = parseChoices(item).texts.map((text) =>
    typ === 'multichoice' ? text : (text.split(FEEDBACK_MULTICHOICERATED_VALUE_SEP)[1] ?? ''),
  )
  return selectedPositions(rawValue).some((position) => labels[position - 1]?.trim() === wanted)
}

/** Where leaving a page leads when the site cannot say: the nearest page that shows anything. */
export function findNextPage(form: AnsweredItem[], page: number, goPrevious: boolean): PageResult {
  let target = page
  let built = buildPage(form, page)
  while (goPrevious ? built.hasprevpage : built.hasnextpage) {
    target += goPrevious ? -1 : 1
    built = buildPage(form, target)
    if (built.items.length) return { jumpto: target, completed: false }
  }
  return goPrevious ? { jumpto: 0, completed: false } : { jumpto: page, completed: true }
}

/** Whether the user stays on the page that was to be left. */
export function staysOn(page: number, { completed, jumpto }: PageResult): boolean {
  const target = parseInt(String(jumpto), 10)
  return !completed && (Number.isNaN(target) || target === page)
}

/** Whether leaving the page forwards submits the form. */
export function endsForm(form: AnsweredItem[], page: number): boolean {
  return findNextPage(form, page, false).completed
}
