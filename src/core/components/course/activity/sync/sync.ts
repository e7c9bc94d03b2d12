import { ignore } from '@/kernel/log'
import type { RecordPlace } from '@/core/background/record-version'
import type { SyncRun } from '@/core/background/sync-run'
import { Synchroniser, type SyncItemId, type SyncResult } from '@/core/background/synchroniser'
import type { WaitingStore } from '@/core/background/waiting-store'
import { forDisplay, lookUp } from '@/core/util/failures'
import { completeAll } from '@/core/util/promises'
import { Journal } from './journal'
import { sendOrKeep, type Save, type SaveResult, type TakeTurn } from './save'
import { OnceOnlySender, type OnceOnly } from './send-once'
import { WaitingFiles } from './waiting-files'

/** Milliseconds for which notes of sent work are kept: an open form may still send its work again. */
const retryTime = 86_400_000

/** What is synchronised as one: an activity, or a part of it such as one discussion. */
export interface SyncItem {
  /** The activity's own id. */
  instance: number
}

export interface SyncRequest {
  siteId?: string
  /** Whether a user is there to answer a question, such as for a password. */
  mayAsk?: boolean
  /** Synchronises the item even if it is blocked. For the screen that blocks it. */
  ignoreBlock?: boolean
}

/** The result of a run that sent or gave up something. If it then failed, `Extra` is what it had reported. */
export type Synced<Extra = object> = SyncResult & Partial<Extra> & { siteId: string }

interface Change<Item, Extra> {
  item: Item
  synced: Synced<Extra>
}

export const qxCoreEventActivitySynced = 'qx_activity_synced'

declare module '@/core/events' {
  interface EventMap {
    /** A run has sent or given up something, in any window. */
    [qxCoreEventActivitySynced]: Change<SyncItem, object> & { component: string }
  }
}

/**
 * Sends what waits on the device for one type of activity. A subclass names its `component` and
 * `moduleName`, and tells what waits and how it is sent; `work` may add `Extra` to the result.
 */
export abstract class ActivitySync<Item extends SyncItem, Extra = object> extends Synchroniser {
  /** The folder, below the site's, that holds the files of all waiting work and nothing else. */
  protected readonly filesFolder?: string
  #onceOnlySender?: OnceOnlySender

  abstract idOf(item: Item): SyncItemId

  /** The items of a site that have waiting work. It may name an item twice. */
  protected abstract waitingItems(siteId: string): Promise<Item[]>

  /**
   * Sends an item's work, usually with `run.send`. It is called even if nothing waits. The listeners
   * get what it resolves with or, after a failure, what it last passed to `report`.
   */
  protected abstract work(
    item: Item,
    run: SyncRun,
    mayAsk: boolean,
    report: (extra: Extra) => void,
  ): Promise<Extra | void>

  /** Reads the lists again in which sent work appears, so that the user also finds it there offline. */
  protected readAgain?(item: Item, siteId: string): Promise<unknown>

  /** Triggers the activity's own event for a scheduled synchronisation. */
  protected abstract announce(item: Item, synced: Synced<Extra>): void

  /** Triggers the event for a synchronisation that a screen started. Our own screens use `onSynced`. */
  protected announceManual?(item: Item, synced: Synced<Extra>): void

  /**
   * The id under which an item's warnings are stored until a screen shows them. For an item that can be
   * deleted on the site, such as a discussion, use one whose screen remains.
   */
  warningsIdOf(item: Item): SyncItemId {
    return this.idOf(item)
  }

  /** Synchronises one item now, or joins its running synchronisation. */
  sync(item: Item, request: SyncRequest = {}): Promise<SyncResult & Partial<Extra>> {
    return this.#sync(item, request, false)
  }

  /** The periodic task: every item that is due, on one site or on all. */
  syncAll(onlySiteId?: string, { ignoreInterval = false } = {}): Promise<void> {
    return this.onEachSite(onlySiteId, async (siteId) => {
      const syncIfDue = (item: Item) => {
        const sync = () => this.syncScheduled(item, siteId)
        return this.ifNeeded(this.idOf(item), siteId, sync, ignoreInterval)
      }
      const waiting = await this.listWaiting(siteId)
      if (waiting.length) await this.qx.$qxSitesManager.refreshOnce(siteId)
      await completeAll(waiting.map(syncIfDue))
      await this.#clearLeftovers(siteId).catch(ignore('clear the leftovers of sent work'))
    })
  }

  /** Synchronises an item in the background. `syncAll` calls it for each item that is due. */
  protected async syncScheduled(item: Item, siteId: string): Promise<void> {
    await this.#sync(item, { siteId }, true)
  }

  /** The items that have waiting work, each once. */
  async listWaiting(siteId = this.#currentSiteId): Promise<Item[]> {
    const items = await this.waitingItems(siteId)
    return [...new Map(items.map((item) => [this.idOf(item), item])).values()]
  }

  /** Listens to every run, in any window, that sent or gave up something. Returns a function that stops listening. */
  onSynced(listener: (change: Change<Item, Extra>) => void): () => void {
    const observer = this.qx.$qxEvents.on(qxCoreEventActivitySynced, ({ component, ...change }) => {
      if (component === this.component) listener(change as Change<Item, Extra>)
    })
    return () => observer.off()
  }

  /**
   * Saves the user's work: sends it, or keeps it on the device when the site cannot be reached. It takes
   * turns with the item's synchronisation, but is in the write-ahead log at once. A refusal rejects with the
   * site's message, unless the work was already kept because the site was silent.
   */
  async sendOrKeep<R extends object, A>(
    item: Item,
    save: Save<R, A>,
    siteId = this.#currentSiteId,
  ): Promise<SaveResult<A>> {
    const { qx } = this
    const context = { qx, siteId, files: this.files(siteId), onceOnly: this.#onceOnly }
    const takeTurn: TakeTurn = async (work) => {
      const mustWait = await this.#mustFollow(item, save, siteId)
      return this.inTurn(this.idOf(item), siteId, () => work(mustWait))
    }
    const kept = Promise.withResolvers<{ sent: false }>()
    const run = () => sendOrKeep(context, save, takeTurn, () => kept.resolve({ sent: false }))
    const saving = navigator.locks.request(this.#savesLock(siteId), { mode: 'shared' }, run)
    const tell = <T>(result: T) => {
      this.qx.$qxChanges.tell(siteId, [this.component])
      return result
    }
    const told = saving.then(tell, async (refusal) => {
      // The reason may be something newer on the site, so the screens load again to show it.
      await this.noteChange(siteId)
      throw refusal
    })
    return Promise.race([told, kept.promise.then(tell)])
  }

  /**
   * Wraps a write that must not arrive twice, in `sendOrKeep` and in `work` alike. After an attempt
   * whose outcome is unknown it first looks whether the site has the work already.
   */
  sendOnce<A extends NonNullable<unknown>, V, P = void, M = unknown>(
    write: OnceOnly<A, V, P, M>,
    siteId = this.#currentSiteId,
  ): Promise<A> {
    return this.#onceOnly.send(write, siteId)
  }

  /** Whether a write of `sendOnce` may have reached the site, although no answer said so. */
  isUnconfirmed(key: string, siteId = this.#currentSiteId): Promise<boolean> {
    return this.#onceOnly.isUnconfirmed(key, siteId)
  }

  /**
   * Deletes a waiting record and its files at the user's request. Rejects when another window has changed or sent
   * it since it was `shown`.
   */
  async discard<R extends object>(item: Item, store: WaitingStore<R>, shown: R): Promise<void> {
    const siteId = this.#currentSiteId
    await this.inTurn(this.idOf(item), siteId, async () => {
      if (await store.removeUnchanged(shown, siteId)) return
      const hasOther = await store.reread(shown, siteId)
      const reason = hasOther ? 'errorotherworkwaits' : 'errorshownworkgone'
      return this.qx.$qxLang.translateAndReject(`qx.core.${reason}`)
    })
    await this.noteChange(siteId)
  }

  /** The attachments of waiting records: `work` uploads them, an editor restores them. */
  files(siteId = this.#currentSiteId): WaitingFiles {
    return new WaitingFiles(this.qx, this.component, siteId)
  }

  /** What this device has sent. */
  async journal(siteId = this.#currentSiteId): Promise<Journal> {
    return new Journal(await this.qx.$qxSitesManager.getSite(siteId), this.component)
  }

  /**
   * Reads the activity's record, without which the work cannot be sent. A site lists no activity that is
   * deleted or hidden, or whose course the user has left: the work then keeps waiting, and the user is told.
   */
  protected async findActivity<T>(
    reading: Promise<T>,
    run: SyncRun,
    courseId: number,
    waiting: RecordPlace,
  ): Promise<T> {
    const activity = await lookUp(reading)
    if (activity) return activity
    const reason = this.qx.$qxLang.instant('qx.core.erroractivitynotlisted')
    return this.holdBack(reason, run, courseId, waiting)
  }

  /** Tells the user why work keeps waiting, and ends the run. */
  protected async holdBack(
    reason: string,
    run: SyncRun,
    courseId: number,
    waiting: RecordPlace,
  ): Promise<never> {
    await this.warnOfWaiting(reason, run, courseId, waiting)
    return Promise.reject()
  }

  /** Like `holdBack`, for a run that goes on with other work. */
  protected async warnOfWaiting(
    reason: string,
    run: SyncRun,
    courseId: number,
    waiting: RecordPlace,
  ): Promise<void> {
    const reading = this.qx.$qxCourses.getUserCourse(courseId, true, run.siteId)
    const course = await forDisplay('name the course', reading)
    const names = [this.translatedModuleName(), course?.fullname]
    const params = { name: names.filter(Boolean).join(', '), reason }
    await run.warn(this.qx.$qxLang.instant('qx.core.warningworkwaits', params), waiting)
  }

  async #sync(item: Item, request: SyncRequest, isScheduled: boolean) {
    const { siteId = this.#currentSiteId, mayAsk = false, ignoreBlock } = request
    let extra: Partial<Extra> = {}
    const report = (reported: Extra) => void (extra = reported)
    const work = async (run: SyncRun) =>
      (extra = (await this.work(item, run, mayAsk, report)) ?? extra)
    const onUpdated = async (result: SyncResult) => {
      await this.noteChange(siteId)
      const synced = { ...extra, ...result, siteId }
      const { component } = this
      this.qx.$qxEvents.triggerEverywhere(qxCoreEventActivitySynced, { component, item, synced })
      if (isScheduled) this.announce(item, synced)
      else this.announceManual?.(item, synced)
      await this.readAgain?.(item, siteId).catch(ignore('read what was synchronised'))
    }
    const options = { ignoreBlock, onUpdated, warningsId: this.warningsIdOf(item) }
    const { $qxApp: app, $qxSite: site, $qxSitesManager: sites } = this.qx
    // Rejects if the site is still silent: the user's saves would have to wait for the run.
    if (app.isOnline() && sites.isCurrentSite(siteId) && !site.isAnswering())
      await site.inTime(site.fetchSiteInfo())
    const result = await this.synchronise(this.idOf(item), siteId, work, options)
    return result as SyncResult & Partial<Extra>
  }

  /**
   * Has the activity's screens ask the site again, in every window, because it may have something newer.
   * Writes do this by themselves.
   */
  async noteChange(siteId: string) {
    await (await this.qx.$qxSitesManager.getSite(siteId)).noteChange(this.component)
  }

  /** Sends the waiting work that has to arrive first. Resolves to whether some of it still waits. */
  async #mustFollow<R extends object>(
    item: Item,
    { store, follows, onFollowed }: Save<R, unknown>,
    siteId: string,
  ): Promise<boolean> {
    if (!follows) return false
    const isWaiting = async () => {
      const records = await store.list({}, siteId)
      return (await Promise.all(records.map(follows))).includes(true)
    }
    if (!(await isWaiting())) return false
    const sending = this.sync(item, { siteId, ignoreBlock: true })
    await sending.then(onFollowed, ignore('send the earlier work'))
    return isWaiting()
  }

  /**
   * Deletes files without a record, which a crash can leave, and old notes of sent work. It runs only
   * when nothing waits and no save is under way: a save stores its files before its record.
   */
  async #clearLeftovers(siteId: string): Promise<void> {
    await navigator.locks.request(this.#savesLock(siteId), { ifAvailable: true }, async (lock) => {
      if (!lock || (await this.waitingItems(siteId)).length) return
      const { $qxClock: clock } = this.qx
      // When the device's clock has been set forward, all notes look old by `now`, but not by `steadyNow`.
      const oldest = Math.min(clock.now(), clock.steadyNow()) - retryTime
      await (await this.journal(siteId)).removeOlderThan(oldest)
      if (this.filesFolder) await this.files(siteId).removeAll(this.filesFolder)
    })
  }

  #savesLock(siteId: string): string {
    return `saves ${siteId}#${this.component}`
  }

  get #onceOnly(): OnceOnlySender {
    return (this.#onceOnlySender ??= new OnceOnlySender(this.qx, this.component))
  }

  get #currentSiteId(): string {
    return this.qx.$qxSite.getId() ?? ''
  }
}
