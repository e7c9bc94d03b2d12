import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { limitTo } from '@/core/util/promises'
import { isWithinSite } from '@/core/util/urls'
import { Secrets, type Secret } from './secrets'
import type { Site } from '../site'
import type { SiteConfig, SiteInfo } from '../types'

export const qxCoreSitesStore = 'sites'

/** An account as it is stored. Records of older versions hold their tokens as plain text. */
export interface SiteRecord<Token = Secret | string> {
  id: string
  siteurl: string
  token: Token
  infos: SiteInfo
  /** Empty when the site gave none; absent in records of older versions. */
  privatetoken?: Token
  config?: SiteConfig
  /** 1 while the user has to sign in again before anything else. */
  loggedout: 0 | 1
}

/**
 * A localStorage key: the accounts whose logout could not be stored in the database, as on a full disk.
 * Without this list, they would open without a password after a restart.
 */
const unstoredLogoutsKey = 'qxCoreUnstoredLogouts'

/** The accounts that the device keeps. */
export class StoredSites {
  readonly #secrets: Secrets
  /** Serialises updates, so that the last write is also the newest state. */
  readonly #queue = limitTo(1)

  constructor(private readonly qx: Services) {
    this.#secrets = new Secrets(qx)
  }

  all(): Promise<SiteRecord[]> {
    return this.#db.getAll(qxCoreSitesStore)
  }

  /** Reads only the accounts' ids: the records are large, with the names of all functions of their sites. */
  async ids(): Promise<string[]> {
    return (await this.#db.keys(qxCoreSitesStore)).map(String)
  }

  /** The ids of the accounts whose users need not sign in again. */
  async signedInIds(): Promise<string[]> {
    const [ids, stored] = await Promise.all([
      this.ids(),
      this.#db.keys(qxCoreSitesStore, 'loggedout', 1),
    ])
    const loggedOut = [...stored, ...listUnstoredLogouts()]
    return ids.filter((id) => !loggedOut.includes(id))
  }

  /** Fails when the account is not stored. */
  async read(siteId: string): Promise<Site> {
    const record = await this.#db.get<SiteRecord>(qxCoreSitesStore, siteId)
    const { id, siteurl, token, infos, privatetoken, config, loggedout } =
      await this.#decrypt(record)
    const { $qxSitesFactory: factory } = this.qx
    return factory.makeSite(id, siteurl, token, infos, privatetoken, config, loggedout)
  }

  /** The record of an account after all updates that are under way; nothing when it is not stored. */
  find(siteId: string): Promise<SiteRecord<string> | undefined> {
    return this.#queue(async () => {
      const record = await this.#db.find<SiteRecord>(qxCoreSitesStore, siteId)
      return record && this.#decrypt(record)
    })
  }

  async add(record: SiteRecord<string>): Promise<void> {
    await this.#db.insert(qxCoreSitesStore, await this.#encrypt(record))
    noteUnstoredLogout(record.id, false)
  }

  /**
   * Changes a stored account; fails when it is not stored. The other fields stay, since another window may
   * have changed them.
   */
  update(siteId: string, changes: Partial<SiteRecord<string>>): Promise<void> {
    return this.#queue(async () => {
      const stored = await this.#db.get<SiteRecord>(qxCoreSitesStore, siteId)
      const encrypted = await this.#encrypt({ ...plainTokensOf(stored), ...changes })
      const change = (record: SiteRecord) => ({ ...record, ...encrypted })
      const storing = this.#db.change<SiteRecord>(qxCoreSitesStore, siteId, change)
      const noteLogout = () => noteUnstoredLogout(siteId, true)
      await (changes.loggedout ? storing.catch(ignore('store a logout', noteLogout)) : storing)
      if (changes.loggedout === 0) noteUnstoredLogout(siteId, false)
    })
  }

  remove(siteId: string): Promise<void> {
    return this.#db.remove(qxCoreSitesStore, siteId)
  }

  get #db() {
    return this.qx.$qxApp.getDB()
  }

  async #encrypt<R extends Partial<SiteRecord<string>>>(record: R) {
    const { token, privatetoken } = record
    return {
      ...record,
      ...(token !== undefined && { token: await this.#secrets.protect(token) }),
      ...(privatetoken !== undefined && {
        privatetoken: await this.#secrets.protect(privatetoken),
      }),
    }
  }

  /** An account whose tokens can no longer be read has to sign in again; its work stays. */
  async #decrypt(record: SiteRecord): Promise<SiteRecord<string>> {
    try {
      const [token, privatetoken] = await Promise.all([
        this.#secrets.read(record.token),
        this.#secrets.read(record.privatetoken ?? ''),
      ])
      const loggedout = listUnstoredLogouts().includes(record.id) ? 1 : record.loggedout
      return { ...record, token, privatetoken, loggedout }
    } catch (error) {
      this.qx.$qxLog.getInstance('$qxSitesManager').error('Cannot read stored tokens.', error)
      return { ...record, token: '', privatetoken: '', loggedout: 1 }
    }
  }
}

function listUnstoredLogouts(): string[] {
  return localStorage.getItem(unstoredLogoutsKey)?.split(',') ?? []
}

function noteUnstoredLogout(siteId: string, isUnstored: boolean) {
  const noted = listUnstoredLogouts()
  if (noted.includes(siteId) === isUnstored) return
  const next = isUnstored ? [...noted, siteId] : noted.filter((id) => id !== siteId)
  localStorage.setItem(unstoredLogoutsKey, next.join())
}

/** The tokens of a record that an older version has stored as plain text. */
function plainTokensOf({ token, privatetoken = '' }: SiteRecord) {
  return typeof token === 'string' && typeof privatetoken === 'string'
    ? { token, privatetoken }
    : {}
}

/** The ids of the accounts whose site contains a URL, optionally only those of `username`. */
export function findOwners(
  records: Pick<SiteRecord, 'id' | 'siteurl' | 'infos'>[],
  url: string,
  username?: string,
  isOn = isWithinSite,
): string[] {
  return records
    .filter(({ siteurl }) => isOn(url, siteurl))
    .filter(({ infos }) => !username || infos.username === username)
    .map(({ id }) => id)
}
