import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { deviceTime } from '@/core/util/times'
import { Secrets, type Secret } from './secrets'

interface PasswordRecord {
  id: number
  password: Secret | string
  /** Milliseconds. */
  timemodified: number
}

/**
 * The passwords of activities by their id, encrypted at rest. The owner registers the site store,
 * `{ name, keyPath: 'id' }`. A missing site id means the current site.
 */
export class PasswordStore {
  readonly #secrets: Secrets
  /** Those that a full disk has not taken serve until the window closes. */
  readonly #unstored = new Map<string, string>()

  constructor(
    private readonly qx: Services,
    private readonly storeName: string,
  ) {
    this.#secrets = new Secrets(qx)
  }

  /** Undefined when there is none or it cannot be read, so that the user is asked again. */
  find(id: number, siteId?: string): Promise<string | undefined> {
    const read = async () => {
      const record = await (await this.#database(siteId)).find<PasswordRecord>(this.storeName, id)
      const unstored = this.#unstored.get(this.#keyOf(id, siteId))
      return unstored ?? (record && this.#secrets.read(record.password))
    }
    return read().catch(ignore('read a stored password'))
  }

  async save(id: number, password: string, siteId?: string): Promise<void> {
    const key = this.#keyOf(id, siteId)
    const database = await this.#database(siteId)
    const record: PasswordRecord = {
      id,
      password: await this.#secrets.protect(password),
      timemodified: deviceTime(),
    }
    const remember = () => void this.#unstored.set(key, password)
    this.#unstored.delete(key)
    await database.insert(this.storeName, record).catch(ignore('store a password', remember))
  }

  async remove(id: number, siteId?: string): Promise<void> {
    this.#unstored.delete(this.#keyOf(id, siteId))
    await (await this.#database(siteId)).remove(this.storeName, id)
  }

  #keyOf(id: number, siteId = this.qx.$qxSite.getId()): string {
    return `${siteId}#${id}`
  }

  #database(siteId = this.qx.$qxSite.getId()) {
    return this.qx.$qxSitesManager.getSiteDb(siteId)
  }
}
