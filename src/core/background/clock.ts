/** Long waits are cut into pieces, so that a machine that slept meanwhile is not late by its sleep. */
const longestPiece = 60000

/** The time, as everything that works on a schedule knows it. Tests put their own in its place. */
export class Clock {
  /** Milliseconds since the epoch. */
  now(): number {
    return Date.now()
  }

  /** Calls back once, after a wait of any length. Answers a function that calls the wait off. */
  after(ms: number, callback: () => void): () => void {
    let timer = 0
    const wait = (left: number) => {
      const piece = Math.min(left, longestPiece)
      const begin = this.now()
      timer = window.setTimeout(() => {
        // A clock that was set back does not make the wait longer.
        const rest = left - Math.max(piece, this.now() - begin)
        if (rest > 0) wait(rest)
        else callback()
      }, piece)
    }
    wait(Math.max(0, ms))
    return () => clearTimeout(timer)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxClock: Clock
  }
}
