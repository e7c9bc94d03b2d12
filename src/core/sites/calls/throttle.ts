/** Milliseconds between two calls that were held back. */
const gap = 200

/** The longest delay of a timer, in milliseconds. */
const maxDelay = 2 ** 31 - 1

interface HeldCall {
  deadline: number
  release(mayGo: boolean): void
}

/**
 * Queues the calls to one site while it answers 429 (too many requests), and then releases them one at a
 * time, first in, first out.
 */
export class Throttle {
  #held: HeldCall[] = []
  /** When calls may go again, by `performance.now()`. Undefined unless the site wants no calls now. */
  #resumesAt: number | undefined

  get isHolding(): boolean {
    return this.#resumesAt !== undefined || this.#held.length > 0
  }

  /**
   * Queues a call. Resolves with true when it may go, and at once with false if the site wants no calls until
   * after its `deadline`, by `performance.now()`.
   */
  enter(deadline: number): Promise<boolean> {
    if (this.#isTooLate({ deadline })) return Promise.resolve(false)
    return new Promise((release) => this.#held.push({ deadline, release }))
  }

  /** Starts a wait, unless one is running. */
  pause(seconds: number) {
    if (this.#resumesAt !== undefined) return
    const delay = Math.min(seconds * 1000, maxDelay)
    this.#resumesAt = performance.now() + delay
    for (const call of this.#held.filter((held) => this.#isTooLate(held))) call.release(false)
    this.#held = this.#held.filter((held) => !this.#isTooLate(held))
    setTimeout(() => {
      this.#resumesAt = undefined
      this.#release()
    }, delay)
  }

  #isTooLate({ deadline }: Pick<HeldCall, 'deadline'>): boolean {
    return (this.#resumesAt ?? 0) > deadline
  }

  #release() {
    const next = this.#resumesAt === undefined ? this.#held.shift() : undefined
    if (!next) return
    setTimeout(() => {
      next.release(true)
      this.#release()
    }, gap)
  }
}
