import { Latest } from '@/kernel/latest'
import { logFailure } from '@/kernel/log'
import type { Answers } from '@/core/components/question/answers'
import { deviceTime } from '@/core/util/times'

/** Milliseconds between two checks. */
const qxaModQuizCheckChangesInterval = 5000

/** Milliseconds between two looks for answers to store on the device. */
const keepInterval = 1000

const nothing = '{}'

/** What the auto-save needs of the player. */
export interface AutoSaveHost {
  /** What the user has answered since the page was opened. */
  readAnswers(): Answers
  /** Stores the answers on the device. Resolves to whether that has worked. */
  keep(): Promise<boolean>
  save(): Promise<unknown>
  /** Seconds until the attempt ends. */
  timeLeft(): number
  onSaved(): void
  onFailed(failure: unknown): void
}

/**
 * Keeps the answers of a page on the device as they are typed, and saves them one period after they have changed, or
 * once the window is hidden.
 */
export class AutoSave {
  #keepTimer = 0
  /** The answers that the device has, as JSON. */
  #kept = nothing
  #isKeeping = false
  /** Milliseconds from a change to its auto-save. */
  #period = 0
  #timer = 0
  /** The answers of the latest auto-save, as JSON. */
  #saved = nothing
  /** When changed answers are to be saved, by the clock: timers stand still while the machine sleeps. */
  #dueAt?: number
  #isStopped = false
  readonly #latest = new Latest()

  constructor(private readonly host: AutoSaveHost) {}

  /**
   * Watches a page that was just opened. `period` is in seconds; without one, answers are kept on the device
   * but not auto-saved on the site.
   */
  startCheckChangesProcess(period = 0) {
    this.stopCheckChangesProcess()
    this.#kept = nothing
    if (this.#isStopped) return
    this.#keepTimer = window.setInterval(() => this.keepChanges(), keepInterval)
    if (!period) return
    this.#period = period * 1000
    this.#timer = window.setInterval(() => this.#checkChanges(), qxaModQuizCheckChangesInterval)
    document.addEventListener('visibilitychange', this.#saveWhenHidden)
  }

  stopCheckChangesProcess() {
    this.cancelAutoSave()
    clearInterval(this.#keepTimer)
    clearInterval(this.#timer)
    document.removeEventListener('visibilitychange', this.#saveWhenHidden)
  }

  /** Stops for good, also for pages that are opened later. */
  stopAutoSaving() {
    this.#isStopped = true
    this.stopCheckChangesProcess()
  }

  /** Puts the next auto-save off for one more period, and ignores the outcome of one that is under way. */
  cancelAutoSave() {
    this.#saved = nothing
    this.#dueAt = undefined
    this.#latest.cancel()
  }

  /** Stores the answers on the device if they have changed. */
  keepChanges() {
    const answers = JSON.stringify(this.host.readAnswers())
    if (answers === nothing || answers === this.#kept || this.#isKeeping) return
    void this.#keep(answers)
  }

  async #keep(answers: string) {
    this.#isKeeping = true
    try {
      if (await this.host.keep()) this.#kept = answers
    } catch (failure) {
      logFailure('Could not keep the answers', failure)
    }
    this.#isKeeping = false
  }

  /** Saves at once when the window is hidden: phones suspend it, and may discard it without an event. */
  readonly #saveWhenHidden = () => this.#checkChanges(document.hidden)

  /** Saves changes that are due: ever sooner towards the end, since the last submission may come too late. */
  #checkChanges(isLast = false) {
    const answers = JSON.stringify(this.host.readAnswers())
    const timeLeft = this.host.timeLeft()
    if (answers === this.#saved || timeLeft <= 0) return
    this.#dueAt ??= deviceTime() + Math.min(this.#period, timeLeft * 500)
    const nextCheck = deviceTime() + qxaModQuizCheckChangesInterval
    if (isLast || nextCheck >= this.#dueAt) void this.#save(answers)
  }

  async #save(answers: string) {
    this.#saved = answers
    this.#dueAt = undefined
    const isLatest = this.#latest.begin()
    try {
      await this.host.save()
      if (isLatest()) this.host.onSaved()
    } catch (failure) {
      if (!isLatest()) return
      this.#saved = nothing
      this.host.onFailed(failure)
    }
  }
}
