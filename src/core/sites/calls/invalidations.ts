import { tick } from './logical-clock'

interface Invalidation {
  key: string
  /** Invalidates every key that begins with `key`. */
  isPrefix: boolean
}

/**
 * When an account's cache keys were last invalidated, in any window. All windows share the cached answers,
 * so a write in one of them overtakes the reads of the others, too.
 */
export class Invalidations {
  readonly #keys = new Map<string, number>()
  readonly #prefixes = new Map<string, number>()
  #otherWindows?: BroadcastChannel

  constructor(private readonly getSiteId: () => string | undefined) {}

  add(invalidation: Invalidation) {
    this.#note(invalidation)
    this.#connect()?.postMessage(invalidation)
  }

  /** By the logical clock; 0 for never. */
  latest(key = ''): number {
    this.#connect()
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

  /** Every read asks for `latest` when it begins, so no window misses what is invalidated afterwards. */
  #connect(): BroadcastChannel | undefined {
    const siteId = this.getSiteId()
    if (!this.#otherWindows && siteId) {
      this.#otherWindows = new BroadcastChannel(`invalidated answers of ${siteId}`)
      this.#otherWindows.onmessage = ({ data }: MessageEvent<Invalidation>) => this.#note(data)
    }
    return this.#otherWindows
  }
}
