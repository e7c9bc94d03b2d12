import { ignore } from '@/kernel/log'
import { hasUnicodeData, stripUnicodeData } from '@/core/text/characters'
import { deviceTime } from '@/core/util/times'
import type { Site } from '../site'
import { tick } from './logical-clock'
import type { ResponseCache } from './response-cache'

const cacheId = 'refused-characters'

/** Milliseconds. Then emoji are tried again, because the site's database may have been upgraded. */
const lifetime = 7 * 86_400_000

/**
 * Remembers that a site's database cannot store emoji, which are then left out of what is sent. Without a
 * record in the database, the first attempt after every start would fail, and work that waits might never
 * get a second one.
 */
export class RefusedCharacters {
  #isRefusing: Promise<boolean> | undefined
  #isSuspected = false

  constructor(
    private readonly site: Pick<Site, 'hasDb'>,
    private readonly cache: ResponseCache,
  ) {}

  /** Whether the site has refused emoji lately. Never rejects. */
  async isRefusing(): Promise<boolean> {
    // During a sign-in the account's database is not known yet.
    if (!this.#isRefusing && !this.site.hasDb()) return false
    return (this.#isRefusing ??= this.#read())
  }

  /**
   * Call it after a write with emoji has failed in the site's database. A site that has shown emoji can store
   * them, so its first failure may be a passing one. Resolves to whether they are left out from now on.
   */
  async noteFailure(): Promise<boolean> {
    if (!this.#isSuspected && (await this.cache.has(hasUnicodeData))) {
      this.#isSuspected = true
      return false
    }
    this.#isRefusing = Promise.resolve(true)
    const entry = { id: cacheId, data: deviceTime(), expirationtime: 0 }
    const saving = this.cache.save(entry, { asked: tick(), isUnique: false })
    await saving.catch(ignore('note that the site refuses emoji'))
    return true
  }

  /** The data as the site gets it: without emoji if it refuses them. */
  async asSent<T>(data: T): Promise<T> {
    return (await this.isRefusing()) ? stripUnicodeData(data) : data
  }

  async #read(): Promise<boolean> {
    const { data: time } = (await this.cache.find(cacheId, { anyAge: true })) ?? {}
    return typeof time === 'number' && Math.abs(deviceTime() - time) < lifetime
  }
}
