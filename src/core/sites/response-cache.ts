import { md5 } from 'js-md5'
import type { Condition, DBHandle } from '@/core/database'
import type { CallParams } from './types'

export const qxCoreWSCacheStore = 'wscache'

interface CacheEntry {
  id: string
  data: unknown
  /** Milliseconds since 1970; 0 once invalidated. */
  expirationtime: number
  /** What the caller named the answer. */
  key?: string
}

interface Lookup {
  /** Any answer that was kept under this name will do, whatever the call. */
  key?: string
  /** Whether an expired answer will do. */
  anyAge: boolean
}

/** Identifies a call; the same parameters in another order are another call. */
export function getCacheId(method: string, data: CallParams): string {
  return md5(`${method}:${JSON.stringify(data)}`)
}

/**
 * What a site has answered, in the site's own database. Answers only ever expire: old ones still
 * serve without a connection.
 */
export class ResponseCache {
  constructor(private readonly getDb: () => DBHandle | undefined) {}

  /** Answers nothing, and never fails, when there is no usable entry. */
  async find(id: string, { key, anyAge }: Lookup): Promise<{ data: unknown } | undefined> {
    const entry = await this.#look(id, key).catch(() => undefined)
    if (entry?.data === undefined) return undefined
    return anyAge || entry.expirationtime >= Date.now() ? entry : undefined
  }

  /** With `isOnly` no other answer stays under the key. A failure to store is no one's concern. */
  async save(entry: CacheEntry, isOnly: boolean): Promise<void> {
    const db = this.getDb()
    if (!db) return
    if (isOnly && entry.key !== undefined) await this.#removeAll(db, entry.key).catch(() => {})
    await db.insert(qxCoreWSCacheStore, entry).catch(() => {})
  }

  expireAll(): Promise<void> {
    return this.#expire([])
  }

  expire(key: string): Promise<void> {
    return this.#expire(['key', '=', key])
  }

  expireStartingWith(prefix: string): Promise<void> {
    return this.#expire(['key', '>=', prefix, '<', `${prefix}\uffff`])
  }

  async #look(id: string, key: string | undefined): Promise<CacheEntry | undefined> {
    const db = this.getDb()
    if (!db) return undefined
    if (key !== undefined) {
      const entries = await db.whereEqual<CacheEntry>(qxCoreWSCacheStore, 'key', key)
      if (entries.length) return entries.find((entry) => entry.id === id) ?? entries[0]
    }
    return db.get<CacheEntry>(qxCoreWSCacheStore, id)
  }

  async #removeAll(db: DBHandle, key: string): Promise<void> {
    const entries = await db.whereEqual<CacheEntry>(qxCoreWSCacheStore, 'key', key)
    await Promise.all(entries.map(({ id }) => db.remove(qxCoreWSCacheStore, id)))
  }

  async #expire(condition: Condition | []): Promise<void> {
    await this.getDb()?.changeAll<CacheEntry>(qxCoreWSCacheStore, condition, (entry) =>
      entry.expirationtime > 0 ? { ...entry, expirationtime: 0 } : entry,
    )
  }
}
