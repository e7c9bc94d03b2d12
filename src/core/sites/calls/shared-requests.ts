import { tick } from './logical-clock'

interface Ongoing {
  answer: Promise<unknown>
  /** A moment of the logical clock. */
  began: number
  callers: number
}

/** Deduplicates identical requests in flight. Each caller gets a copy that it may mutate. */
export class SharedRequests {
  readonly #ongoing = new Map<string, Ongoing>()

  /** A request that began before `since` is not joined: its answer may be out of date. */
  async share<T>(key: string, request: () => Promise<T>, since = 0): Promise<T> {
    const running = this.#ongoing.get(key)
    const ongoing = running && running.began >= since ? running : this.#start(key, request)
    ongoing.callers++
    const answer = (await ongoing.answer) as T
    return ongoing.callers > 1 ? structuredClone(answer) : answer
  }

  #start(key: string, request: () => Promise<unknown>): Ongoing {
    const ongoing = { began: tick(), answer: request(), callers: 0 }
    this.#ongoing.set(key, ongoing)
    const forget = () => {
      if (this.#ongoing.get(key) === ongoing) this.#ongoing.delete(key)
    }
    ongoing.answer.then(forget, forget)
    return ongoing
  }
}
