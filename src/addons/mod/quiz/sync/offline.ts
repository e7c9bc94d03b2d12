import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { RecordPlace } from '@/core/background/record-version'
import { WaitingStore } from '@/core/background/waiting-store'
import { convertAnswersArrayToObject, type Answers } from '@/core/components/question/answers'
import { getState } from '@/core/components/question/states'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { siteTime } from '@/core/sites/time'
import { isRefusal } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import {
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  sequenceCheck,
  type AnswerGroups,
} from './answers'
import type { Attempt } from '../attempts'
import { qxaModQuizComponent as component } from '../constants'
import type { QuizQuestion, QuizRecord } from '../wire'

export const qxaModQuizAttemptsStore = 'mod_quiz_attempts'

export const attemptsSchema: StoreSchema = {
  name: qxaModQuizAttemptsStore,
  keyPath: 'id',
  indexes: [
    ...indexesOn('attempt', 'userid', 'quizid', 'courseid', 'timemodified', 'finished'),
    { name: 'quizAndUser', keyPath: ['quizid', 'userid'] },
  ],
}

/** An attempt with answers, or a finish, that the site does not have yet. Times are seconds. */
export interface WaitingAttempt {
  /** The attempt's id on the site. */
  id: number
  quizid: number
  userid: number
  courseid: number
  attempt: number
  currentpage: number
  timecreated: number
  timemodified: number
  finished: boolean
  /** Submissions that were sent but not confirmed: the site may have them. */
  unconfirmed?: Answers[]
  /** The slots of the questions whose answers the site has as an auto-save. */
  copied?: number[]
}

/** Stores offline attempts. Their answers and question states are in the question engine's stores. */
export class QuizOffline {
  readonly #attempts: WaitingStore<WaitingAttempt>

  constructor(private readonly qx: Services) {
    this.#attempts = new WaitingStore(qx, attemptsSchema)
  }

  getAllAttempts(siteId?: string): Promise<WaitingAttempt[]> {
    return this.#attempts.list({}, siteId)
  }

  getAttemptById(id: number, siteId?: string): Promise<WaitingAttempt | undefined> {
    return this.#attempts.find({ id }, siteId)
  }

  /** The waiting attempts of the account's user, by ascending id. */
  async getQuizAttempts(quizid: number, siteId?: string): Promise<WaitingAttempt[]> {
    const userid = (await this.qx.$qxSitesManager.getSite(siteId)).getUserId()
    return this.#attempts.list({ quizid, userid }, siteId)
  }

  placeOf(attempt: WaitingAttempt): RecordPlace {
    return this.#attempts.placeOf(attempt)
  }

  async getAttemptAnswers(attemptId: number, siteId?: string): Promise<Answers> {
    const stored = await this.qx.$qxQuestion.getAttemptAnswers(component, attemptId, siteId)
    return convertAnswersArrayToObject(stored)
  }

  async isLastAttemptOfflineUnfinished(quizId: number, siteId?: string): Promise<boolean> {
    return (await this.getQuizAttempts(quizId, siteId)).at(-1)?.finished === false
  }

  /** A copy of the list with `finishedOffline` set on the last attempt, the only one played offline. */
  async loadFinishedOfflineData(attempts: Attempt[], siteId?: string): Promise<Attempt[]> {
    const last = attempts.at(-1)
    if (!last) return []
    const waiting = await this.getAttemptById(last.id, siteId)
    return attempts.with(-1, { ...last, finishedOffline: !!waiting?.finished })
  }

  /**
   * Stores answers. `questions` are those of their page, and `submitted` what the site may have got from it.
   */
  async processAttempt(
    quiz: QuizRecord,
    attempt: Attempt,
    questions: QuizQuestion[],
    answers: Answers,
    finish: boolean,
    siteId?: string,
    submitted: readonly Answers[] = [],
  ): Promise<void> {
    const now = siteTime(this.qx, await this.qx.$qxSitesManager.getSite(siteId))
    const created = {
      id: attempt.id,
      quizid: quiz.id,
      userid: attempt.userid,
      courseid: quiz.course,
      attempt: attempt.attempt,
      currentpage: attempt.currentpage,
      timecreated: now,
      unconfirmed: [...submitted],
    }
    const changed = classifyAnswersInQuestions(answers)
    const mark = (finished: boolean) =>
      this.#modify(attempt.id, siteId, (stored) => {
        // If another window has finished the attempt, it stays finished.
        const isFinished = finished || !!stored?.finished
        const copied = stored?.copied?.filter((slot) => !changed.has(slot))
        return { ...(stored ?? created), timemodified: now, finished: isFinished, copied }
      })
    // In this order a crash leaves neither answers without a record nor a finished attempt without answers.
    await mark(false)
    await this.#saveAnswers(quiz, attempt, questions, answers, siteId)
    if (finish) await mark(true)
  }

  /** Does nothing until answers have been stored for the attempt. */
  setAttemptCurrentPage(attemptId: number, currentpage: number, siteId?: string): Promise<void> {
    return this.#modify(attemptId, siteId, (stored) => stored && { ...stored, currentpage })
  }

  noteCopied(attemptId: number, copied: number[], siteId?: string): Promise<void> {
    return this.#modify(attemptId, siteId, (stored) => stored && { ...stored, copied })
  }

  /** Notes a submission before it is sent, since its reply may be lost. A refusal removes the note. */
  async whileUnconfirmed<T>(
    attemptId: number,
    submission: Answers,
    siteId: string | undefined,
    send: () => Promise<T>,
  ): Promise<T> {
    const isOther = (earlier: Answers) => !isSameJson(earlier, submission)
    const note = (sent: Answers[]) =>
      this.#modify(attemptId, siteId, (stored) => {
        const unconfirmed = [...(stored?.unconfirmed?.filter(isOther) ?? []), ...sent]
        return stored && { ...stored, unconfirmed }
      }).catch(ignore('note a submission'))
    await note([submission])
    try {
      return await send()
    } catch (failure) {
      if (isRefusal(failure)) await note([])
      throw failure
    }
  }

  /** The questions, with the states that were determined offline. */
  async loadQuestionsLocalStates(attemptId: number, questions: QuizQuestion[], siteId?: string) {
    const stored = await this.qx.$qxQuestion.getAttemptQuestions(component, attemptId, siteId)
    const states = new Map(stored.map(({ slot, state }) => [slot, getState(state)]))
    return questions.map((question): QuizQuestion => {
      const state = states.get(question.slot)
      if (!state) return question
      const status = this.qx.$qxLang.instant(`qx.question.${state.status}`)
      return { ...question, state: state.name, status }
    })
  }

  /** In one transaction: a record that is left without its answers would finish the attempt without them. */
  removeAttemptAndAnswers(attemptId: number, siteId?: string): Promise<void> {
    const record = { store: qxaModQuizAttemptsStore, remove: [attemptId] }
    return this.qx.$qxQuestion.removeAttempt(component, attemptId, record, siteId)
  }

  /** Removes the answers to these questions, and the attempt if no others are left, as of another window. */
  async removeQuestions(attemptId: number, slots: number[], siteId?: string): Promise<void> {
    const { $qxQuestion: store } = this.qx
    const waiting = classifyAnswersInQuestions(await this.getAttemptAnswers(attemptId, siteId))
    if ([...waiting.keys()].every((slot) => slots.includes(slot)))
      return this.removeAttemptAndAnswers(attemptId, siteId)
    for (const slot of slots) {
      await store.removeQuestion(component, attemptId, slot, siteId)
      await store.removeQuestionAnswers(component, attemptId, slot, siteId)
    }
  }

  async #saveAnswers(
    quiz: QuizRecord,
    attempt: Attempt,
    questions: QuizQuestion[],
    answers: Answers,
    siteId?: string,
  ) {
    const { $qxQuestion: store, $qxQuestionBehaviourDelegate: behaviours } = this.qx
    const owner = [component, quiz.id, attempt.id, attempt.userid] as const
    const groups = classifyAnswersInQuestions(answers)
    const answered = questions.flatMap((question) => {
      const group = groups.get(question.slot)
      return group ? [{ ...question, answers: group.answers }] : []
    })
    // Before the answers are saved, because behaviours compare the new answers with the stored ones.
    const behaviour = quiz.preferredbehaviour ?? ''
    const states = await Promise.all(
      answered.map((question) =>
        behaviours
          .determineQuestionState(behaviour, component, attempt.id, question, siteId)
          .catch(ignore('work out the state of a question')),
      ),
    )
    const based = await this.#onWaitingSteps(attempt.id, groups, siteId)
    await store.saveAnswers(...owner, extractAnswersFromQuestions(based), undefined, siteId)
    const saves = states.map(
      (state, index) => state && store.saveQuestion(...owner, answered[index], state.name, siteId),
    )
    await Promise.all(saves).catch(ignore('store the state of a question'))
  }

  /**
   * A question shows its waiting answer even if the site has got a newer one from another device. So the next
   * answer keeps the old sequence check, by which the synchronisation notices the conflict.
   */
  async #onWaitingSteps(attemptId: number, groups: AnswerGroups, siteId?: string) {
    const waiting = classifyAnswersInQuestions(await this.getAttemptAnswers(attemptId, siteId))
    const based: AnswerGroups = new Map()
    for (const [slot, group] of groups) {
      const check = waiting.get(slot)?.answers[sequenceCheck]
      const answers = { ...group.answers }
      if (check !== undefined) answers[sequenceCheck] = check
      based.set(slot, { ...group, answers })
    }
    return based
  }

  async #modify(
    attemptId: number,
    siteId: string | undefined,
    change: (stored?: WaitingAttempt) => WaitingAttempt | undefined,
  ): Promise<void> {
    const database = (await this.qx.$qxSitesManager.getSite(siteId)).getDb()
    database.useStrictDurability(qxaModQuizAttemptsStore)
    await database.modify(qxaModQuizAttemptsStore, attemptId, change)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModQuizOffline: QuizOffline
  }
}
