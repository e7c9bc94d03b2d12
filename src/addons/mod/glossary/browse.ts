import { searchList, standardLists, type EntryList, type StandardMode } from './lists'
import type { Entry } from './wire'

export type BrowseMode = StandardMode | 'search'

/** What the user has chosen to see. */
export interface Browsing {
  mode: BrowseMode
  /** Empty until a search is submitted. */
  query: string
}

export const modeLabels: Record<BrowseMode, string> = {
  search: 'qxa.mod_glossary.bysearch',
  letter_all: 'qxa.mod_glossary.byalphabet',
  cat_all: 'qxa.mod_glossary.bycategory',
  newest_first: 'qxa.mod_glossary.bynewestfirst',
  recently_updated: 'qxa.mod_glossary.byrecentlyupdated',
  author_all: 'qxa.mod_glossary.byauthor',
}

export function listOf({ mode, query }: Browsing): EntryList {
  return mode === 'search' ? searchList(query) : standardLists[mode]
}

/** Whether the user has chosen the search, but submitted no query yet, so that there is nothing to read. */
export function awaitsQuery({ mode, query }: Browsing): boolean {
  return mode === 'search' && !query
}

/** The key of an entry's row. It has the category, too: the list by category has an entry once for each. */
export function keyOf({ id, categoryname = '' }: Entry): string {
  return `${id}:${categoryname}`
}

export interface Section {
  divider?: string
  entries: Entry[]
}

/** Splits a list, in the site's order, wherever its mode has a divider. */
export function toSections(entries: Entry[], mode: BrowseMode): Section[] {
  const groupOf = (entry: Entry) => (mode === 'author_all' ? entry.userid : dividerOf(entry, mode))
  const sections: Section[] = []
  entries.forEach((entry, index) => {
    const continues = index > 0 && groupOf(entries[index - 1]) === groupOf(entry)
    if (continues) sections[sections.length - 1].entries.push(entry)
    else sections.push({ divider: dividerOf(entry, mode), entries: [entry] })
  })
  return sections
}

function dividerOf(entry: Entry, mode: BrowseMode): string | undefined {
  if (mode === 'letter_all') return [...entry.concept][0]?.toUpperCase()
  if (mode === 'cat_all') return entry.categoryname
  return mode === 'author_all' ? entry.userfullname : undefined
}
