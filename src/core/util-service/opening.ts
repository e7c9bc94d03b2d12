import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isLocalFile, isOnlineAddress } from '@/core/files/addresses'
import { getMimeType, guessExtensionFromUrl } from '@/core/files/mime'
import { siteIdOfPath } from '@/core/files/paths'
import { withoutDigest } from '@/core/files/pooled-names'
import type { InAppWindow } from './in-app-window'
import { openWindow } from './open-window'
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

/** Options for the mobile in-app browser. Desktop windows know only `clearsessioncache`. */
export type InAppBrowserOptions = Record<string, string>

/** URL schemes that may be handed to the operating system. */
const systemSchemes = /^(https?|ftp|mailto|tel|geo|sms|webcal):/i

/** MIME types that a browser displays natively, besides audio and video. */
const shownTypes =
  /^(application\/(json|pdf|xhtml\+xml)|image\/(avif|bmp|gif|jpeg|png|svg\+xml|webp)|text\/(css|html|plain|xml))$/

/** Types whose scripts would run on our origin when opened from a blob URL. */
const activeTypes = /(html|xml)$/

/** Milliseconds within which the same address is opened only once: a double click means one. */
const repeatTime = 1000

/** Opens files and URLs outside the application's screens; part of `$qxUtil`. */
export class Opening {
  /** The account for which the in-app browser last opened each site, by the site's URL. */
  readonly browserAccounts = new Map<string, string>()
  /** Goes up whenever the in-app browser may have lost the login that an auto-login key gave it. */
  browserSession = 0
  #inAppWindow: InAppWindow | undefined
  /** What closes at the end of the session: in-app windows, and tabs of a browser that show a file. */
  readonly #opened = new Set<{ close(): void }>()
  #last = { address: '', time: -Infinity }

  constructor(private readonly qx: Services) {}

  /**
   * Opens a local file with the system's default application. Rejects with a translated message. Ignores a
   * file of another account, whose download may have ended after the user has changed.
   */
  async openFile(path: string): Promise<void> {
    const owner = siteIdOfPath(path)
    if (owner && owner !== this.qx.$qxSite.getId()) return
    if (this.#isRepeated(path)) return
    // The URL of a pooled file names its version, which other programs would take for a part of the path.
    if (this.qx.$qxApp.isDevice()) return openFileOnPhone(this.qx, path.replace(/\?\d+$/, ''))
    try {
      const file = await this.qx.$qxFS.getFile(path)
      if (!this.qx.$qxApp.isDesktop()) return this.#showInBrowser(await file.file())
      if (await this.qx.$qxHost.call('openItem', file.fullPath)) return
    } catch (error) {
      this.#log().error('A file cannot be opened.', error)
    }
    return this.qx.$qxLang.translateAndReject('qx.core.erroropenfilenoapp')
  }

  /**
   * Opens a remote file without downloading it first. Rejects with a translated message when the
   * type cannot be streamed; a downloaded copy may still open.
   */
  async openOnlineFile(url: string): Promise<void> {
    const { $qxApp: app, $qxSite: site } = this.qx
    if (!isOnlineAddress(url)) return this.openFile(url)
    if (!app.isDevice() && !app.isDesktop()) return site.openInBrowserWithAutoLoginIfSameSite(url)
    if (this.#isRepeated(url)) return
    if (app.isDevice()) return openOnlineFileOnPhone(this.qx, url)
    const type = await this.qx.$qxSitesManager.forCurrentUser(this.getMimeTypeFromUrl(url))
    if (type && !isShownByBrowser(type)) {
      return this.qx.$qxLang.translateAndReject('qx.core.erroropenfilenoapp')
    }
    this.qx.$qxEmulatorInAppBrowser.open(url)
  }

  /** The MIME type of the file at a URL, or an empty string. */
  async getMimeTypeFromUrl(url: string): Promise<string> {
    const type = getMimeType(guessExtensionFromUrl(url))
    return type || this.qx.$qxWS.getRemoteFileMimeType(url)
  }

  /** Deprecated alias, kept for remote add-ons. */
  getMimeType(url: string): Promise<string> {
    this.#log().warn('$qxUtil#getMimeType is deprecated. Use $qxUtil#getMimeTypeFromUrl instead')
    return this.getMimeTypeFromUrl(url)
  }

  /** Opens a URL in the system browser, or in the handler for a scheme such as mailto:. */
  openInBrowser(url: string) {
    if (this.#isRepeated(url)) return
    const { $qxApp: app, qxCoreConfigConstants: configuration } = this.qx
    if (url.startsWith(`${configuration.customurlscheme}:`)) this.qx.$qxURLDelegate.notify(url)
    // Scripts open these as a blank window to write into.
    else if (/^(about|javascript):/i.test(url)) this.#log().warn('No blank window is opened.')
    else if (!systemSchemes.test(url)) this.#refuse()
    else if (app.isDesktop()) void this.#openWithSystem(url)
    else if (app.isDevice()) window.open(url, '_system')
    else if (isOnlineAddress(url)) void openWindow(this.qx, url)
    // In another window, since an e-mail address would raise "beforeunload" in this one.
    else window.open(url, '_blank', 'noopener')
  }

  /** Opens a page in the in-app browser, which is isolated from the application. */
  openInApp(url: string, options: InAppBrowserOptions = {}): InAppWindow | undefined {
    if (!isOnlineAddress(url) && !isLocalFile(url)) return undefined
    if (this.#isRepeated(`in-app ${url}`)) return this.#inAppWindow
    const { $qxApp: app, $qxEmulatorInAppBrowser: browser, $qxEvents: events } = this.qx
    const opened = app.isDevice() ? openInAppOnPhone(url, options) : browser.open(url, options)
    if (options.clearsessioncache === 'yes') this.#beginBrowserSession()
    opened.addEventListener('loadstart', ({ url }) => {
      events.trigger(qxCoreEventInAppBrowserLoadStart, { url })
    })
    this.#opened.add(opened)
    opened.addEventListener('exit', () => {
      this.#opened.delete(opened)
      events.trigger(qxCoreEventInAppBrowserExit)
    })
    this.#inAppWindow = opened
    return opened
  }

  /** Closes what a user has opened, and signs that user out of the sites in the in-app browser. */
  endSession() {
    for (const opened of this.#opened) opened.close()
    this.#opened.clear()
    this.closeInAppBrowser()
    if (!this.qx.$qxApp.isDesktop()) {
      // The in-app browser stays signed in, so `browserAccounts` still holds: only the desktop can sign out.
      this.browserSession++
      return
    }
    this.#beginBrowserSession()
    this.qx.$qxHost.call('endSessions').catch(ignore('end the sessions of the in-app browser'))
  }

  #beginBrowserSession() {
    this.browserSession++
    this.browserAccounts.clear()
  }

  /** With `closeAll` every window but the main one is closed. */
  closeInAppBrowser(closeAll = false) {
    this.#inAppWindow?.close()
    this.#inAppWindow = undefined
    this.#last.address = ''
    if (!closeAll || !this.qx.$qxApp.isDesktop()) return
    this.qx.$qxHost.call('closeSecondaryWindows').catch(ignore('close the secondary windows'))
  }

  /** Shows a file in a new tab, or downloads it if it could run scripts or cannot be displayed. */
  #showInBrowser(file: File) {
    // The blob stays until the user logs out, since the tab may reload it at any time.
    const address = URL.createObjectURL(file)
    if (isShownByBrowser(file.type) && !activeTypes.test(file.type)) {
      const tab = openWindow(this.qx, address)
      const close = () => {
        void tab.then((opened) => opened?.close())
        URL.revokeObjectURL(address)
      }
      this.#opened.add({ close })
      return
    }
    const link = document.createElement('a')
    link.href = address
    link.download = withoutDigest(file.name)
    link.click()
  }

  async #openWithSystem(url: string) {
    const isOpened = await this.qx.$qxHost
      .call('openExternal', url)
      .catch(ignore('open an address with the system', () => false))
    if (!isOpened && !this.openInApp(url)) this.#refuse()
  }

  #refuse() {
    this.qx.$qxUtil.showErrorModal('qx.core.erroropenfilenoapp', true)
  }

  #isRepeated(address: string): boolean {
    const last = this.#last
    this.#last = { address, time: performance.now() }
    return address === last.address && this.#last.time - last.time < repeatTime
  }

  #log() {
    return this.qx.$qxLog.getInstance('$qxUtil')
  }
}

function isShownByBrowser(type: string): boolean {
  const isMedia = /^(audio|video)\//.test(type)
  return isMedia ? !!document.createElement('video').canPlayType(type) : shownTypes.test(type)
}
