import { deviceTime } from '@/core/util/times'
/** Timers pause while the machine sleeps, so long delays are split and checked against the time. */
const maxTimerDelay = 60000

/** The time source and timers of all scheduled work. Tests replace it with a fake. */
export class Clock {
  /** Milliseconds since the epoch. */
  now(): number {
    return deviceTime()
  }

  /** The same, as if nobody had set the device's clock since the page was loaded. */
  steadyNow(): number {
    return performance.timeOrigin + performance.now()
  }

  /** Like `setTimeout`, for a delay of any length. Returns a function that cancels the timer. */
  after(ms: number, callback: () => void): () => void {
    let timer = 0
    const wait = (left: number) => {
      const piece = Math.min(left, maxTimerDelay)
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
