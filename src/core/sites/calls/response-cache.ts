import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import type { Condition, DBHandle } from '@/core/database'
import type { Events } from '@/core/events'
import { copy } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import type { Amendments, CallParams } from '../types'
import { Invalidations } from './invalidations'
import { tick } from './logical-clock'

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
  /** Accept only answers to requests that began at this moment of the logical clock, or later. */
  since?: number
}

interface Saving {
  /** When the request began, by the logical clock. */
  asked: number
  /** Remove the other entries under the cache key. */
  isUnique: boolean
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
  readonly #invalidations: Invalidations
  /** When the request for each answer began, or the answer was last amended, by its id. Only in this run. */
  readonly #asked = new Map<string, number>()
  /**
   * Answers that could not be stored, as on a full disk, by their ids. They are newer than the stored ones.
   */
  readonly #unstored = new Map<string, { entry: CacheEntry; asked: number }>()

  constructor(
    private readonly getDb: () => DBHandle | undefined,
    getSiteId: () => string | undefined,
    events: Events,
  ) {
    this.#invalidations = new Invalidations(events, getSiteId)
  }

  /** A cached answer. Resolves with `undefined` when there is no usable one. Never rejects. */
  async find(
    id: string,
    { key, anyAge, lifetime = Infinity, since = 0 }: Lookup,
  ): Promise<{ data: unknown; isFresh: boolean } | undefined> {
    const entry = await this.#lookUp(id, key).catch(ignore('read the response cache'))
    if (entry?.data === undefined || this.#askedAt(entry.id) < since) return undefined
    const left = entry.expirationtime - deviceTime()
    // More than a lifetime is left when the clock has been set back since.
    const isFresh = left >= 0 && left <= lifetime
    return anyAge || isFresh ? { data: entry.data, isFresh } : undefined
  }

  /**
   * Adds what was just sent to the cached answers. They count as expired until the site has answered again.
   * Never rejects.
   */
  async amend(amendments: Amendments): Promise<void> {
    const amendAll = ([key, change]: [string, Amendments[string]]) =>
      this.getDb()?.changeAll<CacheEntry>(qxCoreWSCacheStore, ['key', '=', key], (entry) => {
        this.#asked.set(entry.id, tick())
        return { ...entry, data: change(entry.data as never), expirationtime: 0 }
      })
    const amending = Object.entries(amendments).map(amendAll)
    await Promise.all(amending).catch(ignore('show what was sent in the cached answers'))
  }

  /**
   * Stores an answer, as expired if its key was invalidated after the request began. A late answer never
   * replaces one whose request began after its own.
   */
  async save(entry: CacheEntry, { asked, isUnique }: Saving): Promise<void> {
    const db = this.getDb()
    if (!db || this.isOvertaken(entry.id, asked)) return
    this.#asked.set(entry.id, asked)
    if (isUnique && entry.key !== undefined)
      await this.#removeAll(db, entry.key).catch(ignore('clear a cache key'))
    if (this.isOvertaken(entry.id, asked)) return
    try {
      await db.insert(qxCoreWSCacheStore, this.#withAge(entry, asked))
      this.#unstored.delete(entry.id)
    } catch (failure) {
      this.#asked.delete(entry.id)
      throw failure
    }
  }

  /** Keeps an answer in memory that could not be stored, so that this window does not show an older one. */
  remember(entry: CacheEntry, asked: number) {
    this.#unstored.set(entry.id, { entry: copy(entry), asked })
  }

  /** Whether any answer passes a test. Never rejects. */
  async has(test: (data: unknown) => boolean): Promise<boolean> {
    const reading = this.getDb()?.getAll<CacheEntry>(qxCoreWSCacheStore)
    const entries = await reading?.catch(ignore('look through the response cache'))
    return !!entries?.some(({ data }) => test(data))
  }

  /** Whether the stored answer is newer than one to a request that began at `asked`. */
  isOvertaken(id: string, asked: number): boolean {
    return this.#askedAt(id) > asked
  }

  /** When a cache key was last invalidated, by the logical clock; 0 for never. */
  invalidatedAt(key: string | undefined): number {
    return this.#invalidations.latest(key)
  }

  expireAll(): Promise<void> {
    return this.expireStartingWith('')
  }

  expire(key: string): Promise<void> {
    this.#invalidations.add({ key, isPrefix: false })
    return this.#expire(['key', '=', key])
  }

  expireStartingWith(prefix: string): Promise<void> {
    this.#invalidations.add({ key: prefix, isPrefix: true })
    return this.#expire(prefix ? ['key', '>=', prefix, '<', `${prefix}\uffff`] : [])
  }

  #askedAt(id: string): number {
    return this.#asked.get(id) ?? 0
  }

  #withAge(entry: CacheEntry, asked: number): CacheEntry {
    return this.invalidatedAt(entry.key) > asked ? { ...entry, expirationtime: 0 } : entry
  }

  async #lookUp(id: string, key: string | undefined): Promise<CacheEntry | undefined> {
    const db = this.getDb()
    if (!db) return undefined
    const unstored = this.#unstored.get(id)
    if (unstored) return this.#withAge(copy(unstored.entry), unstored.asked)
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
