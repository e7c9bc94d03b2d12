import type { DatabaseRecord, Field, Templates } from '../../../src/addons/mod/data/wire.ts'
import { areaOf } from '../../areas.ts'
import type { CourseModule, SiteState } from '../../state.ts'

export type Settings = Templates &
  Pick<
    DatabaseRecord,
    'timeavailablefrom' | 'timeavailableto' | 'comments' | 'approval' | 'manageapproved'
  >

export interface Database {
  /** The module's `instance`. */
  id: number
  settings: Settings
  fields: Field[]
  /** How many entries a student owes, and how many before seeing those of others. */
  requiredentries: number
  requiredentriestoview: number
}

export interface Content {
  content: string | null
  content1?: string | null
}

export interface Entry {
  id: number
  dataid: number
  userid: number
  groupid: number
  timecreated: number
  timemodified: number
  approved: boolean
  /** By field id. */
  contents: Record<number, Content | undefined>
}

declare module '../../state.ts' {
  interface ActivityRecords {
    databases: Record<number, Database>
    dataEntries: Entry[]
    /** Ids are never given twice, not even after a deletion. */
    lastDataEntryId: number
  }
}

export function nextEntryId(state: SiteState): number {
  return ++state.lastDataEntryId
}

export function contentArea(module: CourseModule, entryId: number, field: Field): string {
  return areaOf('module', module.id, `mod_data/content/${entryId * 1000 + field.id}`)
}
