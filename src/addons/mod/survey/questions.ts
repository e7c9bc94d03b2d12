import { toPlainText } from '@/core/text/markup'
import type { SurveyQuestion } from './wire'

/** The value of a rating that has not been given yet. */
export const unanswered = '-1'

/** One thing to answer. */
export interface Field {
  /** A "rating" is a sub-question, and required. A "hidden" field is sent but has no control. */
  kind: 'rating' | 'select' | 'text' | 'hidden'
  /** The key of its answer. */
  name: string
  /** Counted from 1 through the whole survey. */
  num: number
  text: string
  /** Plain text. An answer is the position of one, counted from 1; "0" is none. */
  options: string[]
}

/** A header with its sub-questions, or a run of single questions. */
export interface Section {
  header?: { text: string; intro?: string; options: string[] }
  fields: Field[]
}

/** The translated words in front of a sub-question that is asked twice. */
export interface LeadIns {
  prefer: string
  found: string
}

/** Names and numbers the questions, in the site's order. */
export function formatQuestions(questions: SurveyQuestion[], leadIns: LeadIns): Section[] {
  const parents = new Map(questions.filter(({ parent }) => !parent).map((each) => [each.id, each]))
  const sections: Section[] = []
  let num = 0
  for (const question of questions) {
    const options = toList(question.options).map((option) => toPlainText(option))
    const parent = parents.get(question.parent)
    if (!parent && toList(question.multi).length) {
      sections.push({ header: { text: question.text, intro: question.intro, options }, fields: [] })
      continue
    }
    let section = sections.at(-1)
    if (!section || (section.header && !parent)) sections.push((section = { fields: [] }))
    const fields = parent ? ratingsOf(question, parent, leadIns) : [singleFieldOf(question)]
    section.fields.push(...fields.map((field) => ({ ...field, options, num: ++num })))
  }
  return sections
}

export function initialAnswers(fields: Field[]): Record<string, string> {
  const initial = { rating: unanswered, select: '0', hidden: '0', text: '' }
  return Object.fromEntries(fields.map(({ name, kind }) => [name, initial[kind]]))
}

type NamedField = Pick<Field, 'kind' | 'name' | 'text'>

function ratingsOf(
  { id, text }: SurveyQuestion,
  parent: SurveyQuestion,
  leadIns: LeadIns,
): NamedField[] {
  const kind = 'rating'
  if (parent.type === 1) return [{ kind, name: `q${id}`, text }]
  if (parent.type === 2) return [{ kind, name: `qP${id}`, text }]
  return [
    { kind, name: `qP${id}`, text: `${leadIns.prefer} ${text}` },
    { kind, name: `q${id}`, text: `${leadIns.found} ${text}` },
  ]
}

function singleFieldOf({ id, text, type }: SurveyQuestion): NamedField {
  const name = `q${id}`
  if (type > 0) return { kind: 'select', name, text }
  return { kind: type === 0 ? 'text' : 'hidden', name, text }
}

function toList(value: string | string[] | null): string[] {
  if (!value) return []
  return typeof value === 'string' ? value.split(',') : value
}
