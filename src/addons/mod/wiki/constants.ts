import type { CourseModule } from '@/core/components/course/types'
import type { SubwikiIds } from './ids'

export const qxaModWikiComponent = 'qxaModWiki'
export const qxaModWikiPageCreatedEvent = 'qxa_mod_wiki_page_created'
/** Seconds between two renewals of an edit lock. */
export const qxaModWikiRenewLockTimeout = 30

export const pageState = 'site.mod_wiki'
export const editState = 'site.mod_wiki-edit'

interface WikiParams extends Partial<SubwikiIds> {
  /** Absent when a link has opened the screen. */
  module?: CourseModule
  moduleid?: number
  courseid?: number
  pageid?: number
  /** Names a page that has no id yet. */
  pagetitle?: string
}

/** Needs `module` or `wikiid`. Without a page it shows the subwiki's first. */
export interface PageParams extends WikiParams {
  courseid: number
  action?: 'page' | 'map'
}

/** Without `pageid` the editor writes a new page, whose title `pagetitle` fixes. */
export interface EditParams extends WikiParams {
  section?: string
  /**
   * Whether the previous screen shows this page, at the latest once it is saved. A save then only goes back.
   */
  isShownBehind?: boolean
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModWikiPageCreatedEvent]: {
      siteid?: string
      pageid: number
      subwikiid: number
      pagetitle: string
    }
  }
}
