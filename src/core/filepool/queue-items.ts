import { ignore } from '@/kernel/log'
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

/** A key that sorts before every item's. */
const start: [] = []

/** The persisted download queue, shared by all sites. */
export class QueueItems {
  /**
   * A hint for the cursor: IndexedDB has to skip deleted entries, so a scan from the start gets
   * slower with every item the store has held.
   */
  #headHint: QueueItem['sortorder'] | [] = start

  constructor(private readonly qx: Services) {}

  find({ siteId, fileId }: Pick<PoolFile, 'siteId' | 'fileId'>): Promise<QueueItem | undefined> {
    const item = this.#db.find<QueueItem>(qxFilepoolQueueStore, [siteId, fileId])
    return item.catch(ignore('read a queued file'))
  }

  async save(item: QueueItem): Promise<void> {
    await this.#db.insert(qxFilepoolQueueStore, item)
    if (indexedDB.cmp(item.sortorder, this.#headHint) < 0) this.#headHint = start
  }

  /** Resolves to whether it was removed. */
  remove({ siteId, fileId }: QueueItem): Promise<boolean> {
    return promiseWorks(this.#db.remove(qxFilepoolQueueStore, [siteId, fileId]))
  }

  /** The next item, skipping the given sites. */
  async first(pausedSites: Set<string>): Promise<QueueItem | undefined> {
    const findFrom = async (key: QueueItem['sortorder'] | []) => {
      const limit = pausedSites.size ? undefined : 1
      const items = this.#db.query<QueueItem>(
        qxFilepoolQueueStore,
        ['sortorder', '>=', key],
        undefined,
        false,
        limit,
      )
      return (await items.catch(ignore('read the queue')))?.find(
        ({ siteId }) => !pausedSites.has(siteId),
      )
    }
    const item = (await findFrom(this.#headHint)) ?? (await findFrom(start))
    this.#headHint = item?.sortorder ?? start
    return item
  }

  get #db() {
    return this.qx.$qxApp.getDB()
  }
}

/**
 * Adds the sort key: higher priority first, then oldest first. Downloads with a size limit come last, as
 * a text can ask for many that take their whole time.
 */
export function order(item: Omit<QueueItem, 'sortorder'>): QueueItem {
  return { ...item, sortorder: [item.maxBytes ? Infinity : -item.priority, item.added] }
}

/** Merges another request for the file into its item. Omitted values are kept. */
export function mergeRequest(
  item: QueueItem,
  { revision, url, timemodified, path, isexternalfile, repositorytype, maxBytes }: WantedFile,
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
    maxBytes: item.maxBytes && maxBytes && Math.max(item.maxBytes, maxBytes),
    isexternalfile,
    repositorytype,
    priority: Math.max(item.priority, priority),
    links: use && !isLinked ? [...item.links, use] : item.links,
  })
}

export function isSameDownload(a: QueueItem, b: QueueItem): boolean {
  return (['revision', 'timemodified', 'path', 'maxBytes'] as const).every(
    (field) => a[field] === b[field],
  )
}
