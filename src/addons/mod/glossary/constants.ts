import type { CourseModule } from '@/core/components/course/types'
import type { WaitingEntry } from './sync/offline'
import type { GlossaryRecord } from './wire'

export const qxaModGlossaryComponent = 'qxaModGlossary'
export const qxaModGlossaryLimitEntriesNum = 25
export const qxaModGlossaryLimitCategoriesNum = 20
export const qxaModGlossaryShowAllCategories = 0
export const qxaModGlossarySyncTime = 300000

export const entryState = 'site.mod_glossary-entry'
export const editState = 'site.mod_glossary-edit'

export interface EntryParams {
  cid?: number
  entryid: number
}

export interface EditParams {
  module: CourseModule
  courseid: number
  cmid: number
  glossaryid: number
  glossary?: GlossaryRecord
  /** The waiting entry to edit. */
  entry?: WaitingEntry
}

/** The user's own entry was sent or stored. */
export const qxaModGlossaryAddEntryEvent = 'qxa-mod_glossary_add_entry'
/** The periodic task has sent or given up waiting entries. Listeners rely on this spelling. */
export const qxaModGlossaryAutomSyncedEvent = 'qxa-mod_glossar_autom_synced'

declare module '@/core/events' {
  interface EventMap {
    [qxaModGlossaryAddEntryEvent]: {
      glossaryid: number
      cmid: number
      /** It has an `id` when the site has taken it. */
      entry: { concept: string; text: string; glossaryid: number; definition: string; id?: number }
    }
    [qxaModGlossaryAutomSyncedEvent]: {
      siteid: string
      glossaryid: number
      userid: number
      warnings: string[]
    }
  }
}
