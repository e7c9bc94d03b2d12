/*
 * Plays a retake on the device, from cached lesson data and the attempts stored there. `open`
 * loads the pages and jumps once into a `Setting`, which the engine functions then share. Showing
 * a page, processing an answer and finishing each combine that setting with the attempts, which
 * are read afresh from the site's data and the device's store. An answer or a finish is stored
 * before any figure is calculated, so the figures include it and their failure cannot undo it.
 */
import type { Services } from '@/kernel/services'
import { forDisplay } from '@/core/util/failures'
import { LESSON_PAGE_BRANCHTABLE, qxaModLessonTypeStructure } from '../constants'
import { describeEnd } from '../engine/end'
import { emptyGrade, lessonGrade } from '../engine/grade'
import {
  getOngoingScoreMessage,
  getPageProcessMessages,
  getPageViewMessages,
} from '../engine/messages'
import { calculateProgress, createPagesIndex, withoutSeen } from '../engine/pages'
import { processPage } from '../engine/process-page'
import type { Attempt, Grade, RetakeEnd, Setting, Submitted } from '../engine/types'
import type { LessonCall } from '../lesson'
import type { RetakeId } from '../sync/offline'
import { isQuestionPage } from '../rules'
import type {
  AccessInformation,
  Figures,
  LessonRecord,
  Page,
  PageData,
  ProcessResult,
} from '../wire'

export type ShownPage = PageData & { page: Page }

export interface Play {
  lesson: LessonRecord
  access: AccessInformation
  courseId: number
  siteId?: string
  password?: string
  /**
   * In review no ongoing score is told, and the progress counts as 100.
   */
  review: boolean
}

/** Does the site's work on the device: feeds the engine from the cache, and stores what it decides. */
export class OfflineRetake {
  /**
   * Private, because the setting needs data that has to be awaited first; `open` does that.
   */
  private constructor(
    private readonly qx: Services,
    private readonly setting: Setting,
    private readonly id: RetakeId,
    private readonly how: LessonCall,
  ) {}

  static async open(qx: Services, { lesson, access, courseId, siteId, password, review }: Play) {
    // Cached data of any age will do, since the retake has to go on when the site cannot be
    // reached.
    const how: LessonCall = { siteId, password, review, cache: 'any-age' }
    const [entries, jumps] = await Promise.all([
      qx.$qxaModLesson.getPages(lesson.id, how),
      qx.$qxaModLesson.getPagesPossibleJumps(lesson.id, how),
    ])
    const text = (name: string, $a?: unknown) =>
      qx.$qxLang.instant(`qxa.mod_lesson.${name}`, { $a })
    const setting = { lesson, access, review, pages: createPagesIndex(entries), jumps, text }
    // Identifies the retake in both stores. Its number is the user's count of attempts, so with
    // two attempts made this is retake 2, counted from 0.
    const id = { lessonid: lesson.id, courseid: courseId, retake: access.attemptscount }
    return new OfflineRetake(qx, setting, id, how)
  }

  async getPageData(pageId: number): Promise<PageData> {
    const { lesson, access } = this.setting
    const data = await this.qx.$qxaModLesson.getPageData(lesson.id, pageId, this.how)
    if (!data.page) return data
    // The grade is worked out for the messages only on a content page of a lesson that asks for a
    // minimum of questions, and not for someone who manages the lesson.
    const tellsGrade =
      !access.canmanage && !!lesson.minquestions && data.page.qtype === LESSON_PAGE_BRANCHTABLE
    const grade = tellsGrade ? await forDisplay('grade the retake', this.#grade()) : undefined
    const messages = getPageViewMessages(this.setting, grade)
    // The order matters: the figures and messages calculated here replace those in the cached page
    // data.
    return { ...data, ...(await this.#calculateOfflineData()), messages }
  }

  async processPage(
    { page, answers = [], displaymenu }: ShownPage,
    data: Submitted,
  ): Promise<ProcessResult> {
    // Read before the new attempt is stored, so `earlier.length` does not count it: a first answer
    // passes 0, a third one 2.
    const earlier = (await this.#attempts()).filter(({ pageid }) => pageid === page.id)
    const { pages, jumps } = this.setting
    // The current page may have no stored attempt yet, so it is added by hand. With pages 4 and 9
    // seen, answering page 12 gives 12, 4, 9.
    const seenIds = [page.id, ...(await this.#seenPageIds())]
    // The narrowed jumps go into a copy for this one step, as the shared setting must keep them
    // all for later steps.
    const setting = { ...this.setting, jumps: withoutSeen(pages, jumps, page, seenIds) }
    const { result, record } = processPage(setting, { page, answers }, data, earlier.length)
    // The engine may decide that there is nothing to record, and then nothing is stored.
    if (record) {
      const attempt = { ...this.id, ...record, pageid: page.id, type: page.type, data }
      // Must be awaited, since `#calculateOfflineData` below reads the store again and would
      // otherwise miss this answer.
      await this.qx.$qxaModLessonOffline.processPage(attempt, this.how.siteId)
    }
    const messages = getPageProcessMessages(this.setting, result)
    return {
      ...result,
      displaymenu,
      messages,
      ...(await this.#calculateOfflineData()),
    }
  }

  async finishRetake(outoftime: boolean): Promise<RetakeEnd> {
    // The only step here whose failure rejects by design; once it is stored, a missing grade falls
    // back to `emptyGrade`.
    await this.qx.$qxaModLessonOffline.finishRetake(this.id, { outoftime }, this.how.siteId)
    const grade = await forDisplay('grade the retake', this.#grade())
    const progress = await forDisplay('calculate the progress', this.#progress())
    return describeEnd(this.setting, grade ?? emptyGrade, progress, outoftime)
  }

  /**
   * The score and progress, if they can be calculated. Never rejects: the answer is stored by now, and a
   * failure would make it look lost.
   */
  async #calculateOfflineData(): Promise<Figures> {
    const { lesson, access, review } = this.setting
    const reviewmode = review || access.reviewmode
    const isStudent = !access.canmanage
    // Both figures are meant for students, and each depends on its lesson setting. The score is
    // also left out in review. Skipped figures cost no reading of attempts.
    const [grade, progress] = await Promise.all([
      isStudent && lesson.ongoing && !reviewmode
        ? forDisplay('grade the retake', this.#grade())
        : undefined,
      isStudent && lesson.progressbar
        ? forDisplay('calculate the progress', this.#progress())
        : undefined,
    ])
    return {
      reviewmode,
      progress,
      ongoingscore: grade ? getOngoingScoreMessage(this.setting, grade) : '',
    }
  }

  async #grade(): Promise<Grade> {
    const attempts = await this.#attempts()
    const readAnswers = async (pageId: number) => {
      const { answers = [] } = await this.qx.$qxaModLesson.getPageData(
        this.id.lessonid,
        pageId,
        this.how,
      )
      return [pageId, answers] as const
    }
    // A page may have several attempts, but its answers are read once: attempts on pages 4, 4 and
    // 9 lead to two reads.
    const pageIds = new Set(attempts.map(({ pageid }) => pageid))
    const answers = await Promise.all([...pageIds].map(readAnswers))
    return lessonGrade(this.setting, attempts, new Map(answers))
  }

  async #progress(): Promise<number> {
    const { pages, access, review } = this.setting
    return review ? 100 : calculateProgress(pages, access.firstpageid, await this.#seenPageIds())
  }

  /** The pages that the user has seen in this retake, on the site and on the device. */
  async #seenPageIds(): Promise<number[]> {
    const { lessonid, retake } = this.id
    const { $qxaModLesson: lessons, $qxaModLessonOffline: offline } = this.qx
    // Question pages come from the attempts, content pages from the site's views and from the
    // device's records of the structure type.
    const seen = await Promise.all([
      this.#attempts(),
      this.#readOnSite(lessons.getContentPagesViewedOnline(lessonid, retake, this.how)),
      offline.attempts.list({ lessonid, retake, type: qxaModLessonTypeStructure }, this.how.siteId),
    ])
    // A page that was seen more than once also appears more than once.
    return seen.flat().map(({ pageid }) => pageid)
  }

  /** Reads what the site has of the retake, or goes on without it: the site judges every answer again. */
  async #readOnSite<T>(reading: Promise<T[]>): Promise<T[]> {
    // Without a connection the reading is returned as it is, so its failure reaches the caller.
    // With one, a silent site counts as having no records.
    if (!this.qx.$qxApp.isOnline()) return reading
    const site = await this.qx.$qxSitesManager.getSite(this.how.siteId)
    return (await site.unlessSilent(reading))?.data ?? []
  }

  /** The retake's question attempts: those on the site, then those on the device, each oldest first. */
  async #attempts(): Promise<Attempt[]> {
    const { lessonid, retake } = this.id
    const [online, offline] = await Promise.all([
      this.#readOnSite(
        this.qx.$qxaModLesson.getQuestionsAttemptsOnline(lessonid, retake, this.how),
      ),
      this.qx.$qxaModLessonOffline.attempts.list({ lessonid, retake }, this.how.siteId),
    ])
    // An attempt may have reached the site although it is still stored here. `sentAfter` is
    // compared with the site's present count for the page: with a `sentAfter` of 1, the attempt is
    // kept while the site has one and dropped once it has two, so it is not counted twice. Without
    // `sentAfter` the limit is infinite, and the attempt is kept.
    const countOnSite = (pageId: number) => online.filter(({ pageid }) => pageid === pageId).length
    const waiting = offline.filter(
      ({ type, pageid, sentAfter = Infinity }) =>
        isQuestionPage(type) && !(countOnSite(pageid) > sentAfter),
    )
    // Brings both sources into one shape for the engine: the site's `correct` becomes a boolean,
    // and the device's `userAnswer` is also given as `useranswer`. `toSorted` leaves the list that
    // was read as it is.
    return [
      ...online
        .toSorted((a, b) => a.timeseen - b.timeseen)
        .map((each) => ({ ...each, correct: !!each.correct })),
      ...waiting.map((each) => ({ ...each, useranswer: each.userAnswer })),
    ]
  }
}
