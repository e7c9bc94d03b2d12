import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { siteTime } from '@/core/sites/time'
import { qxaModLessonTypeQuestion } from '../constants'
import type { Recorded } from '../engine/process-page'
import type { Submitted } from '../engine/types'
import { typedTexts } from '../rules'

export const qxaModLessonRetakesStore = 'qxa_mod_lesson_retakes'
export const qxaModLessonPageAttemptsStore = 'qxa_mod_lesson_page_attempts'
export const qxaModLessonRetakesFinishedSyncStore = 'qxa_mod_lesson_retakes_finished_sync'

export const retakesSchema: StoreSchema = {
  name: qxaModLessonRetakesStore,
  keyPath: 'lessonid',
  indexes: indexesOn('retake', 'lessonid', 'courseid', 'timemodified', 'finished'),
}

export const attemptsSchema: StoreSchema = {
  name: qxaModLessonPageAttemptsStore,
  keyPath: ['lessonid', 'retake', 'pageid', 'timemodified'],
  indexes: [
    ...indexesOn('lessonid', 'courseid', 'retake', 'pageid', 'type', 'timemodified'),
    { name: 'lessonAndPage', keyPath: ['lessonid', 'pageid'] },
    { name: 'lessonAndRetake', keyPath: ['lessonid', 'retake'] },
    { name: 'lessonAndRetakeAndType', keyPath: ['lessonid', 'retake', 'type'] },
    { name: 'lessonAndRetakeAndPage', keyPath: ['lessonid', 'retake', 'pageid'] },
  ],
}

export const finishedInSyncSchema: StoreSchema = {
  name: qxaModLessonRetakesFinishedSyncStore,
  keyPath: 'lessonid',
  indexes: indexesOn('retake', 'timefinished'),
  holdsNoWork: true,
}

export interface RetakeId {
  lessonid: number
  courseid: number
  retake: number
}

/** The end of a retake. Times are in seconds. */
export interface WaitingRetake extends RetakeId {
  finished: boolean
  outoftime?: boolean
  /**
   * The finish was sent and may have arrived. The record stays until the cached access information has the
   * next retake's number: otherwise offline play would be stored for the finished one, and discarded later.
   */
  unconfirmed?: boolean
  timemodified: number
}

/** An answer to a question page, or a button pressed on a content page. */
export interface WaitingAttempt extends RetakeId, Recorded {
  pageid: number
  type: number
  data: Submitted
  /**
   * How many attempts of the page the site had before it was sent this answer. If it has more now, the answer
   * has arrived.
   */
  sentAfter?: number
  timemodified: number
}

/** A retake that a synchronisation has finished. The index screen offers to review it. */
export interface FinishedInSync {
  lessonid: number
  retake: number
  pageid: number
  timefinished: number
}

/** Stores offline retakes and their page attempts until they have been sent. */
export class LessonOffline {
  readonly retakes: WaitingStore<WaitingRetake>
  readonly attempts: WaitingStore<WaitingAttempt>
  readonly finishedInSync: WaitingStore<FinishedInSync>

  constructor(private readonly qx: Services) {
    this.retakes = new WaitingStore(qx, retakesSchema)
    this.attempts = new WaitingStore(qx, attemptsSchema, {
      textsOf: ({ data }) => typedTexts(data),
    })
    this.finishedInSync = new WaitingStore(qx, finishedInSyncSchema)
  }

  async processPage(attempt: Omit<WaitingAttempt, 'timemodified'>, siteId?: string): Promise<void> {
    const earlier = await this.attempts.list({ lessonid: attempt.lessonid }, siteId)
    // The time orders the attempts and is part of their key, so it must grow even if the clock is set back.
    const times = earlier.map((each) => each.timemodified + 1)
    const timemodified = Math.max(await this.#now(siteId), ...times)
    await this.attempts.put({ ...attempt, timemodified }, siteId)
  }

  /** Call it before the latest answer to a page is sent. See `WaitingAttempt` for `sentAfter`. */
  async noteSending(lessonid: number, pageid: number, sentAfter?: number, siteId?: string) {
    const latest = await this.getLastAttempt({ lessonid, pageid }, siteId)
    if (latest) await this.attempts.noteAttempt(latest, { ...latest, sentAfter }, siteId)
  }

  /** Removes an answer that the site has just taken or refused. */
  async forgetAnswer(lessonid: number, pageid: number, siteId?: string): Promise<void> {
    for (const each of await this.attempts.list({ lessonid, pageid }, siteId))
      await this.attempts.remove(each, siteId)
  }

  /** Marks a retake as finished. One that is marked already stays as it is, such as after a restart. */
  async finishRetake(
    id: RetakeId,
    end: Pick<WaitingRetake, 'outoftime' | 'unconfirmed'>,
    siteId?: string,
  ) {
    // By lesson only: `id.retake` is one higher once the finish has reached the site.
    if (await this.hasFinishedRetake(id.lessonid, siteId)) return
    const timemodified = await this.#now(siteId)
    await this.retakes.put({ ...id, ...end, finished: true, timemodified }, siteId)
  }

  async deleteRetake(lessonid: number, siteId?: string): Promise<void> {
    const record = await this.retakes.find({ lessonid }, siteId)
    if (record) await this.retakes.remove(record, siteId)
  }

  hasFinishedRetake(lessonid: number, siteId?: string): Promise<boolean> {
    return this.retakes.has({ lessonid, finished: true }, siteId)
  }

  async hasOfflineData(lessonid: number, siteId?: string): Promise<boolean> {
    const isFinished = await this.hasFinishedRetake(lessonid, siteId)
    return isFinished || this.attempts.has({ lessonid }, siteId)
  }

  getLastQuestionPageAttempt(lessonid: number, retake: number, siteId?: string) {
    return this.getLastAttempt({ lessonid, retake, type: qxaModLessonTypeQuestion }, siteId)
  }

  async getLastAttempt(match: Partial<WaitingAttempt>, siteId?: string) {
    const attempts = await this.attempts.list(match, siteId)
    return attempts.sort((a, b) => a.timemodified - b.timemodified).at(-1)
  }

  async getAllLessonsWithData(siteId?: string): Promise<number[]> {
    const lists = await Promise.all([
      this.attempts.list({}, siteId),
      this.retakes.list({ finished: true }, siteId),
    ])
    return [...new Set(lists.flat().map(({ lessonid }) => lessonid))]
  }

  getRetakeFinishedInSync(lessonid: number): Promise<FinishedInSync | undefined> {
    return this.finishedInSync.find({ lessonid }).catch(ignore('read the retake to review'))
  }

  async deleteRetakeFinishedInSync(lessonid: number): Promise<void> {
    const record = await this.getRetakeFinishedInSync(lessonid)
    if (record)
      await this.finishedInSync.remove(record).catch(ignore('forget the retake to review'))
  }

  async #now(siteId?: string): Promise<number> {
    return siteTime(this.qx, await this.qx.$qxSitesManager.getSite(siteId))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModLessonOffline: LessonOffline
  }
}
