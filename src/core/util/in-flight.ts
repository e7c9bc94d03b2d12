/** Work under way by key, so that a second request joins the first. */
export class InFlight<Work extends PromiseLike<unknown>> {
  readonly #running = new Map<string, Work>()

  get(key: string): Work | undefined {
    return this.#running.get(key)
  }

  /** The work that runs under the key, else what `start` begins. It is forgotten once it settles. */
  join(key: string, start: () => Work): Work {
    const running = this.#running.get(key)
    if (running) return running
    const work = start()
    this.#running.set(key, work)
    const forget = () => this.#running.delete(key)
    work.then(forget, forget)
    return work
  }
}
