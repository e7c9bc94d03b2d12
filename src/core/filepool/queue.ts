import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { TransferError } from '@/core/components/emulator/carrier'
import type { StoreSchema } from '@/core/database'
import { qxCoreEventQueueEmpty } from '@/core/events'
import type { TransferProgress } from '@/core/sites/types'
import type { Downloads } from './downloads'
import { isOutdated, type PoolRecords } from './records'
import type { FileUse, PoolFile, QueueItem, WantedFile } from './types'

export const qxFilepoolQueueStore = 'files_queue'

export const queueStore: StoreSchema = {
  name: qxFilepoolQueueStore,
  keyPath: ['siteId', 'fileId'],
  indexes: [{ name: 'sortorder' }],
}

/** Milliseconds between two files. Whatever else the page has to do gets its turn even so. */
const qxFilepoolQueueProcessInterval = 0

/** How a transfer ends that was stopped rather than failed. */
const abortedTransfer: typeof TransferError.ABORT_ERR = 4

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
 * on the same queue, one at a time.
 */
export class DownloadQueue {
  readonly #waiters = new Map<string, Waiter>()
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
      await new Promise((resolve) => setTimeout(resolve, qxFilepoolQueueProcessInterval))
    }
    this.#isWorking = false
    if (isEmpty) this.qx.$qxEvents.trigger(qxCoreEventQueueEmpty)
  }

  #canWork(): boolean {
    return this.qx.$qxFS.isAvailable() && this.qx.$qxApp.isOnline()
  }

  /**
   * The first item of all; in the end those that another window took out while somebody waits for them
   * here. Read in turn: a file that is added while the queue turns out to be empty finds it at rest, and
   * starts it again.
   */
  #next(): Promise<QueueItem | undefined> {
    return this.#inTurn(async () => {
      const first = this.#db.query<QueueItem>(
        qxFilepoolQueueStore,
        ['sortorder', '>=', []],
        undefined,
        false,
        1,
      )
      const [item] = await first.catch(() => [])
      return item ?? this.#waiters.values().next().value?.item
    })
  }

  /** Deals with one item; answers whether the queue can go on. */
  async #treat(item: QueueItem): Promise<boolean> {
    try {
      await this.#bring(item)
      await this.#finish(item, true)
    } catch (error) {
      if ((error as Partial<TransferError> | undefined)?.code === abortedTransfer) {
        this.#announce(item, false)
        return false
      }
      await this.#finish(item, false)
    }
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

  /** Takes an item out, unless somebody wants something else of the file by now. */
  #finish(item: QueueItem, success: boolean): Promise<void> {
    return this.#inTurn(async () => {
      const latest = (await this.find(item)) ?? item
      if (!isSameDownload(latest, item)) return
      if (success) await this.records.link(item, latest.links).catch(() => {})
      await this.#db.remove(qxFilepoolQueueStore, [item.siteId, item.fileId]).catch(() => {})
      this.#announce(item, success)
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
