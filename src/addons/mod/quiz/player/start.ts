import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreNotDownloaded } from '@/core/constants'
import { timestamp } from '@/core/util/times'
import { findUnfinished, hasOnlySummary, isQuizOffline, type Attempt } from '../attempts'
import { qxaModQuizComponent } from '../constants'
import type { Preflight, PreflightRequest } from '../accessrules/preflight'
import { readingFor } from '../quiz'
import { ATTEMPT_IN_PROGRESS, type QuizRecord } from '../wire'
import { AttemptSession } from './session'

export interface PlayerParams {
  courseid: number
  quizid: number
  moduleurl?: string
}

type Start = PreflightRequest & { offline: boolean }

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
  return { quiz, rules: access.activerulenames, attempt, offline, siteId }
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

/**
 * Starts or continues the attempt. `endTime` is there when the time left is to be shown, in seconds by the
 * device's clock.
 */
export async function openAttempt(qx: Services, start: Start, preflight: Preflight) {
  const { $qxaModQuiz: quizzes } = qx
  const { quiz, rules, offline, siteId } = start
  const attempt = await preflight.checkPreflightData(start)
  // Offline mode reads the cached list, which does not have the new attempt yet.
  if (offline && !start.attempt) {
    await quizzes.getUserAttempts(quiz.id, readingFor(false, siteId)).catch(ignore('list attempts'))
  }
  const session = new AttemptSession(qx, quiz, attempt, offline, preflight.data, siteId)
  // The site has started a new attempt just now.
  const leadAtStart = start.attempt ? 0 : timestamp() - attempt.timestart
  session.clockLead = qx.$qxWS.getClockLead(qx.$qxSite.getURL() ?? '') ?? leadAtStart
  const [{ endtime }, toc] = await Promise.all([
    quizzes.getAttemptAccessInformation(quiz.id, attempt.id, readingFor(offline, siteId)),
    session.readSummary(),
  ])
  const endTime = endtime && endtime + session.clockLead
  const showsTime = !!endTime && shouldShowTimeLeft(qx, rules, attempt, endTime)
  return { session, toc, endTime: showsTime ? endTime : undefined }
}

function shouldShowTimeLeft(qx: Services, rules: string[], attempt: Attempt, endTime: number) {
  if (attempt.state !== ATTEMPT_IN_PROGRESS || hasOnlySummary(attempt)) return false
  return qx.$qxaModQuizAccessRulesDelegate.shouldShowTimeLeft(rules, attempt, endTime, timestamp())
}
