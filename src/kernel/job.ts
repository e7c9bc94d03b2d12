import { tellAll } from './listeners'

/**
 * Work that takes a while and tells how far it is: a promise that latecomers can join and still
 * hear the progress of. A failure that nobody waits for stays quiet.
 */
export class Job<T, P = unknown> implements PromiseLike<T> {
  readonly #outcome: Promise<T>
  readonly #listeners = new Set<(progress: P) => void>()
  readonly #abort = new AbortController()
  #latest: { progress: P } | undefined

  constructor(work: (report: (progress: P) => void, signal: AbortSignal) => Promise<T> | T) {
    const report = (progress: P) => {
      this.#latest = { progress }
      tellAll(this.#listeners, progress)
    }
    this.#outcome = (async () => work(report, this.#abort.signal))()
    this.#outcome.catch(() => {}).finally(() => this.#listeners.clear())
  }

  /** Calls the listener with the latest progress, when there is any, and with all that follows. */
  onProgress(listener: ((progress: P) => void) | undefined): this {
    if (listener) {
      this.#listeners.add(listener)
      if (this.#latest) listener(this.#latest.progress)
    }
    return this
  }

  /** Asks the work to stop; whether and how it fails then is up to the work. */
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
