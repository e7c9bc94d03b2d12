import { ignore, logFailure } from '@/kernel/log'
import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import { qxCoreEventQueueEmpty, qxCoreEventSiteBack, qxCoreEventSiteUpdated } from '@/core/events'
import { TransferError } from '@/core/files/errors'
import type { TransferProgress } from '@/core/sites/types'
import { limitTo } from '@/core/util/promises'
import { deviceTime } from '@/core/util/times'
import type { Downloads } from './downloads'
import {
  QueueItems,
  isSameDownload,
  mergeRequest,
  order,
  qxFilepoolQueueStore,
} from './queue-items'
import type { PoolRecords } from './records'
import type { FileUse, PoolFile, QueueItem, WantedFile } from './types'

const qxCoreEventFilesUrgent = 'qx_files_urgent'

declare module '@/core/events' {
  interface EventMap {
    /** Triggered when the user opens or leaves what uses the files. */
    [qxCoreEventFilesUrgent]: { siteId: string; use: FileUse; isUrgent: boolean }
  }
}

interface Failure {
  reason: unknown
}

/** The job shared by all callers that wait for one file. */
interface Waiter {
  item: QueueItem
  /** Whether a download that the user has asked for needs the file, and not only a text that shows it. */
  isAwaited: boolean
  /** Whether the file is downloaded ahead of its turn, or about to be. */
  isExpedited: boolean
  outcome: Job<void, TransferProgress>
  report(progress: TransferProgress): void
  resolve(): void
  reject(reason: unknown): void
}

/**
 * Downloads each account's files one at a time while online, so that a slow site holds up no other. The
 * queue is persisted, the waiters are not. Windows share an account's queue through a Web Lock. There is no
 * pause between files, because timers in a background tab are throttled to a second.
 */
export class DownloadQueue {
  readonly #items: QueueItems
  /**
   * Serialises read-modify-write access to the items. Access by the downloads goes first, because a course
   * may be adding a thousand files.
   */
  readonly #serially = limitTo(1)
  readonly #waiters = new Map<string, Waiter>()
  /** Sites whose downloads wait until the user has signed in again, or the like. */
  readonly #pausedSites = new Set<string>()
  readonly #workingSites = new Set<string>()
  /** What the user has open. Its files come first: a large course may have been queued before them. */
  readonly #urgentUses = new Set<string>()
  /** Runs the urgent downloads. Few at a time, since what the user opens next needs free transfers, too. */
  readonly #urgently = limitTo(2)
  #latestAdded = 0

  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
    private readonly downloads: Downloads,
  ) {
    this.#items = new QueueItems(qx)
    qx.$qxEvents.on(qxCoreEventFilesUrgent, ({ siteId, use, isUrgent }) => {
      this.#urgentUses[isUrgent ? 'add' : 'delete'](nameUse(siteId, use))
      for (const waiter of this.#waiters.values()) this.#expedite(waiter)
    })
  }

  /** Queues a file, and settles when it has been processed. Without `report`, nobody waits for it. */
  async add(
    wanted: WantedFile,
    use: FileUse | undefined,
    priority: number,
    report?: (progress: TransferProgress) => void,
  ): Promise<void> {
    // Two files never get the same time, so that files which are queued together keep their order.
    const added = (this.#latestAdded = Math.max(deviceTime(), this.#latestAdded + 1))
    const site = await this.qx.$qxSitesManager.getSite(wanted.siteId)
    if (!this.qx.$qxFS.isAvailable() || !site.canDownloadFiles()) return Promise.reject()
    const { waiter, isNew } = await this.#serially(async () => {
      const known = await this.#items.find(wanted)
      const item = known
        ? mergeRequest(known, wanted, use, priority)
        : order({ ...wanted, added, priority, links: use ? [use] : [] })
      await this.#items.save(item)
      const waiter = this.#wait(item)
      waiter.isAwaited ||= !!report
      return { waiter, isNew: !known }
    })
    // Also for a known item: another window may have queued it, and cannot settle this waiter.
    this.#startSite(wanted.siteId)
    this.#expedite(waiter)
    if (isNew) this.records.emit(wanted, { action: 'downloading' })
    await waiter.outcome.onProgress(report)
  }

  /** Downloads the files of a use first, in any window, until the returned function is called. */
  hurry(siteId: string, use: FileUse): () => void {
    const announce = (isUrgent: boolean) =>
      this.qx.$qxEvents.triggerEverywhere(qxCoreEventFilesUrgent, { siteId, use, isUrgent })
    announce(true)
    return () => announce(false)
  }

  /**
   * Drops a site's queued files, also those that are just being added: all of them, or those that nothing
   * uses any more once the given uses have ended.
   */
  cancel(siteId: string, hasEnded?: (use: FileUse) => boolean): Promise<QueueItem[]> {
    return this.#serially(async () => {
      const dropped: QueueItem[] = []
      for (const item of await this.#items.all(siteId)) {
        const links = hasEnded ? item.links.filter((use) => !hasEnded(use)) : []
        if (hasEnded && links.length === item.links.length) continue
        if (links.length) {
          await this.#items.save({ ...item, links })
          continue
        }
        await this.#items.remove(item)
        this.#announce(item, { reason: undefined })
        dropped.push(item)
      }
      return dropped
    })
  }

  /** Whether a file waits here or is being downloaded. */
  async isUnderWay(wanted: WantedFile): Promise<boolean> {
    if (await this.#items.find(wanted)) return true
    return !!this.downloads.findRunning(wanted, await this.records.find(wanted))
  }

  /** Subscribes to the progress of a download that another caller started. */
  async follow(wanted: WantedFile, report: (progress: TransferProgress) => void): Promise<void> {
    const isQueued = await this.#serially(async () => {
      const item = await this.#items.find(wanted)
      if (item) this.#wait(item).outcome.onProgress(report)
      return !!item
    })
    if (isQueued) return
    this.downloads.findRunning(wanted, await this.records.find(wanted))?.onProgress(report)
  }

  /** Starts processing what is queued, unless that cannot be done now. */
  async start(): Promise<void> {
    if (!this.#canWork()) return
    for (const waiter of this.#waiters.values()) this.#expedite(waiter)
    const awaited = [...this.#waiters.values()].map(({ item }) => item.siteId)
    const sites = new Set([...(await this.#items.accounts()), ...awaited])
    for (const siteId of sites) this.#startSite(siteId)
    if (!sites.size) this.#announceEmpty()
  }

  #startSite(siteId: string) {
    if (this.#workingSites.has(siteId) || !this.#canWork()) return
    this.#workingSites.add(siteId)
    void navigator.locks.request(`${qxFilepoolQueueStore}:${siteId}`, () => this.#work(siteId))
  }

  async #work(siteId: string): Promise<void> {
    let isEmpty = false
    while (this.#canWork()) {
      const item = await this.#next(siteId)
      isEmpty = !item
      if (!item || !(await this.#process(item))) break
    }
    this.#workingSites.delete(siteId)
    if (isEmpty) this.#announceEmpty()
  }

  #announceEmpty() {
    if (!this.#workingSites.size) this.qx.$qxEvents.trigger(qxCoreEventQueueEmpty)
  }

  #canWork(): boolean {
    return this.qx.$qxFS.isAvailable() && this.qx.$qxApp.isOnline()
  }

  /**
   * The next stored item, or else one that this window still awaits although another has dequeued it.
   * Serialised with `add`, so that a file added as the queue runs empty restarts it.
   */
  #next(siteId: string): Promise<QueueItem | undefined> {
    return this.#serially(async () => {
      if (this.#pausedSites.has(siteId)) return undefined
      const item = await this.#items.next(siteId)
      if (item) return item
      const awaited = [...this.#waiters.values()].map(({ item }) => item)
      return awaited.find((item) => item.siteId === siteId)
    }, true)
  }

  /** Downloads an urgent file beside the one that is processed. */
  #expedite(waiter: Waiter) {
    if (waiter.isExpedited || !this.#isUrgent(waiter)) return
    waiter.isExpedited = true
    // Checks again when a transfer is free: the user may have left, or the download may be cancelled.
    const process = async () => this.#isUrgent(waiter) && this.#process(waiter.item)
    void this.#urgently(process).finally(() => (waiter.isExpedited = false))
  }

  #isUrgent(waiter: Waiter): boolean {
    const { item, isAwaited } = waiter
    const { siteId, links } = item
    return (
      isAwaited &&
      this.#waiters.get(keyOf(item)) === waiter &&
      links.some((use) => this.#urgentUses.has(nameUse(siteId, use))) &&
      this.#canWork() &&
      !this.#pausedSites.has(siteId)
    )
  }

  /** Processes one item. Resolves to whether the queue can continue. */
  async #process(item: QueueItem): Promise<boolean> {
    try {
      await this.#download(item)
    } catch (error) {
      logFailure('Could not download a queued file', error)
      // The connection is gone, so the item stays queued.
      if (!this.#canWork()) return false
      const { code } = (error ?? {}) as Partial<TransferError>
      if (code === TransferError.ACCOUNT_ERR) {
        this.#pauseForUser(item.siteId)
        return true
      }
      if (code !== TransferError.ABORT_ERR) return this.#finish(item, { reason: error })
      this.#announce(item, { reason: error })
      // A download is aborted when its item is cancelled, and so gone from the queue, which then goes on. It
      // is also aborted when the connection is lost, which ends the run.
      return !(await this.#items.find(item))
    }
    return this.#finish(item)
  }

  /** Waits until the user has signed in again, changed the password or accepted the terms of use. */
  #pauseForUser(siteId: string) {
    this.#pausedSites.add(siteId)
    const resume = (changed: string) => {
      if (changed !== siteId) return
      for (const observer of observers) observer.off()
      this.#pausedSites.delete(siteId)
      this.#startSite(siteId)
    }
    const events = [qxCoreEventSiteUpdated, qxCoreEventSiteBack] as const
    const observers = events.map((event) => this.qx.$qxEvents.on(event, resume))
  }

  /** Downloads the file unless a current copy exists. */
  async #download(item: QueueItem): Promise<void> {
    const entry = await this.records.find(item)
    if (await this.records.isCurrent(item, entry)) return
    await this.downloads
      .fetch(item, entry)
      .onProgress((progress) => this.#waiters.get(keyOf(item))?.report(progress))
  }

  /**
   * Dequeues an item, unless a different request was merged into it meanwhile. Resolves to false
   * when removal fails, so that the queue stops rather than repeat the item forever.
   */
  #finish(item: QueueItem, failure?: Failure): Promise<boolean> {
    return this.#serially(async () => {
      const latest = (await this.#items.find(item)) ?? item
      if (!isSameDownload(latest, item)) return true
      if (!failure)
        await this.records.link(item, latest.links).catch(ignore('link the file to its components'))
      const isRemoved = await this.#items.remove(item)
      this.#announce(item, failure)
      return isRemoved
    }, true)
  }

  #announce(item: QueueItem, failure?: Failure) {
    const waiter = this.#waiters.get(keyOf(item))
    if (failure) waiter?.reject(failure.reason)
    else waiter?.resolve()
    this.#waiters.delete(keyOf(item))
    this.records.emit(item, { action: 'download', success: !failure })
  }

  #wait(item: QueueItem): Waiter {
    const waiter = this.#waiters.get(keyOf(item)) ?? makeWaiter(item)
    waiter.item = item
    this.#waiters.set(keyOf(item), waiter)
    return waiter
  }
}

function makeWaiter(item: QueueItem): Waiter {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  let report: Waiter['report'] = () => {}
  const outcome = new Job<void, TransferProgress>((reportProgress) => {
    report = reportProgress
    return promise
  })
  return { item, isAwaited: false, isExpedited: false, outcome, report, resolve, reject }
}

function nameUse(siteId: string, { component, componentId }: FileUse): string {
  return `${siteId}:${component}#${componentId}`
}

function keyOf({ siteId, fileId }: PoolFile): string {
  return `${siteId}:${fileId}`
}
