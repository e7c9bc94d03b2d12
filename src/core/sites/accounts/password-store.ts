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

  constructor(
    private readonly qx: Services,
    private readonly storeName: string,
  ) {
    this.#secrets = new Secrets(qx)
  }

  /** The password. Undefined when it is missing or cannot be read, so that the user is asked again. */
  find(id: number, siteId?: string): Promise<string | undefined> {
    const read = async () => {
      const record = await (await this.#database(siteId)).find<PasswordRecord>(this.storeName, id)
      return record && this.#secrets.read(record.password)
    }
    return read().catch(ignore('read a stored password'))
  }

  async save(id: number, password: string, siteId?: string): Promise<void> {
    const database = await this.#database(siteId)
    const record: PasswordRecord = {
      id,
      password: await this.#secrets.protect(password),
      timemodified: deviceTime(),
    }
    await database.note(this.storeName, id, () => record)
  }

  async remove(id: number, siteId?: string): Promise<void> {
    await (await this.#database(siteId)).remove(this.storeName, id)
  }

  #database(siteId = this.qx.$qxSite.getId()) {
    return this.qx.$qxSitesManager.getSiteDb(siteId)
  }
}
