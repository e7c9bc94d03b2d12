import type { Services } from '@/kernel/services'
import {
  getBasicAnswers,
  getQuestionSlotFromName,
  type Answers,
} from '@/core/components/question/answers'
import { isRefusal, lookUp } from '@/core/util/failures'
import { within } from '@/core/util/promises'
import { isEmpty, isSameJson } from '@/core/util/records'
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
  /** Whether the site has taken a submission, so that the sequence checks of the page are outdated. */
  #isTaken = false
  /** Questions that were read again after the page, whose new sequence checks the answers may take. */
  readonly #steps = new Map<number, QuizQuestion>()
  /** The latest answers that the site is known to have. Submitted again too late, they are not lost. */
  #arrived?: Answers
  /** Settles when no auto-save is on its way. */
  #saving: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly qx: Services,
    private readonly siteId: string | undefined,
    private readonly questions: QuizQuestion[],
    private readonly readQuestions: () => Promise<QuizQuestion[]>,
  ) {}

  /**
   * Sends an auto-save, and resolves with the questions that were left out. Drops it if a submission has
   * overtaken it: with the new sequence checks, the site would take its old answers for newer ones.
   */
  save(answers: Answers, send: (valid: Answers) => Promise<unknown>): Promise<QuizQuestion[]> {
    const saving = this.#save(answers, send)
    this.#saving = Promise.allSettled([this.#saving, saving])
    return saving
  }

  async #save(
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
      const { outdated } = await this.#sendValid(answers, sendInTime, length > 0)
      if (!isOvertaken()) return outdated
    } catch (failure) {
      if (!isOvertaken()) throw failure
    }
    return []
  }

  /**
   * Submits answers. `send` also gets them as the site will have them. If the time `isUp`, reads nothing. First
   * waits up to `timeout` milliseconds for an auto-save that could replace the answers.
   */
  async submit<T>(
    answers: Answers,
    send: (valid: Answers, sent: Answers) => Promise<T>,
    timeout: number,
    isUp = false,
  ): Promise<Outcome<T>> {
    if (this.#hasUnchanged(answers)) await within(timeout, this.#saving)
    const note = async (valid: Answers) => {
      const sent = await this.#asSent(valid)
      this.#submitted.push(sent)
      const result = await send(valid, sent)
      this.#isTaken = true
      return result
    }
    // After a submission without a reply, which mostly never arrived, the answers are sent as they are.
    return this.#sendValid(answers, note, this.#isTaken, isUp)
  }

  /**
   * Whether an answer is the one that the page came with, as after it was changed back. The site then keeps its
   * sequence check, so that an earlier auto-save stays valid.
   */
  #hasUnchanged(answers: Answers): boolean {
    const groups = classifyAnswersInQuestions(answers)
    return this.questions.some((question) => {
      const given = getBasicAnswers(groups.get(question.slot)?.answers ?? {})
      return !isEmpty(given) && showsSubmission([question], answers)
    })
  }

  /** All that was submitted since the page was opened. */
  get submitted(): readonly Answers[] {
    return this.#submitted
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
    isOutdated: boolean,
    isUp = false,
  ): Promise<Outcome<T>> {
    // Reads the page for its current draft areas: old ones are deleted after some days, and files may have
    // been added in a browser. Not when the time is up: the read could make the site end the attempt.
    const groups = [...classifyAnswersInQuestions(answers).values()]
    const mayDiffer = isOutdated || groups.some((group) => areasOf(group).length)
    if (!isUp && groups.length && mayDiffer) await lookUp(this.#updateSteps(answers))
    const first = this.#atLatestSteps(answers)
    try {
      return { result: await send(first), outdated: [] }
    } catch (failure) {
      if (!isRefusal(failure)) throw failure
      // Rejects if the page cannot be read: the refusal may be due to an old sequence check alone.
      const outdated = (await lookUp(this.#updateSteps(answers))) ?? []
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
