import type { Services } from '@/kernel/services'
import { isLocalFile, isOnlineAddress } from '@/core/files/addresses'
import { getMimeType, guessExtensionFromUrl } from '@/core/files/mime'
import type { InAppWindow } from './in-app-window'
import { openFileOnPhone, openInAppOnPhone, openOnlineFileOnPhone } from './opening-mobile'

/** The in-app browser begins to load a page. The address may carry a login token. */
export const qxCoreEventInAppBrowserLoadStart = 'qx_in_app_browser_load_start'
export const qxCoreEventInAppBrowserExit = 'qx_in_app_browser_exit'

declare module '@/core/events' {
  interface EventMap {
    [qxCoreEventInAppBrowserLoadStart]: { url: string }
    [qxCoreEventInAppBrowserExit]: void
  }
}

/** Options of a phone's in-app browser; windows have no use for them. */
export type InAppBrowserOptions = Record<string, string>

/** Addresses for which the system has a program of its own. */
const systemSchemes = /^(https?|mailto|tel|geo):/i

/** Besides sound and films, what a browser shows by itself. */
const shownTypes =
  /^(application\/(json|pdf|xhtml\+xml)|image\/(avif|bmp|gif|jpeg|png|svg\+xml|webp)|text\/(css|html|plain|xml))$/

/** Documents whose scripts would run in the name of whoever shows them. */
const activeTypes = /(html|xml)$/

/** Hands files and addresses to something outside the application's own screens; part of `$qxUtil`. */
export class Opening {
  #inAppWindow: InAppWindow | undefined

  constructor(private readonly qx: Services) {}

  /**
   * Opens one of the application's own files with the system's program for it. Rejects with a text
   * when that is not possible.
   */
  async openFile(path: string): Promise<void> {
    if (this.qx.$qxApp.isDevice()) return openFileOnPhone(this.qx, path)
    try {
      const file = await this.qx.$qxFS.getFile(path)
      if (!this.qx.$qxApp.isDesktop()) return showInBrowser(await file.file())
      if (await this.qx.$qxHost.call('openItem', file.fullPath)) return
    } catch (error) {
      this.#log().error('A file cannot be opened.', error)
    }
    return this.qx.$qxLang.translateAndReject('qx.core.erroropenfilenoapp')
  }

  /**
   * Opens a file of a site without downloading it first. Rejects with a text when nothing can show
   * it that way, such as a window of the desktop program; the downloaded file may open all the same.
   */
  async openOnlineFile(url: string): Promise<void> {
    if (!isOnlineAddress(url)) return this.openFile(url)
    if (this.qx.$qxApp.isDevice()) return openOnlineFileOnPhone(this.qx, url)
    if (!this.qx.$qxApp.isDesktop()) return void window.open(url, '_blank', 'noopener')
    const type = await this.getMimeTypeFromUrl(url)
    if (type && !isShownByBrowser(type)) {
      return this.qx.$qxLang.translateAndReject('qx.core.erroropenfilenoapp')
    }
    this.qx.$qxEmulatorInAppBrowser.open(url)
  }

  /** The MIME type of the file at an address, or an empty text. */
  async getMimeTypeFromUrl(url: string): Promise<string> {
    const type = getMimeType(guessExtensionFromUrl(url))
    return type || this.qx.$qxWS.getRemoteFileMimeType(url)
  }

  /** The name that add-ons of older sites know. */
  getMimeType(url: string): Promise<string> {
    this.#log().warn('$qxUtil#getMimeType is deprecated. Use $qxUtil#getMimeTypeFromUrl instead')
    return this.getMimeTypeFromUrl(url)
  }

  /** Opens an address with the system's browser, or with its program for mail, calls or maps. */
  openInBrowser(url: string) {
    const { $qxApp: app, qxCoreConfigConstants: configuration } = this.qx
    if (url.startsWith(`${configuration.customurlscheme}:`)) this.qx.$qxURLDelegate.notify(url)
    else if (!systemSchemes.test(url)) this.#log().warn('No program is asked to open this address.')
    else if (app.isDesktop()) void this.#openWithSystem(url)
    else if (app.isDevice()) window.open(url, '_system')
    else window.open(url, isOnlineAddress(url) ? '_blank' : '_self', 'noopener')
  }

  /** Opens a page in a window that belongs to the application but has no way into it. */
  openInApp(url: string, options: InAppBrowserOptions = {}) {
    if (!isOnlineAddress(url) && !isLocalFile(url)) return
    const { $qxApp: app, $qxEmulatorInAppBrowser: browser, $qxEvents: events } = this.qx
    const opened = app.isDevice() ? openInAppOnPhone(url, options) : browser.open(url)
    opened.addEventListener('loadstart', ({ url }) => {
      events.trigger(qxCoreEventInAppBrowserLoadStart, { url })
    })
    opened.addEventListener('exit', () => events.trigger(qxCoreEventInAppBrowserExit))
    this.#inAppWindow = opened
  }

  /** With `closeAll` every window but the main one is closed. */
  closeInAppBrowser(closeAll = false) {
    this.#inAppWindow?.close()
    this.#inAppWindow = undefined
    if (!closeAll || !this.qx.$qxApp.isDesktop()) return
    this.qx.$qxHost.call('closeSecondaryWindows').catch(() => {})
  }

  async #openWithSystem(url: string) {
    const isOpened = await this.qx.$qxHost.call('openExternal', url).catch(() => false)
    if (!isOpened) this.openInApp(url)
  }

  #log() {
    return this.qx.$qxLog.getInstance('$qxUtil')
  }
}

function isShownByBrowser(type: string): boolean {
  const isMedia = /^(audio|video)\//.test(type)
  return isMedia ? !!document.createElement('video').canPlayType(type) : shownTypes.test(type)
}

/** Shows a file in a new tab; what could run scripts there, or cannot be shown, is saved instead. */
function showInBrowser(file: File) {
  // The tab may read the file again at any time, so that its address stays for as long as the page.
  const address = URL.createObjectURL(file)
  if (isShownByBrowser(file.type) && !activeTypes.test(file.type)) {
    window.open(address, '_blank', 'noopener')
    return
  }
  const link = document.createElement('a')
  link.href = address
  link.download = file.name
  link.click()
}
