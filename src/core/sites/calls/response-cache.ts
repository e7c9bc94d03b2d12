import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import type { Condition, DBHandle } from '@/core/database'
import type { CallParams } from '../types'

export const qxCoreWSCacheStore = 'wscache'

interface CacheEntry {
  id: string
  data: unknown
  /** Milliseconds since 1970; 0 once invalidated. */
  expirationtime: number
  /** The caller's cache key. */
  key?: string
}

export interface Lookup {
  /** Accept any entry under this cache key, whatever its parameters. */
  key?: string
  /** Accept an expired entry. */
  anyAge: boolean
  /** The cache lifetime in milliseconds, for a lookup by age. */
  lifetime?: number
}

/** Identifies a call; the same parameters in another order are another call. */
export function getCacheId(method: string, data: CallParams): string {
  return md5(`${method}:${JSON.stringify(data)}`)
}

/**
 * Caches a site's answers in its database. Entries expire but are never evicted: they still serve
 * offline.
 */
export class ResponseCache {
  constructor(private readonly getDb: () => DBHandle | undefined) {}

  /** Resolves with `undefined` when there is no usable entry. Never rejects. */
  async find(
    id: string,
    { key, anyAge, lifetime = Infinity }: Lookup,
  ): Promise<{ data: unknown } | undefined> {
    const entry = await this.#lookUp(id, key).catch(ignore('read the response cache'))
    if (entry?.data === undefined) return undefined
    const left = entry.expirationtime - Date.now()
    // More than a lifetime is left when the clock has been set back since.
    return anyAge || (left >= 0 && left <= lifetime) ? entry : undefined
  }

  /** With `isUnique` the other entries under the cache key are removed. Never rejects. */
  async save(entry: CacheEntry, isUnique: boolean): Promise<void> {
    const db = this.getDb()
    if (!db) return
    if (isUnique && entry.key !== undefined)
      await this.#removeAll(db, entry.key).catch(ignore('clear a cache key'))
    await db.insert(qxCoreWSCacheStore, entry).catch(ignore('cache an answer'))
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

  async #lookUp(id: string, key: string | undefined): Promise<CacheEntry | undefined> {
    const db = this.getDb()
    if (!db) return undefined
    if (key !== undefined) {
      const entries = await db.whereEqual<CacheEntry>(qxCoreWSCacheStore, 'key', key)
      if (entries.length) return entries.find((entry) => entry.id === id) ?? entries[0]
    }
    return db.find<CacheEntry>(qxCoreWSCacheStore, id)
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
