/*
 * Answers the requests that list glossary entries by letter, category, date, author or search.
 * Each handler hands answerPage a function that filters, sorts or repeats the caller's entries.
 * answerPage sorts them by concept first, applies that function, and cuts the page last, so the
 * count it returns covers the whole list and not just the page.
 */
import { define, type Call, type Functions } from '../../functions/define.ts'
import { flag, int, text } from '../../parameters.ts'
import { findAuthor } from '../../records.ts'
import { openInstance } from '../modules.ts'
import type { GlossaryEntry } from './content.ts'
import { describeEntry, findGlossary, visibleEntries } from './describe.ts'

const paged = { id: int, from: int, limit: int }
const ordered = { ...paged, order: text, sort: text }
/**
 * Pseudo ids that a request may send in place of a real category's id.
 */
const [allCategories, notCategorised] = [0, -1]

type Listed = GlossaryEntry & { categoryname?: string }

/** One page of what `arrange` makes of the caller's entries, which it gets in alphabetical order. */
function answerPage(
  call: Call,
  { id, from, limit, sort }: { id: number; from: number; limit: number; sort?: string },
  arrange: (entries: GlossaryEntry[]) => Listed[],
) {
  const module = openInstance(call, 'glossary', id)
  const all = arrange(
    visibleEntries(call, module).sort((a, b) => a.concept.localeCompare(b.concept)),
  )
  // Has to happen before the slice, so that a descending list starts at the far end: of 30
  // entries, from 0 and limit 10 then give the 30th down to the 21st.
  if (sort === 'DESC') all.reverse()
  const entries = all
    .slice(from, from + limit)
    .map((entry) => ({ ...describeEntry(call, module, entry), categoryname: entry.categoryname }))
  return { count: all.length, entries, warnings: [] }
}

function beginsWith(name: string, letter: string): boolean {
  return letter === 'ALL' || name.toUpperCase().startsWith(letter.toUpperCase())
}

/**
 * CONCEPT needs no work because answerPage has already sorted by concept. Anything but CONCEPT and
 * CREATION sorts by modification, and equal times fall back to the id, so that pages don't
 * overlap.
 */
function inOrder(entries: GlossaryEntry[], order: string): GlossaryEntry[] {
  if (order === 'CONCEPT') return entries
  const time = order === 'CREATION' ? 'timecreated' : 'timemodified'
  return entries.sort((a, b) => a[time] - b[time] || a.id - b.id)
}

export const listFunctions: Functions = {
  mod_glossary_get_entries_by_letter: define({ ...paged, letter: text }, (call, sent) =>
    answerPage(call, sent, (all) => all.filter(({ concept }) => beginsWith(concept, sent.letter))),
  ),

  mod_glossary_get_entries_by_category: define({ ...paged, categoryid: int }, (call, sent) => {
    const { categories } = findGlossary(call, openInstance(call, 'glossary', sent.id))
    // Sending 0 keeps all rows, since allCategories is in the pair that is compared; -1 or a real
    // id keeps only its own.
    const asked = [...categories, { id: notCategorised, name: 'Not categorised' }].filter(
      ({ id }) => [allCategories, id].includes(sent.categoryid),
    )
    const isIn = (id: number, { categories: own }: GlossaryEntry) =>
      own.length ? own.includes(id) : id === notCategorised
    // An entry in two categories comes twice when all are asked for, once under each name, and
    // counts twice. The spread makes a copy for each.
    return answerPage(call, sent, (all) =>
      asked.flatMap(({ id, name }) =>
        all.filter((entry) => isIn(id, entry)).map((entry) => ({ ...entry, categoryname: name })),
      ),
    )
  }),

  mod_glossary_get_entries_by_date: define(ordered, (call, sent) =>
    answerPage(call, sent, (all) => inOrder(all, sent.order)),
  ),

  mod_glossary_get_entries_by_author: define(
    { ...paged, letter: text, field: text, sort: text },
    (call, sent) => {
      const field = sent.field === 'LASTNAME' ? 'lastname' : 'firstname'
      const nameOf = ({ userid }: GlossaryEntry) => findAuthor(call.state, userid)[field]
      return answerPage(call, sent, (all) =>
        all
          .filter((entry) => beginsWith(nameOf(entry), sent.letter))
          .sort((a, b) => nameOf(a).localeCompare(nameOf(b)) || a.userid - b.userid),
      )
    },
  ),

  mod_glossary_get_entries_by_search: define(
    { ...ordered, query: text, fullsearch: flag },
    (call, sent) => {
      // Tags are stripped so that a query can't hit markup. A blank query matches everything.
      const matches = ({ concept, aliases, definition }: GlossaryEntry) =>
        [concept, ...aliases, sent.fullsearch ? definition.replace(/<[^>]*>/g, '') : ''].some(
          (words) => words.toLowerCase().includes(sent.query.trim().toLowerCase()),
        )
      return answerPage(call, sent, (all) => inOrder(all.filter(matches), sent.order))
    },
  ),
}
