import { ignore } from '@/kernel/log'
import { stripUnicodeData } from '@/core/text/characters'
import { deviceTime } from '@/core/util/times'
import type { Site } from '../site'
import { tick } from './logical-clock'
import type { ResponseCache } from './response-cache'

const cacheId = 'refused-characters'

/** Milliseconds. Then emoji are tried again: something else may have failed, or the site was upgraded. */
const lifetime = 86_400_000

/**
 * Remembers that a site's database cannot store emoji, which are then left out of what is sent. Without a
 * record in the database, the first attempt after every start would fail, and work that waits might never
 * get a second one.
 */
export class RefusedCharacters {
  #isRefusing: Promise<boolean> | undefined

  constructor(
    private readonly site: Pick<Site, 'hasDb'>,
    private readonly cache: ResponseCache,
  ) {}

  /** Whether the site has refused them lately. Never rejects. */
  async isRefusing(): Promise<boolean> {
    // During a sign-in the account's database is not known yet.
    if (!this.#isRefusing && !this.site.hasDb()) return false
    return (this.#isRefusing ??= this.#read())
  }

  /** Call it after a write with emoji has failed in the site's database: from now on they are left out. */
  async noteFailure(): Promise<void> {
    this.#isRefusing = Promise.resolve(true)
    const entry = { id: cacheId, data: deviceTime(), expirationtime: 0 }
    const saving = this.cache.save(entry, { asked: tick(), isUnique: false })
    await saving.catch(ignore('note that the site refuses emoji'))
  }

  /** What the site gets of plain data. */
  async asSent<T>(data: T): Promise<T> {
    return (await this.isRefusing()) ? stripUnicodeData(data) : data
  }

  async #read(): Promise<boolean> {
    const { data: time } = (await this.cache.find(cacheId, { anyAge: true })) ?? {}
    return typeof time === 'number' && Math.abs(deviceTime() - time) < lifetime
  }
}
