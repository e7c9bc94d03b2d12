import { ExpectedError, ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import type { ServiceName, Services } from '@/kernel/services'
import { qxCoreNotDownloaded, type PackageStatus } from '@/core/constants'
import {
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventRemoteAddonsLoaded,
  qxCoreEventSiteBack,
} from '@/core/events'
import { isAnswer } from '@/core/util/failures'
import { allPromises, settleAll } from '@/core/util/promises'
import { AddonLoading } from './loading'
import { AddonPackages } from './packages'
import { getModuleName, getRemoteAddonName, type RemoteAddon, type RemoteAddons } from './records'

export type { RemoteAddon, RemoteAddons }

/**
 * Looks up optional services, and downloads and loads remote add-ons. These join the running
 * application as modules and cannot be unloaded. The site id defaults to the current site. An
 * add-on's failures are only logged.
 */
export class AddonManager {
  readonly getRemoteAddonName = getRemoteAddonName

  readonly #packages: AddonPackages
  readonly #loading: AddonLoading
  #isUnreached = false

  constructor(private readonly qx: Services) {
    this.#packages = new AddonPackages(qx)
    this.#loading = new AddonLoading(qx)
  }

  /** A service that may be missing, or a constant. */
  get<K extends ServiceName>(name: K): Services[K] | undefined
  get<T>(name: string): T | undefined
  get(name: string): unknown {
    return this.isAvailable(name) ? this.qx.$qxInjector.get(name) : undefined
  }

  isAvailable(name: string): boolean {
    if (!name) return false
    const isKnown = this.qx.$qxInjector.has(name)
    if (!isKnown) this.#log.warn(`Service not available: ${name}`)
    return isKnown
  }

  getRemoteAddonDirectoryPath(addon: RemoteAddon, siteId = this.#currentSite()): string {
    return this.#packages.folderOf(siteId, addon)
  }

  /** Whether the site could not be reached for its list of add-ons, or for one of their packages. */
  get isUnreached(): boolean {
    return this.#isUnreached
  }

  /** The number of loaded remote add-ons. If there are any, logging out reloads the page. */
  hasRemoteAddonsLoaded(): number {
    return this.#loading.count
  }

  setRemoteAddonStatus(
    addon: RemoteAddon,
    status: PackageStatus,
    siteId = this.#currentSite(),
  ): Promise<void> {
    return this.#packages.storeStatus(siteId, addon, status)
  }

  /** Updates the packages of the site's add-ons. Resolves to the add-ons whose packages are up to date. */
  async downloadRemoteAddons(siteId = this.#currentSite()): Promise<RemoteAddons> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const reading = site.read('tool_mobile_get_plugins_supporting_mobile', {}, { getFromCache: 0 })
    const { plugins = [] } = await reading.catch((failure) => {
      this.#isUnreached = !isAnswer(failure)
      return Promise.reject(failure)
    })
    this.#isUnreached = false
    const ready: RemoteAddons = new Map()
    const download = async (addon: RemoteAddon) => {
      if (site.isFeatureDisabled(`remoteAddOn_${getRemoteAddonName(addon)}`)) return
      await this.downloadRemoteAddon(addon, siteId)
      // A copy, since the response may be shared with other callers.
      ready.set(addon.addon, { ...addon })
    }
    await settleAll(plugins.map(download))
    return ready
  }

  /** Rejects with undefined when the download fails. Retried at the next login, or when the site is back. */
  async downloadRemoteAddon(addon: RemoteAddon, siteId = this.#currentSite()): Promise<void> {
    try {
      await this.#packages.update(siteId, addon)
    } catch (error) {
      this.#isUnreached ||= !(error instanceof ExpectedError)
      return this.#logAndReject(addon, error)
    }
  }

  /** Loads the add-ons in dependency order. Rejects with undefined if any failed. */
  loadRemoteAddons(addons: RemoteAddons, siteId = this.#currentSite()): Promise<void> {
    for (const addon of addons.values()) this.setRemoteAddonLoadPromise(addons, addon, [], siteId)
    return allPromises([...addons.values()].map(({ loadPromise }) => loadPromise))
  }

  /**
   * Starts loading an add-on, unless a dependency is missing or circular. `dependants` is the chain
   * of add-ons that led here.
   */
  setRemoteAddonLoadPromise(
    addons: RemoteAddons,
    addon: RemoteAddon,
    dependants: string[] = [],
    siteId = this.#currentSite(),
  ) {
    if (addon.loadPromise !== undefined) return
    const needed: Promise<void>[] = []
    for (const name of addon.dependencies ?? []) {
      const dependency = addons.get(name)
      const isBuiltIn = !dependency && this.qx.$qxInjector.modules.has(getModuleName(name))
      if (name === addon.addon || isBuiltIn) continue
      if (dependency && !dependants.includes(name)) {
        this.setRemoteAddonLoadPromise(addons, dependency, [...dependants, addon.addon], siteId)
      }
      if (!dependency?.loadPromise) {
        this.#log.warn(`${getRemoteAddonName(addon)} needs "${name}", which cannot be loaded.`)
        addon.loadPromise = false
        return
      }
      needed.push(dependency.loadPromise)
    }
    addon.loadPromise = Promise.all(needed).then(() => this.loadRemoteAddon(addon, siteId))
  }

  /** Loads an add-on whose package is unpacked. */
  async loadRemoteAddon(addon: RemoteAddon, siteId = this.#currentSite()): Promise<void> {
    const folder = this.getRemoteAddonDirectoryPath(addon, siteId)
    try {
      const isThere = await this.qx.$qxFS
        .getDir(folder)
        .catch(ignore('find the folder of an add-on', () => false))
      if (!isThere) await this.setRemoteAddonStatus(addon, qxCoreNotDownloaded, siteId)
      await this.#loading.load(folder, () => this.qx.$qxSitesManager.isCurrentSite(siteId))
    } catch (error) {
      return this.#logAndReject(addon, error)
    }
  }

  /** Reloads the page, which is the only way to unload add-ons. */
  restart() {
    // Avoids a flash without the site's styles before the reload.
    document.body.style.display = 'none'
    // A history traversal would cancel the reload, and leave the page hidden.
    void this.qx.$qxNavigation.detachHistory().then(() => location.replace(location.pathname))
  }

  #currentSite(): string {
    return this.qx.$qxSitesManager.getCurrentSite()?.getId() ?? ''
  }

  #logAndReject(addon: RemoteAddon, error: unknown): Promise<never> {
    this.#log.warn(`The add-on ${getRemoteAddonName(addon)} is left out.`, error)
    return Promise.reject()
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxAddonManager')
  }
}

/** Loads a site's add-ons at login, and reloads the page at logout to drop them. */
export const remoteAddons: Module = {
  name: 'qx.core.addons',
  run(qx) {
    const install = () => void installAddons(qx).catch(ignore('download the remote add-ons'))
    qx.$qxEvents.on(qxCoreEventLogin, install)
    qx.$qxEvents.on(qxCoreEventSiteBack, () => {
      if (qx.$qxAddonManager.isUnreached) install()
    })
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      if (qx.$qxAddonManager.hasRemoteAddonsLoaded()) qx.$qxAddonManager.restart()
    })
  },
}

async function installAddons(qx: Services): Promise<void> {
  const { $qxAddonManager: manager, $qxEvents: events, $qxSitesManager: sites } = qx
  const siteId = sites.getCurrentSite()?.getId()
  if (!siteId) return
  const ready = await manager.downloadRemoteAddons(siteId)
  const before = manager.hasRemoteAddonsLoaded()
  await manager.loadRemoteAddons(ready, siteId).catch(ignore('load every remote add-on'))
  if (sites.isCurrentSite(siteId) && manager.hasRemoteAddonsLoaded() > before) {
    events.trigger(qxCoreEventRemoteAddonsLoaded)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxAddonManager: AddonManager
  }
}
