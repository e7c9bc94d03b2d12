/*
 * Replays stored database actions against the site, one database per item. The waiting actions are
 * listed to find the databases, and `work` then handles each in two rounds: entries with negative
 * offline ids, then those with ids of the site. Both rounds read the same offline store, which the
 * first may change, so their order matters.
 */
import type { SyncRun } from '@/core/background/sync-run'
import {
  ActivitySync,
  type Synced,
  type SyncItem,
} from '@/core/components/course/activity/sync/sync'
import { orNone } from '@/core/util/failures'
import { completeAll } from '@/core/util/promises'
import { qxaModDataComponent, qxaModDataEventAutomSynced, qxaModDataSyncTime } from '../constants'
import { filesFolder, type WaitingAction } from './offline'

/** Sends a database's waiting actions: the entries side by side, each entry's actions in order. */
export class DataSync extends ActivitySync<SyncItem> {
  override readonly component = qxaModDataComponent
  protected override readonly moduleName = 'data'
  protected override readonly filesFolder = filesFolder
  override readonly syncInterval = qxaModDataSyncTime

  idOf({ instance }: SyncItem): number {
    return instance
  }

  protected async waitingItems(siteId: string): Promise<SyncItem[]> {
    const actions = await this.qx.$qxaModDataOffline.actions.list({}, siteId)
    // Gives one item per action, so a database with three waiting actions is listed three times.
    return actions.map(({ dataid }) => ({ instance: dataid }))
  }

  protected async work({ instance: dataid }: SyncItem, run: SyncRun): Promise<void> {
    const { $qxaModData: databases, $qxaModDataOffline: offline, $qxApp: app } = this.qx
    const { siteId } = run
    const actions = await offline.actions.list({ dataid }, siteId)
    if (!actions.length) return
    // Checked after the empty list, so a database with nothing waiting resolves even offline.
    if (!app.isOnline()) return Promise.reject()
    const reading = databases.getDatabaseById(actions[0].courseid, dataid, { siteId })
    const { name } = await orNone<{ name: string }>(reading, { name: '' })
    const { syncEntry } = await import('./sync-entry')
    const replay = { qx: this.qx, run, warning: (why: string) => this.deletedWarning(name, why) }
    const send = (waiting: WaitingAction[]) => {
      // Several actions of one entry lead to a single `syncEntry` call: entry ids 5, 5, 7 become
      // 5, 7.
      const entryIds = [...new Set(waiting.map(({ entryid }) => entryid))]
      // Waits for all entries, even after a failure, with which the run then ends.
      return completeAll(entryIds.map((entryid) => syncEntry(replay, { dataid, entryid })))
    }
    // New entries first: their approvals move to the id on the site, where more actions may wait.
    const [added] = await Promise.allSettled([send(actions.filter(({ entryid }) => entryid < 0))])
    // Read again, since an approval stored under -3 may by now be stored under 120. The old list
    // would miss it.
    const left = await offline.actions.list({ dataid }, siteId)
    await send(left.filter(({ entryid }) => entryid > 0))
    // `allSettled` held this failure back so that existing entries are still sent. If the second
    // round fails too, its error is the one that ends the run.
    if (added.status === 'rejected') throw added.reason
  }

  protected override readAgain({ instance }: SyncItem, siteId: string) {
    return this.qx.$qxaModData.readFirstEntries(instance, siteId)
  }

  protected announce({ instance: dataid }: SyncItem, { siteId, warnings }: Synced) {
    this.qx.$qxEvents.trigger(qxaModDataEventAutomSynced, { siteid: siteId, dataid, warnings })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModDataSync: DataSync
  }
}
