import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { KeepFiles } from '@/core/components/course/activity/sync/save'
import { qxaModDataEventEntryChanged } from '../constants'
import { checkFields, encodeValues } from '../contents'
import type { EditValue } from '../fields/types'
import { getEntryFieldFolder, type WaitingAction } from './offline'
import { Objection, sendAdd, sendEdit, sendKeyOf, type SiteEntry } from './send'
import type { Field } from '../wire'

/* The user's changes to an entry. Each is sent at once if it can be, and otherwise waits. */

export interface Target extends SiteEntry {
  courseid: number
}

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
  return saveValues(qx, target, form, send, { ...recordOf(target, 'add'), groupid })
}

/** Settles like `addEntry`. An entry that exists only on the device is still to be added. */
export async function editEntry(qx: Services, target: Target, form: FilledForm) {
  const add = await findAction(qx, target, 'add')
  if (add) return addEntry(qx, target, form, add.groupid)
  const send = () => sendEdit(qx, target, form.values)
  return saveValues(qx, target, form, send, recordOf(target, 'edit'))
}

export async function deleteEntry(qx: Services, target: Target): Promise<void> {
  const { dataid, entryid, siteId } = target
  if (entryid < 0) {
    // A copy that a lost answer has left on the site stays: the list shows it too, and the user may
    // mean to remove only the duplicate.
    if (!(await takeBack(qx, target))) return rejectStaleId(qx)
  } else {
    const save = {
      store: qx.$qxaModDataOffline.actions,
      replaces: { dataid, entryid },
      send: () => qx.$qxaModData.deleteEntryOnline(entryid, siteId),
      keep: () => recordOf(target, 'delete'),
    }
    await qx.$qxaModDataSync.sendOrKeep({ instance: dataid }, save, siteId)
  }
  await announceChange(qx, target, { deleted: true })
}

/** Takes back a deletion that still waits. */
export async function restoreEntry(qx: Services, target: Target): Promise<void> {
  if (await takeBack(qx, target, 'delete')) await announceChange(qx, target)
}

/**
 * Approves or disapproves. It replaces a waiting opposite, and the two do not cancel out: the site may
 * have the opposite already, after a lost answer or behind a stale cache.
 */
export async function approveEntry(qx: Services, target: Target, approve: boolean): Promise<void> {
  const { dataid, entryid, siteId } = target
  const action: WaitingAction['action'] = approve ? 'approve' : 'disapprove'
  const opposite = await findAction(qx, target, approve ? 'disapprove' : 'approve')
  const save = {
    store: qx.$qxaModDataOffline.actions,
    replaces: { dataid, entryid, action: opposite?.action ?? action },
    waits: entryid < 0 ? ('always' as const) : undefined,
    send: () => qx.$qxaModData.approveEntryOnline(entryid, approve, siteId),
    async keep() {
      const exists = entryid > 0 || (await findAction(qx, target, 'add'))
      return exists ? recordOf(target, action) : rejectStaleId(qx)
    },
  }
  await qx.$qxaModDataSync.sendOrKeep({ instance: dataid }, save, siteId)
  await announceChange(qx, target)
}

async function saveValues(
  qx: Services,
  target: Target,
  { fields, values }: FilledForm,
  send: () => Promise<number>,
  record: WaitingAction,
): Promise<number> {
  const { dataid, entryid, siteId } = target
  async function keep(keepFiles: KeepFiles): Promise<WaitingAction> {
    const fieldnotifications = await checkFields(qx, fields, values)
    if (fieldnotifications.length) return Promise.reject(new Objection({ fieldnotifications }))
    const contents = await encodeValues(values, (files, fieldId) =>
      files.length ? keepFiles(getEntryFieldFolder(target, fieldId), files) : 0,
    )
    return { ...record, fields: contents }
  }
  const replaces = { dataid, entryid, action: record.action }
  const save = {
    store: qx.$qxaModDataOffline.actions,
    replaces,
    key: sendKeyOf(target),
    send,
    keep,
  }
  const result = await qx.$qxaModDataSync.sendOrKeep({ instance: dataid }, save, siteId)
  const savedId = result.sent ? result.answer : entryid
  const moved = savedId === entryid ? {} : { offlineEntryId: entryid }
  await announceChange(qx, { ...target, entryid: savedId }, moved)
  return savedId
}

function recordOf(
  { dataid, entryid, courseid }: Target,
  action: WaitingAction['action'],
): WaitingAction {
  return { dataid, entryid, courseid, action, fields: false, timemodified: Date.now() }
}

/** A synchronisation has sent the entry since the screen showed it, so its offline id names nothing. */
function rejectStaleId(qx: Services): Promise<never> {
  return qx.$qxLang.translateAndReject('qxa.mod_data.errorsentmeanwhile')
}

function findAction(qx: Services, target: Target, action: WaitingAction['action']) {
  const { dataid, entryid, siteId } = target
  return qx.$qxaModDataOffline.actions.find({ dataid, entryid, action }, siteId)
}

/** Removes one of an entry's waiting actions, or all. Tells whether there was any, unsent. */
function takeBack(qx: Services, target: Target, action?: WaitingAction['action']) {
  const { dataid, entryid, siteId } = target
  const { actions } = qx.$qxaModDataOffline
  return qx.$qxaModDataSync.inTurn(dataid, siteId, async () => {
    const found = await actions.list({ dataid, entryid, ...(action && { action }) }, siteId)
    for (const record of found) await actions.remove(record, siteId)
    return found.length > 0
  })
}

async function announceChange(
  qx: Services,
  { dataid, entryid, siteId }: Target,
  details: { deleted?: true; offlineEntryId?: number } = {},
) {
  const { $qxaModData: databases } = qx
  await Promise.all([
    databases.invalidateEntryData(dataid, entryid, siteId),
    databases.invalidateEntriesData(dataid, siteId),
  ]).catch(ignore('invalidate the entry'))
  const change = { dataId: dataid, entryId: entryid, siteId, ...details }
  qx.$qxEvents.trigger(qxaModDataEventEntryChanged, change)
}
