import type { Services } from '@/kernel/services'
import { deviceTime, readSleep } from '@/core/util/times'

/** Timers pause while the machine sleeps, so long delays are split and checked against the time. */
const maxTimerDelay = 60000

/** Milliseconds. If the device's clock gains more on `performance.now()`, it was set or the machine slept. */
const tolerance = 5000

/** The time source and timers of all scheduled work. Tests replace it with a fake. */
export class Clock {
  /** How long the machine had slept (see `readSleep`) at the first wait or, later, at the last clock jump. */
  #sleep: Promise<number> | undefined

  constructor(private readonly qx?: Pick<Services, '$qxHost'>) {}

  /** Milliseconds since the epoch. */
  now(): number {
    return deviceTime()
  }

  /** Like `now`, but as if nobody had set the device's clock since the page was loaded. */
  steadyNow(): number {
    return performance.timeOrigin + performance.now()
  }

  /**
   * Like `setTimeout`, for a delay of any length, in which the time that the machine sleeps counts. Returns a
   * function that cancels the timer.
   */
  after(ms: number, callback: () => void): () => void {
    let timer = 0
    let isCancelled = false
    const wait = (left: number) => {
      const piece = Math.min(left, maxTimerDelay)
      const begin = this.now()
      const steadyBegin = performance.now()
      const sleep = this.#host && (this.#sleep ??= this.#readSleep())
      const goOn = (passed: number) => {
        const rest = left - passed
        if (isCancelled) return
        if (rest > 0) wait(rest)
        else callback()
      }
      timer = window.setTimeout(() => {
        const awake = Math.max(piece, performance.now() - steadyBegin)
        // If the device's clock was set back, `performance.now()` tells how much time has passed.
        const passed = Math.max(awake, this.now() - begin)
        if (!sleep || passed - awake <= tolerance) goOn(passed)
        else void this.#sleptSince(sleep, passed - awake).then((slept) => goOn(awake + slept))
      }, piece)
    }
    wait(Math.max(0, ms))
    return () => {
      isCancelled = true
      clearTimeout(timer)
    }
  }

  /** How much of a jump of the device's clock was sleep. For the rest, somebody has set the clock. */
  async #sleptSince(before: Promise<number>, jump: number): Promise<number> {
    this.#sleep = this.#readSleep()
    const slept = (await this.#sleep) - (await before)
    return Number.isNaN(slept) ? jump : Math.min(jump, Math.max(0, slept))
  }

  #readSleep(): Promise<number> {
    return readSleep(async () => this.#host?.call('uptime'))
  }

  /** The desktop program, if there is one. Only that can tell sleep from a clock that was set. */
  get #host() {
    const host = this.qx?.$qxHost
    return host?.isAvailable ? host : undefined
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxClock: Clock
  }
}
