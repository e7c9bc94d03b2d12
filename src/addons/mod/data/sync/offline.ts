import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import type { StoredFiles } from '@/core/files/attachments'
import { escapeHTML } from '@/core/text/markup'
import type { ContentItem } from '../wire'

export const qxaModDataEntriesStore = 'qxa_mod_data_entry'

/** The folder of the files of waiting entries, below the site's folder. */
export const filesFolder = 'offlinedatabase'

export const actionsSchema: StoreSchema = {
  name: qxaModDataEntriesStore,
  keyPath: ['dataid', 'entryid', 'action'],
  indexes: [
    ...indexesOn('dataid', 'courseid', 'groupid', 'action', 'entryid', 'timemodified'),
    { name: 'dataAndEntry', keyPath: ['dataid', 'entryid'] },
  ],
}

export interface EntryKey {
  dataid: number
  /** For an entry that exists only on the device, minus the time of its addition in milliseconds. */
  entryid: number
}

export interface WaitingAction extends EntryKey {
  action: 'add' | 'edit' | 'delete' | 'approve' | 'disapprove'
  courseid: number
  /** Only for "add"; 0 for none. */
  groupid?: number
  /** For "add" and "edit". A list of files is the JSON text of its `StoredFiles`. */
  fields: ContentItem[] | false
  /** Milliseconds. */
  timemodified: number
  /**
   * The digest of the site's entry that the user saw. If it is missing, because that entry is not known, no
   * change on the site is a conflict.
   */
  basedOn?: string
  /** For "delete": the actions that wait again if the user takes the deletion back. */
  replaced?: WaitingAction[]
}

/** The key under which the journal has an entry. */
export const sendKeyOf = ({ dataid, entryid }: EntryKey) => `${dataid}#${entryid}`

const getDatabaseFolder = ({ dataid }: EntryKey) => `${filesFolder}/${dataid}`

/** The folder of one field's waiting files, below the site's. */
export function getEntryFieldFolder(entry: EntryKey, fieldId: number): string {
  return `${getDatabaseFolder(entry)}/${entry.entryid}_${fieldId}`
}

export function decodeValue({ value }: ContentItem): unknown {
  return value && typeof value === 'string' ? JSON.parse(value) : value
}

export function isStoredFiles(value: unknown): value is StoredFiles {
  return typeof value === 'object' && !!value && 'online' in value && 'offline' in value
}

/** An action's texts, without parts of dates and places. Only an editor's text has a format, and is HTML. */
const textsOf = ({ fields }: WaitingAction) => {
  const all = fields || []
  const isHtml = ({ fieldid }: ContentItem) =>
    all.some(
      (item) => item.fieldid === fieldid && item.subfield === 'content1' && decodeValue(item) === 1,
    )
  return all
    .filter(({ subfield }) => !subfield)
    .map((item) => {
      const value = decodeValue(item)
      return typeof value === 'string' && !isHtml(item) ? escapeHTML(value) : value
    })
}

const filesOf = (action: WaitingAction) =>
  (action.fields || []).flatMap((item) => {
    const files = decodeValue(item)
    const folder = getEntryFieldFolder(action, item.fieldid)
    return isStoredFiles(files) ? { folder, files } : []
  })

export class DataOffline {
  /** A database's actions share one folder, which is deleted with the last of them. */
  readonly actions: WaitingStore<WaitingAction>

  constructor(qx: Services) {
    this.actions = new WaitingStore<WaitingAction>(qx, actionsSchema, {
      folderOf: getDatabaseFolder,
      textsOf,
      filesOf,
    })
  }

  getEntryActions({ dataid, entryid }: EntryKey, siteId?: string): Promise<WaitingAction[]> {
    return this.actions.list({ dataid, entryid }, siteId)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModDataOffline: DataOffline
  }
}
