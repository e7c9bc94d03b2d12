import type { Events, Observer } from '@/core/events'
import { tick } from './logical-clock'

interface Invalidation {
  key: string
  /** Invalidates every key that begins with `key`. */
  isPrefix: boolean
}

export const qxCoreEventAnswersInvalidated = 'qx_answers_invalidated'

declare module '@/core/events' {
  interface EventMap {
    /** Triggered in the other windows only. */
    [qxCoreEventAnswersInvalidated]: Invalidation & { siteid: string }
  }
}

/**
 * When an account's cache keys were last invalidated, in any window. All windows share the cached answers,
 * so a write in one of them overtakes the reads of the others, too.
 */
export class Invalidations {
  readonly #keys = new Map<string, number>()
  readonly #prefixes = new Map<string, number>()
  #observer?: Observer

  constructor(
    private readonly events: Pick<Events, 'on' | 'triggerElsewhere'>,
    private readonly getSiteId: () => string | undefined,
  ) {}

  add(invalidation: Invalidation) {
    this.#note(invalidation)
    const siteid = this.getSiteId()
    if (!siteid) return
    this.events.triggerElsewhere(qxCoreEventAnswersInvalidated, { ...invalidation, siteid })
  }

  /** When a key was last invalidated, by the logical clock; 0 for never. */
  latest(key = ''): number {
    this.#listen()
    let latest = this.#keys.get(key) ?? 0
    for (const [prefix, moment] of this.#prefixes) {
      if (moment > latest && key.startsWith(prefix)) latest = moment
    }
    return latest
  }

  #note({ key, isPrefix }: Invalidation) {
    const moments = isPrefix ? this.#prefixes : this.#keys
    moments.set(key, tick())
  }

  /** Hears what other windows invalidate, from the first read on: each read begins by asking for `latest`. */
  #listen() {
    if (!this.getSiteId()) return
    this.#observer ??= this.events.on(
      qxCoreEventAnswersInvalidated,
      ({ siteid, ...invalidation }) => {
        if (siteid === this.getSiteId()) this.#note(invalidation)
      },
    )
  }
}
