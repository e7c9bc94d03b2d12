/*
 * Keeps the answers and states of question attempts in two stores of a site's database, and hands
 * the judging of a response to the question delegate. Everything that touches storage goes through
 * `#database`, which picks the site, and finds single records by keys in the order of the stores'
 * key paths. Clearing a whole question or attempt takes two steps: the records are read through an
 * index, then deleted by the keys built from them. Answers and states are removed separately,
 * except in `removeAttempt`, which clears both together.
 */
import type { Services } from '@/kernel/services'
import type { DBHandle, StoreChange } from '@/core/database'
import { siteTime } from '@/core/sites/time'
import {
  compareAllAnswers,
  convertAnswersArrayToObject,
  getBasicAnswers,
  getQuestionSlotFromName,
  isExtraAnswer,
  removeQuestionPrefix,
  type Answers,
} from './answers'
import type { Verdict } from './delegate'
import { getState } from './states'
import {
  qxQuestionAnswersStore,
  qxQuestionStore,
  type StoredAnswer,
  type StoredQuestion,
} from './stores'
import type { Question } from './types'

/**
 * The order must match the key path of the answers store, since an array key carries no field
 * names: a swapped pair would miss the record. `getAnswer` and `removeAnswer` spell out the same
 * triple.
 */
const keyOfAnswer = ({ component, attemptid, name }: StoredAnswer) => [component, attemptid, name]
/**
 * Ends in `slot` where an answer's key ends in `name`: a question has one state in an attempt, but
 * may have several answers.
 */
const keyOfQuestion = ({ component, attemptid, slot }: StoredQuestion) => [
  component,
  attemptid,
  slot,
]

/** The answers and question states of attempts that are held on the device. */
export class Questions {
  constructor(private readonly qx: Services) {}

  /**
   * These fields expose the imported functions to users of the service. The methods below call the
   * imports directly, so replacing a field would not change how answers are saved or filtered.
   */
  readonly compareAllAnswers = compareAllAnswers
  readonly convertAnswersArrayToObject = convertAnswersArrayToObject
  readonly getBasicAnswers = getBasicAnswers
  readonly getQuestionSlotFromName = getQuestionSlotFromName
  readonly getState = getState
  readonly isExtraAnswer = isExtraAnswer
  readonly removeQuestionPrefix = removeQuestionPrefix

  isCompleteResponse(question: Question, answers: Answers): Verdict {
    return this.qx.$qxQuestionDelegate.isCompleteResponse(question, answers)
  }

  isGradableResponse(question: Question, answers: Answers): Verdict {
    return this.qx.$qxQuestionDelegate.isGradableResponse(question, answers)
  }

  isSameResponse(question: Question, prevAnswers: Answers, newAnswers: Answers): boolean {
    return this.qx.$qxQuestionDelegate.isSameResponse(question, prevAnswers, newAnswers)
  }

  /** Stores answers under their full names, all of them or none. */
  async saveAnswers(
    component: string,
    componentId: number,
    attemptId: number,
    userId: number,
    answers: Answers,
    timemod?: number,
    siteId?: string,
  ): Promise<void> {
    const attempt = { component, componentId, attemptid: attemptId, userid: userId }
    // Worked out once, so that all answers of one save carry the same time. The site is fetched
    // for its clock only when `timemod` is missing or 0.
    const timemodified = timemod || siteTime(this.qx, await this.qx.$qxSitesManager.getSite(siteId))
    // The slot is taken from the full name and stored beside it, because `getQuestionAnswers`
    // searches by slot. A name without prefix gets -1, which matches no real question, as slots
    // start from 1.
    const records = Object.entries(answers).map(([name, value]): StoredAnswer => {
      return { ...attempt, questionslot: getQuestionSlotFromName(name), name, value, timemodified }
    })
    await (await this.#database(siteId)).insertEach(qxQuestionAnswersStore, records)
  }

  /** An answer that is stored on the device. Rejects when there is none. */
  async getAnswer(component: string, attemptId: number, name: string, siteId?: string) {
    const database = await this.#database(siteId)
    return database.get<StoredAnswer>(qxQuestionAnswersStore, [component, attemptId, name])
  }

  /**
   * Includes answers whose names have no question prefix, because this index ignores the slot.
   */
  async getAttemptAnswers(component: string, attemptId: number, siteId?: string) {
    const database = await this.#database(siteId)
    const key = [component, attemptId]
    return database.whereEqual<StoredAnswer>(qxQuestionAnswersStore, 'componentAndAttempt', key)
  }

  async getQuestionAnswers(
    component: string,
    attemptId: number,
    slot: number,
    onlyExtras = false,
    siteId?: string,
  ): Promise<StoredAnswer[]> {
    const database = await this.#database(siteId)
    const answers = await database.whereEqual<StoredAnswer>(
      qxQuestionAnswersStore,
      'componentAndAttemptAndQuestion',
      [component, attemptId, slot],
    )
    // The index knows nothing of extra answers, so they are picked out by name after reading.
    return onlyExtras ? answers.filter(({ name }) => isExtraAnswer(name)) : answers
  }

  async removeAnswer(component: string, attemptId: number, name: string, siteId?: string) {
    const database = await this.#database(siteId)
    await database.remove(qxQuestionAnswersStore, [component, attemptId, name])
  }

  /**
   * The default site is fixed when the call starts. Reading and removing are separate asynchronous
   * steps, and both must reach the same database even if the user changes site in between.
   */
  async removeQuestionAnswers(
    component: string,
    attemptId: number,
    slot: number,
    siteId = this.#currentSiteId,
  ): Promise<void> {
    // `false` asks for all answers of the question, the extra ones included.
    const answers = await this.getQuestionAnswers(component, attemptId, slot, false, siteId)
    await this.#removeAnswers(answers, siteId)
  }

  async removeAttemptAnswers(component: string, attemptId: number, siteId = this.#currentSiteId) {
    await this.#removeAnswers(await this.getAttemptAnswers(component, attemptId, siteId), siteId)
  }

  /**
   * Only `number` and `slot` come from the question. The stored state is the `state` argument, not
   * the one that the question may carry from the site.
   */
  async saveQuestion(
    component: string,
    componentId: number,
    attemptId: number,
    userId: number,
    { number, slot }: Question,
    state: string,
    siteId?: string,
  ): Promise<void> {
    const attempt = { component, componentId, attemptid: attemptId, userid: userId }
    const record: StoredQuestion = { ...attempt, number, slot, state }
    await (await this.#database(siteId)).insert(qxQuestionStore, record)
  }

  /** The state that was worked out on the device. Rejects when there is none: the site's applies then. */
  async getQuestion(component: string, attemptId: number, slot: number, siteId?: string) {
    const database = await this.#database(siteId)
    return database.get<StoredQuestion>(qxQuestionStore, [component, attemptId, slot])
  }

  async getAttemptQuestions(component: string, attemptId: number, siteId?: string) {
    const database = await this.#database(siteId)
    const key = [component, attemptId]
    return database.whereEqual<StoredQuestion>(qxQuestionStore, 'componentAndAttempt', key)
  }

  async removeQuestion(component: string, attemptId: number, slot: number, siteId?: string) {
    await (await this.#database(siteId)).remove(qxQuestionStore, [component, attemptId, slot])
  }

  async removeAttemptQuestions(component: string, attemptId: number, siteId = this.#currentSiteId) {
    const questions = await this.getAttemptQuestions(component, attemptId, siteId)
    const keys = questions.map(keyOfQuestion)
    await (await this.#database(siteId)).removeEach(qxQuestionStore, keys)
  }

  /** Removes an attempt's answers and states in one transaction with the caller's own change. */
  async removeAttempt(
    component: string,
    attemptId: number,
    along: StoreChange,
    siteId = this.#currentSiteId,
  ): Promise<void> {
    // If one of these reads fails, the transaction is never started, so the caller's change is not
    // made either.
    const [database, answers, questions] = await Promise.all([
      this.#database(siteId),
      this.getAttemptAnswers(component, attemptId, siteId),
      this.getAttemptQuestions(component, attemptId, siteId),
    ])
    await database.transact([
      along,
      { store: qxQuestionAnswersStore, remove: answers.map(keyOfAnswer) },
      { store: qxQuestionStore, remove: questions.map(keyOfQuestion) },
    ])
  }

  async #removeAnswers(answers: StoredAnswer[], siteId?: string): Promise<void> {
    const keys = answers.map(keyOfAnswer)
    await (await this.#database(siteId)).removeEach(qxQuestionAnswersStore, keys)
  }

  /**
   * Without a site id, the site that is current at the time of the call is used. Strict durability
   * is requested on each access and for the answers alone; states can be worked out again, whereas
   * answers are the user's own input.
   */
  async #database(siteId?: string): Promise<DBHandle> {
    const database = await this.qx.$qxSitesManager.getSiteDb(siteId || this.#currentSiteId)
    database.useStrictDurability(qxQuestionAnswersStore)
    return database
  }

  get #currentSiteId(): string | undefined {
    return this.qx.$qxSite.getId()
  }
}

/**
 * Adds the service to the shared type only; it creates no instance.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxQuestion: Questions
  }
}
