import type { Services } from '@/kernel/services'
import { allPromises } from '@/core/util/promises'
import { sendWaiting, type WaitingRecords } from './waiting-records'

export const qxCoreSynchronizationStore = 'sync'
export const qxCoreSynchronizationWarningsStore = 'sync_warnings'
export const qxCoreSyncInterval = 300000

/** An activity's id, or a text that a synchroniser builds, such as "forum#5#2". */
export type SyncItemId = string | number

/** What most synchronisations answer. */
export interface SyncResult {
  /** What the user should know of data that the site refused. */
  warnings: string[]
  /** Whether anything that waited was sent or given up. */
  updated: boolean
}

function isSyncDue(lastTime: number, interval: number, now: number): boolean {
  return now - interval >= lastTime
}

/**
 * Sends to the site what waits on the device. Each kind of data has one small subclass, which names
 * its component and puts its own work into `onEachSite`, `ifNeeded`, `synchronise` and `send`, as
 * `PostSync` in the test beside this file does. A missing site id always means the current site.
 */
export class Synchroniser {
  readonly component: string = 'core'
  /** Milliseconds between two synchronisations of an item on the schedule. */
  readonly syncInterval: number = qxCoreSyncInterval
  /** The activity's type, such as "forum"; the user reads its translated name. */
  protected readonly moduleName: string = ''

  constructor(protected readonly qx: Services) {}

  getUniqueSyncId(id: SyncItemId): string {
    return `${this.component}#${id}`
  }

  /** When the item was last synchronised, in milliseconds; 0 for never. */
  async getSyncTime(id: SyncItemId, siteId?: string): Promise<number> {
    const record = await this.#read<{ time: number }>(qxCoreSynchronizationStore, id, siteId)
    return record?.time ?? 0
  }

  setSyncTime(id: SyncItemId, siteId?: string, time = this.qx.$qxClock.now()): Promise<void> {
    return this.#write(qxCoreSynchronizationStore, { id, time }, siteId)
  }

  /** Whether the item's last synchronisation is old enough for the next one on the schedule. */
  async isSyncNeeded(id: SyncItemId, siteId?: string): Promise<boolean> {
    const lastTime = await this.getSyncTime(id, siteId)
    return isSyncDue(lastTime, this.syncInterval, this.qx.$qxClock.now())
  }

  async getSyncWarnings(id: SyncItemId, siteId?: string): Promise<string[]> {
    const store = qxCoreSynchronizationWarningsStore
    return (await this.#read<{ warnings: string[] }>(store, id, siteId))?.warnings ?? []
  }

  setSyncWarnings(id: SyncItemId, warnings: string[] = [], siteId?: string): Promise<void> {
    return this.#write(qxCoreSynchronizationWarningsStore, { id, warnings }, siteId)
  }

  isSyncing(id: SyncItemId, siteId?: string): boolean {
    return !!this.getOngoingSync(id, siteId)
  }

  /** Resolves when the item's running synchronisation is over, whatever came of it. */
  async waitForSync(id: SyncItemId, siteId?: string): Promise<void> {
    await this.getOngoingSync(id, siteId)?.catch(() => {})
  }

  getOngoingSync<T>(id: SyncItemId, siteId?: string): Promise<T> | undefined {
    return this.qx.$qxSync.ongoing.get(this.#key(id, siteId)) as Promise<T> | undefined
  }

  /** Notes a synchronisation as running until it settles; the answer settles right after that. */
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
   * Synchronises one item: joins a run that is under way, refuses while the user works on the item,
   * and notes the time when the work has succeeded. The work gets the site's id, since another site
   * may become the current one meanwhile, and the list for its warnings, which begins with those that
   * nobody has been told yet.
   */
  protected async synchronise<T>(
    id: SyncItemId,
    siteId: string | undefined,
    work: (siteId: string, warnings: string[]) => Promise<T>,
    { ignoreBlock = false } = {},
  ): Promise<T> {
    const site = this.#site(siteId)
    const running = this.getOngoingSync<T>(id, site)
    if (running) return running
    if (!ignoreBlock && this.qx.$qxSyncBlock.isBlocked(this.component, id, site)) {
      return this.qx.$qxLang.translateAndReject('qx.core.errorsyncblocked', {
        $a: this.translatedModuleName(),
      })
    }
    // The application may be open in another window, too, which must not send the same once more.
    const run = navigator.locks.request(this.#key(id, site), () => this.#run(id, site, work))
    return this.addOngoingSync(id, run, site)
  }

  async #run<T>(
    id: SyncItemId,
    siteId: string,
    work: (siteId: string, warnings: string[]) => Promise<T>,
  ): Promise<T> {
    const untold = await this.getSyncWarnings(id, siteId)
    const warnings = [...untold]
    try {
      const result = await work(siteId, warnings)
      if (untold.length) await this.setSyncWarnings(id, [], siteId).catch(() => {})
      await this.setSyncTime(id, siteId).catch(() => {})
      return result
    } catch (failure) {
      const isNew = warnings.length > untold.length
      if (isNew) await this.setSyncWarnings(id, warnings, siteId).catch(() => {})
      return Promise.reject(failure)
    }
  }

  /** Synchronises an item on the schedule, when its last synchronisation is old enough. */
  protected async ifNeeded<T extends Pick<SyncResult, 'warnings'>>(
    id: SyncItemId,
    siteId: string | undefined,
    synchronise: () => Promise<T>,
  ): Promise<T | undefined> {
    return (await this.isSyncNeeded(id, siteId))
      ? this.unattended(id, siteId, synchronise)
      : undefined
  }

  /**
   * Synchronises an item while nobody may be there to read the warnings: they come again with the
   * next synchronisation, which is that of the item's screen when the user opens it.
   */
  protected async unattended<T extends Pick<SyncResult, 'warnings'>>(
    id: SyncItemId,
    siteId: string | undefined,
    synchronise: () => Promise<T>,
  ): Promise<T> {
    const result = await synchronise()
    const { warnings } = result
    if (warnings.length) await this.setSyncWarnings(id, warnings, siteId).catch(() => {})
    return result
  }

  /** Does the work of a periodic task on one site or, when none is named, on every stored one. */
  protected async onEachSite(
    siteId: string | undefined,
    work: (siteId: string) => Promise<unknown>,
  ): Promise<void> {
    if (!this.qx.$qxApp.isOnline()) return Promise.reject()
    const siteIds = siteId ? [siteId] : await this.qx.$qxSitesManager.getSitesIds()
    await allPromises(siteIds.map(work))
  }

  /**
   * Sends records that wait on the device; a refusal by the site adds a warning. Answers whether there
   * were any, and rejects with a text, if there is one, when some have to wait for the next run.
   */
  protected async send<R extends object>(
    siteId: string,
    warnings: string[],
    waiting: WaitingRecords<R>,
  ): Promise<boolean> {
    if (!waiting.records.length) return false
    await sendWaiting(this.qx, siteId, waiting, (record, error) => {
      warnings.push(this.deletedWarning(waiting.nameOf(record), error))
    })
    return true
  }

  /** Tells the user that data of an activity is gone, and why. */
  protected deletedWarning(name: string, error = ''): string {
    const component = this.translatedModuleName()
    return this.qx.$qxLang.instant('qx.core.warningofflinedatadeleted', { component, name, error })
  }

  protected translatedModuleName(): string {
    return this.qx.$qxLang.instant(`qx.core.mod_${this.moduleName}`)
  }

  async #read<T>(store: string, id: SyncItemId, siteId?: string): Promise<T | undefined> {
    const database = await this.qx.$qxSitesManager.getSiteDb(this.#site(siteId))
    return database.get<T>(store, [this.component, id]).catch(() => undefined)
  }

  async #write(store: string, record: Record<string, unknown>, siteId?: string): Promise<void> {
    const database = await this.qx.$qxSitesManager.getSiteDb(this.#site(siteId))
    await database.insert(store, { ...record, component: this.component })
  }

  #site(siteId?: string): string {
    return siteId || this.qx.$qxSite.getId() || ''
  }

  #key(id: SyncItemId, siteId?: string): string {
    return `${this.#site(siteId)}#${this.getUniqueSyncId(id)}`
  }
}
