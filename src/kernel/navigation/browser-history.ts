import { ignore } from '../log'

interface Entry {
  visit: string
  /** The Navigation API key of the application's first entry; it survives a reload. */
  start: string
}

/** Receives the id of the visit that the user navigated to, or undefined for a typed URL. */
type StepListener = (visit: string | undefined) => void

export type VisitHistory = Pick<BrowserHistory, keyof BrowserHistory>

export function openHistory(onStep: StepListener): VisitHistory {
  return window.navigation?.currentEntry ? new BrowserHistory(onStep) : openSingleEntry(onStep)
}

/** Whether the application made the current history entry, as after a reload. A link's entry has no state. */
export function isOwnEntry(): boolean {
  return !!(history.state as Entry | null)?.visit
}

/** Fallback without the Navigation API: a single history entry, whose URL follows the screens. */
function openSingleEntry(onStep: StepListener): VisitHistory {
  const addresses = new Map<string, string>()
  const goTo = (visit: string) => history.replaceState(null, '', addresses.get(visit))
  const replace = (visit: string, address: string) => {
    addresses.set(visit, address)
    goTo(visit)
  }
  window.onpopstate = () => onStep(undefined)
  return { push: replace, replace, goTo, goToStart: () => {}, settled: async () => {} }
}

/**
 * The browser history, with one entry per visit. The application's own operations are queued and
 * not reported; the user's back and forward steps are.
 */
class BrowserHistory {
  /**
   * Entry keys by visit. history.go(n) would miscount, because iframes add entries of their own.
   */
  readonly #entries = new Map<string, string>()
  readonly #start = (history.state as Entry | null)?.start ?? navigation.currentEntry!.key
  #queue: Promise<unknown> = Promise.resolve()
  /** Set during a traversal of our own, to consume its popstate event. */
  #onOwnPopstate: (() => void) | undefined

  constructor(onStep: StepListener) {
    // Assigned, not added: the page has only one history, so a newer instance's listener has to replace
    // the older one's.
    window.onpopstate = () => {
      if (this.#onOwnPopstate) this.#onOwnPopstate()
      else onStep((history.state as Entry | null)?.visit)
    }
  }

  push(visit: string, address: string) {
    this.#enqueue(() => {
      history.pushState(this.#makeEntry(visit), '', address)
      this.#entries.set(visit, navigation.currentEntry!.key)
    })
  }

  replace(visit: string, address: string) {
    this.#enqueue(() => {
      history.replaceState(this.#makeEntry(visit), '', address)
      this.#entries.set(visit, navigation.currentEntry!.key)
    })
  }

  goTo(visit: string) {
    this.#enqueue(() => this.#traverseTo(this.#entries.get(visit)))
  }

  goToStart() {
    this.#enqueue(() => this.#traverseTo(this.#start))
  }

  /** Resolves when all queued operations are done. */
  settled(): Promise<unknown> {
    return this.#queue
  }

  #enqueue(step: () => unknown) {
    this.#queue = this.#queue.then(step)
  }

  #makeEntry(visit: string): Entry {
    return { visit, start: this.#start }
  }

  async #traverseTo(entry: string | undefined) {
    if (!entry || entry === navigation.currentEntry?.key) return
    const popped = new Promise<void>((resolve) => (this.#onOwnPopstate = resolve))
    try {
      await navigation.traverseTo(entry).finished
      await popped
    } catch (error) {
      // The entry may be gone, since browsers evict old ones from a long history.
      ignore('return to a history entry')(error)
    }
    this.#onOwnPopstate = undefined
  }
}
