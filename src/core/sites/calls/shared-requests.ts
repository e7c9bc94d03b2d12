interface Ongoing {
  answer: Promise<unknown>
  callers: number
}

/** Deduplicates identical requests in flight. Each caller gets a copy that it may mutate. */
export class SharedRequests {
  readonly #ongoing = new Map<string, Ongoing>()

  /** One that never settles is shared for `timeout` milliseconds only. */
  constructor(private readonly timeout: number) {}

  async share<T>(key: string, request: () => Promise<T>): Promise<T> {
    const ongoing = this.#ongoing.get(key) ?? this.#start(key, request)
    ongoing.callers++
    const answer = (await ongoing.answer) as T
    return ongoing.callers > 1 ? structuredClone(answer) : answer
  }

  #start(key: string, request: () => Promise<unknown>): Ongoing {
    const ongoing = { answer: request(), callers: 0 }
    this.#ongoing.set(key, ongoing)
    const forget = () => {
      clearTimeout(timer)
      if (this.#ongoing.get(key) === ongoing) this.#ongoing.delete(key)
    }
    const timer = setTimeout(forget, this.timeout)
    ongoing.answer.then(forget, forget)
    return ongoing
  }
}
