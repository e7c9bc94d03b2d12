/*
 * Takes SCORM attempts kept on the device to the site. A scheduled run turns the device's records
 * into items, passes over blocked packages, and has work look at the site's attempts before an
 * AttemptSender gets the store; the outcome then goes out as an event. While a package is being
 * played, sendPlayed sends one attempt by a shorter way that announces nothing here. Both ways use
 * the store of one package on one site.
 */
import { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { isRefusal, lookUp, textOfFailure } from '@/core/util/failures'
import { withoutDeleted } from '../attempts'
import type { Scorm, ScoTrack } from '../types'
import { AttemptSender } from './attempt-sender'
import {
  qxaModScormComponent,
  qxaModScormEventAutomSynced,
  qxaModScormSyncTime,
} from '../constants'

export interface ScormItem {
  instance: number
  courseid: number
}

interface Outcome {
  /** Whether the site now counts more attempts, or its last one has become complete. */
  attemptFinished: boolean
}

export class ScormSync extends ActivitySync<ScormItem, Outcome> {
  override readonly component = qxaModScormComponent
  protected override readonly moduleName = 'scorm'
  override readonly syncInterval = qxaModScormSyncTime

  idOf({ instance }: ScormItem): number {
    return instance
  }

  /**
   * Sends what the device has of the attempt that is being played, while the player blocks synchronisations.
   * `unkept` is what the device had no room for.
   */
  sendPlayed(scorm: Scorm, attempt: number, siteId: string, unkept: ScoTrack[] = []) {
    return this.inTurn(scorm.id, siteId, async () => {
      const store = await this.qx.$qxaModScormOffline.open(scorm.id, siteId)
      // The callback does nothing and the run is not read afterwards: unlike work, this method
      // neither refreshes the downloaded data nor announces an outcome.
      const run = new SyncRun(this.qx, siteId, async () => {})
      const sender = new AttemptSender(this.qx, scorm, store, run)
      return unkept.length ? sender.sendUnkept(attempt, unkept) : sender.sendPlayed(attempt)
    })
  }

  /** Unlike other activities, this skips a package in play, and also announces runs that changed nothing. */
  protected override async syncScheduled(item: ScormItem, siteId: string): Promise<void> {
    if (await this.qx.$qxSyncBlock.isBlockedAnywhere(this.component, item.instance, siteId)) return
    // The site id is added to the result because announce takes both from one object. If the sync
    // throws, nothing is announced.
    this.announce(item, { ...(await this.sync(item, { siteId })), siteId })
  }

  protected async waitingItems(siteId: string): Promise<ScormItem[]> {
    const records = await this.qx.$qxaModScormOffline.getAllAttempts(siteId)
    return records.map(({ scormid, courseid }) => ({ instance: scormid, courseid }))
  }

  protected async work(item: ScormItem, run: SyncRun): Promise<Outcome> {
    const { $qxaModScorm: scorms } = this.qx
    const { instance: id, courseid } = item
    const { siteId } = run
    const fresh = { siteId, cache: 'never' } as const
    const store = await this.qx.$qxaModScormOffline.open(id, siteId)
    // Comes before the attempts are read, so that what it removes is not taken for waiting work.
    // It counts as a change even if no attempt is left to send.
    if (await store.deleteSent()) run.changed()
    const [first] = await store.getAttempts()
    if (!first) return { attemptFinished: false }
    const waiting = store.placeOf(first.attempt)
    const reading = scorms.getScormById(courseid, id, { siteId, cache: 'fallback' })
    const scorm = await this.findActivity(reading, run, courseid, waiting)
    // Asks even if the package has closed, since the site may take what was done before.
    const online = await scorms
      .getOnlineAttemptCount(id, fresh)
      .catch((failure) =>
        isRefusal(failure)
          ? this.holdBack(textOfFailure(failure), run, courseid, waiting)
          : Promise.reject(failure),
      )
    const numbers = await scorms.findOnlineAttempts(id, online, fresh)
    const last = { number: numbers.at(-1) ?? 0, offline: false }
    // With no online attempt the number is 0 and nothing is asked. An answer that is not clearly
    // true counts as not incomplete, so it cannot make the attempt look newly finished below.
    const wasIncomplete =
      last.number > 0 && !!(await lookUp(scorms.isAttemptIncomplete(id, last, fresh)))
    const sender = new AttemptSender(this.qx, withoutDeleted(scorm, numbers), store, run)
    await sender.sendAll(last.number, wasIncomplete, (reason, attempt) =>
      this.warnOfWaiting(reason, run, courseid, store.placeOf(attempt)),
    )
    if (!run.updated) return { attemptFinished: false }

    await lookUp(this.qx.$qxaModScormPrefetchHandler.downloadWSData(scorm, siteId))
    // Compares with the count from before sending: 2 then and 3 now means finished. With 2 both
    // times, attempt 2 must have been incomplete before and now give exactly false; an undefined
    // answer is not enough.
    const attemptFinished =
      (await scorms.getOnlineAttemptCount(id, { siteId })) > online ||
      (wasIncomplete && (await lookUp(scorms.isAttemptIncomplete(id, last, { siteId }))) === false)
    return { attemptFinished }
  }

  protected announce({ instance }: ScormItem, synced: Synced<Outcome>) {
    const { siteId: siteid, attemptFinished = false, warnings } = synced
    const data = { siteid, scormid: instance, attemptFinished, warnings }
    this.qx.$qxEvents.trigger(qxaModScormEventAutomSynced, data)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModScormSync: ScormSync
  }
}
