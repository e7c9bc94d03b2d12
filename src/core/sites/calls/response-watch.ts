/**
 * Milliseconds that calls wait without any response before their site counts as silent. A slow one needs
 * up to three seconds for each.
 */
export const silentAfter = 3500

/**
 * Tells a silent site, or a network that leads nowhere, from a slow one: calls to it have been waiting for a
 * while, and nothing at all has arrived since.
 */
export class ResponseWatch {
  #waiting = 0
  /** When the current wait began, by `performance.now()`. */
  #since = 0
  /** Milliseconds that calls had waited between the latest response and `#since`. */
  #waited = 0

  get isSilent(): boolean {
    const current = this.#waiting ? performance.now() - this.#since : 0
    return this.#waited + current >= silentAfter
  }

  /** Follows a request, which resolves even without a response: `isResponse` tells whether it got one. */
  async follow<T>(request: Promise<T>, isResponse: (result: T) => boolean): Promise<T> {
    if (!this.#waiting++) this.#since = performance.now()
    const result = await request
    this.#waiting--
    const now = performance.now()
    if (isResponse(result)) this.noteSign()
    else [this.#waited, this.#since] = [this.#waited + now - this.#since, now]
    return result
  }

  /** Call it when a transfer has made progress, which shows that the site is not silent. */
  noteSign() {
    this.#waited = 0
    this.#since = performance.now()
  }
}
