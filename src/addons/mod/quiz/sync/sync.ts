import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { noSlot } from '@/core/components/question/answers'
import { withUnsentText } from '@/core/text/markup'
import { isRefusal, textOfFailure } from '@/core/util/failures'
import { settleAll } from '@/core/util/promises'
import {
  atStepOf,
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  isOwnStep,
  sequenceCheck,
  textsOf,
  type AnswerGroup,
  type AnswerGroups,
} from './answers'
import {
  bySlot,
  getPagesFromLayoutAndQuestions,
  isAttemptFinished,
  isQuizOffline,
  type Attempt,
} from '../attempts'
import { qxaModQuizComponent, qxaModQuizEventAutomSynced, qxaModQuizSyncTime } from '../constants'
import { hasArrived } from './outcome'
import type { WaitingAttempt } from './offline'
import { gatherPreflightData } from '../accessrules/preflight'
import type { PreflightData } from '../online'
import {
  ATTEMPT_FINISHED,
  ATTEMPT_OVERDUE,
  type QuizAccess,
  type QuizQuestion,
  type QuizRecord,
} from '../wire'

export interface QuizItem {
  instance: number
  courseid: number
}

interface Outcome {
  /** Whether this synchronisation has finished the attempt on the site. */
  attemptFinished: boolean
}

/** One attempt, as stored on the device (`waiting`, `groups`) and as the site has it (`attempt`). */
interface Sending {
  quiz: QuizRecord
  access: Promise<QuizAccess>
  waiting: WaitingAttempt
  attempt: Attempt
  groups: AnswerGroups
}

/** An attempt that a run has dealt with, so that it can leave the device. */
interface Concluded {
  quiz: QuizRecord
  waiting: WaitingAttempt
  attempt?: Attempt
  /** The attempt's new state on the site, if this run has sent it. */
  sent?: { state: string; preflight: PreflightData }
  /** Whether the site has the answers now, which the download lacks. */
  isOnSite: boolean
}

/**
 * Sends offline attempts. Answers are discarded only when their attempt has been closed, or their question
 * answered or changed, on the site, and always with a warning. A failed or refused call discards nothing.
 */
export class QuizSync extends ActivitySync<QuizItem, Outcome> {
  override readonly component = qxaModQuizComponent
  override readonly syncInterval = qxaModQuizSyncTime
  protected override readonly moduleName = 'quiz'

  idOf({ instance }: QuizItem): number {
    return instance
  }

  async hasDataToSync(quizId: number, siteId?: string): Promise<boolean> {
    return (await this.#offline.getQuizAttempts(quizId, siteId)).length > 0
  }

  protected async waitingItems(siteId: string): Promise<QuizItem[]> {
    const attempts = await this.#offline.getAllAttempts(siteId)
    return attempts.map(({ quizid, courseid }) => ({ instance: quizid, courseid }))
  }

  /** Sends the quiz's newest offline attempt; an older one waits for the next run. */
  protected async work(
    { instance, courseid }: QuizItem,
    run: SyncRun,
    mayAsk: boolean,
  ): Promise<Outcome> {
    const { $qxaModQuiz: quizzes } = this.qx
    const { siteId } = run
    const waiting = (await this.#offline.getQuizAttempts(instance, siteId)).at(-1)
    if (!waiting) {
      const quiz = await quizzes.getQuizById(courseid, instance, { siteId })
      if (isQuizOffline(quiz)) await this.#invalidateAll(quiz, undefined, siteId)
      return { attemptFinished: false }
    }

    // All reads start at once: whoever opens a timed attempt again waits for them.
    const fresh = { siteId, cache: 'never' } as const
    const listing = quizzes.getUserAttempts(instance, fresh)
    const access = quizzes.getQuizAccessInformation(instance, fresh)
    for (const early of [listing, access]) early.catch(ignore('read the quiz'))
    const reading = quizzes.getQuizById(courseid, instance, { siteId, cache: 'fallback' })
    const quiz = await this.findActivity(reading, run, courseid, this.#offline.placeOf(waiting))
    const attempts = await listing
    const attempt = attempts.find(({ id }) => id === waiting.id)
    const groups = classifyAnswersInQuestions(
      await this.#offline.getAttemptAnswers(waiting.id, siteId),
    )
    // Earlier versions also stored fields that a teacher had put into a question's text. They answer nothing.
    groups.delete(noSlot)
    const isOpen = !!attempt && !isAttemptFinished(attempt.state)
    const sends = isOpen && (groups.size > 0 || waiting.finished)
    const lost = isOpen ? undefined : await this.#findLost(quiz, waiting, attempt, groups, siteId)
    const isDone = attempt?.state === ATTEMPT_FINISHED && !lost?.size
    if (lost && !isDone) await this.#warn(run, 'warningattemptfinished', lost)
    let sent: Concluded['sent']
    try {
      if (sends) sent = await this.#send({ quiz, access, waiting, attempt, groups }, run, mayAsk)
    } catch (failure) {
      if (!isRefusal(failure)) throw failure
      // The attempt may have ended since it was listed, as when its time has run out.
      const latest = await quizzes.getUserAttempts(instance, fresh)
      if (isAttemptFinished(latest.find(({ id }) => id === waiting.id)?.state))
        return this.work({ instance, courseid }, run, mayAsk)
      // A refusal may be due to the quiz, or to a missing password. So the attempt waits.
      const place = this.#offline.placeOf(waiting)
      await this.warnOfWaiting(textOfFailure(failure), run, courseid, place)
      throw failure
    }

    run.changed()
    await this.#invalidateAll(quiz, attempts.at(-1)?.id, siteId)
    await this.#remove({ quiz, waiting, attempt, sent, isOnSite: sends || isDone }, siteId)
    return { attemptFinished: isDone || isAttemptFinished(sent?.state) }
  }

  protected announce({ instance }: QuizItem, synced: Synced<Outcome>) {
    const { siteId, warnings, attemptFinished = false } = synced
    const data = { siteid: siteId, quizid: instance, attemptFinished, warnings }
    this.qx.$qxEvents.trigger(qxaModQuizEventAutomSynced, data)
  }

  /** Sends the valid answers in one call, and resolves with the attempt's new state. */
  async #send({ quiz, access, waiting, attempt, groups }: Sending, run: SyncRun, mayAsk: boolean) {
    const { $qxaModQuiz: quizzes, $qxaModQuizOnline: online } = this.qx
    const { siteId } = run
    const fresh = { siteId, cache: 'never' } as const
    const { activerulenames: rules } = await access
    const title = mayAsk ? 'qx.settings.synchronization' : undefined
    const request = { quiz, rules, attempt, siteId }
    const { preflight, page } = await gatherPreflightData(this.qx, request, title)
    const pages = getPagesFromLayoutAndQuestions(attempt.layout, groups)
    const unread = page ? pages.filter((number) => number !== attempt.currentpage) : pages
    const isOverdue = attempt.state === ATTEMPT_OVERDUE
    const questions = isOverdue
      ? bySlot(await quizzes.getAttemptSummary(attempt.id, preflight, fresh))
      : await quizzes.getAllQuestionsData(quiz, attempt, preflight, unread, fresh)
    for (const question of page?.questions ?? []) questions.set(question.slot, question)

    const kept = await this.#validateQuestions(questions, groups, waiting)
    const isWhole = kept.size === groups.size
    const finish = waiting.finished && isWhole
    const answers = extractAnswersFromQuestions(kept)
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const sent = await site.asSent(answers)
    const state = await this.#offline.whileUnconfirmed(attempt.id, sent, siteId, () =>
      online.processAttempt(attempt.id, answers, preflight, { finish }, siteId, quiz.id),
    )

    const isLikely = [...kept.keys()].every((slot) => waiting.copied?.includes(slot))
    const submission = { quiz, attempt, state, answers: sent, preflight, siteId, isLikely }
    const isLate = kept.size > 0 && !(await hasArrived(this.qx, submission))
    if (!isWhole) {
      const key = waiting.finished ? 'warningdatadiscardedfromfinished' : 'warningdatadiscarded'
      const discarded = [...groups].filter(([slot]) => !kept.has(slot))
      await this.#warn(run, key, new Map(discarded))
    }
    if (isLate) await this.#warn(run, 'erroranswerslate', kept)
    return { state, preflight }
  }

  /** Removes the attempt from the device, and brings the quiz's download up to date. */
  async #remove({ quiz, waiting, attempt, sent, isOnSite }: Concluded, siteId: string) {
    const { $qxaModQuiz: quizzes, $qxaModQuizPrefetchHandler: download } = this.qx
    const wasDownloaded = isOnSite && (await download.withdraw(quiz, siteId))
    await this.#offline.removeAttemptAndAnswers(waiting.id, siteId)
    // Only after the removal: in a sequential quiz this call locks the earlier pages, and a run that is
    // repeated after a crash could not read them.
    const logging = settleAll([
      sent &&
        !isAttemptFinished(sent.state) &&
        quizzes.logViewAttempt(waiting.id, waiting.currentpage, sent.preflight, siteId),
    ])
    // The attempt continues on the page that the site knows, which may have missed the latest one.
    if (attempt?.currentpage !== waiting.currentpage) await logging
    if (isOnSite && isQuizOffline(quiz)) {
      await logging
      await download
        .prefetchQuizAndLastAttempt(quiz, wasDownloaded, siteId)
        .catch(ignore('download the quiz'))
    }
  }

  /** The groups whose sequence check is still valid. Rejects when a question's type is not supported. */
  async #validateQuestions(
    questions: Map<number, QuizQuestion>,
    groups: AnswerGroups,
    { unconfirmed = [] }: WaitingAttempt,
  ): Promise<AnswerGroups> {
    const { $qxQuestionDelegate: types, $qxLang: language } = this.qx
    const kept: AnswerGroups = new Map()
    for (const [slot, group] of groups) {
      const question = questions.get(slot)
      if (!question) continue
      if (!types.canJudge(question)) {
        const params = { $a: question.type }
        return language.translateAndReject('qx.question.errorquestionnotsupported', params)
      }
      const fits =
        types.validateSequenceCheck(question, group.answers[sequenceCheck]) ||
        isOwnStep(question, unconfirmed)
      if (fits) kept.set(slot, atStepOf(question, group))
    }
    return kept
  }

  /** The answers that a finished attempt lacks. It has those that were auto-saved, or sent without a reply. */
  async #findLost(
    quiz: QuizRecord,
    { finished, copied, unconfirmed }: WaitingAttempt,
    attempt: Attempt | undefined,
    groups: AnswerGroups,
    siteId: string,
  ): Promise<AnswerGroups> {
    if (attempt?.state !== ATTEMPT_FINISHED) return groups
    const wasSent = finished && !!unconfirmed?.length
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const submission = { quiz, attempt, state: attempt.state, preflight: {}, siteId, wasSent }
    const lost: AnswerGroups = new Map(groups)
    const check = async ([slot, group]: [number, AnswerGroup]) => {
      const answers = await site.asSent(extractAnswersFromQuestions(new Map([[slot, group]])))
      const isLikely = copied?.includes(slot)
      if (await hasArrived(this.qx, { ...submission, answers, isLikely }, true)) lost.delete(slot)
    }
    await Promise.all([...groups].map(check))
    return lost
  }

  #warn(run: SyncRun, key: string, lost: AnswerGroups): Promise<void> {
    const reason = this.qx.$qxLang.instant(`qxa.mod_quiz.${key}`)
    return run.warn(withUnsentText(reason, ...textsOf(lost)))
  }

  #invalidateAll({ id, course }: QuizRecord, attemptId: number | undefined, siteId: string) {
    return this.qx.$qxaModQuiz
      .invalidateAllQuizData(id, course, attemptId, siteId)
      .catch(ignore('invalidate the quiz'))
  }

  get #offline() {
    return this.qx.$qxaModQuizOffline
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModQuizSync: QuizSync
  }
}
