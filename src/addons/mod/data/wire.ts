import type { SiteFile } from '../../../core/sites/wire.ts'

export interface Templates {
  listtemplateheader?: string | null
  listtemplate?: string | null
  listtemplatefooter?: string | null
  singletemplate?: string | null
  addtemplate?: string | null
  asearchtemplate?: string | null
  csstemplate?: string | null
}

export interface DatabaseRecord extends Templates {
  id: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: SiteFile[]
  timemodified?: number
  /** Seconds; 0 for no limit. */
  timeavailablefrom: number
  timeavailableto: number
  comments: boolean
  approval: boolean
  /** Whether authors may still change their entries once these are approved. */
  manageapproved: boolean
}

export interface AccessInformation {
  timeavailable: boolean
  canaddentry: boolean
  canmanageentries: boolean
  canapprove: boolean
  entrieslefttoview?: number
  entrieslefttoadd?: number
}

export interface Field {
  id: number
  dataid: number
  type: string
  name: string
  required: boolean
  /** The options of a choice, one a line; the width of a picture. */
  param1?: string | null
  /** The height of a picture. */
  param2?: string | null
  /** The largest size of a file, in bytes. */
  param3?: string | null
}

export interface ContentRecord {
  fieldid: number
  recordid: number
  content?: string | null
  content1?: string | null
  files?: SiteFile[]
}

export interface EntryRecord {
  id: number
  userid: number
  groupid: number
  dataid: number
  /** Seconds. */
  timecreated: number
  timemodified: number
  approved: boolean
  canmanageentry: boolean
  fullname: string
  contents: ContentRecord[]
}

export interface EntriesPage {
  entries: EntryRecord[]
  totalcount: number
}

/** One value of a field on its way to the site. `value` is JSON text, unless it is empty, 0 or false. */
export interface ContentItem {
  fieldid: number
  subfield: string
  value: string | number | boolean
}

/** One criterion of an advanced search. `value` is JSON text. */
export interface Criterion {
  name: string
  value: string
}

export interface FieldNotification {
  fieldname: string
  notification: string
}

/** Why the site did not take an entry. This comes in an ordinary answer, and not as a failure. */
export interface Notifications {
  fieldnotifications?: FieldNotification[]
  generalnotifications?: string[]
}

/** What entries are sorted by, besides the id of a field. */
export const sortKeys = {
  timeadded: '0',
  timemodified: '-4',
  authorfirstname: '-1',
  authorlastname: '-2',
  approved: '-3',
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_data_get_databases_by_courses: { databases: DatabaseRecord[] }
    mod_data_get_data_access_information: AccessInformation
    mod_data_get_fields: { fields: Field[] }
    mod_data_get_entries: EntriesPage
    mod_data_search_entries: EntriesPage
    mod_data_get_entry: { entry: EntryRecord }
    mod_data_add_entry: Notifications & { newentryid?: number }
    mod_data_update_entry: Notifications & { updated?: boolean }
    mod_data_delete_entry: { status: boolean }
    mod_data_approve_entry: { status: boolean }
    mod_data_view_database: { status: boolean }
  }
}
