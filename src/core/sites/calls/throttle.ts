/** Milliseconds between two calls that were held back. */
const gap = 200

/**
 * Queues calls while a site answers 429 (too many requests), and then releases them one at a time,
 * first in, first out.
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
