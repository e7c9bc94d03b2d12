import { ignore } from '@/kernel/log'
import { Latest } from '@/kernel/latest'
import type { Reading } from '@/core/components/course/activity/service'
import type { Answers } from '@/core/components/question/answers'
import { limitTo, promiseWorks } from '@/core/util/promises'
import { isEmpty, isSameJson } from '@/core/util/records'
import {
  areasOf,
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  type AnswerGroups,
} from '../sync/answers'
import { getPagesFromLayoutAndQuestions, isNavigationSequential, isQuizOffline } from '../attempts'
import type { Ending } from '../online'
import { readingFor } from '../quiz'
import type { AttemptPage, QuizQuestion } from '../wire'
import { answersShownIn } from './page-answers'
import { AttemptSession } from './session'

/** Plays one open attempt on the device, whose synchronisation submits the answers later. */
export class DeviceSession extends AttemptSession {
  override readonly offline = true
  readonly #copies = limitTo(1)
  readonly #latestCopy = new Latest()

  override async openPage(page: number): Promise<AttemptPage> {
    const { id } = this.attempt
    const reading = await this.#readingOf(page)
    const answer = await this.quizzes.getAttemptData(id, page, this.preflight, reading)
    const questions = await this.#withLocalStates(answer.questions)
    this.showPage(page, { ...answer, questions }, await this.#readWaiting())
    // In a sequential quiz, this call locks the earlier pages, whose answers are not submitted yet.
    if (!isNavigationSequential(this.quiz)) this.logView(page)
    const storing = this.device.setAttemptCurrentPage(id, page, this.siteId)
    await storing.catch(ignore('store the current page'))
    return { ...answer, questions }
  }

  /** The questions have the states that the device has worked out. */
  override async readSummary(): Promise<QuizQuestion[]> {
    const reading = this.quizzes.getAttemptSummary(this.attempt.id, this.preflight, this.#stored)
    return this.#withLocalStates(await reading)
  }

  override async saveAttempt(answers: Answers): Promise<void> {
    await this.processAttempt(answers)
  }

  /** A time-up only saves: the site decides what becomes of the attempt. */
  override async processAttempt(answers: Answers, { finish = false }: Ending = {}) {
    if (isEmpty(answers) && !finish) return
    const { quiz, attempt, questions, siteId } = this
    const isLatest = this.#latestCopy.begin()
    await this.device.processAttempt(quiz, attempt, questions, answers, finish, siteId)
    if (finish) return
    const copying = this.#copies(() => this.#copyToSite(isLatest))
    copying.catch(ignore('copy the answers to the site'))
  }

  override async pressButton(answers: Answers, button: Answers): Promise<AttemptPage> {
    const { id } = this.attempt
    await this.processAttempt(answers)
    // The site replies with the page as it has it. So it first has to get all waiting answers of that page.
    const slots = this.questions.map(({ slot }) => slot)
    const waiting = [...(await this.#readWaiting())].filter(([slot]) => slots.includes(slot))
    const submission = { ...answers, ...extractAnswersFromQuestions(new Map(waiting)) }
    const page = await this.showPressed(await this.press(submission, button), submission)
    await Promise.all([
      this.device.removeQuestions(id, slots, this.siteId),
      // Updates the cache, from which the summary is read.
      promiseWorks(this.quizzes.getAttemptSummary(id, this.preflight, this.fromSite)),
    ])
    return page
  }

  /** Auto-saves the waiting answers on the site. They count if it ends the attempt by itself. */
  async #copyToSite(isLatest: () => boolean): Promise<void> {
    if (!isLatest()) return
    const { id } = this.attempt
    const groups = await this.#readWaiting()
    // Leaves out answers with files, which could lose them: the site may have deleted their draft areas.
    for (const [slot, group] of groups) if (areasOf(group).length) groups.delete(slot)
    if (!groups.size) return
    const answers = extractAnswersFromQuestions(groups)
    await this.qx.$qxaModQuizOnline.saveAttempt(id, answers, this.preflight, this.siteId)
    // An answer that the user has changed meanwhile is not on the site yet.
    const latest = await this.#readWaiting()
    const copied = [...groups.keys()].filter((slot) =>
      isSameJson(groups.get(slot), latest.get(slot)),
    )
    if (isLatest()) await this.device.noteCopied(id, copied, this.siteId)
  }

  async #readWaiting(): Promise<AnswerGroups> {
    const answers = await this.device.getAttemptAnswers(this.attempt.id, this.siteId)
    return classifyAnswersInQuestions(answers)
  }

  get #stored(): Reading {
    const { quiz, siteId } = this
    return isQuizOffline(quiz) ? readingFor(true, siteId) : { siteId, cache: 'fallback' }
  }

  /**
   * Without a download, the cache has each page as it was when opened. If the page was submitted since, that
   * lacks the user's answers, and the site would refuse new ones for their old sequence checks. So offline, only
   * the page that the user was on and those whose answers wait can be opened.
   */
  async #readingOf(page: number): Promise<Reading> {
    const { attempt, siteId } = this
    if (isQuizOffline(this.quiz) || page === attempt.currentpage) return this.#stored
    const waiting = getPagesFromLayoutAndQuestions(attempt.layout, await this.#readWaiting())
    return waiting.includes(page) ? this.#stored : { siteId, cache: 'never' }
  }

  /**
   * The site calls a question unanswered while it has only an auto-save, such as another device's. This
   * marks it as answered, but no essay: its text may be the teacher's template.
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
