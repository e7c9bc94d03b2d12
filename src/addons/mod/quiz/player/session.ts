import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { getBasicAnswers, type Answers } from '@/core/components/question/answers'
import { qxWSTimeout } from '@/core/sites/calls/web-services'
import { siteTime } from '@/core/sites/time'
import { withUnsentText } from '@/core/text/markup'
import { forDisplay, lookUp, refuseWrite, textOfFailure } from '@/core/util/failures'
import { promiseWorks } from '@/core/util/promises'
import { classifyAnswersInQuestions, textsOf, type AnswerGroups } from '../sync/answers'
import { deadlineOf, timeLeftIn, type Attempt } from '../attempts'
import type { Ending, PreflightData } from '../online'
import { readingFor } from '../quiz'
import { ATTEMPT_IN_PROGRESS, type AttemptPage, type QuizQuestion, type QuizRecord } from '../wire'
import { PageAnswers } from './page-answers'
import { PageSubmissions, type Outcome } from './submissions'

/** One open attempt. It is played on the site (`OnlineSession`) or on the device (`DeviceSession`). */
export abstract class AttemptSession {
  /** Whether the answers wait on the device. */
  abstract readonly offline: boolean
  /** The page that is shown. */
  #page = new PageAnswers()
  protected questions: QuizQuestion[] = []
  protected submissions: PageSubmissions

  constructor(
    protected readonly qx: Services,
    readonly quiz: QuizRecord,
    /** The attempt as it came with the last page that was opened. */
    public attempt: Attempt,
    protected readonly preflight: PreflightData,
    readonly siteId?: string,
  ) {
    this.submissions = this.#beginPage()
  }

  /** Reads a page, and makes it the current one. */
  abstract openPage(page: number): Promise<AttemptPage>

  /** The questions of the whole attempt, for the summary. */
  abstract readSummary(): Promise<QuizQuestion[]>

  /** Sends an auto-save. */
  abstract saveAttempt(answers: Answers): Promise<void>

  /** Submits answers. */
  abstract processAttempt(answers: Answers, ending?: Ending): Promise<void>

  /** Sends a behaviour's button. Resolves with the updated page. */
  abstract pressButton(answers: Answers, button: Answers): Promise<AttemptPage>

  /** `waiting` are the answers on the device, which the page shows in place of the site's. */
  protected showPage(page: number, { attempt, questions }: AttemptPage, waiting?: AnswerGroups) {
    // Offline, auto-saved answers are not sent again: the download may be older than those of another device.
    const isDue = this.offline ? undefined : this.isAutoSaved.bind(this)
    this.#page = new PageAnswers(questions, waiting, isDue)
    this.questions = questions
    this.attempt = { ...attempt, currentpage: page, endtime: this.attempt.endtime }
    this.submissions = this.#beginPage()
  }

  #beginPage(): PageSubmissions {
    const { currentpage } = this.attempt
    const readQuestions = async () => (await this.readPage(currentpage)).questions
    return new PageSubmissions(this.qx, this.siteId, this.questions, readQuestions)
  }

  protected logView(page: number) {
    this.quizzes
      .logViewAttempt(this.attempt.id, page, this.preflight, this.siteId)
      .catch(ignore('log the view'))
  }

  /**
   * Whether the site has an answer only as an auto-save, as after a crash, so that its summary calls the
   * question unanswered. Leaves out behaviours with a "Check" button, where it does so until that is pressed.
   */
  protected isAutoSaved(question: QuizQuestion, answers: Answers): boolean {
    const { $qxQuestionDelegate: types } = this.qx
    if (question.state !== 'todo') return false
    const behaviour = types.getBehaviourForQuestion(question, this.quiz.preferredbehaviour ?? '')
    if (!/^(deferred|manual)/.test(behaviour)) return false
    const fields = Object.entries(getBasicAnswers(answers))
    const given = Object.fromEntries(fields.filter(([, value]) => value !== false))
    return !!given.answer || types.isGradableResponse(question, given) === true
  }

  /** Picks the answers of the page's form that have to be saved; see `PageAnswers`. */
  pickAnswers(form: Answers, needed?: number): Answers {
    return this.#page.pick(form, needed)
  }

  async openSummary(): Promise<QuizQuestion[]> {
    const questions = await this.readSummary()
    this.quizzes
      .logViewAttemptSummary(this.attempt.id, this.preflight, this.siteId)
      .catch(ignore('log the view'))
    return questions
  }

  /**
   * Stores answers on the device, whose synchronisation sends them if the window closes before the site has
   * them. Resolves to whether they are stored.
   */
  keep(answers: Answers): Promise<boolean> {
    const { quiz, attempt, questions, siteId } = this
    // The site may have these submissions, and have increased the sequence checks of the answers.
    const { submitted } = this.submissions
    return promiseWorks(
      this.device.processAttempt(quiz, attempt, questions, answers, false, siteId, submitted),
    )
  }

  protected submit(answers: Answers, ending?: Ending): Promise<Outcome<string>> {
    const { $qxaModQuizOnline: online } = this.qx
    const { device, preflight, siteId } = this
    const { id } = this.attempt
    const send = (valid: Answers, sent: Answers) =>
      device.whileUnconfirmed(id, sent, siteId, () =>
        online.processAttempt(id, valid, preflight, ending, siteId, this.quiz.id),
      )
    // Waits at most half of the time that is left.
    const timeLeft = timeLeftIn(this.quiz, this.attempt, siteTime(this.qx))
    const timeout = ending?.timeup ? 0 : Math.min(timeLeft * 500, qxWSTimeout)
    return this.submissions.submit(answers, send, timeout, ending?.timeup)
  }

  /** Submits a behaviour's button with the answers, unless an earlier press has arrived. */
  protected async press(answers: Answers, button: Answers): Promise<Outcome<string>> {
    const isPressed = await this.submissions.hasPressed(answers, button)
    return this.submit(isPressed ? answers : { ...answers, ...button })
  }

  /** Shows what a pressed button has made of the page. */
  protected async showPressed({ outdated }: Outcome<string>, answers: Answers) {
    await this.tellOutdated(outdated, answers)
    const { currentpage } = this.attempt
    const page = await this.readPage(currentpage)
    this.showPage(currentpage, page)
    return page
  }

  /** Tells which questions were answered elsewhere. Those answers stay until the user changes them here. */
  protected async tellOutdated(outdated: QuizQuestion[], answers: Answers, isOver = false) {
    const lost = classifyAnswersInQuestions(answers)
    for (const slot of lost.keys()) {
      const question = outdated.find((each) => each.slot === slot)
      if (question) this.submissions.acceptStep(question)
      if (question) this.#page.leaveUnsaved(slot)
      else lost.delete(slot)
    }
    const told = this.rejectOutdated(outdated)
    return isOver
      ? told.catch((reason) => this.tellLoss(textOfFailure(reason), lost, isOver))
      : told
  }

  /** Quotes the lost texts, in a dialog of its own if the time is up, since the page then closes. */
  protected tellLoss(reason: string, lost: AnswerGroups, isOver: boolean) {
    const text = withUnsentText(reason, ...textsOf(lost))
    return isOver ? this.qx.$qxUtil.showErrorModal(text) : Promise.reject(text)
  }

  protected async rejectOutdated(outdated: QuizQuestion[]): Promise<void> {
    // An information item has no number, and nothing to lose.
    const numbers = outdated.flatMap(({ number }) => number ?? [])
    if (!numbers.length) return
    const params = { $a: numbers.join(', ') }
    const text = this.qx.$qxLang.instant('qxa.mod_quiz.erroransweredelsewhere', params)
    return refuseWrite(text)
  }

  hasTimeLeft(): boolean {
    const { endtime } = this.attempt
    return !endtime || siteTime(this.qx) <= endtime
  }

  /** Asks the site for the end, which a teacher may move. For a countdown, also compares the clocks once more. */
  async renewEnd(): Promise<void> {
    if (Number.isFinite(deadlineOf(this.quiz, this.attempt)))
      void this.qx.$qxWS.measurePageServer().catch(ignore('compare the clocks'))
    const how = { siteId: this.siteId, cache: 'fallback' } as const
    const reading = this.quizzes.withEndTime(this.attempt, how)
    const renewed = await forDisplay('read when the attempt ends', reading)
    // Until the site tells, the end is the one that the quiz has for everybody.
    const known = deadlineOf(this.quiz, this.attempt)
    const endtime = renewed?.endtime ?? (Number.isFinite(known) ? known : 0)
    this.attempt = { ...this.attempt, endtime }
  }

  /** Whether the site still takes answers. */
  async isInProgress(): Promise<boolean> {
    return (await lookUp(this.readState())) === ATTEMPT_IN_PROGRESS
  }

  protected async readState(): Promise<string | undefined> {
    const attempts = await this.quizzes.getUserAttempts(this.quiz.id, this.fromSite)
    return attempts.find(({ id }) => id === this.attempt.id)?.state
  }

  protected readPage(page: number): Promise<AttemptPage> {
    return this.quizzes.getAttemptData(this.attempt.id, page, this.preflight, this.fromSite)
  }

  protected get fromSite() {
    return readingFor(false, this.siteId)
  }

  protected get device() {
    return this.qx.$qxaModQuizOffline
  }

  protected get quizzes() {
    return this.qx.$qxaModQuiz
  }
}
