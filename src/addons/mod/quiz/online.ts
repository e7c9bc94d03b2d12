import type { Services } from '@/kernel/services'
import type { Answers } from '@/core/components/question/answers'
import type { CallParams, PreSets } from '@/core/sites/types'
import type { Answer } from '@/core/sites/wire'
import { Refusal } from '@/core/util/refusal'
import { objectToArrayOfObjects } from '@/core/util/records'
import { qxaModQuizComponent } from './constants'
import type { AttemptRecord, Warned } from './wire'

/** What the access rules send with every call on an attempt, such as `quizpassword`. */
export type PreflightData = Record<string, unknown>

/** How a submission ends the attempt, if it does. */
export interface Ending {
  finish?: boolean
  /** The time has run out; the site decides what becomes of the attempt. */
  timeup?: boolean
}

type Action = 'mod_quiz_start_attempt' | 'mod_quiz_save_attempt' | 'mod_quiz_process_attempt'

export function toFields(record: object, sort = false) {
  return objectToArrayOfObjects(record, 'name', 'value', sort)
}

/** The calls that change attempts on the site. When one fails, nothing is stored on the device. */
export class QuizOnline {
  constructor(private readonly qx: Services) {}

  async startAttempt(
    quizid: number,
    preflight: PreflightData,
    siteId?: string,
  ): Promise<AttemptRecord> {
    const params = { quizid, preflightdata: toFields(preflight, true), forcenew: 0 }
    const changes = [qxaModQuizComponent]
    const answer = await this.#write('mod_quiz_start_attempt', params, siteId, { changes })
    return answer.attempt ?? Promise.reject()
  }

  /** An auto-save. Unlike `processAttempt` it does not increase the sequence checks. */
  async saveAttempt(
    attemptid: number,
    answers: Answers,
    preflight: PreflightData,
    siteId?: string,
  ): Promise<void> {
    const params = { attemptid, data: toFields(answers), preflightdata: toFields(preflight) }
    const { status } = await this.#write('mod_quiz_save_attempt', params, siteId)
    if (status !== true) return Promise.reject()
  }

  /**
   * Submits answers, and resolves with the attempt's new state. Given the quiz's id, also shows that state before
   * the site has listed it.
   */
  async processAttempt(
    attemptid: number,
    answers: Answers,
    preflight: PreflightData,
    { finish = false, timeup = false }: Ending = {},
    siteId?: string,
    quizid?: number,
  ): Promise<string> {
    const params = {
      attemptid,
      data: toFields(answers),
      finishattempt: Number(finish),
      timeup: Number(timeup),
      preflightdata: toFields(preflight),
    }
    const changes = finish || timeup ? this.qx.$qxaModQuiz.changes : undefined
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const amends = ({ state }: { state?: string }) =>
      quizid && state ? this.qx.$qxaModQuiz.withState(site, quizid, attemptid, state) : {}
    const preSets = { changes, amends }
    const answer = await this.#write('mod_quiz_process_attempt', params, siteId, preSets)
    return answer.state ?? Promise.reject()
  }

  /** Makes a call that changes an attempt. A warning in the answer is a refusal. */
  async #write<Name extends Action>(
    method: Name,
    params: CallParams,
    siteId?: string,
    preSets?: PreSets,
  ) {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const answer: Answer<Name> = await site.write(method, params, {
      mayEmptyTexts: true,
      ...preSets,
    })
    const [warning] = (answer as Warned).warnings ?? []
    return warning ? Promise.reject(new Refusal(warning.message)) : answer
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModQuizOnline: QuizOnline
  }
}
