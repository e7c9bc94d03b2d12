import type { Services } from '@/kernel/services'
import type { SyncItemId } from './synchroniser'

const defaultOperation = '-'

/** Triggered when an item's work cannot be sent yet, because an operation in some window blocks it. */
export const qxCoreEventSyncBlocked = 'qx_sync_blocked'

declare module '@/core/events' {
  interface EventMap {
    [qxCoreEventSyncBlocked]: {
      siteid: string
      component: string
      id: SyncItemId
      /** Whether it was this window that had something to send. */
      isHere?: boolean
    }
  }
}

/**
 * The operations that forbid synchronising an item right now, such as editing it. An operation blocks
 * once, however often it is added. A missing site id means the current site.
 *
 * Other windows see a block as a Web Lock, which the browser releases when its window closes.
 */
export class SyncBlock {
  /** This window's operations, by site and then by item (component, "#" and id). */
  readonly blockedItems = new Map<string, Map<string, Set<string>>>()
  /** Releases the lock of a blocked item, by site and item. */
  readonly #releases = new Map<string, () => void>()
  /** The suffix that marks this window's locks, as the browser may still list them after their release. */
  readonly #owner = crypto.randomUUID()

  constructor(private readonly qx: Services) {}

  /** Whether this window blocks the item. */
  isBlocked(component: string, id: SyncItemId, siteId?: string): boolean {
    return !!this.#items(siteId).get(itemKey(component, id))?.size
  }

  async isBlockedAnywhere(component: string, id: SyncItemId, siteId?: string): Promise<boolean> {
    const isElsewhere = await this.isBlockedElsewhere(component, id, siteId)
    return isElsewhere || this.isBlocked(component, id, siteId)
  }

  async isBlockedElsewhere(component: string, id: SyncItemId, siteId?: string): Promise<boolean> {
    const names = await this.#listLocks(component, id, siteId)
    return names.some((name) => !name.endsWith(this.#owner))
  }

  /** Resolves when what blocks the item now, in any window, has ended. */
  async untilUnblocked(component: string, id: SyncItemId, siteId?: string): Promise<void> {
    const names = await this.#listLocks(component, id, siteId)
    await Promise.all(names.map((name) => navigator.locks.request(name, () => {})))
  }

  /** The names of the item's locks in all windows. */
  async #listLocks(component: string, id: SyncItemId, siteId?: string): Promise<string[]> {
    const prefix = lockPrefix(this.#siteId(siteId), itemKey(component, id))
    const { held = [] } = await navigator.locks.query()
    return held.flatMap(({ name = '' }) => (name.startsWith(prefix) ? name : []))
  }

  blockOperation(component: string, id: SyncItemId, operation = '', siteId?: string) {
    const items = this.#items(siteId)
    const operations = items.get(itemKey(component, id)) ?? new Set()
    items.set(itemKey(component, id), operations.add(operation || defaultOperation))
    this.#updateLocks()
  }

  unblockOperation(component: string, id: SyncItemId, operation = '', siteId?: string) {
    const operations = this.#items(siteId).get(itemKey(component, id))
    operations?.delete(operation || defaultOperation)
    this.#updateLocks()
  }

  /** Ends every operation that blocks the item. */
  clearBlock(component: string, id: SyncItemId, siteId?: string) {
    this.#items(siteId).delete(itemKey(component, id))
    this.#updateLocks()
  }

  /** Ends every block of a site, or of all sites. */
  clearAllBlocks(siteId?: string) {
    if (siteId) this.blockedItems.delete(siteId)
    else this.blockedItems.clear()
    this.#updateLocks()
  }

  /** Holds a lock for each blocked item. When an item's last block ends, its waiting work is sent soon. */
  #updateLocks() {
    const wanted = [...this.blockedItems].flatMap(([siteId, items]) =>
      [...items]
        .filter(([, operations]) => operations.size)
        .map(([item]) => lockPrefix(siteId, item) + this.#owner),
    )
    for (const [name, release] of this.#releases) {
      if (wanted.includes(name)) continue
      release()
      this.#releases.delete(name)
      this.qx.$qxCronDelegate.catchUpSoon()
    }
    for (const name of wanted) if (!this.#releases.has(name)) this.#releases.set(name, hold(name))
  }

  #items(siteId?: string): Map<string, Set<string>> {
    const site = this.#siteId(siteId)
    const items = this.blockedItems.get(site) ?? new Map<string, Set<string>>()
    this.blockedItems.set(site, items)
    return items
  }

  #siteId(siteId?: string): string {
    return siteId || this.qx.$qxSite.getId() || ''
  }
}

const itemKey = (component: string, id: SyncItemId) => `${component}#${id}`

const lockPrefix = (siteId: string, item: string) => `sync-block ${JSON.stringify([siteId, item])} `

/**
 * Takes a lock, and returns the function that releases it. The lock is shared, so that it need not wait until
 * the browser has released an earlier one of the same name.
 */
function hold(name: string): () => void {
  const { promise, resolve } = Promise.withResolvers<void>()
  void navigator.locks.request(name, { mode: 'shared' }, () => promise)
  return resolve
}

declare module '@/kernel/services' {
  interface Services {
    $qxSyncBlock: SyncBlock
  }
}
