import { tellAll } from '@/kernel/listeners'
import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { getFileAndDirectoryFromPath } from '@/core/files/paths'
import type {
  InAppWindow,
  InAppWindowEvent,
  InAppWindowListener,
} from '@/core/util-service/in-app-window'

/** On Linux nothing hands the application's own addresses back, so that this window looks for them. */
const loginUserAgent = 'Mozilla/5.0 (iPad) AppleWebKit/603.3.8 (KHTML, like Gecko) Mobile/14G60'
const launchLinkScript = "document.getElementById('launchapp')?.href ?? ''"
const mostRequests = 7
const requestInterval = 300

/** Either the text itself or the path of one of the application's files. */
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
  /** Whether the page is to be searched for the address that ends a login. */
  readonly #findsLaunchLink: boolean

  constructor(
    private readonly qx: Services,
    private readonly url: string,
  ) {
    this.#findsLaunchLink = qx.$qxEmulatorHelper.isLinux() && isBrowserLogin(url)
    const stopHearing = qx.$qxHost.on('window', ({ id, name, url }) => {
      if (id !== this.#id) return
      this.#tell(name, url)
      if (name === 'loadstop') void this.#searchLaunchLink(url)
      if (name === 'exit') stopHearing()
    })
    this.#opened = this.#open()
    // Who waits for the window's end hears of it also when there never was a window.
    this.#opened.catch(() => {
      stopHearing()
      this.#tell('exit', url)
    })
  }

  addEventListener(event: InAppWindowEvent, listener: InAppWindowListener) {
    this.#listeners.set(event, (this.#listeners.get(event) ?? new Set()).add(listener))
  }

  removeEventListener(event: InAppWindowEvent, listener: InAppWindowListener) {
    this.#listeners.get(event)?.delete(listener)
  }

  /** Runs a script in the page and answers its result. */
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
    this.#opened.then(() => this.qx.$qxHost.call('closeWindow', this.#id)).catch(() => {})
  }

  async #open(): Promise<void> {
    const userAgent = this.#findsLaunchLink ? loginUserAgent : undefined
    const url = isLocalFile(this.url) ? await this.#contentAddress() : this.url
    await this.qx.$qxHost.call('openWindow', { id: this.#id, url, userAgent })
  }

  /** A page among the application's files opens as a foreign one, without the application's rights. */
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

  /** Tells of the link on a site's launch page as if the window had begun to open it. */
  async #searchLaunchLink(shownUrl: string): Promise<void> {
    const [page] = this.url.split('?')
    if (!this.#findsLaunchLink || shownUrl.split('?')[0] !== page) return
    const link = await this.#askForLaunchLink()
    if (link && typeof link === 'string') this.#tell('loadstart', link)
  }

  /** A page that is still busy may miss a request; the first answer counts. */
  #askForLaunchLink(): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>()
    let stopAsking = () => {}
    const ask = (requestsLeft: number) => {
      if (!requestsLeft) return answer.resolve('')
      this.executeScript({ code: launchLinkScript }).then(answer.resolve, () => {})
      stopAsking = this.qx.$qxClock.after(requestInterval, () => ask(requestsLeft - 1))
    }
    ask(mostRequests)
    return answer.promise.finally(() => stopAsking())
  }

  #tell(event: InAppWindowEvent, url: string) {
    tellAll(this.#listeners.get(event) ?? [], { url })
  }
}
