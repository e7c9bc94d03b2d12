import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreNotDownloaded, qxCoreOutdated } from '@/core/constants'
import { isOnlineAddress } from '@/core/files/addresses'
import { allPromises, within } from '@/core/util/promises'
import { extractUrlsFromCSS, replaceUrlsInCSS } from '@/core/util/html'

export const qxaRemoteStylesComponent = 'qxaRemoteStyles'

/** File pool component ids: for the style sheet, and for the files that it references. */
const sheetId = 1
const assetsId = 2

const idPrefix = 'mobilecssurl'
const temporary = 'tmpsite'

/** Milliseconds for which start-up waits for the current site's styles. */
const preloadTimeout = 2000

export interface SiteStyles {
  /** The URL of the style sheet. */
  file: string
  styles: string
}

/**
 * Sites' custom style sheets: one `<style>` element per account, of which only the current
 * site's is enabled.
 */
export class RemoteStyles {
  readonly #elements = new Map<string, HTMLStyleElement>()

  constructor(private readonly qx: Services) {}

  /** Prepares the styles of a site; they take effect when `enable` is called. */
  async addSite(siteId: string): Promise<void> {
    if (!siteId || this.#elements.has(siteId)) return
    this.#add(siteId).disabled = true
    await this.load(siteId, true)
  }

  /** Reloads a site's styles, and enables them unless `disabled` is set. */
  async load(siteId = this.#currentSite(), disabled = false): Promise<void> {
    const element = this.#elements.get(siteId)
    if (!element) return Promise.reject()
    element.disabled = disabled
    const { file, styles } = await this.get(siteId)
    fill(element, styles)
    this.treatCSSCode(siteId, file, styles).catch(ignore('cache the files of the style sheet'))
  }

  /** Rejects when the site has no style sheet or it cannot be loaded. */
  async get(siteId = this.#currentSite()): Promise<SiteStyles> {
    const { $qxFilepool: pool, $qxFS: files, $qxSitesManager: sites } = this.qx
    const file = (await sites.getSite(siteId)).getInfo()?.mobilecssurl
    if (!file) {
      if (file === '') {
        pool
          .removeFilesByComponent(siteId, qxaRemoteStylesComponent, sheetId)
          .catch(ignore('remove the style sheet'))
      }
      return Promise.reject()
    }
    // Reads the sheet from the site if no copy can be kept, such as where downloads are forbidden.
    const address = files.isAvailable()
      ? await this.#cacheSheet(siteId, file).catch(ignore('keep the style sheet', () => file))
      : file
    return { file, styles: await this.#read(address, file) }
  }

  /** Enables one site's styles and disables the others'. The temporary styles are left alone. */
  enable(siteId = this.#currentSite()) {
    for (const [key, element] of this.#elements) {
      if (key !== temporary) element.disabled = key !== siteId
    }
  }

  /** Switches off the styles of all sites. */
  clear() {
    for (const element of document.querySelectorAll<HTMLStyleElement>(`style[id*=${idPrefix}]`)) {
      element.disabled = true
    }
  }

  removeSite(siteId: string) {
    this.#elements.get(siteId)?.remove()
    this.#elements.delete(siteId)
  }

  /** Shows the styles of a site that somebody is signing in to. */
  loadTmpStyles(url: string | undefined): Promise<void> | undefined {
    this.unloadTmpStyles()
    if (!url) return undefined
    const element = this.#add(temporary)
    // If the screen has closed by then, this fills a detached element, which is harmless.
    return this.#read(url, url).then((styles) => fill(element, styles))
  }

  unloadTmpStyles() {
    this.removeSite(temporary)
  }

  /**
   * Downloads the files that a style sheet references, and rewrites the cached sheet to use them.
   */
  async treatCSSCode(siteId: string, fileUrl: string, cssCode: string): Promise<string> {
    const { $qxFilepool: pool, $qxFS: files } = this.qx
    if (!files.isAvailable()) return Promise.reject()
    const copies = new Map<string, string>()
    const component = qxaRemoteStylesComponent
    const cacheAsset = async (address: string) => {
      try {
        const copy = await pool.downloadUrl(siteId, address, false, component, assetsId)
        const fragment = address.match(/#.*/)?.[0] ?? ''
        copies.set(address, copy + fragment)
      } catch (error) {
        logFailure(`Could not keep ${address.split('?')[0]}`, error)
      }
    }
    const addresses = new Set(extractUrlsFromCSS(cssCode).filter(isOnlineAddress))
    const [path] = await Promise.all([
      pool.getFilePathByUrl(siteId, fileUrl),
      ...[...addresses].map(cacheAsset),
    ])
    if (!copies.size) return cssCode
    const local = replaceUrlsInCSS(cssCode, (address) => copies.get(address) ?? address)
    await files.writeFile(path, local)
    return local
  }

  async _preloadCurrentSite(): Promise<void> {
    const siteId = await this.qx.$qxSitesManager.getStoredCurrentSiteId()
    await within(preloadTimeout, this.addSite(siteId))
  }

  async _preloadSites(): Promise<void> {
    const siteIds = await this.qx.$qxSitesManager.getSignedInIds()
    await allPromises(siteIds.map((siteId) => this.addSite(siteId)))
  }

  #currentSite(): string {
    return this.qx.$qxSitesManager.getCurrentSite()?.getId() ?? ''
  }

  #add(key: string): HTMLStyleElement {
    const element = document.createElement('style')
    element.id = `${idPrefix}-${key}`
    document.head.append(element)
    this.#elements.set(key, element)
    return element
  }

  /** Caches the style sheet and resolves to its local URL. */
  async #cacheSheet(siteId: string, url: string): Promise<string> {
    const { $qxFilepool: pool } = this.qx
    const state = await pool
      .getFileStateByUrl(siteId, url)
      .catch(ignore('read the state of the sheet'))
    if (state === qxCoreNotDownloaded) {
      // Remove the copy from a previous URL.
      await pool
        .removeFilesByComponent(siteId, qxaRemoteStylesComponent, sheetId)
        .catch(ignore('remove the old style sheet'))
    }
    const download = (ignoreStale: boolean) =>
      pool.downloadUrl(siteId, url, ignoreStale, qxaRemoteStylesComponent, sheetId)
    // Fall back to the stale copy when the site is unreachable.
    return download(false).catch((error) =>
      state === qxCoreOutdated ? download(true) : Promise.reject(error),
    )
  }

  /** Reads a style sheet, resolving relative URLs against its original location. */
  async #read(address: string, original: string): Promise<string> {
    const { data } = await this.qx.$qxHttp.get(address)
    if (typeof data !== 'string') return Promise.reject()
    return replaceUrlsInCSS(data, (url) =>
      url.startsWith('#') || !URL.canParse(url, original) ? url : new URL(url, original).href,
    )
  }
}

/** Setting textContent resets `disabled`, so restore it. */
function fill(element: HTMLStyleElement, styles: string) {
  if (element.textContent === styles) return
  const { disabled } = element
  element.textContent = styles
  element.disabled = disabled
}

declare module '@/kernel/services' {
  interface Services {
    $qxaRemoteStyles: RemoteStyles
  }
}
