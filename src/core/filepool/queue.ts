import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import { qxCoreEventQueueEmpty, qxCoreEventSiteUpdated } from '@/core/events'
import { TransferError } from '@/core/files/errors'
import type { TransferProgress } from '@/core/sites/types'
import { limitTo, promiseWorks } from '@/core/util/promises'
import type { Downloads } from './downloads'
import {
  QueueItems,
  isSameDownload,
  mergeRequest,
  order,
  qxFilepoolQueueStore,
} from './queue-items'
import { isOutdated, type PoolRecords } from './records'
import type { FileUse, PoolFile, QueueItem, WantedFile } from './types'

/** The status with which a site refuses somebody a file. */
const refusal = 403

/** What everybody hears who waits for one file. */
interface Waiter {
  item: QueueItem
  outcome: Job<void, TransferProgress>
  report(progress: TransferProgress): void
  settle(success: boolean): void
}

/**
 * Downloads files one after the other while there is a connection. What waits is stored, and so
 * survives the end of the application; who waits for it does not. All windows of the application work
 * on the same queue, one at a time. There is no pause between files: it would last a second in a page
 * that is out of sight.
 */
export class DownloadQueue {
  readonly #items: QueueItems
  /** Nobody reads an item that another is about to change. */
  readonly #inTurn = limitTo(1)
  readonly #waiters = new Map<string, Waiter>()
  /** Sites that give no files until their user has signed in again. */
  readonly #closedSites = new Set<string>()
  #isWorking = false
  #latestAdded = 0

  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
    private readonly downloads: Downloads,
  ) {
    this.#items = new QueueItems(qx)
  }

  /** Settles when the file has been dealt with. */
  async add(
    wanted: WantedFile,
    use: FileUse | undefined,
    priority: number,
    report?: (progress: TransferProgress) => void,
  ): Promise<void> {
    // Files that are queued together keep their order.
    const added = (this.#latestAdded = Math.max(Date.now(), this.#latestAdded + 1))
    const site = await this.qx.$qxSitesManager.getSite(wanted.siteId)
    if (!this.qx.$qxFS.isAvailable() || !site.canDownloadFiles()) return Promise.reject()
    const { waiter, isNew } = await this.#inTurn(async () => {
      const known = await this.#items.find(wanted)
      const item = known
        ? mergeRequest(known, wanted, use, priority)
        : order({ ...wanted, added, priority, links: use ? [use] : [] })
      await this.#items.save(item)
      return { waiter: this.#wait(item), isNew: !known }
    })
    if (isNew) {
      this.start()
      this.records.tell(wanted, { action: 'downloading' })
    }
    await waiter.outcome.onProgress(report)
  }

  /** Whether a file waits here or is being downloaded. */
  async isUnderWay(wanted: WantedFile): Promise<boolean> {
    if (await this.#items.find(wanted)) return true
    return !!this.downloads.findRunning(wanted, await this.records.find(wanted))
  }

  /** Lets somebody hear of a download that others have asked for. */
  async follow(wanted: WantedFile, report: (progress: TransferProgress) => void): Promise<void> {
    const isQueued = await this.#inTurn(async () => {
      const item = await this.#items.find(wanted)
      if (item) this.#wait(item).outcome.onProgress(report)
      return !!item
    })
    if (isQueued) return
    this.downloads.findRunning(wanted, await this.records.find(wanted))?.onProgress(report)
  }

  /** Begins to work unless the queue does so already or cannot. */
  start() {
    if (this.#isWorking || !this.#canWork()) return
    this.#isWorking = true
    void navigator.locks.request(qxFilepoolQueueStore, () => this.#work())
  }

  async #work(): Promise<void> {
    let isEmpty = false
    while (this.#canWork()) {
      const item = await this.#next()
      isEmpty = !item
      if (!item || !(await this.#treat(item))) break
    }
    this.#isWorking = false
    if (isEmpty) this.qx.$qxEvents.trigger(qxCoreEventQueueEmpty)
  }

  #canWork(): boolean {
    return this.qx.$qxFS.isAvailable() && this.qx.$qxApp.isOnline()
  }

  /**
   * The first item that can be had; in the end those that another window took out while somebody waits
   * for them here. Read in turn: a file that is added while the queue turns out to be empty finds it at
   * rest, and starts it again.
   */
  #next(): Promise<QueueItem | undefined> {
    return this.#inTurn(async () => {
      const item = await this.#items.first(this.#closedSites)
      if (item) return item
      const awaited = [...this.#waiters.values()].map(({ item }) => item)
      return awaited.find(({ siteId }) => !this.#closedSites.has(siteId))
    })
  }

  /** Deals with one item; answers whether the queue can go on. */
  async #treat(item: QueueItem): Promise<boolean> {
    try {
      await this.#bring(item)
    } catch (error) {
      // Nothing is wrong with the file: it waits for a connection like all that come after it.
      if (!this.#canWork()) return false
      const { code, http_status } = (error ?? {}) as Partial<TransferError>
      if (http_status === refusal && (await this.#needsSignIn(item.siteId))) return true
      if (code !== TransferError.ABORT_ERR) return this.#finish(item, false)
      this.#announce(item, false)
      return false
    }
    return this.#finish(item, true)
  }

  /** Whether a site refuses everything, not one file. It is left alone then until the user is back. */
  async #needsSignIn(siteId: string): Promise<boolean> {
    const { $qxEvents: events, $qxSitesManager: sites } = this.qx
    const site = await sites.getSite(siteId).catch(() => undefined)
    // The question also has the application ask the user.
    if (!site || (await promiseWorks(site.fetchSiteInfo()))) return false
    this.#closedSites.add(siteId)
    const observer = events.on(qxCoreEventSiteUpdated, (updated) => {
      if (updated !== siteId) return
      observer.off()
      this.#closedSites.delete(siteId)
      this.start()
    })
    return true
  }

  /** Downloads the file unless it is there. */
  async #bring(item: QueueItem): Promise<void> {
    const entry = await this.records.find(item)
    const isCurrent = entry && !isOutdated(entry, item)
    if (isCurrent && (await this.records.findOnDisk(entry, item.path))) return
    await this.downloads
      .fetch(item, entry)
      .onProgress((progress) => this.#waiters.get(keyOf(item))?.report(progress))
  }

  /**
   * Takes an item out, unless somebody wants something else of the file by now. Answers false when it
   * cannot be taken out, and would be the next one for ever.
   */
  #finish(item: QueueItem, success: boolean): Promise<boolean> {
    return this.#inTurn(async () => {
      const latest = (await this.#items.find(item)) ?? item
      if (!isSameDownload(latest, item)) return true
      if (success) await this.records.link(item, latest.links).catch(() => {})
      const isRemoved = await this.#items.remove(item)
      this.#announce(item, success)
      return isRemoved
    })
  }

  #announce(item: QueueItem, success: boolean) {
    this.#waiters.get(keyOf(item))?.settle(success)
    this.#waiters.delete(keyOf(item))
    this.records.tell(item, { action: 'download', success })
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
  const outcome = new Job<void, TransferProgress>((tell) => {
    report = tell
    return promise
  })
  return { item, outcome, report, settle: (success) => (success ? resolve() : reject()) }
}

function keyOf({ siteId, fileId }: PoolFile): string {
  return `${siteId}:${fileId}`
}
