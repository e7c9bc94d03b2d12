import { Latest } from '@/kernel/latest'
import type { Answers } from '@/core/components/question/answers'
import { deviceTime } from '@/core/util/times'

/** Milliseconds between two checks, and until the baseline is taken. */
const qxaModQuizCheckChangesInterval = 5000
const baselineDelay = 2500
/** Milliseconds. Changes that are this close to the end go with the player's own last submission. */
const minDelay = 1000

/** The player's side of the auto-save. */
export interface AutoSaveHost {
  readAnswers(): Answers
  /** Whether the user has answered something since the page was opened. */
  hasAnswered(): boolean
  save(): Promise<unknown>
  /** Seconds until the attempt ends. */
  timeLeft(): number
  onSaved(): void
  onFailed(failure: unknown): void
}

/** Saves the answers of a page one period after they have changed, or once the window is hidden. */
export class AutoSave {
  /** Milliseconds. */
  #period = 0
  #previous?: Answers
  #checks?: { first: number; repeating: number }
  #pending?: { timer: number; dueAt: number }
  #isStopped = false
  readonly #latest = new Latest()

  constructor(private readonly host: AutoSaveHost) {}

  /** `period` is in seconds; without one nothing is saved. A running check goes on as it is. */
  startCheckChangesProcess(period = 0) {
    if (this.#checks || this.#isStopped || !period) return
    this.#period = period * 1000
    this.#previous = undefined
    const check = () => this.#checkChanges()
    this.#checks = {
      first: window.setTimeout(check, baselineDelay),
      repeating: window.setInterval(check, qxaModQuizCheckChangesInterval),
    }
    document.addEventListener('visibilitychange', this.#saveWhenHidden)
  }

  stopCheckChangesProcess() {
    clearTimeout(this.#checks?.first)
    clearInterval(this.#checks?.repeating)
    this.#checks = undefined
    document.removeEventListener('visibilitychange', this.#saveWhenHidden)
  }

  /** Cancels a pending save, and ignores the outcome of one in flight. */
  cancelAutoSave() {
    clearTimeout(this.#pending?.timer)
    this.#pending = undefined
    this.#latest.cancel()
  }

  /** For good. */
  stopAutoSaving() {
    this.#isStopped = true
    this.cancelAutoSave()
    this.stopCheckChangesProcess()
  }

  /** Phones suspend a hidden window, and may discard it without an event. */
  readonly #saveWhenHidden = () => {
    if (!document.hidden) return
    this.#checkChanges()
    if (this.#pending) void this.#save()
  }

  #checkChanges() {
    if (this.#pending) {
      // Timers stand still while the machine sleeps; the clock does not.
      if (deviceTime() >= this.#pending.dueAt) void this.#save()
      return
    }
    const previous = this.#previous
    const answers = this.host.readAnswers()
    if (previous && !hasChanged(previous, answers)) return
    this.#previous = answers
    // The baseline may hold what was answered before it was taken.
    if (previous || this.host.hasAnswered()) this.#setAutoSaveTimer()
  }

  /** Towards the end ever sooner: the last submission may come too late, or from another window first. */
  #setAutoSaveTimer() {
    const delay = Math.min(this.#period, this.host.timeLeft() * 500)
    if (this.#pending || this.#isStopped || delay < minDelay) return
    const timer = window.setTimeout(() => void this.#save(), delay)
    this.#pending = { timer, dueAt: deviceTime() + delay }
  }

  async #save() {
    this.cancelAutoSave()
    const isLatest = this.#latest.begin()
    this.#previous = this.host.readAnswers()
    try {
      await this.host.save()
      if (isLatest()) this.host.onSaved()
    } catch (failure) {
      if (!isLatest()) return
      this.host.onFailed(failure)
      this.#setAutoSaveTimer()
    }
  }
}

/** Fields that have gone are no change. */
function hasChanged(previous: Answers, current: Answers): boolean {
  return Object.entries(current).some(([name, value]) => String(value) !== String(previous[name]))
}
