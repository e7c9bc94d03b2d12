import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { TransferError } from '@/core/components/emulator/carrier'
import type { StoreSchema } from '@/core/database'
import { qxCoreEventQueueEmpty, qxCoreEventSiteUpdated } from '@/core/events'
import type { TransferProgress } from '@/core/sites/types'
import { promiseWorks } from '@/core/util/promises'
import type { Downloads } from './downloads'
import { isOutdated, type PoolRecords } from './records'
import type { FileUse, PoolFile, QueueItem, WantedFile } from './types'

export const qxFilepoolQueueStore = 'files_queue'

export const queueStore: StoreSchema = {
  name: qxFilepoolQueueStore,
  keyPath: ['siteId', 'fileId'],
  indexes: [{ name: 'sortorder' }],
}

/** How a transfer ends that was stopped rather than failed. */
const abortedTransfer: typeof TransferError.ABORT_ERR = 4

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
  readonly #waiters = new Map<string, Waiter>()
  /** Sites that give no files until their user has signed in again. */
  readonly #closedSites = new Set<string>()
  #isWorking = false
  #latestAdded = 0
  #latestTurn: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
    private readonly downloads: Downloads,
  ) {}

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
      const known = await this.find(wanted)
      const item = known
        ? mergeRequest(known, wanted, use, priority)
        : order({ ...wanted, added, priority, links: use ? [use] : [] })
      await this.#db.insert(qxFilepoolQueueStore, item)
      return { waiter: this.#wait(item), isNew: !known }
    })
    if (isNew) {
      this.start()
      this.records.tell(wanted, { action: 'downloading' })
    }
    await waiter.outcome.onProgress(report)
  }

  find({ siteId, fileId }: Pick<PoolFile, 'siteId' | 'fileId'>): Promise<QueueItem | undefined> {
    const item = this.#db.get<QueueItem>(qxFilepoolQueueStore, [siteId, fileId])
    return item.catch(() => undefined)
  }

  /** Whether a file waits here or is being downloaded. */
  async isUnderWay(wanted: WantedFile): Promise<boolean> {
    if (await this.find(wanted)) return true
    return !!this.downloads.findRunning(wanted, await this.records.find(wanted))
  }

  /** Lets somebody hear of a download that others have asked for. */
  async follow(wanted: WantedFile, report: (progress: TransferProgress) => void): Promise<void> {
    const isQueued = await this.#inTurn(async () => {
      const item = await this.find(wanted)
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
      const limit = this.#closedSites.size ? undefined : 1
      const first = this.#db.query<QueueItem>(
        qxFilepoolQueueStore,
        ['sortorder', '>=', []],
        undefined,
        false,
        limit,
      )
      const isOpen = ({ siteId }: QueueItem) => !this.#closedSites.has(siteId)
      const item = (await first.catch(() => [])).find(isOpen)
      return item ?? [...this.#waiters.values()].map(({ item }) => item).find(isOpen)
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
      if (code !== abortedTransfer) return this.#finish(item, false)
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
      const latest = (await this.find(item)) ?? item
      if (!isSameDownload(latest, item)) return true
      if (success) await this.records.link(item, latest.links).catch(() => {})
      const removal = this.#db.remove(qxFilepoolQueueStore, [item.siteId, item.fileId])
      const isRemoved = await promiseWorks(removal)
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

  /** Nobody reads an item that another is about to change. */
  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.#latestTurn.then(work)
    this.#latestTurn = turn.catch(() => {})
    return turn
  }

  get #db() {
    return this.qx.$qxApp.getDB()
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

/** The item with its place in the queue: more urgent ones first, then older ones. */
export function order(item: Omit<QueueItem, 'sortorder'>): QueueItem {
  return { ...item, sortorder: [-item.priority, item.added] }
}

/** One download serves every request for a file; what a request leaves open stays as it was. */
function mergeRequest(
  item: QueueItem,
  { revision, url, timemodified, path, isexternalfile, repositorytype }: WantedFile,
  use: FileUse | undefined,
  priority: number,
): QueueItem {
  const isLinked = item.links.some(
    (link) => link.component === use?.component && link.componentId === use.componentId,
  )
  return order({
    ...item,
    ...(revision && { revision, url }),
    timemodified: timemodified || item.timemodified,
    path: path ?? item.path,
    isexternalfile,
    repositorytype,
    priority: Math.max(item.priority, priority),
    links: use && !isLinked ? [...item.links, use] : item.links,
  })
}

function isSameDownload(a: QueueItem, b: QueueItem): boolean {
  return a.revision === b.revision && a.timemodified === b.timemodified && a.path === b.path
}
