import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  refuseForNewer,
  type CopyFiles,
  type Save,
  type Shown,
} from '@/core/components/course/activity/sync/save'
import { refuseWrite } from '@/core/util/failures'
import { deviceTime } from '@/core/util/times'
import { qxaModDataEventEntryChanged } from '../constants'
import { checkFields, encodeValues } from '../contents'
import type { EditValue } from '../fields/types'
import { digestOf } from './find-sent'
import { getEntryFieldFolder, sendKeyOf, type WaitingAction } from './offline'
import { readBack } from './own-versions'
import { Objection, sendAdd, sendEdit, type SiteEntry } from './send'
import { findChanges, keepsRemovedFile } from './sync-entry'
import type { Field } from '../wire'

/* The user's changes to an entry. Each is sent at once if it can be, and otherwise waits. */

export interface Target extends SiteEntry {
  courseid: number
  /**
   * The digest of the entry that the user has seen; by default the latest that was read. A save is refused if
   * the site has a newer entry, which then counts as seen: the next save replaces it.
   */
  seen?: string
  /** The waiting record that the form was filled from. */
  shown?: Shown<WaitingAction>
}

type Change = Pick<WaitingAction, 'action' | 'groupid' | 'replaced'> &
  Partial<Pick<WaitingAction, 'fields'>>

export interface FilledForm {
  fields: Field[]
  values: EditValue[]
}

/**
 * Adds an entry under the offline id of `target`. Resolves with the id that it has now, and rejects
 * with an `Objection` when a value is wrong or missing.
 */
export function addEntry(qx: Services, target: Target, form: FilledForm, groupid?: number) {
  const send = () => sendAdd(qx, target, form.values, groupid)
  return saveValues(qx, target, form, send, { action: 'add', groupid })
}

/** Edits an entry, or replaces the waiting addition of a new one. Settles like `addEntry`. */
export async function editEntry(qx: Services, target: Target, form: FilledForm) {
  const add = await findAction(qx, target, 'add')
  if (add) return addEntry(qx, target, form, add.groupid)
  if (target.entryid < 0) return qx.$qxLang.translateAndReject('qx.core.errorshownworkgone')
  const latest = await readLatest(qx, target)
  const seen = target.seen || (latest && digestOf(latest))
  // Leaves out fields whose files in the form include one that others have removed.
  const values = form.values.filter((value) => !latest || !keepsRemovedFile(value, latest))
  async function send() {
    await refuseIfChanged(qx, target, seen, values)
    return sendEdit(qx, target, values)
  }
  return saveValues(qx, { ...target, seen }, { ...form, values }, send, { action: 'edit' })
}

export async function deleteEntry(qx: Services, target: Target): Promise<void> {
  const { dataid, entryid, siteId } = target
  if (entryid < 0) {
    // A copy that a lost answer has left on the site stays: the list shows it too, and the user may
    // mean to remove only the duplicate.
    if (!(await takeBack(qx, target))) return rejectStaleId(qx)
  } else {
    const seen = await digestSeenEntry(qx, target)
    const save = {
      store: qx.$qxaModDataOffline.actions,
      replaces: { dataid, entryid },
      async send() {
        const change = await refuseIfChanged(qx, target, seen)
        if (change !== 'gone') await qx.$qxaModData.deleteEntryOnline(entryid, siteId)
      },
      async toRecord() {
        const actions = await qx.$qxaModDataOffline.getEntryActions(target, siteId)
        // If this deletion was stored before, its record has taken over the entry's other actions.
        const replaced = actions.flatMap((each) =>
          each.action === 'delete' ? (each.replaced ?? []) : [each],
        )
        return makeRecord(qx, target, { action: 'delete', replaced })
      },
    }
    await saveInOrder(qx, target, save)
  }
  // Updates the cached list, which would still offer the entry offline.
  if (entryid > 0) {
    await qx.$qxaModData.readFirstEntries(dataid, siteId).catch(ignore('read the entries back'))
  }
  announceChange(qx, target, { deleted: true })
}

/** Gives up a waiting edit at the user's request, or a new entry with all that waits for it. */
export async function discardValues(qx: Services, waiting: WaitingAction, siteId: string) {
  if (waiting.action === 'add') return deleteEntry(qx, { ...waiting, siteId })
  const { $qxaModDataOffline: offline, $qxaModDataSync: sync } = qx
  await sync.discard({ instance: waiting.dataid }, offline.actions, waiting)
}

/** Takes back a deletion that still waits, and lets the changes made before it wait again. */
export async function restoreEntry(qx: Services, target: Target): Promise<void> {
  if (await takeBack(qx, target, 'delete')) announceChange(qx, target)
}

/**
 * Approves or disapproves. It replaces a waiting opposite, and the two do not cancel out: the site may
 * have the opposite already, after a lost answer or behind a stale cache.
 */
export async function approveEntry(qx: Services, target: Target, approve: boolean): Promise<void> {
  const { dataid, entryid, siteId } = target
  const action: WaitingAction['action'] = approve ? 'approve' : 'disapprove'
  const seen = await digestSeenEntry(qx, target)
  const save = {
    store: qx.$qxaModDataOffline.actions,
    replaces: (['approve', 'disapprove'] as const).map((each) => ({
      dataid,
      entryid,
      action: each,
    })),
    waits: entryid < 0 ? ('always' as const) : undefined,
    async send() {
      await refuseIfChanged(qx, target, seen)
      await qx.$qxaModData.approveEntryOnline(entryid, approve, siteId)
    },
    async toRecord() {
      const exists = entryid > 0 || (await findAction(qx, target, 'add'))
      return exists ? makeRecord(qx, target, { action }) : rejectStaleId(qx)
    },
  }
  await qx.$qxaModDataSync.sendOrKeep({ instance: dataid }, save, siteId)
  announceChange(qx, target)
}

async function saveValues(
  qx: Services,
  target: Target,
  { fields, values }: FilledForm,
  send: () => Promise<number>,
  change: Change,
): Promise<number> {
  const { dataid, entryid, siteId } = target
  async function toRecord(copyFiles: CopyFiles): Promise<WaitingAction> {
    const fieldnotifications = await checkFields(qx, fields, values)
    if (fieldnotifications.length) return Promise.reject(new Objection({ fieldnotifications }))
    const contents = await encodeValues(values, (files, fieldId) =>
      files.length ? copyFiles(getEntryFieldFolder(target, fieldId), files) : 0,
    )
    return makeRecord(qx, target, { ...change, fields: contents })
  }
  const replaces = { dataid, entryid, action: change.action }
  const save = {
    store: qx.$qxaModDataOffline.actions,
    replaces,
    shown: target.shown,
    creates: change.action === 'add',
    key: sendKeyOf(target),
    send,
    toRecord,
  }
  const result = await saveInOrder(qx, target, save)
  const savedId = result.sent ? result.answer : entryid
  const moved = savedId === entryid ? {} : { offlineEntryId: entryid }
  const saved = { ...target, entryid: savedId }
  // The screens do not wait for the site's version of a new entry, which is in the lists already.
  if (result.sent && change.action === 'add') {
    const reading = qx.$qxaModDataSync.inTurn(dataid, siteId, () => readBack(qx, saved))
    void reading.catch(ignore('read the entry back'))
  }
  announceChange(qx, saved, moved)
  return savedId
}

/**
 * Saves a change at once, unless an edit of the entry waits. Then the change is stored as well, a new edit in
 * place of the old one, and a synchronisation sends all of it, unless somebody else has edited the entry.
 */
async function saveInOrder<A>(qx: Services, target: Target, save: Save<WaitingAction, A>) {
  const { $qxaModDataSync: sync } = qx
  const { dataid, entryid, siteId } = target
  const item = { instance: dataid }
  if (entryid < 0 || !(await findAction(qx, target, 'edit'))) {
    return sync.sendOrKeep(item, save, siteId)
  }
  const result = await sync.sendOrKeep(item, { ...save, waits: 'always' }, siteId)
  await sync.sync(item, { siteId, ignoreBlock: true }).catch(ignore('send the change at once'))
  return result
}

/** The waiting record of a change. It is based on the same version of the entry as an edit that waits. */
async function makeRecord(qx: Services, target: Target, change: Change): Promise<WaitingAction> {
  const { dataid, entryid, courseid, siteId } = target
  const actions = await qx.$qxaModDataOffline.getEntryActions(target, siteId)
  const edit = actions.find(({ fields }) => fields)
  const basedOn = edit ? edit.basedOn : await digestSeenEntry(qx, target)
  const timemodified = deviceTime()
  return { dataid, entryid, courseid, fields: false, timemodified, basedOn, ...change }
}

/** Rejects when others have changed the entry, and lets the screens show their version. */
async function refuseIfChanged(qx: Services, target: Target, seen?: string, values?: EditValue[]) {
  const { $qxLang: language } = qx
  const { change } = await findChanges(qx, target, seen, values)
  if (!change) return
  await qx.$qxaModDataSync.noteChange(target.siteId)
  if (change === 'gone') {
    // The entry is gone, so a deletion has nothing left to do.
    if (!values) return change
    announceChange(qx, target, { deleted: true })
    return refuseWrite(language.instant('qxa.mod_data.entrydeleted'))
  }
  announceChange(qx, target)
  const reason = language.instant('qxa.mod_data.warningsubmissionmodified')
  if (!values) return refuseWrite(reason)
  // The user is told of the newer version, so the next save replaces it.
  target.seen = digestOf(change)
  return refuseForNewer(qx, reason)
}

async function digestSeenEntry(qx: Services, target: Target) {
  if (target.seen || target.entryid < 0) return target.seen
  const latest = await readLatest(qx, target)
  return latest && digestOf(latest)
}

/** The latest version of the entry that the device has read. */
function readLatest({ $qxaModData: databases }: Services, { dataid, entryid, siteId }: Target) {
  return databases
    .getKnownEntry(dataid, entryid, siteId)
    .catch(ignore('read the entry that was changed'))
}

/** Tells the user that the entry was sent since the screen showed it: its offline id names nothing. */
function rejectStaleId(qx: Services): Promise<never> {
  return qx.$qxLang.translateAndReject('qxa.mod_data.errorsentmeanwhile')
}

function findAction(qx: Services, target: Target, action: WaitingAction['action']) {
  const { dataid, entryid, siteId } = target
  return qx.$qxaModDataOffline.actions.find({ dataid, entryid, action }, siteId)
}

/** Removes one of an entry's waiting actions, or all. Tells whether there was any, unsent. */
async function takeBack(qx: Services, target: Target, action?: WaitingAction['action']) {
  const { dataid, entryid, siteId } = target
  const { actions } = qx.$qxaModDataOffline
  const isTaken = await qx.$qxaModDataSync.inTurn(dataid, siteId, async () => {
    const found = await actions.list({ dataid, entryid, ...(action && { action }) }, siteId)
    for (const record of found) {
      // Stored before the removal, since their files are in a folder that goes with the last record.
      if (action) for (const earlier of record.replaced ?? []) await actions.put(earlier, siteId)
      await actions.remove(record, siteId)
    }
    return found.length > 0
  })
  if (isTaken) await qx.$qxaModDataSync.noteChange(target.siteId)
  return isTaken
}

function announceChange(
  qx: Services,
  { dataid, entryid, siteId }: Target,
  details: { deleted?: true; offlineEntryId?: number } = {},
) {
  const change = { dataId: dataid, entryId: entryid, siteId, ...details }
  qx.$qxEvents.trigger(qxaModDataEventEntryChanged, change)
}
