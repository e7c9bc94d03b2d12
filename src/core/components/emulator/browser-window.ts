import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import type {
  InAppWindow,
  InAppWindowEvent,
  InAppWindowListener,
} from '@/core/util-service/in-app-window'

const watchInterval = 500

/**
 * A popup of a plain browser. The page in it is cut off from the application, so that the end of
 * the window is all that can be told of it.
 */
export class BrowserWindow implements InAppWindow {
  readonly #exitListeners = new Set<InAppWindowListener>()
  readonly #window: Window | null

  constructor(
    private readonly qx: Services,
    private readonly url: string,
  ) {
    this.#window = window.open('', '_blank', 'popup')
    if (this.#window) this.#load(this.#window).catch(() => this.close())
    this.#watch()
  }

  addEventListener(event: InAppWindowEvent, listener: InAppWindowListener) {
    if (event === 'exit') this.#exitListeners.add(listener)
  }

  removeEventListener(_event: InAppWindowEvent, listener: InAppWindowListener) {
    this.#exitListeners.delete(listener)
  }

  close() {
    this.#window?.close()
  }

  async #load(popup: Window) {
    popup.opener = null
    if (isLocalFile(this.url)) await this.#showOwnPage(popup)
    else popup.location.href = this.url
  }

  /** A page among the application's files gets a frame without the application's rights. */
  async #showOwnPage(popup: Window) {
    const frame = popup.document.createElement('iframe')
    frame.sandbox.add('allow-forms', 'allow-scripts', 'allow-top-navigation')
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0'
    // What the page leads to takes the whole window, free of the frame's limits.
    frame.srcdoc = `<base target="_top">${await this.qx.$qxFS.readFile(this.url)}`
    popup.document.body.append(frame)
  }

  #watch() {
    this.qx.$qxClock.after(watchInterval, () => {
      if (this.#window && !this.#window.closed) return this.#watch()
      for (const listener of this.#exitListeners) listener({ url: this.url })
    })
  }
}
