import { notifyAll } from '@/kernel/listeners'
import { ExpectedError, ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isLocalFile, isOnlineAddress } from '@/core/files/addresses'
import { blankPageUrl } from '@/core/ui/frames/navigate'
import { openWindow } from '@/core/util-service/open-window'
import type {
  InAppWindow,
  InAppWindowEvent,
  InAppWindowListener,
} from '@/core/util-service/in-app-window'

const watchInterval = 500

/**
 * A popup of a plain browser. Its page is cross-origin, so it raises only `exit`, and `loadstop` once
 * it has read a local page.
 */
export class BrowserWindow implements InAppWindow {
  readonly #listeners = new Map<InAppWindowEvent, Set<InAppWindowListener>>()
  readonly #window: Promise<Window | null>

  constructor(
    private readonly qx: Services,
    private readonly url: string,
  ) {
    this.#window = openWindow(qx, isLocalFile(url) ? blankPageUrl : '', 'popup')
    void this.#window.then((popup) => {
      if (popup) {
        this.#load(popup).catch((error) => {
          ignore('open a window')(error)
          popup.close()
        })
      }
      this.#watch(popup)
    })
  }

  addEventListener(event: InAppWindowEvent, listener: InAppWindowListener) {
    this.#listeners.set(event, (this.#listeners.get(event) ?? new Set()).add(listener))
  }

  removeEventListener(event: InAppWindowEvent, listener: InAppWindowListener) {
    this.#listeners.get(event)?.delete(listener)
  }

  close() {
    void this.#window.then((popup) => popup?.close())
  }

  async #load(popup: Window) {
    if (isLocalFile(this.url)) await this.#showOwnPage(popup)
    else if (isOnlineAddress(this.url)) popup.location.href = this.url
    else throw new ExpectedError('A window opens only http, https and downloaded pages.')
  }

  /** A downloaded page runs in a sandboxed iframe, without the application's origin. */
  async #showOwnPage(popup: Window) {
    await new Promise((resolve) => popup.addEventListener('load', resolve))
    const frame = popup.document.createElement('iframe')
    frame.sandbox.add('allow-forms', 'allow-scripts', 'allow-top-navigation')
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0'
    // By "_top", links and forms open in the popup itself, outside the sandbox.
    frame.srcdoc = `<base target="_top">${await this.qx.$qxFS.readFile(this.url)}`
    popup.document.body.append(frame)
    this.#emit('loadstop')
  }

  #watch(popup: Window | null) {
    this.qx.$qxClock.after(watchInterval, () => {
      if (popup && !popup.closed) return this.#watch(popup)
      this.#emit('exit')
    })
  }

  #emit(event: InAppWindowEvent) {
    notifyAll(this.#listeners.get(event) ?? [], { url: this.url })
  }
}
