import { shallowReactive } from 'vue'
import { logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { openSitePage } from '@/core/components/course/use-site-page'
import { getQuestionSlotFromName, type Answers } from '@/core/components/question/answers'
import type { Popup } from '@/core/ui/overlays/popup'
import { forDisplay, textOfFailure, toWriteFailure } from '@/core/util/failures'
import { limitTo, promiseWorks } from '@/core/util/promises'
import { isEmpty } from '@/core/util/records'
import { qxCoreDontShowError } from '@/core/constants'
import { siteTime } from '@/core/sites/time'
import { hasOnlySummary, isAttemptFinished, isNavigationSequential, timeLeftIn } from '../attempts'
import { qxaModQuizComponent, qxaModQuizEventAttemptFinished, summaryPage } from '../constants'
import type { Ending } from '../online'
import { Admission } from '../accessrules/admission'
import { Preflight, type PreflightRequest } from '../accessrules/preflight'
import { toPageQuestion, type PageQuestion } from './questions'
import { ATTEMPT_IN_PROGRESS, type AttemptPage, type QuizQuestion, type QuizRecord } from '../wire'
import { AutoSave } from './auto-save'
import { Countdown } from './countdown'
import type { AttemptSession } from './session'
import { Starter, type PlayerParams } from './start'

/** What the player needs of its screen. */
export interface PlayerScreen {
  form(): HTMLFormElement | null
  /** Closes the screen without asking whether to leave. */
  close(): unknown
}

export interface PlayerState {
  dataLoaded: boolean
  quiz?: QuizRecord
  session?: AttemptSession
  toc: QuizQuestion[]
  /** When the open attempt ends, in seconds. */
  endTime?: number
  /** The player shows a page or the summary, never both. */
  page?: { number: number; questions: PageQuestion[]; previous?: number; next: number }
  summary?: QuizQuestion[]
  quizAborted: boolean
  /** The time is up. Hides the page, since a try that is under way would miss what is typed now. */
  isHandingIn: boolean
  /** Why the latest auto-save has failed. */
  autoSaveError?: string
  /** What the user reads while a page takes long to be sent. */
  progress?: string
}

const saveFailure = 'qxa.mod_quiz.errorsaveattempt'
const readFailure = 'qxa.mod_quiz.errorgetquestions'
const leaveWarning = 'qxa.mod_quiz.confirmleavequizonerror'

/** The user's way through an attempt. It shows its own errors; a failure leaves the form as it is. */
export class Player {
  readonly state = shallowReactive<PlayerState>({
    dataLoaded: false,
    toc: [],
    quizAborted: false,
    isHandingIn: false,
  })

  readonly #preflight: Preflight
  readonly #starter: Starter
  readonly #countdown: Countdown
  readonly #autoSave: AutoSave
  #admission?: Admission
  /** Submissions take turns: the time may run out during a page change. */
  readonly #inTurn = limitTo(1)
  /** The latest question to the user, which the end of the attempt closes. */
  #question?: Popup

  constructor(
    private readonly qx: Services,
    private readonly params: PlayerParams,
    private readonly screen: PlayerScreen,
  ) {
    const { state } = this
    this.#preflight = new Preflight(qx, 'qxa.mod_quiz.startattempt')
    this.#starter = new Starter(qx, params, this.#preflight, {
      state,
      play: (...opened) => this.#play(...opened),
      close: () => screen.close(),
    })
    this.#countdown = new Countdown(qx, state)
    this.#autoSave = new AutoSave({
      // No answers during a page change, which submits them itself.
      readAnswers: () => (state.dataLoaded && state.session?.pickAnswers(this.#readForm())) || {},
      keep: () => this.#inTurn(() => this.#keep()),
      save: async () => state.session?.saveAttempt(await this.#prepareAnswers()),
      timeLeft() {
        const { session } = state
        return session ? timeLeftIn(session.quiz, session.attempt, siteTime(qx)) : 0
      },
      onSaved: () => {
        state.autoSaveError = undefined
        if (state.session) void this.#countdown.renew(state.session)
      },
      onFailed: (failure) => {
        logFailure('Could not save the answers', failure)
        const { advice = 'qxa.mod_quiz.connectionerror' } = toWriteFailure(failure)
        state.autoSaveError = textOfFailure(this.#explain(failure, advice))
      },
    })
  }

  start(): Promise<void> {
    return this.#starter.start()
  }

  async #play(session: AttemptSession, start: PreflightRequest) {
    const { attempt } = session
    this.#admission = new Admission(this.qx, this.#preflight, session, { ...start, offline: false })
    await this.#show(session, hasOnlySummary(attempt) ? summaryPage : attempt.currentpage)
    this.state.session = session
    void this.#listQuestions(session)
  }

  /** Saves the page and moves to another, or to the summary. Resolves to whether that is shown. */
  async loadPage(page: number, fromToc = false): Promise<boolean> {
    const { session, dataLoaded, isHandingIn } = this.state
    if (!session || !dataLoaded || isHandingIn) return false
    if (page === this.#shownPage) return true
    if (page !== summaryPage && this.#isBarred(session, page, fromToc)) return false

    this.state.dataLoaded = false
    const hasMoved = await this.#inTurn(async () => {
      const isSaved = await this.#works(() => this.#processPatiently(session), saveFailure)
      const { attempt } = session
      if (isAttemptFinished(attempt.state)) return false
      const isOverdue = hasOnlySummary(attempt)
      const notice = isSaved ? 'qxa.mod_quiz.errornextpage' : undefined
      // Once the time is up, the attempt is handed in, and nobody needs another page.
      const fail = (failure: unknown) =>
        Promise.reject(
          this.state.isHandingIn ? qxCoreDontShowError : this.#explain(failure, notice),
        )
      const show = () => this.#show(session, isOverdue ? summaryPage : page).catch(fail)
      return (isSaved || isOverdue) && this.#works(show, readFailure)
    })
    this.state.dataLoaded = true
    // The site may end the attempt by itself when it takes a page, such as just before its time is up.
    if (isAttemptFinished(session.attempt.state) && !this.#isOver) {
      await this.#announceEnd(session)
      await this.screen.close()
    }
    return hasMoved
  }

  async finishAttempt(): Promise<void> {
    const isInProgress = this.state.session?.attempt.state === ATTEMPT_IN_PROGRESS
    if (isInProgress && !(await this.#asks('qxa.mod_quiz.confirmclose'))) return
    const finish = async (session: AttemptSession) =>
      void (await this.#end(session, { finish: true }))
    if (await this.#send(saveFailure, finish)) await this.screen.close()
  }

  /** Whether the access rules show by now how much time is left. Reactive. */
  showsTimeLeft(): boolean {
    return this.#countdown.isShown(this.#admission?.rules ?? [])
  }

  /** The time is up: hands the attempt in, unless a teacher has given more time. */
  async timeUp(): Promise<void> {
    const { session } = this.state
    if (!session) return
    const end = () => this.#end(session, { timeup: true })
    await this.#countdown.handIn(session, {
      failure: saveFailure,
      isOpen: () => !this.#isOver,
      send: async (isFirst) => {
        const work = isFirst ? () => this.#behindModal(end) : end
        const hasEnded = await this.#inTurn(() => this.#whileAdmitted(work))
        if (hasEnded) await this.screen.close()
        return hasEnded
      },
    })
  }

  async behaviourButtonClicked(name: string, value: string): Promise<void> {
    if (!(await this.#asks('qx.core.areyousure'))) return
    await this.#send('qxa.mod_quiz.erroraction', async (session) => {
      this.#autoSave.cancelAutoSave()
      const slot = getQuestionSlotFromName(name)
      const page = await session.pressButton(await this.#prepareAnswers(slot), { [name]: value })
      this.state.autoSaveError = undefined
      this.#showPage(session, page)
    })
  }

  /**
   * Opens the quiz on the site, for what only a browser can do. Sends all answers first, or warns that the
   * site lacks some, and closes the player, since the attempt changes there.
   */
  async openInBrowser(): Promise<void> {
    const { moduleurl } = this.params
    if (!moduleurl) return
    const sendAll = async (session: AttemptSession) => {
      await this.#process(session)
      if (session.offline) await this.#synchronise()
    }
    const isSent = await this.#send('qxa.mod_quiz.errorsyncquiz', sendAll)
    // The attempt may have ended meanwhile, or the user have left the account.
    if (this.#isOver) return
    if (!isSent && !(await this.#asks(leaveWarning))) return
    await openSitePage(this.qx, moduleurl, qxaModQuizComponent)
    await this.screen.close()
  }

  savePage(): Promise<boolean> {
    return promiseWorks(this.#trySavingPage())
  }

  async #trySavingPage(): Promise<unknown> {
    const { session } = this.state
    // Before the submission, after which the sequence checks of these answers are outdated.
    this.#autoSave.keepChanges()
    return session && this.#inTurn(() => this.#process(session))
  }

  /** Saves the page. When that fails it asks, and rejects if the user wants to stay. */
  async confirmLeaving(): Promise<void> {
    if (!this.state.page || this.#isOver) return
    const saving = this.#behindModal(() => this.#trySavingPage())
    const failure = await saving.then(() => undefined, toWriteFailure)
    const question = failure?.advice ? 'qx.core.datastoredoffline' : leaveWarning
    if (failure && !(await this.#asks(question))) return Promise.reject()
  }

  abortQuiz() {
    this.state.quizAborted = true
  }

  dispose() {
    this.#preflight.close()
    this.#autoSave.stopAutoSaving()
    this.#question?.close()
  }

  /** Whether the attempt has ended, or the user has left it. */
  get #isOver(): boolean {
    return this.#preflight.isClosed
  }

  /** Asks the user the question with this language key. Resolves to whether they agree. */
  async #asks(key: string): Promise<boolean> {
    const body = this.qx.$qxLang.instant(key)
    this.#question = this.qx.$qxOverlays.openPopup({ body, hasCancel: true })
    return (await this.#question) !== undefined
  }

  async #listQuestions(session: AttemptSession) {
    const listing = this.state.summary ?? forDisplay('list the questions', session.readSummary())
    this.state.toc = (await listing) ?? []
  }

  #isBarred({ quiz, attempt }: AttemptSession, page: number, fromToc: boolean): boolean {
    if (hasOnlySummary(attempt)) return !this.state.page
    return isNavigationSequential(quiz) && (fromToc || page < attempt.currentpage)
  }

  async #show(session: AttemptSession, page: number) {
    void this.#countdown.renew(session)
    if (page !== summaryPage) return this.#showPage(session, await session.openPage(page))
    this.state.summary = await session.openSummary()
    this.state.page = undefined
    this.#countdown.show(session)
    this.#autoSave.stopCheckChangesProcess()
  }

  #showPage(session: AttemptSession, { questions, nextpage }: AttemptPage) {
    const { quiz, attempt } = session
    const number = attempt.currentpage
    this.#countdown.show(session)
    this.state.summary = undefined
    this.state.page = {
      number,
      questions: questions.map((question) => toPageQuestion(quiz, question)),
      previous: number > 0 && !isNavigationSequential(quiz) ? number - 1 : undefined,
      next: nextpage,
    }
    this.#autoSave.startCheckChangesProcess(quiz.autosaveperiod)
  }

  /** Stores the open page on the device, as every submission does by itself. Resolves to whether it is there. */
  async #keep(): Promise<boolean> {
    const { session } = this.state
    if (this.#isOver || session?.attempt.state !== ATTEMPT_IN_PROGRESS) return true
    const answers = await this.#prepareAnswers(undefined, true)
    if (isEmpty(answers)) return true
    return session.keep(answers)
  }

  /** Submits the page that is shown. The summary has nothing to submit but an ending. */
  async #process(session: AttemptSession, ending?: Ending): Promise<void> {
    const { state } = session.attempt
    const takesPages = state === ATTEMPT_IN_PROGRESS && !!this.state.page
    if (isAttemptFinished(state) || !(takesPages || ending)) return
    this.#autoSave.cancelAutoSave()
    await session.processAttempt(await this.#prepareAnswers(), ending)
    this.state.autoSaveError = undefined
  }

  /** Submits the page, and says so when that takes long. */
  async #processPatiently(session: AttemptSession): Promise<unknown> {
    const { $qxLang: language, $qxSite: site } = this.qx
    const processing = this.#process(session)
    if (await site.isSilentDuring(processing))
      this.state.progress = language.instant('qxa.mod_quiz.stillsending')
    return processing.finally(() => (this.state.progress = undefined))
  }

  /** Submits the page and ends the attempt. Resolves to false if there is time left by the site's clock. */
  async #end(session: AttemptSession, ending: Ending): Promise<boolean> {
    const notice = `qxa.mod_quiz.${ending.timeup ? 'errorhandingin' : 'errornotsubmitted'}`
    const fail = (failure: unknown) => Promise.reject(this.#explain(failure, notice))
    if (this.#isOver) return false
    await this.#process(session, ending).catch(fail)
    const goesOn = !session.offline && session.attempt.state === ATTEMPT_IN_PROGRESS
    if (ending.timeup && goesOn) return false
    await this.#announceEnd(session)
    return true
  }

  async #announceEnd({ quiz, attempt, offline }: AttemptSession) {
    this.dispose()
    const synced = !offline || (await this.#isHandedIn())
    const data = { quizId: quiz.id, attemptId: attempt.id, synced }
    this.qx.$qxEvents.trigger(qxaModQuizEventAttemptFinished, data)
  }

  /** Sends the attempt that was played on the device, as long as the site answers. Resolves to whether it is there. */
  async #isHandedIn(): Promise<boolean> {
    const { $qxSite: site } = this.qx
    if (!site.isAnswering()) return false
    return !!(await site.unlessSilent(promiseWorks(this.#synchronise())))?.data
  }

  #synchronise() {
    const { courseid, quizid: instance } = this.params
    return this.qx.$qxaModQuizSync.sync({ instance, courseid }, { ignoreBlock: true })
  }

  /** Runs behind "Sending", unless the attempt has ended meanwhile. Resolves to whether it worked. */
  #send(failure: string, work: (session: AttemptSession) => Promise<void>): Promise<boolean> {
    return this.#inTurn(async () => {
      const { session } = this.state
      if (!session || this.#isOver) return false
      return this.#works(() => this.#behindModal(() => work(session)), failure)
    })
  }

  #whileAdmitted<T>(work: () => Promise<T>): Promise<T> {
    return this.#admission?.during(work) ?? work()
  }

  #behindModal<T>(work: () => Promise<T>): Promise<T> {
    const loading = this.qx.$qxUtil.showModalLoading('qx.core.sending', true)
    return work().finally(() => loading.dismiss())
  }

  #readForm(): Answers {
    return this.state.page ? this.qx.$qxQuestionHelper.getAnswersFromForm(this.screen.form()) : {}
  }

  /** What the user has answered on the page, and all of the question whose button is pressed. */
  async #prepareAnswers(
    needed?: number,
    offline = !!this.state.session?.offline,
  ): Promise<Answers> {
    const { page, session } = this.state
    if (!page || !session) return {}
    const answers = session.pickAnswers(this.#readForm(), needed)
    return this.qx.$qxQuestionHelper.prepareAnswers(page.questions, answers, offline)
  }

  async #works(work: () => Promise<unknown>, failure: string): Promise<boolean> {
    try {
      await this.#whileAdmitted(work)
      return true
    } catch (error) {
      this.qx.$qxUtil.showErrorModalDefault(this.#explain(error), failure)
      return false
    }
  }

  /** The text of a failure. Unless the site has refused the answers, it first says what becomes of them. */
  #explain(failure: unknown, notice = toWriteFailure(failure).advice): unknown {
    const { error, wserror } = toWriteFailure(failure)
    if (wserror || !notice) return error
    return `${this.qx.$qxLang.instant(notice)} ${textOfFailure(error)}`.trim()
  }

  get #shownPage(): number {
    return this.state.page?.number ?? summaryPage
  }
}
