interface Entry {
  visit: string
  position: number
}

/**
 * The browser's history, one entry a visit. Steps that the application takes itself happen in the
 * order asked for and are not reported; those of the user are.
 */
export class BrowserHistory {
  readonly #positions = new Map<string, number>()
  #position = (history.state as Entry | null)?.position ?? 0
  #turn: Promise<unknown> = Promise.resolve()
  #ownStep: (() => void) | undefined

  /** `onStep` hears the visit that the user went to, or nothing for an address that was typed. */
  constructor(onStep: (visit: string | undefined) => void) {
    // There is one history and one application on the page.
    window.onpopstate = () => {
      const entry = history.state as Entry | null
      this.#position = entry?.position ?? this.#position + 1
      if (this.#ownStep) this.#ownStep()
      else onStep(entry?.visit)
    }
  }

  push(visit: string, address: string) {
    this.#then(() => {
      this.#positions.set(visit, ++this.#position)
      history.pushState({ visit, position: this.#position }, '', address)
    })
  }

  replace(visit: string, address: string) {
    this.#then(() => {
      this.#positions.set(visit, this.#position)
      history.replaceState({ visit, position: this.#position }, '', address)
    })
  }

  /** Goes to the entry of a visit. */
  goTo(visit: string) {
    this.#then(() => this.#step((this.#positions.get(visit) ?? this.#position) - this.#position))
  }

  /** Goes to the application's first entry. */
  goToStart() {
    this.#then(() => this.#step(-this.#position))
  }

  /** Resolves when the browser has followed. */
  settled(): Promise<unknown> {
    return this.#turn
  }

  #then(step: () => unknown) {
    this.#turn = this.#turn.then(step)
  }

  async #step(delta: number) {
    if (!delta) return
    await new Promise<void>((resolve) => {
      this.#ownStep = resolve
      history.go(delta)
    })
    this.#ownStep = undefined
  }
}
