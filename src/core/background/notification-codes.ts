import type { Services } from '@/kernel/services'
import { limitTo } from '@/core/util/promises'

export const qxCoreNotificationsSitesStore = 'notification_sites'
export const qxCoreNotificationsComponentsStore = 'notification_components'

interface CodeRecord {
  id: string
  code: number
}

/** Gives sites and components small numbers, each for good and no two the same. */
export class NotificationCodes {
  readonly #codes = new Map<string, Promise<number>>()
  /** Codes are given out one after the other. */
  readonly #inTurn = limitTo(1)

  constructor(private readonly qx: Services) {}

  /** The number under which the system knows a component's notification on a site. */
  async uniqueId(id: number, component: string, siteId: string): Promise<number> {
    if (!component || !siteId) return Promise.reject()
    const site = await this.#code(qxCoreNotificationsSitesStore, siteId)
    return joinCodes(site, await this.#code(qxCoreNotificationsComponentsStore, component), id)
  }

  #code(store: string, id: string): Promise<number> {
    const key = `${store}#${id}`
    const known = this.#codes.get(key)
    if (known) return known
    const code = this.#inTurn(() => this.#findOrAdd(store, id))
    code.catch(() => this.#codes.delete(key))
    this.#codes.set(key, code)
    return code
  }

  async #findOrAdd(store: string, id: string): Promise<number> {
    const database = this.qx.$qxApp.getDB()
    const records = await database.getAll<CodeRecord>(store)
    const known = records.find((record) => record.id === id)
    if (known) return known.code
    const code = Math.max(-1, ...records.map((record) => record.code)) + 1
    await database.insert(store, { id, code })
    return code
  }
}

/** Systems take no id beyond 31 bits. */
export function joinCodes(site: number, component: number, id: number): number {
  return (site * 100000000 + component * 10000000 + id) % 2147483647
}
