import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Answers } from '@/core/components/question/answers'
import { isRefusal } from '@/core/util/failures'
import { limitTo } from '@/core/util/promises'
import { timestamp } from '@/core/util/times'
import {
  atStepOf,
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  isOwnStep,
  showsSubmission,
} from '../sync/answers'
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

/** Reads and saves one open attempt, which is played online or offline as a whole. */
export class AttemptSession {
  /** Seconds by which the device's clock is ahead of the site's; 0 while that is not known. */
  clockLead = 0
  /** The submissions of the page that is shown: each may have increased the sequence checks on the site. */
  #submitted: Answers[] = []
  /** A finish or time-up was sent. If it arrived without a reply, the site refuses every later submission. */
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
    const answer = await this.#readPage(page, fromDownload)
    this.attempt = { ...answer.attempt, currentpage: page }
    this.#submitted = []
    await this.#logView(page).catch(ignore('store the current page'))
    return fromDownload ? { ...answer, questions: await this.#withLocalStates(answer) } : answer
  }

  /** Every question of the attempt; offline with the states that the device has worked out. */
  async readSummary(): Promise<QuizQuestion[]> {
    const questions = await this.#readSummary()
    return this.offline ? this.#withLocalStates({ questions }) : questions
  }

  async openSummary(): Promise<QuizQuestion[]> {
    const questions = await this.readSummary()
    this.#submitted = []
    this.#quizzes
      .logViewAttemptSummary(this.attempt.id, this.preflight)
      .catch(ignore('log the view'))
    return questions
  }

  /** The auto-save. */
  async saveAttempt(answers: Answers): Promise<void> {
    if (this.offline) return this.#processOfflineAttempt(answers)
    const current = await this.#withCurrentChecks(answers)
    await this.#online.saveAttempt(this.attempt.id, current, this.preflight, this.siteId)
  }

  /** Offline, a time-up only saves. Resolves to whether a time-up came too early by the site's clock. */
  async processAttempt(answers: Answers, ending: Ending = {}): Promise<boolean> {
    if (this.offline) {
      await this.#processOfflineAttempt(answers, ending.finish)
      return false
    }
    this.#mayHaveEnded ||= !!ending.finish || !!ending.timeup
    try {
      const state = await this.#submit(answers, ending)
      const isEarly = !!ending.timeup && state === ATTEMPT_IN_PROGRESS
      if (isEarly) await this.#compareClocks().catch(ignore('compare the clocks'))
      return isEarly
    } catch (failure) {
      const hasEnded =
        this.#mayHaveEnded &&
        (await this.#hasEndedWith(answers, ending).catch(
          ignore('look whether the attempt has ended'),
        ))
      if (!hasEnded) throw failure
      return false
    }
  }

  /** Sends a behaviour's button, which always needs the site. Resolves with the updated page. */
  async pressButton(answers: Answers, button: Answers): Promise<AttemptPage> {
    const { id, currentpage } = this.attempt
    if (this.offline) {
      await this.#processOfflineAttempt(answers)
      await this.#device.noteUnconfirmed(id, answers, false, this.siteId)
    }
    await this.#submit({ ...answers, ...button })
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

  async #submit(answers: Answers, ending?: Ending) {
    const current = await this.#withCurrentChecks(answers)
    this.#submitted.push(current)
    const { id } = this.attempt
    return this.#online.processAttempt(id, current, this.preflight, ending, this.siteId)
  }

  /** Call it right after a submission, which sets the attempt's `timemodified` to the site's time. */
  async #compareClocks() {
    const { timemodified = 0 } = (await this.#findOnSite()) ?? {}
    if (timemodified > this.attempt.timemodified) this.clockLead = timestamp() - timemodified
  }

  async #findOnSite(): Promise<Attempt | undefined> {
    const attempts = await this.#quizzes.getUserAttempts(this.quiz.id, this.#reading(false))
    return attempts.find(({ id }) => id === this.attempt.id)
  }

  /**
   * The answers with current sequence checks. When the reply to a submission is lost, or the next page
   * cannot be read, the page stays on the screen with checks that the site would refuse.
   */
  async #withCurrentChecks(answers: Answers): Promise<Answers> {
    const groups = classifyAnswersInQuestions(answers)
    if (!this.#submitted.length || !groups.size) return answers
    const page = await this.#readPage(this.attempt.currentpage, false).catch((failure) =>
      isRefusal(failure) ? undefined : Promise.reject(failure),
    )
    for (const question of page?.questions ?? []) {
      const group = groups.get(question.slot)
      if (group && isOwnStep(question, this.#submitted)) {
        groups.set(question.slot, atStepOf(question, group))
      }
    }
    return extractAnswersFromQuestions(groups)
  }

  #processOfflineAttempt(answers: Answers, finish = false): Promise<void> {
    const { quiz, attempt, siteId } = this
    return this.#deviceQueue(async () => {
      const questions = await this.#readSummary()
      await this.#device.processAttempt(quiz, attempt, questions, answers, finish, siteId)
    })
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

  /** Whether the attempt has ended on the site and has these answers. */
  async #hasEndedWith(answers: Answers, { timeup = false }: Ending): Promise<boolean> {
    const state = (await this.#findOnSite())?.state
    // No answer of such an attempt counts.
    if (state === ATTEMPT_ABANDONED) return timeup
    if (state === ATTEMPT_OVERDUE) return showsSubmission(await this.#readSummary(false), answers)
    if (state !== ATTEMPT_FINISHED) return false
    const review = await this.#quizzes.findAttemptReview(this.attempt.id, this.siteId)
    return !review || showsSubmission(review.questions, answers)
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
