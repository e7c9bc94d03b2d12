/** Milliseconds between two calls that were held back. */
const gap = 200

/**
 * Holds calls back while a site has had enough of them, and then lets them go one after the other, in
 * the order in which they came.
 */
export class Throttle {
  readonly #held: (() => void)[] = []
  #isPaused = false

  get isHolding(): boolean {
    return this.#held.length > 0
  }

  /** Resolves when the call may go. */
  enter(): Promise<void> {
    return new Promise((resolve) => this.#held.push(resolve))
  }

  /** Starts a wait, unless one is running. */
  pause(seconds: number) {
    if (this.#isPaused) return
    this.#isPaused = true
    setTimeout(() => {
      this.#isPaused = false
      this.#release()
    }, seconds * 1000)
  }

  #release() {
    const next = this.#isPaused ? undefined : this.#held.shift()
    if (!next) return
    setTimeout(() => {
      next()
      this.#release()
    }, gap)
  }
}
