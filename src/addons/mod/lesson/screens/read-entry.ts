import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { tryStoredPassword } from '../password'
import { isLessonOffline, leftDuringTimed, needsOnlyPassword } from '../rules'
import type { LessonRecord } from '../wire'

/** What the index screen offers: the way into a lesson, or what prevents it. */
export type Entry = Awaited<ReturnType<typeof readEntry>>

export async function readEntry(qx: Services, listed: LessonRecord) {
  // Asks the site: the retake may just have been played on another device, or in a window that was closed.
  const access = await qx.$qxaModLesson.getAccessInformation(listed.id, { cache: 'fallback' })
  const isProtected = needsOnlyPassword(access)
  const opened = isProtected ? await tryStoredPassword(qx, listed.id) : undefined
  const preventMessages = opened ? [] : (access.preventaccessreasons ?? [])
  const waiting = await readWaiting(qx, listed, access.attemptscount)
  return {
    lesson: opened?.lesson ?? listed,
    access,
    preventMessages,
    askPassword: isProtected && !opened,
    ...waiting,
    canContinue: waiting.hasOffline || leftDuringTimed(access),
  }
}

async function readWaiting(qx: Services, lesson: LessonRecord, retake: number) {
  const { id: lessonId } = lesson
  const offline = qx.$qxaModLessonOffline
  const caching = isLessonOffline(lesson) && qx.$qxaModLesson.getRetakeOnline(lessonId, retake)
  const [hasOffline, isFinished, finished] = await Promise.all([
    qx.$qxaModLessonSync.hasDataToSync(lessonId, retake),
    offline.hasFinishedRetake(lessonId),
    offline.getRetakeFinishedInSync(lessonId),
    caching && caching.catch(ignore('cache the retake')),
  ])
  if (finished?.retake === retake - 1) return { hasOffline, isFinished, retakeToReview: finished }
  if (finished) await offline.deleteRetakeFinishedInSync(lessonId)
  return { hasOffline, isFinished }
}

/** The page at which the player opens; undefined leaves that to the player. */
export async function findStartPage(qx: Services, entry: Entry, continues: boolean) {
  const { lesson, access, hasOffline, canContinue } = entry
  if (!hasOffline && (!canContinue || lesson.timelimit)) return undefined
  if (!continues) return access.firstpageid
  if (!hasOffline) return access.lastpageseen
  const place = { lessonid: lesson.id, retake: access.attemptscount }
  const last = await qx.$qxaModLessonOffline.getLastAttempt(place)
  return last && (last.newpageid || last.pageid)
}
