import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  getBasicAnswers,
  getQuestionSlotFromName,
  type Answers,
} from '@/core/components/question/answers'
import { withUnsentText } from '@/core/text/markup'
import { isRefusal, siteVerdict } from '@/core/util/failures'
import { limitTo, within } from '@/core/util/promises'
import { isSameJson } from '@/core/util/records'
import { noteSiteTime, siteTime } from '@/core/sites/time'
import {
  areasOf,
  atStepOf,
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  isAtStepOf,
  isOwnStep,
  sequenceCheck,
  showsSubmission,
  textsOf,
  type AnswerGroups,
} from '../sync/answers'
import { areIgnored } from '../sync/late-answers'
import { isNavigationSequential, type Attempt } from '../attempts'
import type { Ending, PreflightData } from '../online'
import { readingFor } from '../quiz'
import {
  ATTEMPT_ABANDONED,
  ATTEMPT_FINISHED,
  ATTEMPT_IN_PROGRESS,
  ATTEMPT_OVERDUE,
  type AttemptPage,
  type QuizQuestion,
  type QuizRecord,
} from '../wire'
import { PageAnswers } from './page-answers'

/** How a save went. */
interface Outcome {
  /** The attempt's new state on the site. */
  result?: string | void
  /** Questions that were left out, because they have been answered elsewhere since the page was opened. */
  outdated: QuizQuestion[]
}

/** Milliseconds for which the site is waited for when it is asked whether the end has been moved. */
const endPatience = 5000

/** Reads and saves one open attempt, which is played online or offline as a whole. */
export class AttemptSession {
  /** The page that is shown. */
  #page = new PageAnswers()
  /** The answers to the attempt that waited on the device when the page was opened, or last saved. */
  #waiting: AnswerGroups = new Map()
  /** The submissions of the page: each may have increased the sequence checks on the site. */
  #submitted: Answers[] = []
  /** The page's questions as the site had them when they were last asked for. */
  #latest: QuizQuestion[] = []
  #outdatedText?: string
  /** The page's questions whose newer answers from elsewhere the user knows of, by slot. */
  readonly #givenUp = new Map<number, QuizQuestion>()
  /** A finish or time-up got no reply. If it has arrived, the site refuses every later submission. */
  #mayHaveEnded = false
  /** Serialises offline saves: a slow auto-save must not reopen an attempt that was finished meanwhile. */
  readonly #deviceQueue = limitTo(1)

  constructor(
    private readonly qx: Services,
    readonly quiz: QuizRecord,
    /** As the last page that was opened has it. */
    public attempt: Attempt,
    readonly offline: boolean,
    private readonly preflight: PreflightData,
    private readonly siteId?: string,
  ) {}

  /** Reads a page, and makes it the current one. */
  async openPage(page: number, fromDownload = this.offline): Promise<AttemptPage> {
    const reading = this.#readPage(page, fromDownload)
    const [answer] = await Promise.all([reading, !this.offline && this.renewEnd()])
    if (this.#submitted.length) this.#noteSiteTime(answer.attempt)
    const questions = fromDownload ? await this.#withLocalStates(answer) : answer.questions
    this.#waiting = fromDownload ? await this.#readWaiting() : new Map()
    this.#page = new PageAnswers(questions, this.#waiting, (...shown) =>
      this.#isAutoSaved(...shown),
    )
    this.attempt = { ...answer.attempt, currentpage: page, endtime: this.attempt.endtime }
    this.#submitted = []
    this.#latest = []
    this.#givenUp.clear()
    await this.#logView(page).catch(ignore('store the current page'))
    return { ...answer, questions }
  }

  /**
   * Whether the site shows an answer without having recorded it, as after a crash. The summary would say that the
   * question is not answered. Where the user has to press "Check", it says so of every answer. A download may be
   * older than what another device has answered since.
   */
  #isAutoSaved(question: QuizQuestion, answers: Answers): boolean {
    const { $qxQuestionDelegate: types } = this.qx
    if (this.offline || question.state !== 'todo') return false
    const behaviour = types.getBehaviourForQuestion(question, this.quiz.preferredbehaviour ?? '')
    if (!/^(deferred|manual)/.test(behaviour)) return false
    const fields = Object.entries(getBasicAnswers(answers))
    const given = Object.fromEntries(fields.filter(([, value]) => value !== false))
    return !!given.answer || types.isGradableResponse(question, given) === true
  }

  /** Of the page's form the answers that its user has given; see `PageAnswers`. */
  pickAnswers(form: Answers, needed?: number): Answers {
    return this.#page.pick(form, needed)
  }

  /** Every question of the attempt; offline with the states that the device has worked out. */
  async readSummary(): Promise<QuizQuestion[]> {
    const questions = await this.#readSummary()
    return this.offline ? this.#withLocalStates({ questions }) : questions
  }

  async openSummary(): Promise<QuizQuestion[]> {
    const [questions] = await Promise.all([this.readSummary(), !this.offline && this.renewEnd()])
    this.#submitted = []
    this.#quizzes
      .logViewAttemptSummary(this.attempt.id, this.preflight, this.siteId)
      .catch(ignore('log the view'))
    return questions
  }

  /** The auto-save. */
  async saveAttempt(answers: Answers): Promise<void> {
    if (isEmpty(answers)) return
    const save = (valid: Answers) =>
      this.#online.saveAttempt(this.attempt.id, valid, this.preflight, this.siteId)
    const { outdated } = this.offline
      ? await this.#saveOnDevice(answers)
      : await this.#sendValid(answers, save)
    await this.#rejectOutdated(outdated)
  }

  /**
   * Offline, a time-up only saves. Resolves to whether a time-up came too early by the site's clock. If
   * questions were answered elsewhere meanwhile, it saves the other answers, and then rejects with a text. So
   * it does when the answers come too late.
   */
  async processAttempt(answers: Answers, ending: Ending = {}): Promise<boolean> {
    if (isEmpty(answers) && !ending.finish && !ending.timeup) return false
    const { attempt } = this
    const { result: state, outdated } = this.offline
      ? await this.#saveOnDevice(answers, ending.finish)
      : await this.#submitAndConfirm(answers, ending)
    const isEarly = !!ending.timeup && state === ATTEMPT_IN_PROGRESS
    if (isEarly) this.#noteSiteTime(await this.#findOnSite().catch(ignore('compare the clocks')))
    const isLate = !!state && (await this.#wasIgnored(attempt, state))
    const told = isLate
      ? this.qx.$qxLang.translateAndReject('qxa.mod_quiz.erroranswerslate')
      : this.#giveUp(outdated)
    await told.catch((reason) => {
      const isOver = !!ending.timeup && !isEarly
      if (!isOver && !isLate) return Promise.reject(reason)
      // The page closes, and with it what was typed there.
      const lost = [...classifyAnswersInQuestions(answers)].filter(
        ([slot]) => isLate || outdated.some((question) => question.slot === slot),
      )
      const text = withUnsentText(reason, ...textsOf(new Map(lost)))
      return isOver ? this.qx.$qxUtil.showErrorModal(text) : Promise.reject(text)
    })
    return isEarly
  }

  /** Whether the latest submission came too late. `attempt` is as it was before, and has this state now. */
  #wasIgnored(attempt: Attempt, state: string): Promise<boolean> {
    const { quiz, preflight, siteId } = this
    const answers = this.#submitted.at(-1) ?? {}
    return areIgnored(this.qx, { quiz, attempt, state, answers, preflight, siteId })
  }

  /** Whether the site's questions have these answers, but for characters that the site refuses. */
  async #isShownIn(questions: QuizQuestion[], answers: Answers): Promise<boolean> {
    return showsSubmission(questions, await this.#asSent(answers))
  }

  async #asSent(answers: Answers): Promise<Answers> {
    return (await this.qx.$qxSitesManager.getSite(this.siteId)).asSent(answers)
  }

  /** Sends a behaviour's button, which always needs the site. Resolves with the updated page. */
  async pressButton(answers: Answers, button: Answers): Promise<AttemptPage> {
    const { id, currentpage } = this.attempt
    let submission = answers
    if (this.offline) {
      await this.#giveUp((await this.#saveOnDevice(answers)).outdated)
      // The page will show what the site has, so that needs all answers which wait for it.
      const isOnPage = ([slot]: [number, unknown]) => this.#page.slots.includes(slot)
      const waiting = new Map([...(await this.#readWaiting())].filter(isOnPage))
      submission = { ...answers, ...extractAnswersFromQuestions(waiting) }
      await this.#device.noteUnconfirmed(id, submission, false, this.siteId)
    }
    const isPressed = await this.#hasPressed(submission, button)
    const pressing = isPressed ? submission : { ...submission, ...button }
    await this.#giveUp((await this.#submit(pressing)).outdated)
    const page = await this.openPage(currentpage, false)
    if (!this.offline) return page
    await Promise.all([
      ...page.questions.map(({ slot }) =>
        this.#device.removeQuestionAndAnswers(id, slot, this.siteId),
      ),
      this.#readSummary(false).catch(ignore('download the summary')),
    ])
    return page
  }

  /** Whether an earlier press has arrived, although no reply said so: "Check" may count as one more try. */
  async #hasPressed(submission: Answers, button: Answers): Promise<boolean> {
    const [name] = Object.keys(button)
    const presses = this.#submitted.filter((sent) => name in sent)
    if (!presses.length) return false
    const { questions } = await this.#readPage(this.attempt.currentpage, false)
    const pressed = questions.find(({ slot }) => slot === getQuestionSlotFromName(name))
    return !!pressed && isOwnStep(pressed, presses) && this.#isShownIn([pressed], submission)
  }

  /** If the reply is lost, looks whether the attempt has ended. */
  async #submitAndConfirm(answers: Answers, ending: Ending): Promise<Outcome> {
    const isEnding = !!ending.finish || !!ending.timeup
    const canArrive = isEnding && this.qx.$qxApp.isOnline(this.qx.$qxSite.getURL())
    try {
      return await this.#submit(answers, ending)
    } catch (failure) {
      this.#mayHaveEnded ||= canArrive && !isRefusal(failure)
      const state =
        isEnding || this.#mayHaveEnded
          ? await this.#findEndWith(answers, ending).catch(
              ignore('look whether the attempt has ended'),
            )
          : undefined
      if (!state) throw failure
      this.attempt = { ...this.attempt, state }
      return { result: state, outdated: [] }
    }
  }

  async #submit(answers: Answers, ending?: Ending): Promise<Outcome> {
    const send = async (valid: Answers) => {
      this.#submitted.push(await this.#asSent(valid))
      const { id } = this.attempt
      const sending = this.#online.processAttempt(id, valid, this.preflight, ending, this.siteId)
      const state = await sending
      this.attempt = { ...this.attempt, state }
      return state
    }
    if (ending?.timeup) {
      // A site may end an attempt whose time is up as soon as its page is read, without these answers.
      const sending = send(this.#atLatestSteps(answers))
      const sent = await sending.catch((failure) =>
        isRefusal(failure) ? undefined : Promise.reject(failure),
      )
      if (sent) return { result: sent, outdated: [] }
    }
    return this.#sendValid(answers, send)
  }

  /**
   * The site refuses a submission as a whole when one of its questions has been answered elsewhere. Those
   * are then left out.
   */
  async #sendValid(
    answers: Answers,
    send: (valid: Answers) => Promise<string | void>,
  ): Promise<Outcome> {
    const current = await this.#withCurrentChecks(answers)
    try {
      return { result: await send(current), outdated: [] }
    } catch (failure) {
      const outdated = isRefusal(failure) ? await this.#findOutdated(current) : []
      if (!outdated.length) throw failure
      const groups = classifyAnswersInQuestions(current)
      for (const { slot } of outdated) groups.delete(slot)
      return { result: await send(extractAnswersFromQuestions(groups)), outdated }
    }
  }

  /** The page's questions for which the site has newer answers than those that a submission replaces. */
  async #findOutdated(submission: Answers): Promise<QuizQuestion[]> {
    const groups = classifyAnswersInQuestions(submission)
    const page = await this.#readPage(this.attempt.currentpage, false).catch(
      ignore('look which answers were refused'),
    )
    const isOutdated = ({ slot, sequencecheck }: QuizQuestion) => {
      const check = groups.get(slot)?.answers[sequenceCheck]
      return check !== undefined && Number(check) !== Number(sequencecheck)
    }
    return page?.questions.filter(isOutdated) ?? []
  }

  /** The newer answers stay, unless the user changes those in the form once more after reading this. */
  async #giveUp(outdated: QuizQuestion[]): Promise<void> {
    if (this.offline) await this.#noteWaiting(outdated.map(({ slot }) => slot))
    for (const question of outdated) {
      this.#page.giveUp(question.slot)
      this.#givenUp.set(question.slot, question)
    }
    return this.#rejectOutdated(outdated)
  }

  async #rejectOutdated(outdated: QuizQuestion[]): Promise<void> {
    // An information item has no number, and nothing to lose.
    const numbers = outdated.flatMap(({ number }) => number ?? [])
    if (!numbers.length) return
    const params = { $a: numbers.join(', ') }
    this.#outdatedText = this.qx.$qxLang.instant('qxa.mod_quiz.erroransweredelsewhere', params)
    return Promise.reject(siteVerdict(this.#outdatedText))
  }

  /** Whether a failure only tells the user about answers from elsewhere. */
  isAboutOutdated(failure: unknown): boolean {
    return !!failure && failure === this.#outdatedText
  }

  async hasTimeLeft(): Promise<boolean> {
    await this.renewEnd()
    const { endtime } = this.attempt
    return !endtime || siteTime(this.qx) <= endtime
  }

  /** Asks the site for the end, which a teacher may move. If it does not answer soon, the known end counts. */
  async renewEnd(): Promise<void> {
    const how = { siteId: this.siteId, cache: 'fallback' } as const
    const reading = this.#quizzes.withEndTime(this.attempt, how)
    const renewed = await within(endPatience, reading.catch(ignore('read when the attempt ends')))
    if (renewed) this.attempt = { ...this.attempt, endtime: renewed.endtime }
  }

  /** Call it right after a submission, which sets the attempt's `timemodified` to the site's time. */
  #noteSiteTime({ timemodified }: Pick<Attempt, 'timemodified'> = this.attempt) {
    const isNew = timemodified > this.attempt.timemodified
    if (isNew) noteSiteTime(this.qx, timemodified)
  }

  /** Whether the site still takes answers. */
  async isInProgress(): Promise<boolean> {
    const attempt = await this.#findOnSite().catch(ignore('look whether the attempt is open'))
    return attempt?.state === ATTEMPT_IN_PROGRESS
  }

  async #findOnSite(): Promise<Attempt | undefined> {
    const attempts = await this.#quizzes.getUserAttempts(this.quiz.id, this.#reading(false))
    return attempts.find(({ id }) => id === this.attempt.id)
  }

  /**
   * The answers with current sequence checks and files. When the reply to a submission is lost, or the next
   * page cannot be read, the page stays on the screen with checks that the site would refuse. Files may have
   * been added in a browser since the page was read, and its own copies are deleted after some days.
   */
  async #withCurrentChecks(answers: Answers): Promise<Answers> {
    const groups = [...classifyAnswersInQuestions(answers).values()]
    const hasFiles = groups.some((group) => areasOf(group).length)
    if (groups.length && (this.#submitted.length || hasFiles)) {
      const page = await this.#readPage(this.attempt.currentpage, false).catch((failure) =>
        isRefusal(failure) ? undefined : Promise.reject(failure),
      )
      this.#latest = page?.questions ?? []
    }
    return this.#atLatestSteps(answers)
  }

  #atLatestSteps(answers: Answers): Answers {
    const groups = classifyAnswersInQuestions(answers)
    for (const [slot, question] of this.#givenUp) {
      const group = groups.get(slot)
      if (group) groups.set(slot, atStepOf(question, group))
    }
    for (const question of this.#latest) {
      const group = groups.get(question.slot)
      if (group && (isAtStepOf(question, group) || isOwnStep(question, this.#submitted))) {
        groups.set(question.slot, atStepOf(question, group))
      }
    }
    return extractAnswersFromQuestions(groups)
  }

  /** Keeps what another window has stored since the page was opened. */
  #saveOnDevice(answers: Answers, finish = false): Promise<Outcome> {
    const { quiz, attempt, siteId } = this
    return this.#deviceQueue(async () => {
      const questions = await this.#readSummary()
      const groups = classifyAnswersInQuestions(answers)
      const stored = await this.#readWaiting()
      const isOutdated = ({ slot }: QuizQuestion) =>
        groups.has(slot) && !isSameJson(stored.get(slot), this.#waiting.get(slot))
      const outdated = questions.filter(isOutdated)
      for (const { slot } of outdated) groups.delete(slot)
      const valid = extractAnswersFromQuestions(groups)
      if (groups.size || finish)
        await this.#device.processAttempt(quiz, attempt, questions, valid, finish, siteId)
      await this.#noteWaiting([...groups.keys()])
      return { outdated }
    })
  }

  /** The user knows what waits for these questions. */
  async #noteWaiting(slots: number[]) {
    const waiting = await this.#readWaiting()
    for (const slot of slots) {
      const group = waiting.get(slot)
      if (group) this.#waiting.set(slot, group)
      else this.#waiting.delete(slot)
    }
  }

  async #readWaiting(): Promise<AnswerGroups> {
    const answers = await this.#device.getAttemptAnswers(this.attempt.id, this.siteId)
    return classifyAnswersInQuestions(answers)
  }

  async #logView(page: number) {
    const { id } = this.attempt
    // In a sequential quiz this call locks the earlier pages, whose offline answers are not sent yet.
    if (!(this.offline && isNavigationSequential(this.quiz))) {
      this.#quizzes
        .logViewAttempt(id, page, this.preflight, this.siteId)
        .catch(ignore('log the view'))
    }
    if (this.offline) await this.#device.setAttemptCurrentPage(id, page, this.siteId)
  }

  /** The attempt's state, if it has ended on the site and has these answers. */
  async #findEndWith(answers: Answers, ending: Ending): Promise<string | undefined> {
    const state = (await this.#findOnSite())?.state
    return (await this.#hasArrived(answers, ending, state)) ? state : undefined
  }

  async #hasArrived(answers: Answers, { timeup = false }: Ending, state?: string) {
    // No answer of such an attempt counts.
    if (state === ATTEMPT_ABANDONED) return timeup
    if (state === ATTEMPT_OVERDUE) return this.#isShownIn(await this.#readSummary(false), answers)
    if (state !== ATTEMPT_FINISHED) return false
    const review = await this.#quizzes.findAttemptReview(this.attempt.id, this.siteId)
    if (review) return this.#isShownIn(review.questions, answers)
    return this.#mayHaveEnded || isEmpty(answers)
  }

  #withLocalStates({ questions }: Pick<AttemptPage, 'questions'>) {
    return this.#device.loadQuestionsLocalStates(this.attempt.id, questions, this.siteId)
  }

  #readPage(page: number, fromDownload: boolean) {
    const how = this.#reading(fromDownload)
    return this.#quizzes.getAttemptData(this.attempt.id, page, this.preflight, how)
  }

  #readSummary(fromDownload = this.offline) {
    const how = this.#reading(fromDownload)
    return this.#quizzes.getAttemptSummary(this.attempt.id, this.preflight, how)
  }

  #reading(fromDownload: boolean) {
    return readingFor(fromDownload, this.siteId)
  }

  get #quizzes() {
    return this.qx.$qxaModQuiz
  }

  get #online() {
    return this.qx.$qxaModQuizOnline
  }

  get #device() {
    return this.qx.$qxaModQuizOffline
  }
}

const isEmpty = (answers: Answers) => !Object.keys(answers).length
