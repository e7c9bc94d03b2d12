import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { noteSiteTime } from '@/core/sites/time'
import { qxCoreDontShowError, qxCoreNotDownloaded } from '@/core/constants'
import { promiseWorks } from '@/core/util/promises'
import { countFinished, findUnfinished, isQuizOffline } from '../attempts'
import { qxaModQuizComponent } from '../constants'
import type { Preflight, PreflightRequest } from '../accessrules/preflight'
import { readingFor } from '../quiz'
import type { QuizRecord } from '../wire'
import { DeviceSession } from './device-session'
import { OnlineSession } from './online-session'
import type { AttemptSession } from './session'

export interface PlayerParams {
  courseid: number
  quizid: number
  moduleurl?: string
  /** How many attempts the user knows to have ended. */
  finished?: number
}

export type Start = PreflightRequest & { offline: boolean; finished: number }

/** Reads the quiz, and chooses the mode and the attempt to continue. */
export async function readStart(qx: Services, { courseid, quizid }: PlayerParams): Promise<Start> {
  const { $qxaModQuiz: quizzes, $qxaModQuizOffline: device, $qxaModQuizSync: sync } = qx
  const siteId = qx.$qxSite.getId()
  await sync.waitForSync(quizid, siteId)
  // The quiz as its screen has just shown it.
  const quiz = await quizzes.getQuizById(courseid, quizid, { siteId, cache: 'at-once' })
  const offline = await isPlayedOffline(qx, quiz, siteId)
  const how = readingFor(offline, siteId)
  // Answers of a quiz that is played on the site wait here only after a failure, and another device may have
  // ended their attempt since.
  const latest: Reading = offline && !isQuizOffline(quiz) ? { siteId, cache: 'fallback' } : how
  const [access, attempts, quizSyncTime] = await Promise.all([
    quizzes.getQuizAccessInformation(quiz.id, how),
    quizzes.getUserAttempts(quiz.id, latest),
    sync.getSyncTime(quiz.id, siteId),
  ])
  const unfinished = findUnfinished(await device.loadFinishedOfflineData(attempts, siteId))
  const attempt = unfinished && { ...unfinished, quizSyncTime }
  const finished = countFinished(attempts)
  return { quiz, rules: access.activerulenames, attempt, finished, offline, siteId }
}

async function isPlayedOffline(qx: Services, quiz: QuizRecord, siteId = ''): Promise<boolean> {
  if (!isQuizOffline(quiz)) {
    return qx.$qxaModQuizOffline.isLastAttemptOfflineUnfinished(quiz.id, siteId)
  }
  if (await qx.$qxaModQuizSync.hasDataToSync(quiz.id, siteId)) return true
  // A synchronisation that ran when the user pressed the button may have withdrawn the download.
  return qx.$qxFilepool.getPackageData(siteId, qxaModQuizComponent, quiz.coursemodule).then(
    ({ status }) => status !== qxCoreNotDownloaded,
    ignore('read the package status', () => true),
  )
}

/** Starts or continues the attempt. */
export async function openAttempt(qx: Services, start: Start, preflight: Preflight) {
  const { $qxaModQuiz: quizzes } = qx
  const { quiz, offline, siteId } = start
  const asked = performance.now()
  const { attempt, page } = await preflight.checkPreflightData(start)
  if (!start.attempt) {
    noteSiteTime(qx, attempt.timestart, asked)
    // Updates the cached list of attempts: offline mode reads only that, and would miss the new attempt.
    const how = readingFor(false, siteId)
    const listing = promiseWorks(quizzes.getUserAttempts(quiz.id, how))
    if (offline) await listing
  }
  const opened = [qx, quiz, attempt, preflight.data, siteId] as const
  return offline ? new DeviceSession(...opened) : new OnlineSession(...opened).withFirst(page)
}

/** What a start needs of the player. */
interface StartingPlayer {
  /** `dataLoaded` shows the screen's content, in front of which the preflight modal opens. */
  readonly state: { dataLoaded: boolean; quiz?: QuizRecord }
  /** Shows the attempt where it was left. */
  play(session: AttemptSession, start: Start): Promise<void>
  close(): unknown
}

/** Starts or continues an attempt, with what the access rules ask of the user. */
export class Starter {
  /** How many attempts had ended when this was last looked up. */
  #finished: number

  constructor(
    private readonly qx: Services,
    private readonly params: PlayerParams,
    private readonly preflight: Preflight,
    private readonly player: StartingPlayer,
  ) {
    this.#finished = params.finished ?? Infinity
  }

  /** Shows its own errors. After one, the preflight modal opens again if there was one. */
  async start(): Promise<void> {
    let mayRetry = true
    while (mayRetry && !this.preflight.isClosed) mayRetry = await this.#try()
  }

  /** Resolves to whether the user may try again with the preflight modal. */
  async #try(): Promise<boolean> {
    const { preflight, player } = this
    const { state } = player
    let failure = 'qxa.mod_quiz.errorgetquiz'
    let mayRetry = false
    try {
      state.dataLoaded = false
      let start = await this.#read()
      state.quiz = start.quiz
      const wasAsked = await preflight.ask(start, () => (state.dataLoaded = true))
      state.dataLoaded = false
      // Reads the quiz again after the modal, which may have been open for long.
      if (wasAsked) start = await this.#read()
      failure = 'qx.core.error'
      mayRetry = wasAsked
      const session = await openAttempt(this.qx, start, preflight)
      mayRetry = false
      await player.play(session, start)
      return false
    } catch (error) {
      if (preflight.isClosed || error === qxCoreDontShowError) return false
      state.dataLoaded = true
      if (mayRetry) await preflight.showError(error)
      else this.qx.$qxUtil.showErrorModalDefault(error, failure)
      return mayRetry
    } finally {
      state.dataLoaded = true
    }
  }

  /**
   * Closes the player if an attempt has ended since the last look, as on another device: a new one would
   * start in its place. Rejects then, and if the user has left the player.
   */
  async #read(): Promise<Start> {
    const start = await readStart(this.qx, this.params)
    if (this.preflight.isClosed) return Promise.reject(qxCoreDontShowError)
    const hasEnded = !start.attempt && start.finished > this.#finished
    this.#finished = start.finished
    if (!hasEnded) return start
    await this.player.close()
    return Promise.reject(qxCoreDontShowError)
  }
}
