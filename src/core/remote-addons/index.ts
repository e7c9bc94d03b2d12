import type { Module } from '@/kernel/module'
import type { ServiceName, Services } from '@/kernel/services'
import { qxCoreNotDownloaded, type PackageStatus } from '@/core/constants'
import { qxCoreEventLogin, qxCoreEventLogout, qxCoreEventRemoteAddonsLoaded } from '@/core/events'
import { allPromises } from '@/core/util/promises'
import { AddonLoading } from './loading'
import { AddonPackages } from './packages'
import { getModuleName, getRemoteAddonName, type RemoteAddon, type RemoteAddons } from './records'

export type { RemoteAddon, RemoteAddons }

/**
 * Finds services that not every build has, and brings in the add-ons that sites offer. Those join the
 * running application like its own modules, and cannot be taken out again. A missing site id stands
 * for the current site. What goes wrong with an add-on is told to nobody but the log.
 */
export class AddonManager {
  readonly getRemoteAddonName = getRemoteAddonName

  readonly #packages: AddonPackages
  readonly #loading: AddonLoading

  constructor(private readonly qx: Services) {
    this.#packages = new AddonPackages(qx)
    this.#loading = new AddonLoading(qx)
  }

  /** A service that may be missing. */
  get<K extends ServiceName>(name: K): Services[K] | undefined
  get<T>(name: string): T | undefined
  get(name: string): unknown {
    return this.isAvailable(name) ? this.qx.$qxInjector.get(name) : undefined
  }

  /** The same without a warning, for callers to whom it is as well that a build has no such service. */
  find<T>(name: string): T | undefined {
    return this.qx.$qxInjector.has(name) ? this.get<T>(name) : undefined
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

  /** How many add-ons of sites run in this page. Leaving the site loads the page anew if any do. */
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

  /** Answers the add-ons that the site offers and whose packages could be brought up to date. */
  async downloadRemoteAddons(siteId = this.#currentSite()): Promise<RemoteAddons> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const { plugins } = await site.read(
      'tool_mobile_get_plugins_supporting_mobile',
      {},
      { getFromCache: 0 },
    )
    const ready: RemoteAddons = new Map()
    const bring = async (addon: RemoteAddon) => {
      if (site.isFeatureDisabled(`remoteAddOn_${getRemoteAddonName(addon)}`)) return
      await this.downloadRemoteAddon(addon, siteId)
      // Others may have been given the same answer.
      ready.set(addon.addon, { ...addon })
    }
    await Promise.allSettled((plugins ?? []).map(bring))
    return ready
  }

  /** Rejects with nothing when the package cannot be had; the next sign-in tries again. */
  async downloadRemoteAddon(addon: RemoteAddon, siteId = this.#currentSite()): Promise<void> {
    try {
      await this.#packages.update(siteId, addon)
    } catch (error) {
      return this.#giveUp(addon, error)
    }
  }

  /** Loads each add-on after those that it needs. Rejects with nothing when any of them failed. */
  loadRemoteAddons(addons: RemoteAddons, siteId = this.#currentSite()): Promise<void> {
    for (const addon of addons.values()) this.setRemoteAddonLoadPromise(addons, addon, [], siteId)
    return allPromises([...addons.values()].map(({ loadPromise }) => loadPromise))
  }

  /**
   * Begins to load an add-on, unless something that it needs is missing or needs the add-on itself.
   * `dependants` are the add-ons for whose sake it is looked at.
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

  /** Brings an add-on to life whose package is in place. */
  async loadRemoteAddon(addon: RemoteAddon, siteId = this.#currentSite()): Promise<void> {
    const folder = this.getRemoteAddonDirectoryPath(addon, siteId)
    try {
      const isThere = await this.qx.$qxFS.getDir(folder).catch(() => false)
      if (!isThere) await this.setRemoteAddonStatus(addon, qxCoreNotDownloaded, siteId)
      await this.#loading.load(folder, () => this.qx.$qxSitesManager.isCurrentSite(siteId))
    } catch (error) {
      return this.#giveUp(addon, error)
    }
  }

  /** Begins a new run of the application, free of everything that add-ons have brought. */
  restart() {
    // Without its site the page would flash in another look before it is gone.
    document.body.style.display = 'none'
    location.replace(location.pathname)
  }

  #currentSite(): string {
    return this.qx.$qxSitesManager.getCurrentSite()?.getId() ?? ''
  }

  #giveUp(addon: RemoteAddon, error: unknown): Promise<never> {
    this.#log.warn(`The add-on ${getRemoteAddonName(addon)} is left out.`, error)
    return Promise.reject()
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxAddonManager')
  }
}

/** Brings a site's add-ons when somebody signs in, and loads the page anew without them afterwards. */
export const remoteAddons: Module = {
  name: 'qx.core.addons',
  run(qx) {
    qx.$qxEvents.on(qxCoreEventLogin, () => void bringAddons(qx).catch(() => {}))
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      if (qx.$qxAddonManager.hasRemoteAddonsLoaded()) qx.$qxAddonManager.restart()
    })
  },
}

async function bringAddons(qx: Services): Promise<void> {
  const { $qxAddonManager: manager, $qxEvents: events, $qxSitesManager: sites } = qx
  const siteId = sites.getCurrentSite()?.getId()
  if (!siteId) return
  const addons = await manager.downloadRemoteAddons(siteId)
  await manager.loadRemoteAddons(addons, siteId).catch(() => {})
  if (sites.isCurrentSite(siteId) && manager.hasRemoteAddonsLoaded()) {
    events.trigger(qxCoreEventRemoteAddonsLoaded)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxAddonManager: AddonManager
  }
}
