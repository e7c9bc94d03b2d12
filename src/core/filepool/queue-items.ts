import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Condition, StoreSchema } from '@/core/database'
import { promiseWorks } from '@/core/util/promises'
import type { FileUse, PoolFile, QueueItem, WantedFile } from './types'

export const qxFilepoolQueueStore = 'files_queue'

/** The index that keeps each account's items together, in their order. */
const accountOrder = 'accountOrder'

export const queueStore: StoreSchema = {
  name: qxFilepoolQueueStore,
  keyPath: ['siteId', 'fileId'],
  indexes: [{ name: accountOrder, keyPath: ['siteId', 'sortorder'] }],
}

type Range = Condition extends [string, ...infer Rest] ? Rest : never

/** Bounds for reading all items of an account: IndexedDB sorts them before and after every `sortorder`. */
const start: [] = []
const end = [[]]

/** The persisted download queue, shared by all sites. */
export class QueueItems {
  constructor(private readonly qx: Services) {}

  find({ siteId, fileId }: Pick<PoolFile, 'siteId' | 'fileId'>): Promise<QueueItem | undefined> {
    const item = this.#db.find<QueueItem>(qxFilepoolQueueStore, [siteId, fileId])
    return item.catch(ignore('read a queued file'))
  }

  async save(item: QueueItem): Promise<void> {
    await this.#db.insert(qxFilepoolQueueStore, item)
  }

  /** Removes a file from the queue. Resolves to whether that has worked. */
  remove({ siteId, fileId }: QueueItem): Promise<boolean> {
    return promiseWorks(this.#db.remove(qxFilepoolQueueStore, [siteId, fileId]))
  }

  /** The accounts with queued files. */
  async accounts(): Promise<string[]> {
    const found: string[] = []
    for (;;) {
      const last = found.at(-1)
      const [item] = await this.#query(['>', last === undefined ? start : [last, end]], 1)
      if (!item) return found
      found.push(item.siteId)
    }
  }

  async next(siteId: string): Promise<QueueItem | undefined> {
    return (await this.all(siteId, 1))[0]
  }

  /** The queued files of an account, in the order in which they are downloaded. */
  all(siteId: string, limit?: number): Promise<QueueItem[]> {
    return this.#query(['>=', [siteId, start], '<', [siteId, end]], limit)
  }

  async #query(range: Range, limit?: number): Promise<QueueItem[]> {
    const condition: Condition = [accountOrder, ...range]
    const items = this.#db.query<QueueItem>(
      qxFilepoolQueueStore,
      condition,
      undefined,
      false,
      limit,
    )
    return (await items.catch(ignore('read the queue'))) ?? []
  }

  get #db() {
    return this.qx.$qxApp.getDB()
  }
}

/**
 * Adds the sort key: higher priority first, then oldest first. Downloads with a size limit come last: a text
 * can name many files of slow servers, each of which takes all of its time limit.
 */
export function order(item: Omit<QueueItem, 'sortorder'>): QueueItem {
  return { ...item, sortorder: [item.maxBytes ? Infinity : -item.priority, item.added] }
}

/** Merges another request for the file into its item. Omitted values are kept. */
export function mergeRequest(
  item: QueueItem,
  wanted: WantedFile,
  use: FileUse | undefined,
  priority: number,
): QueueItem {
  const { revision, url, timemodified, path, isexternalfile, repositorytype, maxBytes } = wanted
  const isLinked = item.links.some(
    (link) => link.component === use?.component && link.componentId === use.componentId,
  )
  return order({
    ...item,
    ...(revision && { revision, url }),
    timemodified: timemodified || item.timemodified,
    path: path ?? item.path,
    maxBytes: item.maxBytes && maxBytes && Math.max(item.maxBytes, maxBytes),
    isexternalfile,
    repositorytype,
    filesize: wanted.filesize ?? item.filesize,
    mimetype: wanted.mimetype ?? item.mimetype,
    priority: Math.max(item.priority, priority),
    links: use && !isLinked ? [...item.links, use] : item.links,
  })
}

export function isSameDownload(a: QueueItem, b: QueueItem): boolean {
  return (['revision', 'timemodified', 'path', 'maxBytes'] as const).every(
    (field) => a[field] === b[field],
  )
}
