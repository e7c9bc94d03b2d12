import { ignore } from '@/kernel/log'
import { Latest } from '@/kernel/latest'
import type { Reading } from '@/core/components/course/activity/service'
import type { Answers } from '@/core/components/question/answers'
import { limitTo } from '@/core/util/promises'
import { isSameJson } from '@/core/util/records'
import {
  areasOf,
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  type AnswerGroups,
} from '../sync/answers'
import { isNavigationSequential, isQuizOffline } from '../attempts'
import type { Ending } from '../online'
import { readingFor } from '../quiz'
import type { AttemptPage, QuizQuestion } from '../wire'
import { answersShownIn } from './page-answers'
import { AttemptSession } from './session'

/** Plays one open attempt on the device, whose synchronisation submits the answers later. */
export class DeviceSession extends AttemptSession {
  override readonly offline = true
  /** The answers to the attempt that waited on the device when the page was opened, or last saved. */
  #waiting: AnswerGroups = new Map()
  /** Serialises saves: a slow auto-save must not reopen an attempt that was finished meanwhile. */
  readonly #saves = limitTo(1)
  readonly #copies = limitTo(1)
  readonly #latestCopy = new Latest()

  override async openPage(page: number): Promise<AttemptPage> {
    const { id } = this.attempt
    const answer = await this.quizzes.getAttemptData(id, page, this.preflight, this.#stored)
    const questions = await this.#withLocalStates(answer.questions)
    this.#waiting = await this.#readWaiting()
    this.showPage(page, { ...answer, questions }, this.#waiting)
    // In a sequential quiz this locks the earlier pages, whose answers are not submitted yet.
    if (!isNavigationSequential(this.quiz)) this.logView(page)
    const storing = this.device.setAttemptCurrentPage(id, page, this.siteId)
    await storing.catch(ignore('store the current page'))
    return { ...answer, questions }
  }

  /** With the states that the device has worked out. */
  override async readSummary(): Promise<QuizQuestion[]> {
    const reading = this.quizzes.getAttemptSummary(this.attempt.id, this.preflight, this.#stored)
    return this.#withLocalStates(await reading)
  }

  /** The download may be older than what another device has answered since. */
  protected override isDue(): boolean {
    return false
  }

  /** The device has them already. */
  protected override keepWhile<T>(_answers: Answers, send: () => Promise<T>): Promise<T> {
    return send()
  }

  override async saveAttempt(answers: Answers): Promise<void> {
    await this.rejectOutdated(await this.#save(answers))
  }

  /** A time-up only saves: the site decides what becomes of the attempt. */
  override async processAttempt(
    answers: Answers,
    { finish, timeup }: Ending = {},
  ): Promise<boolean> {
    await this.keepNewer(await this.#save(answers, finish), answers, timeup)
    return false
  }

  protected override async keepNewer(outdated: QuizQuestion[], answers: Answers, isOver = false) {
    await this.#noteWaiting(outdated.map(({ slot }) => slot))
    return super.keepNewer(outdated, answers, isOver)
  }

  override async pressButton(answers: Answers, button: Answers): Promise<AttemptPage> {
    const { id } = this.attempt
    await this.keepNewer(await this.#save(answers), answers)
    // The page will show what the site has, so that needs all answers which wait for it.
    const slots = this.questions.map(({ slot }) => slot)
    const waiting = [...(await this.#readWaiting())].filter(([slot]) => slots.includes(slot))
    const submission = { ...answers, ...extractAnswersFromQuestions(new Map(waiting)) }
    const page = await super.pressButton(submission, button)
    this.#waiting.clear()
    await Promise.all([
      this.device.removeQuestions(id, slots, this.siteId),
      super.readSummary().catch(ignore('download the summary')),
    ])
    return page
  }

  /** Keeps what another window has stored since the page was opened, and resolves with its questions. */
  #save(answers: Answers, finish = false): Promise<QuizQuestion[]> {
    const { quiz, attempt, siteId } = this
    return this.#saves(async () => {
      const groups = classifyAnswersInQuestions(answers)
      const stored = await this.#readWaiting()
      const outdated = this.questions.filter(
        ({ slot }) => groups.has(slot) && !isSameJson(stored.get(slot), this.#waiting.get(slot)),
      )
      for (const { slot } of outdated) groups.delete(slot)
      if (!groups.size && !finish) return outdated
      const valid = extractAnswersFromQuestions(groups)
      const isLatest = this.#latestCopy.begin()
      await this.device.processAttempt(quiz, attempt, this.questions, valid, finish, siteId)
      await this.#noteWaiting([...groups.keys()])
      if (!finish) {
        const copying = this.#copies(() => this.#copyToSite(isLatest))
        copying.catch(ignore('copy the answers to the site'))
      }
      return outdated
    })
  }

  /**
   * While the site answers, it has what waits as an auto-save, which counts if it ends the attempt by itself.
   * Nobody waits for this.
   */
  async #copyToSite(isLatest: () => boolean): Promise<void> {
    if (!isLatest()) return
    const { id } = this.attempt
    const groups = await this.#readWaiting()
    const { size } = groups
    // The draft areas of a download may be gone, and with them the files that the site has.
    for (const [slot, group] of groups) if (areasOf(group).length) groups.delete(slot)
    if (!groups.size) return
    const answers = extractAnswersFromQuestions(groups)
    await this.qx.$qxaModQuizOnline.saveAttempt(id, answers, this.preflight, this.siteId)
    if (groups.size === size && isLatest()) await this.device.noteCopied(id, this.siteId)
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
    const answers = await this.device.getAttemptAnswers(this.attempt.id, this.siteId)
    return classifyAnswersInQuestions(answers)
  }

  /** Without a download, pages were read before they were answered. */
  get #stored(): Reading {
    const { quiz, siteId } = this
    return isQuizOffline(quiz) ? readingFor(true, siteId) : { siteId, cache: 'fallback' }
  }

  /**
   * What was answered on another device may have reached the site only as an auto-save. The text of an essay may be
   * the one that its teacher has given to start from.
   */
  async #withLocalStates(questions: QuizQuestion[]) {
    const waiting = await this.#readWaiting()
    const isAnswered = (question: QuizQuestion) =>
      question.type !== 'essay' &&
      !waiting.has(question.slot) &&
      this.isAutoSaved(question, answersShownIn(question))
    const status = this.qx.$qxLang.instant('qx.question.answersaved')
    const answered = questions.map((question) =>
      isAnswered(question) ? { ...question, state: 'complete', status } : question,
    )
    return this.device.loadQuestionsLocalStates(this.attempt.id, answered, this.siteId)
  }
}
