import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { getQuestionSlotFromName, type Answers } from '@/core/components/question/answers'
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
 * Sends the answers of one page. The site refuses a whole request if the sequence check of one question is
 * outdated. If an earlier submission has caused that, whose reply was lost, the answers get the new sequence
 * check. Questions that were answered elsewhere are left out.
 */
export class PageSubmissions {
  /** The submissions as the site got them. Each may have increased the sequence checks of its questions. */
  readonly #submitted: Answers[] = []
  /** Questions that were read again after the page, whose new sequence checks the answers may take. */
  readonly #steps = new Map<number, QuizQuestion>()
  /** The latest answers that the site is known to have. Submitted again too late, they are not lost. */
  #arrived?: Answers

  constructor(
    private readonly qx: Services,
    private readonly siteId: string | undefined,
    private readonly readQuestions: () => Promise<QuizQuestion[]>,
  ) {}

  /**
   * Sends an auto-save, and resolves with the questions that were left out. Drops it if a submission has
   * overtaken it: with the new sequence checks, the site would take its old answers for newer ones.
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
      this.noteArrived(answers)
    }
    try {
      const { outdated } = await this.#sendValid(answers, sendInTime)
      if (!isOvertaken()) return outdated
    } catch (failure) {
      if (!isOvertaken()) throw failure
    }
    return []
  }

  /** Submits answers. `send` also gets them as the site will have them. If the time `isUp`, reads nothing. */
  submit<T>(
    answers: Answers,
    send: (valid: Answers, sent: Answers) => Promise<T>,
    isUp = false,
  ): Promise<Outcome<T>> {
    const note = async (valid: Answers) => {
      const sent = await this.#asSent(valid)
      this.#submitted.push(sent)
      return send(valid, sent)
    }
    return this.#sendValid(answers, note, isUp)
  }

  noteArrived(answers: Answers) {
    this.#arrived = answers
  }

  /** What `hasArrived` needs to tell whether the latest submission, with these answers, was in time. */
  evidenceOf(answers: Answers) {
    return {
      answers: this.#submitted.at(-1) ?? {},
      isLikely: isSameJson(answers, this.#arrived),
    }
  }

  /** Whether an earlier press of this button has arrived, but not its reply. A second one may cost a try. */
  async hasPressed(answers: Answers, button: Answers): Promise<boolean> {
    const [name] = Object.keys(button)
    const presses = this.#submitted.filter((sent) => name in sent)
    if (!presses.length) return false
    const questions = await this.readQuestions()
    const pressed = questions.find(({ slot }) => slot === getQuestionSlotFromName(name))
    const isNext = !!pressed && isOwnStep(pressed, presses)
    return isNext && showsSubmission([pressed], await this.#asSent(answers))
  }

  /** Lets the user's next answer to a question replace the newer one on the site. */
  acceptStep(question: QuizQuestion) {
    this.#steps.set(question.slot, question)
  }

  async #sendValid<T>(
    answers: Answers,
    send: (valid: Answers) => Promise<T>,
    isUp = false,
  ): Promise<Outcome<T>> {
    // Reads the page for its current draft areas: old ones are deleted after some days, and files may have
    // been added in a browser. Not when the time is up: the read could make the site end the attempt.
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

  /** Reads the questions again, and resolves with those that were answered elsewhere since. */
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

  /** The answers as the site gets them: the transport leaves emoji out for a site that refuses them. */
  async #asSent(answers: Answers): Promise<Answers> {
    return (await this.qx.$qxSitesManager.getSite(this.siteId)).asSent(answers)
  }
}
