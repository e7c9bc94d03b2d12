import type { ActivityParams } from '@/core/components/course/activity/use-activity'

export const qxaModDataComponent = 'qxaModData'
export const qxaModDataPerPage = 25
export const qxaModDataSyncTime = 300000
export const qxaModDataEventEntryChanged = 'qxa-mod_data_entry_changed'
export const qxaModDataEventAutomSynced = 'qxa_mod_data_autom_synced'

export const entryState = 'site.mod_data-entry'
export const editState = 'site.mod_data-edit'

/** The parameters of all three screens. */
export interface DataParams extends ActivityParams {
  moduleid?: number
  group?: number
  /** Negative for an entry that exists only on the device. Without one, the editor adds an entry. */
  entryid?: number
  /** The entry's position in its group, from 1. It takes precedence over `entryid`. */
  page?: number
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModDataEventEntryChanged]: {
      dataId: number
      entryId: number
      /** The id under which the entry waited, when a save has just sent it. */
      offlineEntryId?: number
      siteId: string
      deleted?: boolean
    }
    /** With an `entryid` after each entry; without one after a scheduled run that changed anything. */
    [qxaModDataEventAutomSynced]: {
      siteid: string
      dataid: number
      warnings: string[]
      entryid?: number
      offlineentryid?: number
      deleted?: boolean
    }
  }
}
