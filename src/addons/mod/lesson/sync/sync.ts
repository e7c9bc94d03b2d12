/*
 * Brings offline lesson work to the site without sending an answer or a finish twice when a reply
 * is lost. A run first finds out which retake the site is at, then sends the answers, and last the
 * finish. Before each call the stored record is marked, with a count for an answer and as
 * unconfirmed for a finish. The next run compares that mark with the site before it sends again.
 * Work for retakes that the site has already finished is dropped with a warning.
 */
import { ignore } from '@/kernel/log'
import type { RecordPlace } from '@/core/background/record-version'
import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { withUnsentText } from '@/core/text/markup'
import { isRefusal, lookUp, orNone, textOfFailure } from '@/core/util/failures'
import { promiseWorks } from '@/core/util/promises'
import { siteTime } from '@/core/sites/time'
import { qxaModLessonAutomSyncedEvent, qxaModLessonComponent } from '../constants'
import type { RetakeEnd } from '../engine/types'
import type { RetakeId, WaitingAttempt, WaitingRetake } from './offline'
import { gatherLessonPassword } from '../password'
import { needsOnlyPassword, reviewPageOf } from '../rules'
import { Tally } from '../tally'

export interface LessonItem {
  instance: number
  /** Set by the player, which shows the end of the retake itself. */
  isPlaying?: boolean
}

interface Finished {
  /** The site's report, if this run has finished the retake. */
  end?: RetakeEnd
}

/** The lesson as the site has it now. */
interface Target {
  run: SyncRun
  name: string
  /** The number of the site's current retake. Lower than the waiting one's if a teacher has deleted one. */
  currentRetake: number
  how: { siteId: string; password?: string }
}

/** Sends an offline retake: its page attempts in their order, then the finish. */
export class LessonSync extends ActivitySync<LessonItem, Finished> {
  override readonly component = qxaModLessonComponent
  protected override readonly moduleName = 'lesson'

  idOf({ instance }: LessonItem): number {
    return instance
  }

  /**
   * Answers are matched by their retake, but a finish by lesson alone, since its store keeps one
   * record for each lesson.
   */
  async hasDataToSync(lessonid: number, retake: number, siteId?: string): Promise<boolean> {
    const hasAttempts = await this.#offline.attempts.has({ lessonid, retake }, siteId)
    return hasAttempts || this.#offline.hasFinishedRetake(lessonid, siteId)
  }

  protected async waitingItems(siteId: string): Promise<LessonItem[]> {
    return (await this.#offline.getAllLessonsWithData(siteId)).map((instance) => ({ instance }))
  }

  /**
   * The order matters: a finish raises the site's retake number, and answers sent after it would
   * count as overtaken. If `#sendAttempts` rejects, the finish is not reached and waits with them.
   */
  protected async work(
    { instance: lessonid, isPlaying }: LessonItem,
    run: SyncRun,
    mayAsk: boolean,
  ) {
    const { attempts: pages, retakes } = this.#offline
    const attempts = await pages.list({ lessonid }, run.siteId)
    // Looked up here only if answers wait. The finish reuses the result, so a run enters the
    // lesson at most once.
    const target = attempts.length
      ? await this.#findTarget(attempts, pages.placeOf(attempts[0]), run, mayAsk)
      : undefined
    if (target) await this.#sendAttempts(attempts, target)

    const retake = await retakes.find({ lessonid, finished: true }, run.siteId)
    if (!retake) return {}
    // Before `#findTarget`, which fails once a lesson with a single attempt is finished.
    if (retake.unconfirmed && (await lookUp(this.#hasEnded(retake, run)))) {
      // The site has this finish already, and sending it again would finish a further retake.
      await run.sent(retakes, retake)
      return {}
    }
    const end = await this.#sendEnd(
      retake,
      target ?? (await this.#findTarget([retake], retakes.placeOf(retake), run, mayAsk)),
    )
    // There is no `end` to review if the finish was overtaken, refused or could not be noted.
    if (end && !isPlaying) await this.#setRetakeFinishedInSync(retake, end, run.siteId)
    return { end }
  }

  /** Caches what offline play needs of the retake. */
  protected override async readAgain({ instance }: LessonItem, siteId: string) {
    const lessons = this.qx.$qxaModLesson
    const { attemptscount } = await lessons.getAccessInformation(instance, { siteId })
    await lessons.getRetakeOnline(instance, attemptscount, { siteId })
  }

  protected announce({ instance }: LessonItem, { siteId, warnings }: Synced<Finished>) {
    const data = { siteid: siteId, lessonid: instance, warnings }
    this.qx.$qxEvents.trigger(qxaModLessonAutomSyncedEvent, data)
  }

  /**
   * Enters the lesson to learn its current retake and password. `work` must not be empty, as its
   * first entry names the lesson. If entering fails, the access information decides: finished
   * retakes go on without a password, a reason given by the site holds the work back, and
   * otherwise the first failure is passed on.
   */
  async #findTarget(
    work: RetakeId[],
    waiting: RecordPlace,
    run: SyncRun,
    mayAsk: boolean,
  ): Promise<Target> {
    if (!this.qx.$qxApp.isOnline()) return Promise.reject()
    const { siteId } = run
    const [{ lessonid, courseid }] = work
    const { $qxaModLesson: lessons } = this.qx
    const reading = lessons.getLessonById(courseid, lessonid, { siteId })
    const { name } = await orNone<{ name: string }>(reading, { name: '' })
    const how = { siteId, cache: 'never' } as const
    const entering = gatherLessonPassword(this.qx, { id: lessonid, name }, how, mayAsk)
    const { accessinfo, password } = await entering.catch(async (failure) => {
      const reading = lessons.getAccessInformation(lessonid, how)
      const access = await this.findActivity(reading, run, courseid, waiting)
      // Work for finished retakes is given up without entering the lesson, which may allow no further retake.
      if (work.every(({ retake }) => retake < access.attemptscount))
        return { accessinfo: access, password: undefined }
      // A password is missing only if none is stored and nobody can be asked. Otherwise something else has
      // failed, since a stored password is deleted when the site refuses it.
      const hasPassword =
        mayAsk || (await lessons.getStoredPassword(lessonid, siteId)) !== undefined
      const mayEnter = needsOnlyPassword(access) && hasPassword
      const reason = mayEnter ? undefined : access.preventaccessreasons?.[0]
      return reason
        ? this.holdBack(reason.message, run, courseid, waiting)
        : Promise.reject(failure)
    })
    return { run, name, currentRetake: accessinfo.attemptscount, how: { siteId, password } }
  }

  async #sendAttempts(attempts: WaitingAttempt[], target: Target) {
    const { run, currentRetake } = target
    const store = this.#offline.attempts
    // If the site is at retake 2, answers for 0 and 1 are overtaken. Those for 2 are sent, and so
    // are those for 3, which go into the site's current retake.
    const overtaken = attempts.filter(({ retake }) => retake < currentRetake)
    if (overtaken.length) {
      const texts = overtaken.flatMap((each) => store.textsOf(each))
      await this.#warnOvertaken(target, texts)
    }
    // Removed only after the warning, which quotes the typed texts. If the warning fails, the
    // records are still there.
    for (const each of overtaken) await store.removeUnchanged(each, run.siteId)
    const current = attempts.filter((each) => !overtaken.includes(each))
    if (!current.length) return
    // A noted count means that an earlier run may have sent the answer, so the site's count is
    // needed to tell whether it arrived.
    const isSent = current.some(({ sentAfter }) => sentAfter !== undefined)
    const { lessonid } = current[0]
    const tally = await Tally.read(this.qx, lessonid, currentRetake, run.siteId, isSent)
    // Later attempts of a failed page wait: they would raise the count that tells whether it has arrived.
    const failedPages = new Set<number>()
    for (const attempt of current.sort((a, b) => a.timemodified - b.timemodified)) {
      if (failedPages.has(attempt.pageid)) continue
      await this.#sendAttempt(attempt, tally, target).catch((error) => {
        ignore('send a page')(error)
        failedPages.add(attempt.pageid)
      })
    }
    if (failedPages.size) return Promise.reject()
  }

  /**
   * Suppose the site has 2 attempts of the page. The record is noted with `sentAfter` 2, and the
   * reply gets lost. The next run counts 3, which is more than 2, and treats the answer as sent
   * without another call.
   */
  async #sendAttempt(attempt: WaitingAttempt, tally: Tally, { run, name, how }: Target) {
    const store = this.#offline.attempts
    // No count exceeds `Infinity`, so an answer that was never sent is not mistaken for one that
    // has arrived.
    const { lessonid, pageid, data, sentAfter = Infinity } = attempt
    if (tally.of(pageid) > sentAfter) return run.sent(store, attempt)
    const noted = { ...attempt, sentAfter: tally.of(pageid) }
    // The count must be stored before the call, or a lost reply could not be recognised later.
    // Without it nothing is sent.
    if (!(await store.noteAttempt(attempt, noted, run.siteId))) return Promise.reject()
    try {
      const result = await this.qx.$qxaModLesson.processPageOnline(lessonid, pageid, data, how)
      // Keeps the tally in step with the site for later answers to the same page: after one sent
      // at 0, the next is noted with 1. Without an answer no attempt is added.
      if (!result.noanswer) tally.add(pageid)
    } catch (error) {
      // Only a refusal gives the answer up, with a warning. After other failures the noted record
      // stays for the next run.
      if (!isRefusal(error)) throw error
      return run.discard(store, noted, this.deletedWarning(name, textOfFailure(error)))
    }
    return run.sent(store, noted)
  }

  async #sendEnd(retake: WaitingRetake, target: Target): Promise<RetakeEnd | undefined> {
    const { run, name, how, currentRetake } = target
    const store = this.#offline.retakes
    if (retake.retake < currentRetake) {
      await this.#warnOvertaken(target)
      await store.removeUnchanged(retake, run.siteId)
      return undefined
    }
    // Takes the site's number: a waiting retake 3 is noted as 2 if the site is at 2, so that a
    // later run asks about the one it finished.
    const noted = { ...retake, retake: currentRetake, unconfirmed: true }
    if (!(await store.noteAttempt(retake, noted, run.siteId))) return undefined
    try {
      const end = await this.qx.$qxaModLesson.finishRetakeOnline(
        retake.lessonid,
        !!retake.outoftime,
        how,
      )
      run.changed()
      // Without confirmation the record stays marked as unconfirmed, and the next run asks the
      // site first. The caller gets `end` in both cases.
      if (await promiseWorks(this.#hasEnded(retake, run))) await run.sent(store, noted)
      return end
    } catch (error) {
      if (!isRefusal(error)) throw error
      await run.discard(store, noted, this.deletedWarning(name, textOfFailure(error)))
      return undefined
    }
  }

  /**
   * Rejects when offline instead of answering false, which would mean that the finish has not
   * arrived.
   */
  async #hasEnded({ lessonid, retake }: RetakeId, { siteId }: SyncRun): Promise<boolean> {
    if (!this.qx.$qxApp.isOnline()) return Promise.reject()
    return this.qx.$qxaModLesson.hasRetakeEnded(lessonid, retake, siteId)
  }

  /**
   * Stores nothing if the report names no page to review. A failure to store is only logged, since
   * the finish itself has gone through.
   */
  async #setRetakeFinishedInSync({ lessonid, retake }: RetakeId, end: RetakeEnd, siteId: string) {
    const pageid = reviewPageOf(end)
    if (!pageid) return
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const record = { lessonid, retake, pageid, timefinished: siteTime(this.qx, site) }
    await this.#offline.finishedInSync.put(record, siteId).catch(ignore('offer the review'))
  }

  #warnOvertaken({ run, name }: Target, texts: unknown[] = []): Promise<void> {
    const reason = this.qx.$qxLang.instant('qxa.mod_lesson.warningretakefinished')
    return run.warn(withUnsentText(this.deletedWarning(name, reason), ...texts))
  }

  get #offline() {
    return this.qx.$qxaModLessonOffline
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModLessonSync: LessonSync
  }
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModLessonAutomSyncedEvent]: { siteid: string; lessonid: number; warnings: string[] }
  }
}
