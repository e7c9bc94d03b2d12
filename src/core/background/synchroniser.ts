import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { DBHandle } from '@/core/database'
import { completeAll, settleAll } from '@/core/util/promises'
import { qxCoreEventSyncBlocked } from './sync-block'
import { SyncRun } from './sync-run'
import type { WarnedItem } from './sync-warnings'

export const qxCoreSynchronizationStore = 'sync'
export const qxCoreSyncInterval = 300000

/** An activity's id, or a string that a synchroniser builds, such as "forum#5#2". */
export type SyncItemId = string | number

export interface SyncResult {
  /** The item's stored warnings. They stay stored until the user has seen them. */
  warnings: string[]
  /** Whether anything that waited was sent or given up. */
  updated: boolean
}

export interface SyncOptions {
  /** Synchronises a blocked item too. Only for the screen that has set the block. */
  ignoreBlock?: boolean
  /** Called when anything was sent or given up, also in a run that then failed. */
  onUpdated?(result: SyncResult): unknown
  /** Stores the warnings under this id instead of the item's own. */
  warningsId?: SyncItemId
}

/**
 * Sends to the site what waits on the device. Each kind of data has one small subclass that names its
 * component and hands its work to `synchronise`; `PostSync` in the test beside this file is an
 * example. A missing site id always means the current site.
 */
export class Synchroniser {
  readonly component: string = 'core'
  /** Milliseconds between two scheduled synchronisations of an item. */
  readonly syncInterval: number = qxCoreSyncInterval
  /** The activity's type, such as "forum"; messages show its translated name. */
  protected readonly moduleName: string = ''

  constructor(protected readonly qx: Services) {}

  getUniqueSyncId(id: SyncItemId): string {
    return `${this.component}#${id}`
  }

  /** When the item was last synchronised, in milliseconds; 0 for never. */
  async getSyncTime(id: SyncItemId, siteId?: string): Promise<number> {
    const database = await this.#database(siteId)
    const record = await database
      .find<{ time: number }>(qxCoreSynchronizationStore, [this.component, id])
      .catch(ignore('read the synchronisation time'))
    return record?.time ?? 0
  }

  async setSyncTime(id: SyncItemId, siteId?: string, time = this.qx.$qxClock.now()): Promise<void> {
    const database = await this.#database(siteId)
    await database.insert(qxCoreSynchronizationStore, { component: this.component, id, time })
  }

  /** Whether the item's last synchronisation is old enough for the next scheduled one. */
  async isSyncNeeded(id: SyncItemId, siteId?: string): Promise<boolean> {
    const elapsed = this.qx.$qxClock.now() - (await this.getSyncTime(id, siteId))
    // A negative time means that the clock has been set back since.
    return elapsed < 0 || elapsed >= this.syncInterval
  }

  async getSyncWarnings(id: SyncItemId, siteId?: string): Promise<string[]> {
    const listed = this.qx.$qxSyncWarnings.list(this.#item(id), this.#siteId(siteId))
    return (await listed.catch(ignore('read the warnings'))) ?? []
  }

  async setSyncWarnings(id: SyncItemId, warnings: string[] = [], siteId?: string): Promise<void> {
    await this.qx.$qxSyncWarnings.replace(this.#item(id), this.#siteId(siteId), warnings)
  }

  /** Shows what the user has not seen of the items' warnings. Never rejects; tells whether there was anything. */
  showSyncWarnings(ids: SyncItemId[], siteId?: string): Promise<boolean> {
    const items = ids.map((id) => this.#item(id))
    return this.qx.$qxSyncWarnings.show(this.#siteId(siteId), items)
  }

  /** For a user who has asked for a synchronisation: what keeps work from being sent is shown again. */
  async repeatSyncWarnings(id: SyncItemId, siteId?: string): Promise<void> {
    const repeated = this.qx.$qxSyncWarnings.forgetSeen(this.#siteId(siteId), [this.#item(id)])
    await repeated.catch(ignore('look through the warnings'))
  }

  isSyncing(id: SyncItemId, siteId?: string): boolean {
    return !!this.getOngoingSync(id, siteId)
  }

  /** Resolves when the item's running synchronisation or save is over, in any window. */
  async waitForSync(id: SyncItemId, siteId?: string): Promise<void> {
    await settleAll([this.getOngoingSync(id, siteId), this.inTurn(id, siteId, () => {})])
  }

  getOngoingSync<T>(id: SyncItemId, siteId?: string): Promise<T> | undefined {
    return this.qx.$qxSync.ongoing.get(this.#key(id, siteId)) as Promise<T> | undefined
  }

  /**
   * Registers a synchronisation as running. The result settles once it has ended and is no longer registered.
   */
  addOngoingSync<T>(id: SyncItemId, work: Promise<T>, siteId?: string): Promise<T> {
    const { ongoing } = this.qx.$qxSync
    const key = this.#key(id, siteId)
    const run = work.finally(() => {
      if (ongoing.get(key) === run) ongoing.delete(key)
    })
    ongoing.set(key, run)
    return run
  }

  /**
   * Runs a save under the item's Web Lock, so that it never overlaps a synchronisation or another
   * save in any window. The lock is not reentrant: `work` must not synchronise or wait for the item.
   */
  async inTurn<T>(
    id: SyncItemId,
    siteId: string | undefined,
    work: () => T | Promise<T>,
  ): Promise<T> {
    return navigator.locks.request(`sync ${this.#key(id, siteId)}`, async () => work())
  }

  /**
   * Synchronises one item: joins a run that is under way, rejects while any window blocks the item,
   * and stores the time after a success. What `work` resolves with is added to the result.
   */
  protected async synchronise<Extra extends object | void>(
    id: SyncItemId,
    siteId: string | undefined,
    work: (run: SyncRun) => Promise<Extra>,
    { ignoreBlock = false, ...options }: SyncOptions = {},
  ): Promise<SyncResult & Omit<Extra, keyof SyncResult>> {
    const site = this.#siteId(siteId)
    const running = this.getOngoingSync<SyncResult & Extra>(id, site)
    if (running) return running
    const { $qxSyncBlock: blocks } = this.qx
    // Checked before the run is registered: a caller with `ignoreBlock` would else join it, and be rejected.
    if (!ignoreBlock && blocks.isBlocked(this.component, id, site))
      return this.#rejectBlocked(id, site)
    const run = this.inTurn(id, site, async () => {
      const isBlocked = !ignoreBlock && (await blocks.isBlockedAnywhere(this.component, id, site))
      return isBlocked ? this.#rejectBlocked(id, site) : this.#run(id, site, work, options)
    })
    return this.addOngoingSync(id, run, site)
  }

  async #run<Extra>(
    id: SyncItemId,
    siteId: string,
    work: (run: SyncRun) => Promise<Extra>,
    { onUpdated, warningsId = id }: SyncOptions,
  ): Promise<SyncResult & Extra> {
    const { $qxSyncWarnings: warnings } = this.qx
    const run = new SyncRun(this.qx, siteId, (warning, waiting) =>
      warnings.add(this.#item(warningsId), siteId, warning, waiting),
    )
    const [outcome] = await Promise.allSettled([(async () => work(run))()])
    if (outcome.status === 'fulfilled') {
      await this.setSyncTime(id, siteId).catch(ignore('store the synchronisation time'))
    }
    const result = {
      warnings: await this.getSyncWarnings(warningsId, siteId),
      updated: run.updated,
    }
    const announce = async () => onUpdated?.(result)
    if (run.updated) await announce().catch(ignore('announce the synchronisation'))
    if (result.warnings.length) warnings.announce(siteId)
    if (outcome.status === 'rejected') throw outcome.reason
    return { ...outcome.value, ...result }
  }

  /** Runs a scheduled synchronisation when the item's last one is old enough. */
  protected async ifNeeded<T>(
    id: SyncItemId,
    siteId: string | undefined,
    synchronise: () => Promise<T>,
    ignoreInterval = false,
  ): Promise<T | undefined> {
    const isNeeded = ignoreInterval || (await this.isSyncNeeded(id, siteId))
    return isNeeded ? synchronise() : undefined
  }

  /** Does the work of a periodic task on one site or, when none is named, on every one where work may wait. */
  protected async onEachSite(
    siteId: string | undefined,
    work: (siteId: string) => Promise<unknown>,
  ): Promise<void> {
    if (!this.qx.$qxApp.isOnline()) return Promise.reject()
    const siteIds = siteId ? [siteId] : await this.qx.$qxIdleAccounts.listOthers()
    await completeAll(siteIds.map((id) => work(id)))
  }

  /** The warning that an activity's offline data was deleted, and why. Both texts are HTML. */
  protected deletedWarning(name: string, error = ''): string {
    const component = this.translatedModuleName()
    return this.qx.$qxLang.instant('qx.core.warningofflinedatadeleted', { component, name, error })
  }

  protected translatedModuleName(): string {
    return this.qx.$qxLang.instant(`qx.core.mod_${this.moduleName}`)
  }

  #rejectBlocked(id: SyncItemId, siteId: string): Promise<never> {
    // An open form without changes ends its block when it hears this event.
    const blocked = { siteid: siteId, component: this.component, id }
    this.qx.$qxEvents.trigger(qxCoreEventSyncBlocked, { ...blocked, isHere: true })
    this.qx.$qxEvents.triggerElsewhere(qxCoreEventSyncBlocked, blocked)
    const params = { $a: this.translatedModuleName() }
    return this.qx.$qxLang.translateAndReject('qx.core.errorsyncblocked', params)
  }

  #item(id: SyncItemId): WarnedItem {
    return { component: this.component, id }
  }

  #database(siteId?: string): Promise<DBHandle> {
    return this.qx.$qxSitesManager.getSiteDb(this.#siteId(siteId))
  }

  #siteId(siteId?: string): string {
    return siteId || this.qx.$qxSite.getId() || ''
  }

  #key(id: SyncItemId, siteId?: string): string {
    return `${this.#siteId(siteId)}#${this.getUniqueSyncId(id)}`
  }
}
