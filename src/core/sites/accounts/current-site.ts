import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { Site } from '../site'

type Operation = (...params: never[]) => unknown

/** The operations of `Site` that are synchronous. */
type SyncOperation = {
  [K in keyof Site]: ReturnType<Site[K]> extends PromiseLike<unknown> ? never : K
}[keyof Site]

type WithoutSite<O extends Operation> = [ReturnType<O>] extends [boolean] ? false : undefined

/** Every operation of `Site`; without a site the synchronous ones may return `undefined`. */
type CurrentSiteOperations = {
  [K in keyof Site]: K extends SyncOperation
    ? WithoutSite<Site[K]> extends ReturnType<Site[K]>
      ? Site[K]
      : (...params: Parameters<Site[K]>) => ReturnType<Site[K]> | undefined
    : Site[K]
}

/** What the synchronous operations return while nobody is signed in. */
const resultsWithoutSite: { [K in SyncOperation]: WithoutSite<Site[K]> } = {
  canAccessMyFiles: false,
  canDownloadFiles: false,
  canUploadFiles: false,
  canUseAdvancedFeature: false,
  checkIfAppUsesLocalMobile: false,
  containsUrl: false,
  findMissed: undefined,
  fixPluginfileURL: undefined,
  getCompatibleFunction: undefined,
  getDb: undefined,
  getId: undefined,
  getInfo: undefined,
  getPrivateToken: undefined,
  getSiteHomeId: undefined,
  getStoredConfig: undefined,
  getToken: undefined,
  getURL: undefined,
  getUserId: undefined,
  hasDb: false,
  isAnswering: false,
  isFeatureDisabled: false,
  isLoggedOut: false,
  isVersionGreaterEqualThan: false,
  setConfig: undefined,
  setId: undefined,
  setInfo: undefined,
  setLoggedOut: undefined,
  setToken: undefined,
  setURL: undefined,
  wsAvailable: false,
}

/**
 * Offers every operation of `Site`, applied to the site that is current at the time of the call.
 * Work that must stay on one site gets its `Site` from the sites manager.
 */
export class CurrentSite {
  constructor(private readonly qx: Services) {
    for (const name of qx.$qxSitesFactory.getSiteMethods()) {
      Object.defineProperty(this, name, {
        value: (...params: unknown[]) => this.#apply(name as keyof Site, params),
      })
    }
  }

  isLoggedIn(): boolean {
    return !!this.qx.$qxSitesManager.getCurrentSite()
  }

  #apply(name: keyof Site, params: unknown[]): unknown {
    const site = this.qx.$qxSitesManager.getCurrentSite()
    if (site) return (site[name] as (...params: unknown[]) => unknown)(...params)
    if (name in resultsWithoutSite) return resultsWithoutSite[name as SyncOperation]
    // A Job, not a Promise, because callers of `uploadFile` attach progress listeners.
    return new Job(() => Promise.reject())
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSite: CurrentSite & CurrentSiteOperations
  }
}
