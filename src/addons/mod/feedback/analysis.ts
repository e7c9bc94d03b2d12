/*
 * Turns the site's analysis of a feedback into what a screen can show: a chart for choices, an
 * average for numbers, and plain answers for texts. `toAnalysisItems` passes each item that has
 * data to `summarise`, which picks the treatment by the item's type. Choices and info items arrive
 * as JSON strings, one per element, and go through `parseEach` first; numbers and texts are used
 * as they come.
 */
import { parseJSON } from '@/core/util/decoding'
import { isMultipleChoice } from './choices'
import { tooFewResponses, type Analysis, type FeedbackItem } from './wire'

const maxVerticalBars = 5

export interface AnalysisItem extends FeedbackItem {
  /** The place among all analysed items, those without answers included. */
  number: number
  /** The answers one by one, as HTML. */
  answers?: string[]
  chart?: {
    kind: 'doughnut' | 'bar'
    horizontal: boolean
    series: { label: string; value: number }[]
  }
  average?: number
}

interface ChoiceCount {
  answertext: string
  answercount: number
  /** The share of the responses, from 0 to 1. */
  quotient: number
  /** Of a rated choice: its weight, and what it adds to the average. */
  value?: string | number
  avg?: string | number
}

/** Writes a percentage as the language does. */
type WritePercent = (number: string) => string

export function toAnalysisItems(
  { itemsdata = [] }: Analysis,
  writePercent: WritePercent,
): AnalysisItem[] {
  // The number is taken before items without data drop out. If the second of three items has none,
  // the others keep 1 and 3.
  return itemsdata.flatMap(({ item, data }, index) =>
    data?.length ? { ...item, number: index + 1, ...summarise(item, data, writePercent) } : [],
  )
}

export function findGroupWarning({ warnings }: Analysis): string | undefined {
  return warnings?.findLast(({ warningcode }) => warningcode === tooFewResponses)?.message
}

function summarise(
  item: FeedbackItem,
  data: string[],
  writePercent: WritePercent,
): Partial<AnalysisItem> {
  if (isMultipleChoice(item)) return summariseChoices(item, data, writePercent)
  switch (item.typ) {
    case 'numeric': {
      // Texts that are not numbers are left out of the average but stay among the answers: "4", ""
      // and "7" give 5.5.
      const numbers = data.map((text) => parseFloat(text)).filter(Number.isFinite)
      return { answers: data, average: numbers.length ? sum(numbers) / numbers.length : undefined }
    }
    case 'info':
      return { answers: parseEach<{ show: string }>(data).flatMap(({ show }) => show || []) }
    case 'textfield':
    case 'textarea':
      return { answers: data.filter(Boolean) }
  }
  return {}
}

function summariseChoices(
  { typ, presentation }: FeedbackItem,
  data: string[],
  writePercent: WritePercent,
) {
  // Elements without an answer text are no choices, and would get a label reading "undefined".
  const counts = parseEach<ChoiceCount>(data).filter(({ answertext }) => answertext !== undefined)
  const series = counts.map((count) => ({
    label: labelOf(count, writePercent),
    value: Number(count.answercount),
  }))
  const isSingle = !presentation.startsWith('c')
  // Six checkbox choices lie horizontally, while five still stand upright. A doughnut is never
  // horizontal.
  const horizontal = !isSingle && series.length > maxVerticalBars
  // Each `avg` is already a choice's part of the average, so they are added and not divided: 0.5
  // and 1.5 make 2.
  const average = typ === 'multichoicerated' && sum(counts.map(({ avg }) => Number(avg) || 0))
  return {
    chart: { kind: isSingle ? 'doughnut' : 'bar', horizontal, series } as const,
    average: average || undefined,
  }
}

function labelOf(
  { value, answertext, quotient }: Partial<ChoiceCount>,
  writePercent: WritePercent,
): string {
  // A choice with value 2, text "Good" and quotient 0.25 becomes "(2) Good" followed by the
  // written form of "25.00". A share that is missing or rounds to 0.00 is not shown.
  const percent = (Number(quotient) * 100).toFixed(2)
  const weight = value === undefined ? '' : `(${value}) `
  return `${weight}${answertext}${Number(percent) > 0 ? ` (${writePercent(percent)})` : ''}`
}

function parseEach<T>(data: string[]): Partial<T>[] {
  // `Object` turns null and undefined into an empty object, so that callers can destructure every
  // element.
  return data.map((json) => Object(parseJSON(json)))
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, number) => total + number, 0)
}
