/** A seeded generator (mulberry32): the same seed gives the same choices. */
export class Random {
  #state: number

  constructor(seed: number) {
    this.#state = Math.imul(seed, 0x9e3779b1)
  }

  /** From `min` to `max`, both included. */
  int(min: number, max: number): number {
    return min + Math.floor(this.#next() * (max - min + 1))
  }

  chance(probability: number): boolean {
    return this.#next() < probability
  }

  /** One element of a list that is not empty. */
  pick<T>(list: readonly T[]): T {
    return list[this.int(0, list.length - 1)]
  }

  /** `count` different elements, or all of a shorter list, in random order. */
  some<T>(list: readonly T[], count: number): T[] {
    const rest = [...list]
    const length = Math.min(count, rest.length)
    return Array.from({ length }, () => rest.splice(this.int(0, rest.length - 1), 1)[0])
  }

  /** A key, as likely as its weight says. */
  weighted<Key extends string>(weights: Record<Key, number>): Key {
    const keys = Object.keys(weights) as Key[]
    return this.pick(keys.flatMap((key) => Array<Key>(weights[key]).fill(key)))
  }

  /** A generator of its own, so that the number of its choices does not shift later ones. */
  fork(): Random {
    return new Random(this.int(0, 2 ** 31))
  }

  #next(): number {
    this.#state = (this.#state + 0x6d2b79f5) | 0
    let bits = Math.imul(this.#state ^ (this.#state >>> 15), this.#state | 1)
    bits ^= bits + Math.imul(bits ^ (bits >>> 7), bits | 61)
    return ((bits ^ (bits >>> 14)) >>> 0) / 2 ** 32
  }
}
