import type { SiteFile } from '../../../core/sites/wire.ts'

export interface WikiRecord {
  id: number
  coursemodule: number
  course: number
  title?: string
  intro?: string
  introfiles?: SiteFile[]
  firstpagetitle: string
}

/** The pages of everybody, of one group, of one user, or of one user within a group. */
export interface Subwiki {
  /** 0 or below until the first page creates it. Such ids are not unique. */
  id: number
  wikiid: number
  /** 0 for none. */
  groupid: number
  userid: number
  canedit?: boolean
}

/** Sites send these ids as numbers or as text; the service makes them numbers. */
export type WithRawIds<T> = {
  [Name in keyof T]: Name extends 'id' | 'wikiid' | 'subwikiid' | 'groupid' | 'userid'
    ? number | string
    : T[Name]
}

export interface ListedPage {
  id: number
  title: string
  subwikiid: number
  firstpage: boolean
  /** Seconds. */
  timemodified: number
  /** Bytes. */
  contentsize?: number
}

export interface PageContents {
  id: number
  wikiid: number
  subwikiid: number
  groupid: number
  userid: number
  title: string
  /** The rendered HTML. */
  cachedcontent: string
  caneditpage: boolean
}

/** The source of a page or of one section. A lock renewal may bring no `content`. */
export interface PageSection {
  content?: string
  version?: number
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_wiki_get_wikis_by_courses: { wikis: WikiRecord[] }
    mod_wiki_get_subwikis: { subwikis: WithRawIds<Subwiki>[] }
    mod_wiki_get_subwiki_pages: { pages: WithRawIds<ListedPage>[] }
    mod_wiki_get_subwiki_files: { files: SiteFile[] }
    mod_wiki_get_page_contents: { page: WithRawIds<PageContents> }
    mod_wiki_get_page_for_editing: { pagesection?: PageSection }
    mod_wiki_edit_page: { pageid?: number }
    mod_wiki_new_page: { pageid?: number }
    mod_wiki_view_wiki: { status: boolean }
    mod_wiki_view_page: { status: boolean }
  }
}
