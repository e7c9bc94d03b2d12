import type { BrowserContext, Page, Request } from 'playwright-core'
import { pageHost, pageOrigin } from '../server/addresses.ts'
import { closeBrowserPages, disableBrowserCommands } from './browser-commands.ts'
import { launchChromium, type LaunchOptions } from './chromium-launch.ts'
import { removeTraces } from './chromium-traces.ts'
import { refuse } from '../failure.ts'
import type { HostWindow, HostWindowEvent } from '../host-api.ts'
import { ignore } from '../log.ts'
import { grantPermissions } from './chromium-permissions.ts'
import { keepOnOrigin } from './keep-on-origin.ts'
import { clearSiteCookies } from './session-cookies.ts'
import type { Shell } from './shell.ts'
import { listenForShortcuts, type Shortcuts } from './shortcuts.ts'

interface ChromiumOptions extends LaunchOptions {
  cookie: { name: string; value: string }
  /** The main window's init script. */
  introduction: string
  /** The init script of downloaded pages, also in windows that these open. */
  frameScript: string
  shortcuts: Shortcuts
  onWindowEvent(event: HostWindowEvent): void
}

const isGone = ignore('reach a window that is closing')

/** Windows of the machine's Chromium, Chrome or Edge, without its tabs and address bar. */
export class ChromiumShell implements Shell {
  readonly closed: Promise<void>
  readonly #windows = new Map<string, Page>()
  #mainWindow: Page | undefined
  /** Set while the main window reopens, so that concurrent requests share one window. */
  #reopening: Promise<void> | undefined
  #closing: Promise<void> | undefined
  /** The deletion of the last session's cookies. New windows wait for it, or they would lose theirs. */
  #sessionsEnded: Promise<void> | undefined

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
      // Chromium still flushes its profile after the last window has closed.
      .then(() => this.#closing)
      .then(() => removeTraces(options.profileFolder))
    // Without a listener Playwright dismisses every alert, confirm and beforeunload dialog.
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

  endSessions(): Promise<void> {
    const [page] = this.#mainWindow ? [this.#mainWindow] : this.context.pages()
    const end = async () => {
      await this.closeSecondaryWindows()
      if (page) await clearSiteCookies(this.context, page, { persistent: true })
    }
    return (this.#sessionsEnded = end())
  }

  close = (): Promise<void> => (this.#closing ??= this.context.close().catch(isGone))

  async openWindow(input: HostWindow) {
    const { id, url, title = new URL(url).host, userAgent, clearsSession } = input
    // `runScript` could read a file: or chrome: page. Downloaded pages have http origins.
    if (!/^https?:$/.test(new URL(url).protocol))
      throw refuse('A window opens only http and https.')
    await this.#sessionsEnded?.catch(isGone)
    const page = await this.#openBlankWindow(title)
    this.#windows.set(id, page)
    this.#report(id, page)
    if (clearsSession) await clearSiteCookies(this.context, page)
    if (userAgent) {
      const session = await this.context.newCDPSession(page)
      await session.send('Emulation.setUserAgentOverride', { userAgent })
    }
    // Failures reach the page as events.
    page.goto(url, { waitUntil: 'commit', timeout: 0 }).catch(ignore('load a window'))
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
      await session.detach().catch(isGone)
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
    const { context } = this
    const cookie = { ...this.options.cookie, domain: pageHost, path: '/' }
    await Promise.all([
      context.addCookies([{ ...cookie, httpOnly: true, sameSite: 'Strict' }]),
      context.addInitScript(disableBrowserCommands),
      context.addInitScript(this.options.frameScript),
      grantPermissions(context),
      closeBrowserPages(context),
    ])
    await this.#openMainWindow(context.pages()[0] ?? (await context.newPage()))
  }

  async #openMainWindow(page: Page): Promise<void> {
    const { introduction } = this.options
    this.#mainWindow = page
    page.on('close', () => (this.#mainWindow = undefined))
    await Promise.all([
      page.addInitScript(introduction),
      this.#disableFocusEmulation(page),
      keepOnOrigin(this.context, page, pageOrigin),
    ])
    // The first window loads the page before any init script exists, so the script has to be run here.
    const isLoading = page.url().startsWith(`${pageOrigin}/`)
    if (isLoading) await page.evaluate(`${disableBrowserCommands}\n${introduction}`)
    else await page.goto(`${pageOrigin}/`, { waitUntil: 'commit' })
  }

  /** Ends an emulation of Playwright's, which makes every page believe that it has the focus. */
  async #disableFocusEmulation(page: Page): Promise<void> {
    const session = await this.context.newCDPSession(page)
    const disable = () =>
      void session.send('Emulation.setFocusEmulationEnabled', { enabled: false }).catch(isGone)
    disable()
    page.on('domcontentloaded', disable)
  }

  /** Uses window.open, because Playwright's newPage would open a window with tabs. */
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
      // On macOS Chromium keeps running without windows, so the program has to end it.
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
      // Navigations to a custom scheme or to a download end in ERR_ABORTED.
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

  /** Sets a window's state; with `from`, only if it is in that state. */
  async #setWindowState(page: Page, windowState: 'normal' | 'minimized', from?: string) {
    const session = await this.context.newCDPSession(page)
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget')
    if (!from || bounds.windowState === from) {
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    }
    await session.detach()
  }
}
