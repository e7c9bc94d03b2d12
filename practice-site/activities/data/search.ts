/*
 * Matches and orders database entries held in memory, without changing them. A search works either
 * on free text or on criteria, which become one lookup that is tested against the author's name
 * and then the fields. Sorting is separate and reduces each entry to one text key.
 */
import { sortKeys, type Criterion, type Field } from '../../../src/addons/mod/data/wire.ts'
import { findAuthor } from '../../records.ts'
import type { SiteState } from '../../state.ts'
import type { Entry } from './records.ts'
import { parseJson } from './values.ts'

const includes = (text: string | null | undefined, part: unknown) =>
  (text ?? '').toLowerCase().includes(String(part).toLowerCase())

export function hasText({ contents }: Entry, text: string): boolean {
  return Object.values(contents).some((each) => includes(each?.content, text))
}

export function meetsAll(state: SiteState, fields: Field[], entry: Entry, criteria: Criterion[]) {
  const asked = Object.fromEntries(criteria.map(({ name, value }) => [name, parseJson(value)]))
  const { firstname, lastname } = findAuthor(state, entry.userid)
  // A name that was not asked for becomes '', which every text includes, so it filters nothing.
  const isByAuthor = includes(firstname, asked.fn ?? '') && includes(lastname, asked.ln ?? '')
  return isByAuthor && fields.every((field) => meets(field, entry, asked))
}

function meets({ id, type }: Field, entry: Entry, asked: Record<string, unknown>): boolean {
  const content = entry.contents[id]?.content
  const [wanted, all, byDate, ...date] = ['', '_allreq', '_z', '_y', '_m', '_d'].map(
    (suffix) => asked[`f_${id}${suffix}`],
  )
  // With a truthy _z value the three date parts decide alone; the stored date is in seconds.
  if (byDate) return Number(content) === Date.parse(date.join('-')) / 1000
  if (wanted === undefined) return true
  if (Array.isArray(wanted)) {
    // Stored options are joined by ##: content 'a##b' meets the wanted list ['b', 'c'] by some,
    // but not by every.
    const isChosen = (option: string) => !!content?.split('##').includes(option)
    return all ? wanted.every(isChosen) : wanted.some(isChosen)
  }
  const isExact = ['menu', 'radiobutton', 'number'].includes(type)
  return isExact ? content === wanted : includes(content, wanted)
}

const collator = new Intl.Collator('en', { numeric: true })

export function sortEntries(state: SiteState, entries: Entry[], sort: number, order: string) {
  function keyOf(entry: Entry): string {
    const { firstname, lastname } = findAuthor(state, entry.userid)
    const keys = {
      [sortKeys.timeadded]: entry.timecreated,
      [sortKeys.timemodified]: entry.timemodified,
      [sortKeys.authorfirstname]: firstname,
      [sortKeys.authorlastname]: lastname,
      [sortKeys.approved]: Number(entry.approved),
    }
    // The sort number is looked up among the sortKeys first and otherwise taken as a field id.
    return String(keys[sort] ?? entry.contents[sort]?.content ?? '')
  }
  const sorted = entries.toSorted((a, b) => collator.compare(keyOf(a), keyOf(b)) || a.id - b.id)
  // Reversing also flips the tie-break, so equal keys then run from the highest id down.
  return order === 'DESC' ? sorted.reverse() : sorted
}
