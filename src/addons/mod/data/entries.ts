import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isRefusal } from '@/core/util/failures'
import { applyValues, restoreValues } from './contents'
import type { Contents } from './fields/types'
import { digestOf } from './sync/find-sent'
import type { WaitingAction } from './sync/offline'
import type { DatabaseRecord, EntryRecord, Field } from './wire'

/** An entry as the screens show it: with what waits on the device, and its contents by field id. */
export interface Entry extends Omit<EntryRecord, 'contents'> {
  contents: Contents
  /** The digest of the site's version that the contents are based on, also those of a waiting edit. */
  seen?: string
  /** Whether the entry's deletion waits. */
  deleted?: boolean
}

/**
 * The record of an entry that exists only on the device, still without its values. It lists every field, as
 * the editor would fill in a missing one, such as with today's date.
 */
export function toLocalRecord(
  qx: Services,
  { approval, manageapproved }: DatabaseRecord,
  fields: Field[],
  { dataid, entryid, groupid = 0 }: WaitingAction,
): EntryRecord {
  const time = Math.floor(-entryid / 1000)
  return {
    id: entryid,
    dataid,
    groupid,
    userid: qx.$qxSite.getUserId() ?? 0,
    fullname: qx.$qxSite.getInfo()?.fullname ?? '',
    timecreated: time,
    timemodified: time,
    approved: !approval || manageapproved,
    canmanageentry: true,
    contents: fields.map(({ id }) => ({ fieldid: id, recordid: entryid })),
  }
}

/** Applies the actions that wait for this entry to a copy, since the site's answer is shared. */
export async function applyOfflineActions(
  qx: Services,
  record: EntryRecord,
  actions: WaitingAction[],
  fields: Field[],
): Promise<Entry> {
  const contents = Object.fromEntries(record.contents.map((content) => [content.fieldid, content]))
  const entry: Entry = { ...record, contents, ...(record.id > 0 && { seen: digestOf(record) }) }
  for (const waiting of actions.filter(({ entryid }) => entryid === record.id)) {
    if (waiting.fields) {
      entry.contents = applyValues(qx, entry.contents, fields, await restoreValues(qx, waiting))
      entry.seen = waiting.basedOn ?? entry.seen
    } else if (waiting.action === 'delete') entry.deleted = true
    else entry.approved = waiting.action === 'approve'
  }
  return entry
}

/**
 * One entry, from the site or from the device. Rejects when there is none. An editor needs the latest
 * version, or saving would undo what others have changed since.
 */
export async function readEntry(
  qx: Services,
  database: DatabaseRecord,
  fields: Field[],
  entryid: number,
  { isEditing = false } = {},
) {
  const actions = await qx.$qxaModDataOffline.getEntryActions({ dataid: database.id, entryid })
  const add = actions.find(({ action }) => action === 'add')
  const record =
    entryid > 0
      ? await readRecord(qx, database.id, entryid, isEditing)
      : add && toLocalRecord(qx, database, fields, add)
  if (!record) return Promise.reject()
  const entry = await applyOfflineActions(qx, record, actions, fields)
  const waiting = actions.find(({ fields }) => fields)
  return { entry, hasWaiting: actions.length > 0, waiting }
}

async function readRecord(
  { $qxaModData: databases }: Services,
  dataid: number,
  entryid: number,
  isEditing: boolean,
): Promise<EntryRecord> {
  if (!isEditing) return databases.getEntry(dataid, entryid)
  const readKnown = ignore('read an entry', () => databases.getKnownEntry(dataid, entryid))
  return databases
    .getEntry(dataid, entryid, { cache: 'never' })
    .catch((failure) => (isRefusal(failure) ? Promise.reject(failure) : readKnown(failure)))
}
