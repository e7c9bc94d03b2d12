/*
 * Creates `Site` objects and opens or deletes the database that belongs to each account. One
 * schema serves the databases of all sites: it starts with the store for cached answers, and
 * `registerStores` adds to it.
 */
import type { Services } from '@/kernel/services'
import type { DatabaseSchema, DBHandle, StoreSchema } from '@/core/database'
import { addStore } from '@/core/database/schema'
import { qxCoreWSCacheStore } from '../calls/response-cache'
import { Site } from '../site'
import type { SiteConfig, SiteInfo } from '../types'

/** Creates `Site` objects and holds the schema of their databases. */
export class SitesFactory {
  readonly #schema: DatabaseSchema = {
    stores: [
      { name: qxCoreWSCacheStore, keyPath: 'id', indexes: [{ name: 'key' }], holdsNoWork: true },
    ],
  }

  constructor(private readonly qx: Services) {}

  /** Adds stores to the database of every site. */
  registerStores(stores: StoreSchema[]) {
    const log = this.qx.$qxLog.getInstance('$qxSitesFactory')
    for (const store of stores) addStore(this.#schema, store, log)
  }

  /** Before sign-in a site has only its URL. */
  makeSite(
    id: string | undefined,
    siteurl: string,
    token?: string,
    infos?: SiteInfo,
    privateToken?: string,
    config?: SiteConfig,
    loggedOut?: boolean | number,
  ): Site {
    // A number is accepted as well as a boolean: 1 becomes true, while 0 and undefined become
    // false.
    const isLoggedOut = !!loggedOut
    const fields = { id, siteurl, token, infos, privateToken, config, loggedOut: isLoggedOut }
    return new Site(this.qx, fields)
  }

  /** The names of all public methods of `Site`. */
  getSiteMethods(): string[] {
    // Methods of a class are not enumerable, so `Object.keys` would find none. Private `#` methods
    // are not listed either. `CurrentSite` defines a forwarding method for each name returned
    // here.
    return Object.getOwnPropertyNames(Site.prototype).filter((name) => name !== 'constructor')
  }

  openDb(siteId: string): DBHandle {
    const beforeWork = () => this.qx.$qxIdleAccounts.use(siteId)
    return this.qx.$qxDB.getDB(databaseName(siteId), this.#schema, { beforeWork })
  }

  async deleteDb(siteId: string): Promise<void> {
    await this.qx.$qxDB.deleteDB(databaseName(siteId))
  }
}

function databaseName(siteId: string): string {
  // Opening and deleting must agree on this name. Changing it would leave the data of existing
  // accounts behind under the old one.
  return `Site-${siteId}`
}

declare module '@/kernel/services' {
  interface Services {
    $qxSitesFactory: SitesFactory
  }
}
