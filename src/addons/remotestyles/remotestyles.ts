import type { Services } from '@/kernel/services'
import { qxCoreNotDownloaded, qxCoreOutdated } from '@/core/constants'
import { isOnlineAddress } from '@/core/files/addresses'
import { allPromises, within } from '@/core/util/promises'
import { extractUrlsFromCSS, replaceUrlsInCSS } from '@/core/util/html'

export const qxaRemoteStylesComponent = 'qxaRemoteStyles'

/** The component ids under which the file pool keeps a site's sheet, and the files that it names. */
const sheetId = 1
const namedFilesId = 2

const idPrefix = 'mobilecssurl'
const temporary = 'tmpsite'

/** Milliseconds for which the start waits for the look of the current site. */
const startPatience = 2000

export interface SiteStyles {
  /** Where the site has its style sheet. */
  file: string
  styles: string
}

/**
 * The style sheets that sites have for the application: one element of the page for each stored site,
 * of which only the current site's is switched on.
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

  /** Brings a site's styles up to date, and switches them on unless told otherwise. */
  async load(siteId = this.#currentSite(), disabled = false): Promise<void> {
    const element = this.#elements.get(siteId)
    if (!element) return Promise.reject()
    element.disabled = disabled
    const { file, styles } = await this.get(siteId)
    fill(element, styles)
    this.treatCSSCode(siteId, file, styles).catch(() => {})
  }

  /** Rejects when the site has no style sheet or it cannot be had. */
  async get(siteId = this.#currentSite()): Promise<SiteStyles> {
    const { $qxFilepool: pool, $qxFS: files, $qxSitesManager: sites } = this.qx
    const file = (await sites.getSite(siteId)).getInfo()?.mobilecssurl
    if (!file) {
      if (file === '') {
        pool.removeFilesByComponent(siteId, qxaRemoteStylesComponent, sheetId).catch(() => {})
      }
      return Promise.reject()
    }
    const address = files.isAvailable() ? await this.#keep(siteId, file) : file
    return { file, styles: await this.#read(address, file) }
  }

  /** Switches those of all other sites off; the temporary ones stay until their screen closes. */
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
    // Too late for a screen that has closed, they fill an element that is no longer on the page.
    return this.#read(url, url).then((styles) => fill(element, styles))
  }

  unloadTmpStyles() {
    this.removeSite(temporary)
  }

  /** Keeps the files that a style sheet names, and has the kept sheet name these copies. */
  async treatCSSCode(siteId: string, fileUrl: string, cssCode: string): Promise<string> {
    const { $qxFilepool: pool, $qxFS: files, $qxLog: log } = this.qx
    if (!files.isAvailable()) return Promise.reject()
    const copies = new Map<string, string>()
    const component = qxaRemoteStylesComponent
    const keep = async (address: string) => {
      try {
        const copy = await pool.downloadUrl(siteId, address, false, component, namedFilesId)
        const place = address.match(/#.*/)?.[0] ?? ''
        copies.set(address, copy + place)
      } catch (error) {
        log.getInstance('$qxaRemoteStyles').warn(`${address.split('?')[0]} cannot be kept.`, error)
      }
    }
    const addresses = new Set(extractUrlsFromCSS(cssCode).filter(isOnlineAddress))
    const [path] = await Promise.all([
      pool.getFilePathByUrl(siteId, fileUrl),
      ...[...addresses].map(keep),
    ])
    if (!copies.size) return cssCode
    const local = replaceUrlsInCSS(cssCode, (address) => copies.get(address) ?? address)
    await files.writeFile(path, local)
    return local
  }

  async _preloadCurrentSite(): Promise<void> {
    const siteId = await this.qx.$qxSitesManager.getStoredCurrentSiteId()
    await within(startPatience, this.addSite(siteId))
  }

  async _preloadSites(): Promise<void> {
    const siteIds = await this.qx.$qxSitesManager.getSitesIds()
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

  /** Answers the address of the site's sheet on the device. */
  async #keep(siteId: string, url: string): Promise<string> {
    const { $qxFilepool: pool } = this.qx
    const state = await pool.getFileStateByUrl(siteId, url).catch(() => undefined)
    if (state === qxCoreNotDownloaded) {
      // Of a sheet that had another address.
      await pool.removeFilesByComponent(siteId, qxaRemoteStylesComponent, sheetId).catch(() => {})
    }
    const bring = (ignoreStale: boolean) =>
      pool.downloadUrl(siteId, url, ignoreStale, qxaRemoteStylesComponent, sheetId)
    // While the site cannot be reached, its last look is better than none.
    return bring(false).catch((error) =>
      state === qxCoreOutdated ? bring(true) : Promise.reject(error),
    )
  }

  /** What the sheet names by a relative address lies beside the original. */
  async #read(address: string, original: string): Promise<string> {
    const { data } = await this.qx.$qxHttp.get(address)
    if (typeof data !== 'string') return Promise.reject()
    return replaceUrlsInCSS(data, (named) =>
      named.startsWith('#') || !URL.canParse(named, original)
        ? named
        : new URL(named, original).href,
    )
  }
}

/** New text would switch a style element on. */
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
