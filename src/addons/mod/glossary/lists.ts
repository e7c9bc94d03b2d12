import { ucFirst } from '@/core/text/display'
import { qxaModGlossaryShowAllCategories } from './constants'

/** One order of a glossary's entries: the site's function for it, and that function's arguments. */
export interface EntryList {
  by: 'letter' | 'category' | 'date' | 'author' | 'search'
  /** The site's word for it, in a glossary's `browsemodes` and in the report of a view. */
  viewMode: string
  query?: string
  /** In the order that they have in the cache key. */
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

export function searchList(query: string): EntryList {
  const params = { fullsearch: 1, order: 'CONCEPT', sort: 'ASC' }
  return { by: 'search', viewMode: 'search', query, params }
}

/** The standard lists that a glossary offers, in the site's order. */
export function offeredModes(browsemodes: string[] = []): StandardMode[] {
  const modes = Object.keys(standardLists) as StandardMode[]
  return browsemodes.flatMap((name) => modes.filter((key) => standardLists[key].viewMode === name))
}

/** All pages of a list share it. */
export function listCacheKey(glossaryId: number, { by, params, query }: EntryList): string {
  const parts = [glossaryId, ...Object.values(params), ...(query ? [query] : [])]
  return `qxaModGlossary:entriesBy${ucFirst(by)}:${parts.join(':')}`
}
