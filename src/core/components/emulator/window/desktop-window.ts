import { ignore } from '@/kernel/log'
import { notifyAll } from '@/kernel/listeners'
import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { getFileAndDirectoryFromPath } from '@/core/files/paths'
import type {
  InAppWindow,
  InAppWindowEvent,
  InAppWindowListener,
} from '@/core/util-service/in-app-window'
import type { InAppBrowserOptions } from '@/core/util-service/opening'

/**
 * On Linux the system does not pass the SSO callback URL to the program. So the window reads it from a link
 * on the site's launch page.
 */
const loginUserAgent = 'Mozilla/5.0 (iPad) AppleWebKit/603.3.8 (KHTML, like Gecko) Mobile/14G60'
const launchLinkScript = "document.getElementById('launchapp')?.href ?? ''"
const maxRequests = 7
const requestInterval = 300

/** Inline code, or the path of a file that holds it. */
interface Source {
  code?: string
  file?: string
}

function isBrowserLogin(url: string): boolean {
  return /\/launch\.php\?service=.+&passport=/.test(url)
}

/** A window of the desktop program. */
export class DesktopWindow implements InAppWindow {
  readonly #id = crypto.randomUUID()
  readonly #listeners = new Map<InAppWindowEvent, Set<InAppWindowListener>>()
  readonly #opened: Promise<void>
  /** Whether to search the page for the SSO callback link. */
  readonly #findsLaunchLink: boolean

  constructor(
    private readonly qx: Services,
    private readonly url: string,
    private readonly options: InAppBrowserOptions = {},
  ) {
    this.#findsLaunchLink = qx.$qxEmulatorHelper.isLinux() && isBrowserLogin(url)
    const unsubscribe = qx.$qxHost.on('window', ({ id, name, url }) => {
      if (id !== this.#id) return
      this.#emit(name, url)
      if (name === 'loadstop') void this.#searchLaunchLink(url)
      if (name === 'exit') unsubscribe()
    })
    this.#opened = this.#open()
    // Raise `exit` also when the window never opened.
    this.#opened.catch((error) => {
      ignore('open a window')(error)
      unsubscribe()
      this.#emit('exit', url)
    })
  }

  addEventListener(event: InAppWindowEvent, listener: InAppWindowListener) {
    this.#listeners.set(event, (this.#listeners.get(event) ?? new Set()).add(listener))
  }

  removeEventListener(event: InAppWindowEvent, listener: InAppWindowListener) {
    this.#listeners.get(event)?.delete(listener)
  }

  /** Evaluates a script in the page and returns its result. */
  async executeScript(source: Source): Promise<unknown> {
    const code = await this.#read('executeScript', source)
    await this.#opened
    return this.qx.$qxHost.call('runScript', { id: this.#id, code })
  }

  async insertCSS(source: Source): Promise<void> {
    const code = await this.#read('insertCSS', source)
    await this.#opened
    await this.qx.$qxHost.call('insertStyle', { id: this.#id, code })
  }

  close() {
    this.#opened
      .then(() => this.qx.$qxHost.call('closeWindow', this.#id))
      .catch(ignore('close a window'))
  }

  async #open(): Promise<void> {
    const userAgent = this.#findsLaunchLink ? loginUserAgent : undefined
    const url = isLocalFile(this.url) ? await this.#contentAddress() : this.url
    const clearsSession = this.options.clearsessioncache === 'yes'
    await this.qx.$qxHost.call('openWindow', { id: this.#id, url, userAgent, clearsSession })
  }

  /** A downloaded page opens on a content origin, isolated from the application. */
  async #contentAddress(): Promise<string> {
    const { fullPath } = await this.qx.$qxFS.getFile(this.url)
    const { directory, name } = getFileAndDirectoryFromPath(fullPath)
    const folder = await this.qx.$qxHost.call('contentAddress', directory)
    return folder + encodeURIComponent(name)
  }

  async #read(operation: string, { code, file }: Source): Promise<string> {
    if (code) return code
    if (file) return this.qx.$qxFS.readFile(file)
    return Promise.reject(`${operation} requires exactly one of code or file to be specified`)
  }

  /** Raises `loadstart` for the callback link on the site's launch page. */
  async #searchLaunchLink(shownUrl: string): Promise<void> {
    const [page] = this.url.split('?')
    if (!this.#findsLaunchLink || shownUrl.split('?')[0] !== page) return
    const link = await this.#askForLaunchLink()
    if (link && typeof link === 'string') this.#emit('loadstart', link)
  }

  /** Retries, because a busy page may miss a request; the first result counts. */
  #askForLaunchLink(): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>()
    let stopAsking = () => {}
    const ask = (requestsLeft: number) => {
      if (!requestsLeft) return answer.resolve('')
      this.executeScript({ code: launchLinkScript }).then(
        answer.resolve,
        ignore('read the launch page'),
      )
      stopAsking = this.qx.$qxClock.after(requestInterval, () => ask(requestsLeft - 1))
    }
    ask(maxRequests)
    return answer.promise.finally(() => stopAsking())
  }

  #emit(event: InAppWindowEvent, url: string) {
    notifyAll(this.#listeners.get(event) ?? [], { url })
  }
}
