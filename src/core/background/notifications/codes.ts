import type { Services } from '@/kernel/services'
import { limitTo } from '@/core/util/promises'

export const qxCoreNotificationsSitesStore = 'notification_sites'
export const qxCoreNotificationsComponentsStore = 'notification_components'

interface CodeRecord {
  id: string
  code: number
}

/** Allocates a small, permanent and unique code to each site and component. */
export class NotificationCodes {
  readonly #codes = new Map<string, Promise<number>>()
  /** Serialises allocation, so that no code is given out twice. */
  readonly #queue = limitTo(1)

  constructor(private readonly qx: Services) {}

  /** The id under which the operating system knows a component's notification on a site. */
  async uniqueId(id: number | string, component: string, siteId: string): Promise<number> {
    if (!component || !siteId) return Promise.reject()
    const site = await this.#code(qxCoreNotificationsSitesStore, siteId)
    return joinCodes(site, await this.#code(qxCoreNotificationsComponentsStore, component), id)
  }

  #code(store: string, id: string): Promise<number> {
    const key = `${store}#${id}`
    const known = this.#codes.get(key)
    if (known) return known
    const code = this.#queue(() => this.#findOrAdd(store, id))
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

/** Notification ids must fit in 31 bits. An id that comes from a push payload may be a string. */
export function joinCodes(site: number, component: number, id: number | string): number {
  return (site * 100000000 + component * 10000000 + Number(id)) % 2147483647
}
