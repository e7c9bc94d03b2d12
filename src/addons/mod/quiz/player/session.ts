import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { getBasicAnswers, type Answers } from '@/core/components/question/answers'
import { siteTime } from '@/core/sites/time'
import { withUnsentText } from '@/core/text/markup'
import { isRefusal, lookUp, toWriteFailure, type WriteFailure } from '@/core/util/failures'
import { Refusal } from '@/core/util/refusal'
import { promiseWorks } from '@/core/util/promises'
import { isEmpty } from '@/core/util/records'
import { classifyAnswersInQuestions, textsOf, type AnswerGroups } from '../sync/answers'
import { hasArrived } from '../sync/outcome'
import { deadlineOf, type Attempt } from '../attempts'
import type { Ending, PreflightData } from '../online'
import { readingFor } from '../quiz'
import { ATTEMPT_IN_PROGRESS, type AttemptPage, type QuizQuestion, type QuizRecord } from '../wire'
import { PageAnswers } from './page-answers'
import { PageSubmissions, type Outcome } from './submissions'

/** Plays one open attempt on the site. */
export class AttemptSession {
  /** Whether the answers wait on the device. */
  readonly offline: boolean = false
  /** The page that is shown. */
  #page = new PageAnswers()
  protected questions: QuizQuestion[] = []
  #submissions: PageSubmissions
  /** The answers that were last stored on the device. */
  #latestKept?: Answers
  /** Whether a submission may have ended the attempt, although its reply was lost. */
  #mayHaveEnded = false

  constructor(
    protected readonly qx: Services,
    readonly quiz: QuizRecord,
    /** The attempt as it came with the last page that was opened. */
    public attempt: Attempt,
    protected readonly preflight: PreflightData,
    readonly siteId?: string,
  ) {
    this.#submissions = this.#beginPage()
  }

  /** Reads a page, and makes it the current one. */
  async openPage(page: number): Promise<AttemptPage> {
    const answer = await this.#loadPage(page)
    this.logView(page)
    return answer
  }

  async #loadPage(page: number): Promise<AttemptPage> {
    const answer = await this.#readPage(page)
    this.showPage(page, answer)
    return answer
  }

  /** `waiting` are the answers on the device, which the page shows in place of the site's. */
  protected showPage(page: number, { attempt, questions }: AttemptPage, waiting?: AnswerGroups) {
    // Offline, auto-saved answers are not sent again: the download may be older than those of another device.
    const isDue = this.offline ? undefined : this.isAutoSaved.bind(this)
    this.#page = new PageAnswers(questions, waiting, isDue)
    this.questions = questions
    this.attempt = { ...attempt, currentpage: page, endtime: this.attempt.endtime }
    this.#submissions = this.#beginPage()
  }

  #beginPage(): PageSubmissions {
    const { currentpage } = this.attempt
    const readQuestions = async () => (await this.#readPage(currentpage)).questions
    return new PageSubmissions(this.qx, this.siteId, readQuestions)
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

  /** The questions of the whole attempt, for the summary. */
  readSummary(): Promise<QuizQuestion[]> {
    return this.quizzes.getAttemptSummary(this.attempt.id, this.preflight, this.#reading)
  }

  async openSummary(): Promise<QuizQuestion[]> {
    const questions = await this.readSummary()
    this.quizzes
      .logViewAttemptSummary(this.attempt.id, this.preflight, this.siteId)
      .catch(ignore('log the view'))
    return questions
  }

  /** Sends an auto-save. */
  async saveAttempt(answers: Answers): Promise<void> {
    if (isEmpty(answers)) return
    const { attempt, preflight, siteId } = this
    const submissions = this.#submissions
    const send = (valid: Answers) =>
      this.qx.$qxaModQuizOnline.saveAttempt(attempt.id, valid, preflight, siteId)
    const outdated = await this.keepWhile(answers, () => submissions.save(answers, send))
    await this.#rejectOutdated(outdated)
  }

  /**
   * Submits answers. Resolves to whether a time-up came too early by the site's clock. Rejects with a text if
   * the answers come too late or, once the others are saved, if questions were answered elsewhere meanwhile.
   */
  async processAttempt(answers: Answers, ending: Ending = {}): Promise<boolean> {
    const isEnding = !!ending.finish || !!ending.timeup
    if (isEmpty(answers) && !isEnding) return false
    const { attempt } = this
    let hasReply = true
    const submit = () =>
      this.#submit(answers, ending).catch(async (failure) => {
        if (!isEnding) throw failure
        this.#mayHaveEnded ||= !isRefusal(failure)
        // If the attempt has ended, only the reply was lost, or something else has ended it. While that
        // cannot be read, a refusal is no verdict on the answers.
        const state = await lookUp(this.#readState())
        if (!state || state === attempt.state) throw failure
        hasReply = false
        return { result: state, outdated: [] }
      })
    const { result: state, outdated } = await this.keepWhile(answers, submit)
    this.attempt = { ...this.attempt, state }
    const isEarly = !!ending.timeup && state === ATTEMPT_IN_PROGRESS
    const isOver = !!ending.timeup && !isEarly
    const { quiz, preflight, siteId } = this
    const evidence = this.#submissions.evidenceOf(answers)
    const wasSent = hasReply || this.#mayHaveEnded
    const submission = { quiz, attempt, state, preflight, siteId, wasSent, ...evidence }
    const looking = hasArrived(this.qx, submission, !hasReply)
    if (await looking.catch(ignore('look for the answers'))) {
      this.#submissions.noteArrived(answers)
      await this.#keepNewer(outdated, answers, isOver)
    } else {
      const reason = this.qx.$qxLang.instant('qxa.mod_quiz.erroranswerslate')
      await this.#tellLoss(reason, classifyAnswersInQuestions(answers), isOver)
    }
    return isEarly
  }

  /** Sends a behaviour's button. Resolves with the updated page. */
  async pressButton(answers: Answers, button: Answers): Promise<AttemptPage> {
    const isPressed = await this.#submissions.hasPressed(answers, button)
    const submit = () => this.#submit(isPressed ? answers : { ...answers, ...button })
    const { outdated } = await this.keepWhile(answers, submit)
    await this.#keepNewer(outdated, answers)
    return this.#loadPage(this.attempt.currentpage)
  }

  /**
   * Stores answers on the device, whose synchronisation sends them if the window closes before the site has
   * them. Resolves to whether they are stored.
   */
  keep(answers: Answers): Promise<boolean> {
    const { quiz, attempt, questions, siteId } = this
    this.#latestKept = answers
    return promiseWorks(
      this.device.processAttempt(quiz, attempt, questions, answers, false, siteId),
    )
  }

  /** Keeps answers on the device while they are sent. A failure says whether they are still there. */
  protected async keepWhile<T>(answers: Answers, send: () => Promise<T>): Promise<T> {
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
      const { wserror, advice } = toWriteFailure(failure)
      // A refusal with advice may pass, such as while the quiz is hidden, so the answers stay on the device.
      if (wserror && !advice) await drop()
      if (wserror || !isKept) throw failure
      const kept: WriteFailure = { error: failure, wserror, advice: 'qx.core.datastoredoffline' }
      return Promise.reject(kept)
    }
  }

  #submit(answers: Answers, ending?: Ending): Promise<Outcome<string>> {
    const { $qxaModQuizOnline: online } = this.qx
    const { device, preflight, siteId } = this
    const { id } = this.attempt
    const send = (valid: Answers, sent: Answers) =>
      device.whileUnconfirmed(id, sent, siteId, () =>
        online.processAttempt(id, valid, preflight, ending, siteId),
      )
    return this.#submissions.submit(answers, send, ending?.timeup)
  }

  /** Tells which questions were answered elsewhere. Those answers stay until the user changes them here. */
  async #keepNewer(outdated: QuizQuestion[], answers: Answers, isOver = false) {
    const lost = classifyAnswersInQuestions(answers)
    for (const slot of lost.keys()) {
      const question = outdated.find((each) => each.slot === slot)
      if (question) this.#submissions.acceptStep(question)
      if (question) this.#page.leaveUnsaved(slot)
      else lost.delete(slot)
    }
    const told = this.#rejectOutdated(outdated)
    return isOver ? told.catch((reason) => this.#tellLoss(reason, lost, isOver)) : told
  }

  /** Quotes the lost texts, in a dialog of its own if the time is up, since the page then closes. */
  #tellLoss(reason: string, lost: AnswerGroups, isOver: boolean) {
    const text = withUnsentText(reason, ...textsOf(lost))
    return isOver ? this.qx.$qxUtil.showErrorModal(text) : Promise.reject(text)
  }

  async #rejectOutdated(outdated: QuizQuestion[]): Promise<void> {
    // An information item has no number, and nothing to lose.
    const numbers = outdated.flatMap(({ number }) => number ?? [])
    if (!numbers.length) return
    const params = { $a: numbers.join(', ') }
    const text = this.qx.$qxLang.instant('qxa.mod_quiz.erroransweredelsewhere', params)
    return Promise.reject(new Refusal(text))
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
    const renewed = await reading.catch(ignore('read when the attempt ends'))
    // Until the site tells, the end is the one that the quiz has for everybody.
    const known = deadlineOf(this.quiz, this.attempt)
    const endtime = renewed?.endtime ?? (Number.isFinite(known) ? known : 0)
    this.attempt = { ...this.attempt, endtime }
  }

  /** Whether the site still takes answers. */
  async isInProgress(): Promise<boolean> {
    const reading = this.#readState().catch(ignore('look whether the attempt is open'))
    return (await reading) === ATTEMPT_IN_PROGRESS
  }

  async #readState(): Promise<string | undefined> {
    const attempts = await this.quizzes.getUserAttempts(this.quiz.id, this.#reading)
    return attempts.find(({ id }) => id === this.attempt.id)?.state
  }

  #readPage(page: number) {
    return this.quizzes.getAttemptData(this.attempt.id, page, this.preflight, this.#reading)
  }

  get #reading() {
    return readingFor(false, this.siteId)
  }

  protected get device() {
    return this.qx.$qxaModQuizOffline
  }

  protected get quizzes() {
    return this.qx.$qxaModQuiz
  }
}
