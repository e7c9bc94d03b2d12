import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { SyncRun } from '@/core/background/sync-run'
import { isOnlineAttachment } from '@/core/files/attachments'
import { lookUp } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import { qxaModDataEventAutomSynced } from '../constants'
import { restoreValues } from '../contents'
import type { EditValue } from '../fields/types'
import { hasDigest, isGone, toVersion } from './find-sent'
import type { EntryKey, WaitingAction } from './offline'
import { findOwnVersion, readBack, type OwnVersion } from './own-versions'
import { sendAdd, sendEdit, type SiteEntry } from './send'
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
    if (entryid) {
      deleted = await sendChanges(replay, { ...key, entryid })
      const entry = { ...key, entryid, siteId: run.siteId }
      if (!deleted) await readBack(qx, entry).catch(ignore('read the entry back'))
    }
  } catch (failure) {
    // The screens have to learn the id of an added entry, even if its other actions failed.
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

/** Sends an entry that was added offline. Resolves with its id, or with nothing if the site refuses it. */
async function sendLocalEntry({ qx, run, warning }: Replay, key: EntryKey) {
  const { $qxaModDataOffline: offline } = qx
  const { siteId } = run
  let newId: number | undefined
  let reason = ''
  await run.send(offline.actions, await offline.actions.list({ ...key, action: 'add' }, siteId), {
    async send(add) {
      const values = await restoreValues(qx, add, siteId, { toSend: true })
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

/** Sends the waiting changes to an entry of the site. Resolves to whether the entry was deleted. */
async function sendChanges(replay: Replay, key: EntryKey): Promise<boolean> {
  const { qx, run, warning } = replay
  const { $qxaModData: databases, $qxaModDataOffline: offline } = qx
  const { siteId } = run
  const actions = await offline.getEntryActions(key, siteId)
  actions.sort((a, b) => a.timemodified - b.timemodified)
  // The entry is usually gone because of this deletion, whose answer was lost.
  if (actions.some(({ action }) => action === 'delete') && (await isGone(qx, key, siteId))) {
    for (const action of actions) await run.sent(offline.actions, action)
    return true
  }
  const { change, own } = await compareWithSite(replay, actions)
  if (change) {
    const text = warning(qx.$qxLang.instant('qxa.mod_data.warningsubmissionmodified'))
    for (const action of actions) await run.discard(offline.actions, action, text)
    return false
  }
  let isDeleted = false
  await run.send(offline.actions, actions, {
    lane: () => key.entryid,
    async send(record) {
      if (record.action === 'edit') {
        const values = await restoreValues(qx, record, siteId, { toSend: true })
        const site = await qx.$qxSitesManager.getSite(siteId)
        // If only the answer was lost, the edit is not sent again: a database that has closed would refuse it.
        const hasArrived = !!own && isSameJson(own, await site.asSent(await toVersion(values)))
        if (!hasArrived) await sendEdit(qx, { ...key, siteId }, values)
      } else if (record.action === 'delete') {
        await databases.deleteEntryOnline(key.entryid, siteId)
        isDeleted = true
      } else await databases.approveEntryOnline(key.entryid, record.action === 'approve', siteId)
    },
    warning: (_record, error) => warning(error),
  })
  return isDeleted
}

/** What has become of an entry on the site since the oldest of its sorted actions. */
async function compareWithSite({ qx, run }: Replay, actions: WaitingAction[]): Promise<Changes> {
  const [oldest] = actions
  if (!oldest) return {}
  const { siteId } = run
  const edit = actions.find(({ action }) => action === 'edit')
  const values = edit && (await restoreValues(qx, edit, siteId))
  const basedOn = actions.find((action) => action.basedOn)?.basedOn
  return findChanges(qx, { ...oldest, siteId }, basedOn, values)
}

interface Changes {
  /** What others have made of the entry. */
  change?: EntryRecord | 'gone'
  /** The version that the entry shows now, if it was this device that sent it. */
  own?: OwnVersion
}

/** What has become of an entry since it had the digest `basedOn`. */
export async function findChanges(
  qx: Services,
  target: SiteEntry,
  basedOn?: string,
  values: EditValue[] = [],
): Promise<Changes> {
  const { dataid, entryid, siteId } = target
  const how = { siteId, cache: 'never' } as const
  const entry = await lookUp(qx.$qxaModData.getEntry(dataid, entryid, how))
  if (!entry) return (await isGone(qx, target, siteId)) ? { change: 'gone' } : {}
  if (values.some((value) => keepsRemovedFile(value, entry))) return { change: entry }
  if (!basedOn || hasDigest(entry, basedOn)) return {}
  const own = await findOwnVersion(qx, entry, siteId)
  return own ? { own } : { change: entry }
}

/** Whether a value keeps a file that others have removed. Such a file could never be uploaded. */
export function keepsRemovedFile({ fieldid, files = [] }: EditValue, entry: EntryRecord): boolean {
  const onSite = entry.contents.find((content) => content.fieldid === fieldid)?.files ?? []
  return files
    .filter(isOnlineAttachment)
    .some((kept) => !onSite.some(({ filename }) => filename === kept.filename))
}
