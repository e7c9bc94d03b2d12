import { ignore } from './log'
import { notifyAll } from './listeners'

/**
 * A promise with progress and cancellation. Late subscribers get the latest progress at once. A failure that
 * nobody awaits is logged, and causes no unhandled rejection.
 */
export class Job<T, P = unknown> implements PromiseLike<T> {
  readonly #outcome: Promise<T>
  readonly #listeners = new Set<(progress: P) => void>()
  readonly #abort = new AbortController()
  #latest: { progress: P } | undefined

  constructor(work: (report: (progress: P) => void, signal: AbortSignal) => Promise<T> | T) {
    const report = (progress: P) => {
      this.#latest = { progress }
      notifyAll(this.#listeners, progress)
    }
    this.#outcome = (async () => work(report, this.#abort.signal))()
    this.#outcome.catch(ignore('finish a job')).finally(() => this.#listeners.clear())
  }

  /** Subscribes to progress, replaying the latest value if there is one. */
  onProgress(listener: ((progress: P) => void) | undefined): this {
    if (listener) {
      this.#listeners.add(listener)
      if (this.#latest) listener(this.#latest.progress)
    }
    return this
  }

  /** Aborts the work's signal. The work decides whether and how it then fails. */
  abort() {
    this.#abort.abort()
  }

  then<A = T, B = never>(
    fulfilled?: ((value: T) => A | PromiseLike<A>) | null,
    rejected?: ((reason: unknown) => B | PromiseLike<B>) | null,
  ): Promise<A | B> {
    return this.#outcome.then(fulfilled, rejected)
  }

  catch<B = never>(rejected?: ((reason: unknown) => B | PromiseLike<B>) | null): Promise<T | B> {
    return this.#outcome.catch(rejected)
  }

  finally(settled?: (() => void) | null): Promise<T> {
    return this.#outcome.finally(settled)
  }
}
