import type { Services } from '@/kernel/services'
import { qxCoreEventLogout } from '@/core/events'

/** One remembered answer. It belongs to the site that was current when it was looked up. */
export interface EnabledAnswer {
  /** The remembered answer, or else that of `ask`. A rejection is not remembered. */
  get(ask: () => Promise<boolean>): Promise<boolean>
  set(answer: boolean | Promise<boolean>): void
  forget(): void
}

/**
 * Remembers until logout whether a handler applies to a course or user, where only the site can
 * tell. Keys hold the site id, so that a late answer never decides for the next site.
 */
export class EnabledCache {
  readonly #answers = new Map<string, Promise<boolean>>()

  constructor(private readonly qx: Services) {
    qx.$qxEvents.on(qxCoreEventLogout, () => this.clear())
  }

  at(...ids: number[]): EnabledAnswer {
    const key = [this.qx.$qxSite.getId(), ...ids].join('#')
    return {
      get: (ask) => this.#answers.get(key) ?? this.#remember(key, ask()),
      set: (answer) => void this.#remember(key, Promise.resolve(answer)),
      forget: () => void this.#answers.delete(key),
    }
  }

  clear() {
    this.#answers.clear()
  }

  #remember(key: string, answer: Promise<boolean>): Promise<boolean> {
    this.#answers.set(key, answer)
    answer.catch(() => this.#answers.get(key) === answer && this.#answers.delete(key))
    return answer
  }
}
