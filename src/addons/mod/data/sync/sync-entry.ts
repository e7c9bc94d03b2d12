import type { Services } from '@/kernel/services'
import type { SyncRun } from '@/core/background/sync-run'
import { isOnlineAttachment } from '@/core/files/attachments'
import { isRefusal } from '@/core/util/failures'
import { qxaModDataEventAutomSynced } from '../constants'
import { restoreValues } from '../contents'
import type { EditValue } from '../fields/types'
import { hasValues, isGone } from './find-sent'
import type { EntryKey, WaitingAction } from './offline'
import { sendAdd, sendEdit } from './send'
import type { EntryRecord } from '../wire'

interface Replay {
  qx: Services
  run: SyncRun
  /** The warning that the database's offline data was deleted for this reason. */
  warning(reason: string): string
}

/** Sends what waits for one entry, and tells the screens what has become of the entry. */
export async function syncEntry(replay: Replay, key: EntryKey): Promise<void> {
  const { qx, run } = replay
  const isLocal = key.entryid < 0
  const entryid = isLocal ? await sendLocalEntry(replay, key) : key.entryid
  let deleted = !entryid
  try {
    if (entryid) deleted = await sendChanges(replay, { ...key, entryid })
  } catch (failure) {
    // An entry that was added has its new id even so.
    if (isLocal) await announce()
    throw failure
  }
  await announce()

  async function announce() {
    qx.$qxEvents.trigger(qxaModDataEventAutomSynced, {
      siteid: run.siteId,
      dataid: key.dataid,
      entryid: entryid ?? key.entryid,
      ...(isLocal && { offlineentryid: key.entryid }),
      warnings: await qx.$qxaModDataSync.getSyncWarnings(key.dataid, run.siteId),
      deleted,
    })
  }
}

/** Resolves with the entry's id on the site, or with nothing when the site has refused it. */
async function sendLocalEntry({ qx, run, warning }: Replay, key: EntryKey) {
  const { $qxaModDataOffline: offline } = qx
  const { siteId } = run
  let newId: number | undefined
  let reason = ''
  await run.send(offline.actions, await offline.actions.list({ ...key, action: 'add' }, siteId), {
    async send(add) {
      const values = await restoreValues(qx, add, siteId)
      newId = await sendAdd(qx, { ...key, siteId }, values, add.groupid)
    },
    warning: (_add, error) => warning((reason = error)),
  })
  // The other actions of an accepted entry have moved to its new id.
  for (const orphan of await offline.getEntryActions(key, siteId)) {
    if (orphan.action !== 'add') await run.discard(offline.actions, orphan, warning(reason))
  }
  return newId
}

/** Resolves to whether the entry was deleted. */
async function sendChanges(replay: Replay, key: EntryKey): Promise<boolean> {
  const { qx, run, warning } = replay
  const { $qxaModData: databases, $qxaModDataOffline: offline } = qx
  const { siteId } = run
  const actions = await offline.getEntryActions(key, siteId)
  actions.sort((a, b) => a.timemodified - b.timemodified)
  // Usually by this very deletion, whose answer was lost.
  if (actions.some(({ action }) => action === 'delete') && (await isGone(qx, key, siteId))) {
    for (const action of actions) await run.sent(offline.actions, action)
    return true
  }
  if (await hasChangedOnSite(replay, actions)) {
    const text = warning(qx.$qxLang.instant('qxa.mod_data.warningsubmissionmodified'))
    for (const action of actions) await run.discard(offline.actions, action, text)
    return false
  }
  let isDeleted = false
  await run.send(offline.actions, actions, {
    lane: () => key.entryid,
    async send(record) {
      if (record.action === 'edit') {
        await sendEdit(qx, { ...key, siteId }, await restoreValues(qx, record, siteId))
      } else if (record.action === 'delete') {
        await databases.deleteEntryOnline(key.entryid, siteId)
        isDeleted = true
      } else await databases.approveEntryOnline(key.entryid, record.action === 'approve', siteId)
    },
    warning: (_record, error) => warning(error),
  })
  return isDeleted
}

/** Whether somebody has changed or removed the entry since the oldest of its sorted actions. */
async function hasChangedOnSite({ qx, run }: Replay, actions: WaitingAction[]): Promise<boolean> {
  const { siteId } = run
  const oldest = actions.find(({ followsOwnChange }) => !followsOwnChange)
  if (!oldest) return false
  const entry = await qx.$qxaModData
    .getEntry(oldest.dataid, oldest.entryid, { siteId, cache: 'never' })
    .catch((failure) => (isRefusal(failure) ? undefined : Promise.reject(failure)))
  // Any other refusal of the read is no verdict on the work: the write decides.
  if (!entry) return isGone(qx, oldest, siteId)
  const edit = actions.find(({ action }) => action === 'edit')
  const values = edit && (await restoreValues(qx, edit, siteId))
  if (values?.some((value) => keepsRemovedFile(value, entry))) return true
  if (entry.timemodified < oldest.timemodified / 1000) return false
  // The change may be the waiting edit itself, whose answer was lost.
  return !values || !(await hasValues(qx, entry, values, siteId))
}

/** An edit of a stale copy can name a file that the site no longer has, and could never be sent. */
function keepsRemovedFile({ fieldid, files = [] }: EditValue, entry: EntryRecord): boolean {
  const onSite = entry.contents.find((content) => content.fieldid === fieldid)?.files ?? []
  return files
    .filter(isOnlineAttachment)
    .some((kept) => !onSite.some(({ filename }) => filename === kept.filename))
}
