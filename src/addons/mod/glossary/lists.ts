import { ucFirst } from '@/core/text/display'
import { qxaModGlossaryLimitEntriesNum, qxaModGlossaryShowAllCategories } from './constants'
import type { Entry, EntryPage } from './wire'

/** One order of a glossary's entries: the site's function for it, and that function's arguments. */
export interface EntryList {
  by: 'letter' | 'category' | 'date' | 'author' | 'search'
  /** The site's word for it, in a glossary's `browsemodes` and in the report of a view. */
  viewMode: string
  query?: string
  /** The function's parameters, in the order that they have in the cache key. */
  params: Record<string, string | number>
}

export const standardLists = {
  letter_all: { by: 'letter', viewMode: 'letter', params: { letter: 'ALL' } },
  cat_all: {
    by: 'category',
    viewMode: 'cat',
    params: { categoryid: qxaModGlossaryShowAllCategories },
  },
  newest_first: { by: 'date', viewMode: 'date', params: { order: 'CREATION', sort: 'DESC' } },
  recently_updated: { by: 'date', viewMode: 'date', params: { order: 'UPDATE', sort: 'DESC' } },
  author_all: {
    by: 'author',
    viewMode: 'author',
    params: { letter: 'ALL', field: 'LASTNAME', sort: 'ASC' },
  },
} satisfies Record<string, EntryList>

export type StandardMode = keyof typeof standardLists

/** Puts a new entry into a cached page of the alphabetical list, if its place is on that page. */
export const withEntryInOrder =
  (added: Entry) =>
  (page: EntryPage): EntryPage => {
    const { entries, count } = page
    const next = entries.findIndex(({ concept }) => concept.localeCompare(added.concept) > 0)
    const isLastPage = entries.length < qxaModGlossaryLimitEntriesNum
    const place = next < 0 && isLastPage ? entries.length : next
    return {
      ...page,
      count: count + 1,
      entries: place < 0 ? entries : entries.toSpliced(place, 0, added),
    }
  }

/** Like `withEntryInOrder`, for a list that begins with the newest entry. */
export const withNewestEntry =
  (added: Entry) =>
  (page: EntryPage): EntryPage => ({
    ...page,
    count: page.count + 1,
    entries: [added, ...page.entries],
  })

export function searchList(query: string): EntryList {
  const params = { fullsearch: 1, order: 'CONCEPT', sort: 'ASC' }
  return { by: 'search', viewMode: 'search', query, params }
}

/** The standard lists that a glossary offers, in the site's order. */
export function offeredModes(browsemodes: string[] = []): StandardMode[] {
  const modes = Object.keys(standardLists) as StandardMode[]
  return browsemodes.flatMap((name) => modes.filter((key) => standardLists[key].viewMode === name))
}

/** The cache key of a list, which all its pages share. */
export function listCacheKey(glossaryId: number, { by, params, query }: EntryList): string {
  const parts = [glossaryId, ...Object.values(params), ...(query ? [query] : [])]
  return `qxaModGlossary:entriesBy${ucFirst(by)}:${parts.join(':')}`
}
