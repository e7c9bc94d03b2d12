import type { Services } from '@/kernel/services'
import type { StoreSchema } from '@/core/database'
import { promiseWorks } from '@/core/util/promises'
import type { FileUse, PoolFile, QueueItem, WantedFile } from './types'

export const qxFilepoolQueueStore = 'files_queue'

export const queueStore: StoreSchema = {
  name: qxFilepoolQueueStore,
  keyPath: ['siteId', 'fileId'],
  indexes: [{ name: 'sortorder' }],
}

/** Before every item. */
const start: [] = []

/** The files of all sites that wait for their download, as they are stored. */
export class QueueItems {
  /**
   * Where the first item is likely to stand: the more items a database has had, the longer it takes to
   * find the first from the start.
   */
  #likelyPlace: QueueItem['sortorder'] | [] = start

  constructor(private readonly qx: Services) {}

  find({ siteId, fileId }: Pick<PoolFile, 'siteId' | 'fileId'>): Promise<QueueItem | undefined> {
    const item = this.#db.get<QueueItem>(qxFilepoolQueueStore, [siteId, fileId])
    return item.catch(() => undefined)
  }

  async save(item: QueueItem): Promise<void> {
    await this.#db.insert(qxFilepoolQueueStore, item)
    if (item.priority) this.#likelyPlace = start
  }

  /** Answers whether it is gone. */
  remove({ siteId, fileId }: QueueItem): Promise<boolean> {
    return promiseWorks(this.#db.remove(qxFilepoolQueueStore, [siteId, fileId]))
  }

  /** The next item to deal with, of other sites than those named. */
  async first(closedSites: Set<string>): Promise<QueueItem | undefined> {
    const findFrom = async (place: QueueItem['sortorder'] | []) => {
      const limit = closedSites.size ? undefined : 1
      const items = this.#db.query<QueueItem>(
        qxFilepoolQueueStore,
        ['sortorder', '>=', place],
        undefined,
        false,
        limit,
      )
      return (await items.catch(() => [])).find(({ siteId }) => !closedSites.has(siteId))
    }
    const item = (await findFrom(this.#likelyPlace)) ?? (await findFrom(start))
    this.#likelyPlace = item?.sortorder ?? start
    return item
  }

  get #db() {
    return this.qx.$qxApp.getDB()
  }
}

/** The item with its place in the queue: more urgent ones first, then older ones. */
export function order(item: Omit<QueueItem, 'sortorder'>): QueueItem {
  return { ...item, sortorder: [-item.priority, item.added] }
}

/** One download serves every request for a file; what a request leaves open stays as it was. */
export function mergeRequest(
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

export function isSameDownload(a: QueueItem, b: QueueItem): boolean {
  return a.revision === b.revision && a.timemodified === b.timemodified && a.path === b.path
}
