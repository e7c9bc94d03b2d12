/** Milliseconds in which at least one byte of a transfer has to move. */
const idleTime = 30_000

/**
 * An upload first fills the system's socket buffers, of up to some megabytes. Nothing reports when they are
 * sent, so the time for them assumes a slow line, in bytes per second.
 */
const [maxBuffered, slowSpeed] = [4 * 2 ** 20, 32 * 2 ** 10]

/**
 * Aborts a transfer once no byte of it has moved for a while. A limit for the whole transfer would end a
 * large file on a slow line; without any, a silent site would block the form for ever.
 */
export class IdleTimeout {
  readonly #controller = new AbortController()
  #timer: ReturnType<typeof setTimeout> | undefined

  /** Starts at once. It also aborts with the signal of the caller. */
  constructor(outer?: AbortSignal) {
    // Not AbortSignal.any: Node 20 may garbage-collect a signal inside it, which then never fires.
    if (outer?.aborted) this.#controller.abort()
    outer?.addEventListener('abort', () => this.#controller.abort(), { once: true })
    this.restart()
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  /** Call it whenever bytes have moved. */
  restart(time = idleTime) {
    this.stop()
    this.#timer = setTimeout(() => this.#controller.abort(), time)
  }

  /** Call it when all of an upload is written, and only the answer is missing. */
  awaitAnswer(uploaded: number) {
    this.restart(idleTime + (Math.min(uploaded, maxBuffered) / slowSpeed) * 1000)
  }

  stop() {
    clearTimeout(this.#timer)
  }

  /** Passes on what is received. The time that the reader takes does not count. */
  async *watch<T>(content: AsyncIterable<T>): AsyncGenerator<T> {
    this.restart()
    try {
      for await (const chunk of content) {
        this.stop()
        yield chunk
        this.restart()
      }
    } finally {
      this.stop()
    }
  }
}
