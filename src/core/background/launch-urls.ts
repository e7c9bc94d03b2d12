import type { Services } from '@/kernel/services'

/** The same URL within this time is the same launch, delivered twice. */
const repeatTime = 3000

/** Gets a URL that launched the application; returns whether it handled it. */
type LaunchObserver = (url: string) => unknown

/**
 * Passes custom-scheme launch URLs to the first observer that handles them. They carry login tokens,
 * so none is ever logged.
 */
export class URLDelegate {
  readonly #observers = new Map<string, LaunchObserver>()
  readonly #recent = new Set<string>()

  constructor(private readonly qx: Services) {}

  register(name: string, observer: LaunchObserver) {
    this.#log.debug(`Register observer '${name}' for custom URL.`)
    this.#observers.set(name, observer)
  }

  notify(url: string) {
    if (this.#recent.has(url)) return
    this.#recent.add(url)
    this.qx.$qxClock.after(repeatTime, () => this.#recent.delete(url))
    for (const observer of this.#observers.values()) {
      if (observer(url)) return
    }
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxURLDelegate')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxURLDelegate: URLDelegate
  }
}
