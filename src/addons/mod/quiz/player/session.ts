import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Answers } from '@/core/components/question/answers'
import { isRefusal } from '@/core/util/failures'
import { limitTo } from '@/core/util/promises'
import {
  atStepOf,
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  isOwnStep,
} from '../sync/answers'
import { isNavigationSequential, type Attempt } from '../attempts'
import type { Ending, PreflightData } from '../online'
import { readingFor } from '../quiz'
import { ATTEMPT_FINISHED, type AttemptPage, type QuizQuestion, type QuizRecord } from '../wire'

/** Reads and saves one open attempt, which is played online or offline as a whole. */
export class AttemptSession {
  /** What was submitted from the page that is still shown, whose sequence checks may have moved. */
  #submitted: Answers[] = []
  /** Keeps an auto-save from overtaking the finish on the device. */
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

  /** Offline, a time-up only saves. */
  async processAttempt(answers: Answers, ending: Ending = {}): Promise<void> {
    if (this.offline) return this.#processOfflineAttempt(answers, ending.finish)
    try {
      await this.#submit(answers, ending)
    } catch (failure) {
      // The site refuses to finish an attempt twice, as after a lost reply.
      if (!(ending.finish && isRefusal(failure) && (await this.#isFinishedOnSite()))) throw failure
    }
  }

  /** Only the site can act on a button of a behaviour. Resolves with the page as it is afterwards. */
  async pressButton(answers: Answers, button: Answers): Promise<AttemptPage> {
    const { id, currentpage } = this.attempt
    if (this.offline) {
      await this.#processOfflineAttempt(answers)
      await this.#device.noteUnconfirmed(id, answers, this.siteId)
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
    await this.#online.processAttempt(this.attempt.id, current, this.preflight, ending, this.siteId)
  }

  /**
   * A page stays on the screen when the reply to its submission is lost, or the next page cannot be
   * read. The site would refuse its old sequence checks, so they follow the page's own steps.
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
    // The site would close the earlier pages of a sequential quiz before their answers are sent.
    if (!(this.offline && isNavigationSequential(this.quiz))) {
      this.#quizzes
        .logViewAttempt(id, page, this.preflight, this.siteId)
        .catch(ignore('log the view'))
    }
    if (this.offline) await this.#device.setAttemptCurrentPage(id, page, this.siteId)
  }

  async #isFinishedOnSite(): Promise<boolean> {
    const attempts = await this.#quizzes.getUserAttempts(this.quiz.id, this.#reading(false))
    return attempts.find(({ id }) => id === this.attempt.id)?.state === ATTEMPT_FINISHED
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
