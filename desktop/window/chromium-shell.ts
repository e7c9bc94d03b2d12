import type { BrowserContext, Page, Request } from 'playwright-core'
import { pageHost, pageOrigin } from '../server/addresses.ts'
import { launchChromium, type LaunchOptions } from './chromium-launch.ts'
import { removeTraces } from './chromium-traces.ts'
import type { HostWindowEvent } from '../host-api.ts'
import type { Shell } from './shell.ts'
import { listenForShortcuts, type Shortcuts } from './shortcuts.ts'

interface ChromiumOptions extends LaunchOptions {
  cookie: { name: string; value: string }
  /** Runs in the main window's own document before the page's scripts. */
  introduction: string
  shortcuts: Shortcuts
  onWindowEvent(event: HostWindowEvent): void
}

/** What fails because its window closes meanwhile is not needed any more. */
const isGone = () => {}

/**
 * An address that this program opens gets the application's cookie, also after a site's redirection.
 * A second copy of the application would then work on the same database, without the key to its tokens.
 */
const keepApplicationOut = `if (location.origin === '${pageOrigin}') stop()`

/** Windows of the machine's Chromium, Chrome or Edge, without its tabs and address bar. */
export class ChromiumShell implements Shell {
  readonly closed: Promise<void>
  readonly #windows = new Map<string, Page>()
  #mainWindow: Page | undefined
  /** There while a closed main window opens again, so that two requests do not make two. */
  #reopening: Promise<void> | undefined
  #closing: Promise<void> | undefined

  static async start(options: ChromiumOptions): Promise<ChromiumShell> {
    const context = await launchChromium(options)
    const shell = new ChromiumShell(context, options)
    try {
      await shell.#prepare()
      return shell
    } catch (error) {
      await shell.close()
      throw error
    }
  }

  private constructor(
    private readonly context: BrowserContext,
    private readonly options: ChromiumOptions,
  ) {
    const ended = new Promise((resolve) => context.on('close', resolve))
    this.closed = ended
      // The browser still writes its last data when its windows are gone.
      .then(() => this.#closing)
      .then(() => removeTraces(options.profileFolder))
    // Without a listener every question of a page would be answered with "no".
    context.on('dialog', () => {})
    context.on('page', (page) => this.#watch(page))
    for (const page of context.pages()) this.#watch(page)
  }

  async showMainWindow(): Promise<void> {
    if (this.#mainWindow) return this.#bringToFront(this.#mainWindow)
    this.#reopening ??= this.#openBlankWindow('')
      .then((page) => this.#openMainWindow(page))
      .finally(() => (this.#reopening = undefined))
    await this.#reopening
  }

  async closeSecondaryWindows(): Promise<void> {
    const others = this.context.pages().filter((page) => page !== this.#mainWindow)
    await Promise.all(others.map((page) => page.close()))
  }

  close = (): Promise<void> => (this.#closing ??= this.context.close().catch(isGone))

  async openWindow(input: { id: string; url: string; title?: string; userAgent?: string }) {
    const { id, url, title = new URL(url).host, userAgent } = input
    const page = await this.#openBlankWindow(title)
    this.#windows.set(id, page)
    this.#report(id, page)
    await page.addInitScript({ content: keepApplicationOut })
    if (userAgent) {
      const session = await this.context.newCDPSession(page)
      await session.send('Emulation.setUserAgentOverride', { userAgent })
    }
    // Failures reach the page as events.
    page.goto(url, { waitUntil: 'commit', timeout: 0 }).catch(() => {})
  }

  async runScript({ id, code }: { id: string; code: string }): Promise<unknown> {
    const session = await this.context.newCDPSession(this.#find(id))
    try {
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression: code,
        awaitPromise: true,
        returnByValue: true,
        allowUnsafeEvalBlockedByCSP: true,
      })
      if (!exceptionDetails) return result.value
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    } finally {
      await session.detach().catch(() => {})
    }
  }

  async insertStyle({ id, code }: { id: string; code: string }): Promise<void> {
    const sheet = `new CSSStyleSheet().replace(${JSON.stringify(code)})`
    await this.runScript({
      id,
      code: `${sheet}.then((sheet) => void document.adoptedStyleSheets.push(sheet))`,
    })
  }

  async showWindow(id: string): Promise<void> {
    await this.#bringToFront(this.#find(id))
  }

  async hideWindow(id: string): Promise<void> {
    await this.#setWindowState(this.#find(id), 'minimized')
  }

  async closeWindow(id: string): Promise<void> {
    await this.#windows.get(id)?.close()
  }

  #find(id: string): Page {
    const page = this.#windows.get(id)
    if (page) return page
    throw Object.assign(new Error('This window is closed.'), { code: 'ENOENT' })
  }

  async #prepare(): Promise<void> {
    const { name, value } = this.options.cookie
    const place = { domain: pageHost, path: '/' }
    await this.context.addCookies([{ name, value, ...place, httpOnly: true, sameSite: 'Strict' }])
    await this.context.grantPermissions(
      ['notifications', 'clipboard-read', 'clipboard-write', 'camera', 'microphone', 'geolocation'],
      { origin: pageOrigin },
    )
    const browser = await this.context.browser()?.newBrowserCDPSession()
    await browser?.send('Browser.setDownloadBehavior', { behavior: 'default' })
    await this.#openMainWindow(this.context.pages()[0] ?? (await this.context.newPage()))
  }

  async #openMainWindow(page: Page): Promise<void> {
    this.#mainWindow = page
    page.on('close', () => (this.#mainWindow = undefined))
    await page.addInitScript({ content: this.options.introduction })
    await this.#letFocusShow(page)
    await page.goto(`${pageOrigin}/`, { waitUntil: 'commit' })
  }

  /** The page is told that it always has the focus unless somebody objects. */
  async #letFocusShow(page: Page): Promise<void> {
    const session = await this.context.newCDPSession(page)
    page.on('domcontentloaded', () => {
      session.send('Emulation.setFocusEmulationEnabled', { enabled: false }).catch(isGone)
    })
  }

  /** Opened by another window's page, because the browser makes windows without tabs only for pages. */
  async #openBlankWindow(title: string): Promise<Page> {
    const opener = this.#mainWindow ?? this.context.pages()[0]
    if (!opener) throw new Error('There is no window left.')
    const address = `about:blank#${crypto.randomUUID()}`
    const isOpen = this.context.waitForEvent('page', {
      predicate: (page) => page.url() === address,
    })
    const size = "'width=' + screen.availWidth + ',height=' + screen.availHeight"
    await opener.evaluate(`void open('${address}', '_blank', 'popup,noopener,' + ${size})`)
    const page = await isOpen
    await page.evaluate(`document.title = ${JSON.stringify(title)}`)
    return page
  }

  #watch(page: Page) {
    page.on('close', () => {
      // Some systems keep a browser running without windows.
      if (!this.context.pages().length) void this.close()
    })
    this.#connectShortcuts(page).catch(isGone)
  }

  async #connectShortcuts(page: Page): Promise<void> {
    const session = await this.context.newCDPSession(page)
    await listenForShortcuts(session, {
      quit: () => void page.close({ runBeforeUnload: true }).catch(isGone),
      ...this.options.shortcuts,
    })
  }

  #report(id: string, page: Page) {
    const send = (name: HostWindowEvent['name'], url: string) =>
      this.options.onWindowEvent({ id, name, url })
    const isPage = (request: Request) =>
      request.isNavigationRequest() && request.frame() === page.mainFrame()

    page.on('request', (request) => {
      if (isPage(request)) send('loadstart', request.url())
    })
    page.on('requestfailed', (request) => {
      // An address that leads to another program or to a download ends its request, too.
      const isAborted = request.failure()?.errorText === 'net::ERR_ABORTED'
      if (isPage(request) && !isAborted) send('loaderror', request.url())
    })
    page.on('load', () => {
      if (!page.url().startsWith('chrome-error:')) send('loadstop', page.url())
    })
    page.on('close', () => {
      this.#windows.delete(id)
      send('exit', page.url())
    })
  }

  async #bringToFront(page: Page): Promise<void> {
    await this.#setWindowState(page, 'normal', 'minimized')
    await page.bringToFront()
  }

  /** Changes a window's state, only from the given one when there is one. */
  async #setWindowState(page: Page, windowState: 'normal' | 'minimized', from?: string) {
    const session = await this.context.newCDPSession(page)
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget')
    if (!from || bounds.windowState === from) {
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    }
    await session.detach()
  }
}
