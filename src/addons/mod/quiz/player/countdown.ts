import { nextTick } from 'vue'
import type { Services } from '@/kernel/services'
import { handIn, type HandIn } from '@/core/components/course/activity/hand-in'
import { siteTime } from '@/core/sites/time'
import { within } from '@/core/util/promises'
import { hasOnlySummary } from '../attempts'
import { ATTEMPT_IN_PROGRESS } from '../wire'
import type { PlayerState } from './player'
import type { AttemptSession } from './session'

/** Milliseconds for which the first submission waits when the time is up, in case a teacher has moved the end. */
const endTimeout = 2000

/** The timer of an attempt, and what happens when its time is up. */
export class Countdown {
  /** Whether a preview's time is up. It then goes on without a timer, so as to be handed in only once. */
  #isPastPreview = false

  constructor(
    private readonly qx: Services,
    private readonly state: PlayerState,
  ) {}

  /** Whether the access rules show by now how much time is left. Reactive. */
  isShown(rules: string[]): boolean {
    const { endTime, session } = this.state
    const { $qxaModQuizAccessRulesDelegate: registry } = this.qx
    if (!endTime || !session) return false
    return registry.shouldShowTimeLeft(rules, session.attempt, endTime, siteTime(this.qx))
  }

  /** Shows the attempt's end as the session knows it. */
  show({ attempt }: AttemptSession) {
    const isOpen = attempt.state === ATTEMPT_IN_PROGRESS && !hasOnlySummary(attempt)
    this.state.endTime = (isOpen && !this.#isPastPreview && attempt.endtime) || undefined
  }

  /** Asks the site for the end, which a teacher may move. */
  async renew(session: AttemptSession) {
    await session.renewEnd()
    this.show(session)
  }

  /** The time is up: hands the attempt in, unless a teacher has given more. */
  async handIn(session: AttemptSession, { send, ...options }: HandIn): Promise<void> {
    const { state } = this
    await handIn(this.qx, {
      ...options,
      send: async (isFirst) => {
        state.isHandingIn = !(await this.#goesOn(session, isFirst ? endTimeout : 0))
        if (!state.isHandingIn) return true
        if (await send(isFirst)) return true
        // There is time left by the site's clock, mostly because a teacher has given more.
        state.isHandingIn = false
        await session.renewEnd()
        this.#isPastPreview = !!session.attempt.preview
        this.show(session)
        return this.#isPastPreview
      },
    })
    state.isHandingIn = false
  }

  /** Whether there is time left. If so, restarts the timer, which ignores an end that has not changed. */
  async #goesOn(session: AttemptSession, timeout: number): Promise<boolean> {
    await within(timeout, session.renewEnd())
    if (!session.hasTimeLeft()) return false
    this.state.endTime = undefined
    await nextTick()
    this.show(session)
    return true
  }
}
