import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import { convertAnswersArrayToObject, type Answers } from '@/core/components/question/answers'
import { getState } from '@/core/components/question/states'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { timestamp } from '@/core/util/times'
import { classifyAnswersInQuestions } from './answers'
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

/** What the user has done in an attempt since the site last heard of it. Times are seconds. */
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
  /** Submissions that went out, and that the site may have taken although no reply came. */
  unconfirmed?: Answers[]
}

/** Attempts that wait on the device. Their answers and states are in the question engine's stores. */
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

  /** Those of the site's user, by ascending id. */
  async getQuizAttempts(quizid: number, siteId?: string): Promise<WaitingAttempt[]> {
    const userid = (await this.qx.$qxSitesManager.getSite(siteId)).getUserId()
    return this.#attempts.list({ quizid, userid }, siteId)
  }

  async getAttemptAnswers(attemptId: number, siteId?: string): Promise<Answers> {
    const stored = await this.qx.$qxQuestion.getAttemptAnswers(component, attemptId, siteId)
    return convertAnswersArrayToObject(stored)
  }

  async isLastAttemptOfflineUnfinished(quizId: number, siteId?: string): Promise<boolean> {
    return (await this.getQuizAttempts(quizId, siteId)).at(-1)?.finished === false
  }

  /** A copy of the list with `finishedOffline` on its last attempt, the only one that can wait. */
  async loadFinishedOfflineData(attempts: Attempt[], siteId?: string): Promise<Attempt[]> {
    const last = attempts.at(-1)
    if (!last) return []
    const waiting = await this.getAttemptById(last.id, siteId)
    return attempts.with(-1, { ...last, finishedOffline: !!waiting?.finished })
  }

  /** Stores answers. `questions` are those of the attempt's summary. */
  async processAttempt(
    quiz: QuizRecord,
    attempt: Attempt,
    questions: QuizQuestion[],
    answers: Answers,
    finish: boolean,
    siteId?: string,
  ): Promise<void> {
    const now = timestamp()
    const created = {
      id: attempt.id,
      quizid: quiz.id,
      userid: attempt.userid,
      courseid: quiz.course,
      attempt: attempt.attempt,
      currentpage: attempt.currentpage,
      timecreated: now,
    }
    const mark = (finished: boolean) =>
      this.#modify(attempt.id, siteId, (stored) => {
        return { ...(stored ?? created), timemodified: now, finished }
      })
    // The record comes first, so that no answer is left without one; "finished" comes last.
    await mark(false)
    await this.#saveAnswers(quiz, attempt, questions, answers, siteId)
    if (finish) await mark(true)
  }

  /** Changes nothing before the attempt's first save. */
  setAttemptCurrentPage(attemptId: number, currentpage: number, siteId?: string): Promise<void> {
    return this.#modify(attemptId, siteId, (stored) => stored && { ...stored, currentpage })
  }

  /** Call it before the submission goes out. */
  noteUnconfirmed(attemptId: number, submission: Answers, siteId?: string): Promise<void> {
    const isOther = (earlier: Answers) => JSON.stringify(earlier) !== JSON.stringify(submission)
    return this.#modify(attemptId, siteId, (stored) => {
      const earlier = stored?.unconfirmed?.filter(isOther) ?? []
      return stored && { ...stored, unconfirmed: [...earlier, submission] }
    })
  }

  /** The questions with the states that were worked out on the device. */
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

  /** All at once: a record left without its answers would finish the attempt without them. */
  removeAttemptAndAnswers(attemptId: number, siteId?: string): Promise<void> {
    const record = { store: qxaModQuizAttemptsStore, remove: [attemptId] }
    return this.qx.$qxQuestion.removeAttempt(component, attemptId, record, siteId)
  }

  async removeQuestionAndAnswers(attemptId: number, slot: number, siteId?: string): Promise<void> {
    await Promise.all([
      this.qx.$qxQuestion.removeQuestion(component, attemptId, slot, siteId),
      this.qx.$qxQuestion.removeQuestionAnswers(component, attemptId, slot, siteId),
    ])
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
    // Behaviours compare with the stored answers, so the states are worked out before the save.
    const behaviour = quiz.preferredbehaviour ?? ''
    const states = await Promise.all(
      answered.map((question) =>
        behaviours
          .determineQuestionState(behaviour, component, attempt.id, question, siteId)
          .catch(ignore('work out the state of a question')),
      ),
    )
    await store.saveAnswers(...owner, answers, undefined, siteId)
    const saves = states.map(
      (state, index) => state && store.saveQuestion(...owner, answered[index], state.name, siteId),
    )
    await Promise.all(saves).catch(ignore('store the state of a question'))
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
