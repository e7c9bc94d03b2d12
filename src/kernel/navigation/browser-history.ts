interface Entry {
  visit: string
  /** The browser's key of the application's first entry, to be found again after a reload. */
  start: string
}

/** Hears the visit that the user went to, or nothing for an address that was typed. */
type StepListener = (visit: string | undefined) => void

export type VisitHistory = Pick<BrowserHistory, keyof BrowserHistory>

export function openHistory(onStep: StepListener): VisitHistory {
  return window.navigation?.currentEntry ? new BrowserHistory(onStep) : openSingleEntry(onStep)
}

/** For browsers that do not name their entries: only the address follows the screens. */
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
 * The browser's history, one entry a visit. Steps that the application takes itself happen in the
 * order asked for and are not reported; those of the user are.
 */
class BrowserHistory {
  /** The browser's keys. Counting steps would go wrong: pages in frames have entries in between. */
  readonly #entries = new Map<string, string>()
  readonly #start = (history.state as Entry | null)?.start ?? navigation.currentEntry!.key
  #turn: Promise<unknown> = Promise.resolve()
  /** Called when the browser tells of a step that the application takes. */
  #endStep: (() => void) | undefined

  constructor(onStep: StepListener) {
    // There is one history and one application on the page.
    window.onpopstate = () => {
      if (this.#endStep) this.#endStep()
      else onStep((history.state as Entry | null)?.visit)
    }
  }

  push(visit: string, address: string) {
    this.#then(() => {
      history.pushState(this.#makeEntry(visit), '', address)
      this.#entries.set(visit, navigation.currentEntry!.key)
    })
  }

  replace(visit: string, address: string) {
    this.#then(() => {
      history.replaceState(this.#makeEntry(visit), '', address)
      this.#entries.set(visit, navigation.currentEntry!.key)
    })
  }

  /** Goes to the entry of a visit. */
  goTo(visit: string) {
    this.#then(() => this.#step(this.#entries.get(visit)))
  }

  /** Goes to the application's first entry. */
  goToStart() {
    this.#then(() => this.#step(this.#start))
  }

  /** Resolves when the browser has followed. */
  settled(): Promise<unknown> {
    return this.#turn
  }

  #then(step: () => unknown) {
    this.#turn = this.#turn.then(step)
  }

  #makeEntry(visit: string): Entry {
    return { visit, start: this.#start }
  }

  async #step(entry: string | undefined) {
    if (!entry || entry === navigation.currentEntry?.key) return
    const isTold = new Promise<void>((resolve) => (this.#endStep = resolve))
    try {
      await navigation.traverseTo(entry).finished
      await isTold
    } catch {
      // The browser has forgotten the entry, as it does when there are very many.
    }
    this.#endStep = undefined
  }
}
