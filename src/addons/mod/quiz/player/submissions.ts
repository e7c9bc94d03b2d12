import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { getQuestionSlotFromName, type Answers } from '@/core/components/question/answers'
import { siteTime } from '@/core/sites/time'
import { isRefusal } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import {
  areasOf,
  atStepOf,
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  isAtStepOf,
  isOwnStep,
  sequenceCheck,
  showsSubmission,
} from '../sync/answers'
import type { QuizQuestion } from '../wire'

/** How a save went. */
export interface Outcome<T> {
  /** What the site has replied. */
  result: T
  /** Questions that were left out, because they have been answered elsewhere since the page was opened. */
  outdated: QuizQuestion[]
}

/**
 * Sends the answers of one page. The site refuses a request as a whole when one of its questions is at another
 * step. If our own submission has brought it there, whose reply was lost, the answers go to the new step. Those
 * that have been answered elsewhere are left out.
 */
export class PageSubmissions {
  /** As the site got them: each may have moved its questions on. */
  readonly #submitted: Answers[] = []
  /** The questions that have moved on since the page was read, and whose new step the answers may take. */
  readonly #steps = new Map<number, QuizQuestion>()
  /** What the site has by an auto-save, which counts when it ends the attempt by itself. */
  #autoSaved?: Answers
  #sentAt = 0

  constructor(
    private readonly qx: Services,
    private readonly siteId: string | undefined,
    private readonly readQuestions: () => Promise<QuizQuestion[]>,
  ) {}

  /**
   * Sends an auto-save, and resolves with the questions that were left out. One that a submission has overtaken is
   * dropped: at the new step, the site would take its old answers for newer ones.
   */
  async save(
    answers: Answers,
    send: (valid: Answers) => Promise<unknown>,
  ): Promise<QuizQuestion[]> {
    const { length } = this.#submitted
    const isOvertaken = () => this.#submitted.length > length
    const sendInTime = async (valid: Answers) => {
      if (isOvertaken()) return
      await send(valid)
      this.#autoSaved = answers
    }
    try {
      const { outdated } = await this.#sendValid(answers, sendInTime)
      if (!isOvertaken()) return outdated
    } catch (failure) {
      if (!isOvertaken()) throw failure
    }
    return []
  }

  /** `send` gets the answers also as the site will have them. When the time `isUp`, nothing is read before. */
  submit<T>(
    answers: Answers,
    send: (valid: Answers, sent: Answers) => Promise<T>,
    isUp = false,
  ): Promise<Outcome<T>> {
    const note = async (valid: Answers) => {
      const sent = await this.#asSent(valid)
      this.#submitted.push(sent)
      this.#sentAt = siteTime(this.qx)
      return send(valid, sent)
    }
    return this.#sendValid(answers, note, isUp)
  }

  /** What tells whether the latest submission, which had these answers, has arrived in time. */
  evidenceOf(answers: Answers) {
    return {
      answers: this.#submitted.at(-1) ?? {},
      sentAt: this.#sentAt,
      isLikely: isSameJson(answers, this.#autoSaved),
    }
  }

  /** Whether an earlier press has arrived, although no reply said so: "Check" may count as one more try. */
  async hasPressed(answers: Answers, button: Answers): Promise<boolean> {
    const [name] = Object.keys(button)
    const presses = this.#submitted.filter((sent) => name in sent)
    if (!presses.length) return false
    const questions = await this.readQuestions()
    const pressed = questions.find(({ slot }) => slot === getQuestionSlotFromName(name))
    const isNext = !!pressed && isOwnStep(pressed, presses)
    return isNext && showsSubmission([pressed], await this.#asSent(answers))
  }

  /** Lets later answers replace the newer one that the site has. */
  acceptStep(question: QuizQuestion) {
    this.#steps.set(question.slot, question)
  }

  async #sendValid<T>(
    answers: Answers,
    send: (valid: Answers) => Promise<T>,
    isUp = false,
  ): Promise<Outcome<T>> {
    // Files may have been added in a browser since the page was read, and its own copies are deleted after some
    // days. But a site may end an attempt whose time is up as soon as its page is read, without these answers.
    const groups = [...classifyAnswersInQuestions(answers).values()]
    const mayDiffer = this.#submitted.length || groups.some((group) => areasOf(group).length)
    if (!isUp && groups.length && mayDiffer) await this.#updateSteps(answers)
    const first = this.#atLatestSteps(answers)
    try {
      return { result: await send(first), outdated: [] }
    } catch (failure) {
      if (!isRefusal(failure)) throw failure
      const reading = this.#updateSteps(answers)
      const outdated = await reading.catch(ignore('look which answers were refused', () => []))
      const latest = classifyAnswersInQuestions(this.#atLatestSteps(answers))
      for (const { slot } of outdated) latest.delete(slot)
      const valid = extractAnswersFromQuestions(latest)
      if (isSameJson(valid, first)) throw failure
      return { result: await send(valid), outdated }
    }
  }

  /** Resolves with the questions that have been answered elsewhere since. */
  async #updateSteps(answers: Answers): Promise<QuizQuestion[]> {
    const groups = classifyAnswersInQuestions(this.#atLatestSteps(answers))
    const questions = await this.readQuestions()
    return questions.filter((question) => {
      const group = groups.get(question.slot)
      if (!group?.answers[sequenceCheck]) return false
      const isValid = isAtStepOf(question, group) || isOwnStep(question, this.#submitted)
      if (isValid) this.#steps.set(question.slot, question)
      return !isValid
    })
  }

  #atLatestSteps(answers: Answers): Answers {
    const groups = classifyAnswersInQuestions(answers)
    for (const [slot, question] of this.#steps) {
      const group = groups.get(slot)
      if (group) groups.set(slot, atStepOf(question, group))
    }
    return extractAnswersFromQuestions(groups)
  }

  /** As the site gets them, which may refuse some characters. */
  async #asSent(answers: Answers): Promise<Answers> {
    return (await this.qx.$qxSitesManager.getSite(this.siteId)).asSent(answers)
  }
}
