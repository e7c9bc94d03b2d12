import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { noteSiteTime } from '@/core/sites/time'
import { qxCoreNotDownloaded } from '@/core/constants'
import { countFinished, findUnfinished, isQuizOffline } from '../attempts'
import { qxaModQuizComponent } from '../constants'
import type { Preflight, PreflightRequest } from '../accessrules/preflight'
import { readingFor } from '../quiz'
import type { QuizRecord } from '../wire'
import { DeviceSession } from './device-session'
import { AttemptSession } from './session'

export interface PlayerParams {
  courseid: number
  quizid: number
  moduleurl?: string
  /** How many attempts the user knows to have ended. */
  finished?: number
}

type Start = PreflightRequest & { offline: boolean; finished: number }

/** Reads the quiz, and chooses the mode and the attempt to continue. */
export async function readStart(qx: Services, { courseid, quizid }: PlayerParams): Promise<Start> {
  const { $qxaModQuiz: quizzes, $qxaModQuizOffline: device, $qxaModQuizSync: sync } = qx
  const siteId = qx.$qxSite.getId()
  await sync.waitForSync(quizid, siteId)
  const quiz = await quizzes.getQuizById(courseid, quizid, { siteId })
  const offline = await isPlayedOffline(qx, quiz, siteId)
  const how = readingFor(offline, siteId)
  const [access, attempts, quizSyncTime] = await Promise.all([
    quizzes.getQuizAccessInformation(quiz.id, how),
    quizzes.getUserAttempts(quiz.id, how),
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
  const stored = await qx.$qxFilepool
    .getPackageData(siteId, qxaModQuizComponent, quiz.coursemodule)
    .catch(ignore('read the package status'))
  return stored?.status !== qxCoreNotDownloaded
}

/** Starts or continues the attempt. */
export async function openAttempt(qx: Services, start: Start, preflight: Preflight) {
  const { $qxaModQuiz: quizzes } = qx
  const { quiz, offline, siteId } = start
  const asked = performance.now()
  const opened = await preflight.checkPreflightData(start)
  if (!start.attempt) {
    noteSiteTime(qx, opened.timestart, asked)
    // Updates the cached list of attempts: offline mode reads only that, and would miss the new attempt.
    const how = readingFor(false, siteId)
    const listing = quizzes.getUserAttempts(quiz.id, how).catch(ignore('list attempts'))
    if (offline) await listing
  }
  const Session = offline ? DeviceSession : AttemptSession
  return new Session(qx, quiz, opened, preflight.data, siteId)
}
