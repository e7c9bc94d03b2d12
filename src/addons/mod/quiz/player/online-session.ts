import { ignore } from '@/kernel/log'
import type { Answers } from '@/core/components/question/answers'
import { isRefusal, lookUp, toWriteFailure, type WriteFailure } from '@/core/util/failures'
import { isEmpty } from '@/core/util/records'
import { classifyAnswersInQuestions } from '../sync/answers'
import { hasArrived } from '../sync/outcome'
import type { Ending } from '../online'
import { ATTEMPT_IN_PROGRESS, type AttemptPage, type QuizQuestion } from '../wire'
import { AttemptSession } from './session'

/** Plays one open attempt on the site. The device has the answers until they are there. */
export class OnlineSession extends AttemptSession {
  override readonly offline = false
  /** The answers that were last stored on the device. */
  #latestKept?: Answers
  /** Whether a submission may have ended the attempt, although nobody could tell yet. */
  #mayHaveEnded = false
  #first?: AttemptPage

  /** Hands over the attempt's current page, if that was read already. */
  withFirst(page?: AttemptPage): this {
    this.#first = page
    return this
  }

  override async openPage(page: number): Promise<AttemptPage> {
    const first = page === this.attempt.currentpage ? this.#first : undefined
    this.#first = undefined
    const answer = first ?? (await this.readPage(page))
    this.showPage(page, answer)
    this.logView(page)
    return answer
  }

  override readSummary(): Promise<QuizQuestion[]> {
    return this.quizzes.getAttemptSummary(this.attempt.id, this.preflight, this.fromSite)
  }

  override async saveAttempt(answers: Answers): Promise<void> {
    if (isEmpty(answers)) return
    const { attempt, preflight, siteId, submissions } = this
    const send = (valid: Answers) =>
      this.qx.$qxaModQuizOnline.saveAttempt(attempt.id, valid, preflight, siteId)
    const outdated = await this.#keepWhile(answers, () => submissions.save(answers, send))
    await this.rejectOutdated(outdated)
  }

  /**
   * Rejects with a text if the answers come too late or, once the others are saved, if questions were answered
   * elsewhere meanwhile.
   */
  override async processAttempt(answers: Answers, ending: Ending = {}): Promise<void> {
    if (isEmpty(answers) && !ending.finish && !ending.timeup) return
    const send = () => this.#submitAndLook(answers, ending)
    const { state, outdated, isInTime } = await this.#keepWhile(answers, send)
    this.attempt = { ...this.attempt, state }
    const isOver = !!ending.timeup && state !== ATTEMPT_IN_PROGRESS
    if (isInTime) {
      this.submissions.noteArrived(answers)
      await this.tellOutdated(outdated, answers, isOver)
    } else {
      const reason = this.qx.$qxLang.instant('qxa.mod_quiz.erroranswerslate')
      await this.tellLoss(reason, classifyAnswersInQuestions(answers), isOver)
    }
  }

  /**
   * Submits answers, and finds out whether they were in time. Rejects while that cannot be read, so that they stay
   * on the device and are sent again.
   */
  async #submitAndLook(answers: Answers, ending: Ending) {
    const { quiz, attempt, preflight, siteId } = this
    const isEnding = !!ending.finish || !!ending.timeup
    let isLost = false
    const findState = async (failure: unknown) => {
      if (!isEnding) throw failure
      this.#mayHaveEnded ||= !isRefusal(failure)
      // If the attempt has ended, only the reply was lost, or something else has ended it. While that cannot be
      // read, a refusal is no verdict on the answers.
      const state = await lookUp(this.readState())
      if (!state || state === attempt.state) throw failure
      isLost = true
      return { result: state, outdated: [] }
    }
    const { result: state, outdated } = await this.submit(answers, ending).catch(findState)
    const wasSent = !isLost || this.#mayHaveEnded
    this.#mayHaveEnded ||= isEnding && !isLost
    const evidence = this.submissions.evidenceOf(answers)
    const submission = { quiz, attempt, state, preflight, siteId, wasSent, ...evidence }
    return { state, outdated, isInTime: await hasArrived(this.qx, submission, isLost) }
  }

  override async pressButton(answers: Answers, button: Answers): Promise<AttemptPage> {
    const pressed = await this.#keepWhile(answers, () => this.press(answers, button))
    return this.showPressed(pressed, answers)
  }

  override keep(answers: Answers): Promise<boolean> {
    this.#latestKept = answers
    return super.keep(answers)
  }

  /** Keeps answers on the device while they are sent. A failure says whether they are still there. */
  async #keepWhile<T>(answers: Answers, send: () => Promise<T>): Promise<T> {
    if (isEmpty(answers)) return send()
    const { attempt, siteId } = this
    const slots = [...classifyAnswersInQuestions(answers).keys()]
    const isKept = await this.keep(answers)
    const drop = async () => {
      // If another save has stored newer answers in their place, those stay.
      if (answers !== this.#latestKept) return
      await this.device
        .removeQuestions(attempt.id, slots, siteId)
        .catch(ignore('drop the kept answers'))
    }
    try {
      const outcome = await send()
      await drop()
      return outcome
    } catch (failure) {
      const { wserror } = toWriteFailure(failure)
      // While the attempt goes on, a refusal may pass, such as that of an old password. So the answers stay.
      const isOver = wserror && (await this.#hasEnded())
      if (isOver) await drop()
      if (isOver || !isKept) throw failure
      const kept: WriteFailure = { error: failure, wserror, advice: 'qx.core.datastoredoffline' }
      return Promise.reject(kept)
    }
  }

  /** Whether the attempt is known to take no answers any more. */
  #hasEnded(): Promise<boolean> {
    return this.readState().then(
      (state) => state !== ATTEMPT_IN_PROGRESS,
      ignore('read the state', () => false),
    )
  }
}
