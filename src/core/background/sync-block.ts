import type { Services } from '@/kernel/services'
import type { SyncItemId } from './synchroniser'

const anyOperation = '-'

/**
 * What the user does right now that forbids synchronising an item, such as editing it. An operation
 * blocks once, however often it is named. A missing site id means the current site.
 */
export class SyncBlock {
  /** The operations that block each item (component, "#" and id) of each site. */
  readonly blockedItems = new Map<string, Map<string, Set<string>>>()

  constructor(private readonly qx: Services) {}

  isBlocked(component: string, id: SyncItemId, siteId?: string): boolean {
    return !!this.#items(siteId).get(`${component}#${id}`)?.size
  }

  blockOperation(component: string, id: SyncItemId, operation = '', siteId?: string) {
    const items = this.#items(siteId)
    const operations = items.get(`${component}#${id}`) ?? new Set()
    items.set(`${component}#${id}`, operations.add(operation || anyOperation))
  }

  unblockOperation(component: string, id: SyncItemId, operation = '', siteId?: string) {
    this.#items(siteId)
      .get(`${component}#${id}`)
      ?.delete(operation || anyOperation)
  }

  /** Ends every operation that blocks the item. */
  clearBlock(component: string, id: SyncItemId, siteId?: string) {
    this.#items(siteId).delete(`${component}#${id}`)
  }

  /** Ends every block of a site, or of all sites. */
  clearAllBlocks(siteId?: string) {
    if (siteId) this.blockedItems.delete(siteId)
    else this.blockedItems.clear()
  }

  #items(siteId = this.qx.$qxSite.getId() ?? ''): Map<string, Set<string>> {
    const items = this.blockedItems.get(siteId) ?? new Map<string, Set<string>>()
    this.blockedItems.set(siteId, items)
    return items
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSyncBlock: SyncBlock
  }
}
