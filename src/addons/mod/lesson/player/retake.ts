import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreDontShowError } from '@/core/constants'
import { getExtensionType, guessExtensionFromUrl } from '@/core/files/mime'
import { noteSiteTime, siteTime } from '@/core/sites/time'
import { forDisplay, isRefusal, lookUp } from '@/core/util/failures'
import { extractDownloadableFilesFromHtmlAsFakeFileObjects } from '@/core/util/html'
import { promiseWorks, within } from '@/core/util/promises'
import { LESSON_EOL, qxaModLessonComponent } from '../constants'
import type { RetakeEnd, Submitted } from '../engine/types'
import {
  currentTimerOf,
  isLessonOffline,
  isQuestionPage,
  leftDuringTimed,
  needsOnlyPassword,
} from '../rules'
import { Tally } from '../tally'
import type { Message, Page, PageData, ProcessResult, Timer } from '../wire'
import type { RetakeId, WaitingRetake } from '../sync/offline'
import { Connection } from './connection'
import { OfflineRetake, type Play, type ShownPage } from './offline-retake'

/** The player's parameters, without the password: they can end up in stored redirect data. */
export interface PlayerParams {
  courseid: number
  lessonid: number
  pageid?: number
  review?: boolean
  /** The retake to review or to continue; none for a new one. */
  retake?: number
}

/** Milliseconds after which the player goes on without the latest time limit, or the first page's files. */
const [limitTimeout, fileTimeout] = [5000, 30_000]

const describe = (page: Page, data: Submitted) => JSON.stringify([page.id, data])

/** One retake, played on the site while that can be reached, and else on the device. */
export class Retake {
  /** How often the site has counted each page of the retake; read while the first page loads. */
  #tally?: Promise<Tally>
  /** The last page sent, if its reply was lost, and its count on the site before (see `Tally`). */
  #unconfirmed?: { submitted: string; sentAfter?: number }
  /** Whether the player is still open, and can show a refusal. */
  #isOpen = () => true
  /** The launch of a timed retake, by `performance.now()`, and how many timers the site had before it. */
  #launched?: { time: number; timerCount: number }
  /** When the site has started the timer, in seconds. */
  #startTime?: number

  private constructor(
    private readonly qx: Services,
    readonly play: Play,
    private readonly connection: Connection,
    /** The retake to continue has ended or gone on meanwhile, such as by a synchronisation. */
    readonly hasMovedOn: boolean,
  ) {}

  static async open(qx: Services, { courseid, lessonid, review = false, retake }: PlayerParams) {
    const lessons = qx.$qxaModLesson
    const siteId = qx.$qxSite.getId()
    const listed = await lessons.getLessonById(courseid, lessonid)
    const mayFallBack = isLessonOffline(listed) && !review
    const hasWaiting = await qx.$qxaModLessonOffline.hasOfflineData(lessonid)
    // A lesson without offline attempts goes on only once the site has every waiting answer.
    const sendsFirst = hasWaiting && !mayFallBack && !review
    if (sendsFirst) {
      const how = { siteId, mayAsk: true, ignoreBlock: true }
      await qx.$qxaModLessonSync.sync({ instance: lessonid }, how)
    }
    const isOffline = mayFallBack && (hasWaiting || !qx.$qxApp.isOnline())
    const connection = new Connection(qx.$qxSite, isOffline, mayFallBack)

    const access = await connection.read((how) => lessons.getAccessInformation(lessonid, how))
    const password = needsOnlyPassword(access)
      ? await lessons.getStoredPassword(lessonid)
      : undefined
    const isOther = !review && retake !== undefined && retake !== access.attemptscount
    const hasMovedOn = sendsFirst || isOther
    const reason = hasMovedOn ? undefined : access.preventaccessreasons?.[0]
    if (reason && password === undefined) return Promise.reject(reason.message)
    if (review && retake !== access.attemptscount - 1) {
      return qx.$qxLang.translateAndReject('qxa.mod_lesson.errorreviewretakenotlast')
    }
    const lesson = reason
      ? await connection.read((how) =>
          lessons.getLessonWithPassword(lessonid, { ...how, password }),
        )
      : listed
    return new Retake(
      qx,
      { lesson, access, courseId: courseid, siteId, password, review },
      connection,
      hasMovedOn,
    )
  }

  /** Begins the retake, and resolves with its first page. Does nothing on the site once `isOpen` is false. */
  async launch(
    asked?: number,
    isOpen = () => true,
  ): Promise<{ pageId: number; messages?: Message[] }> {
    this.#isOpen = isOpen
    const { lesson, access, review } = this.play
    // Another device may have begun the retake since this user was asked where to begin: goes on from there.
    const isBegun = leftDuringTimed(access) && !lesson.timelimit
    const pageId = asked || (isBegun ? access.lastpageseen : undefined)
    const start = { pageId: pageId || access.firstpageid }
    // There is nothing to launch for a review, or if only the end is left.
    if (review || pageId === LESSON_EOL) return start
    if (this.connection.isOffline) {
      if (await this.#isFinishedOffline()) return { pageId: LESSON_EOL }
      if (await this.#mayBeginOffline()) return start
      if (!this.qx.$qxApp.isOnline())
        return this.qx.$qxLang.translateAndReject('qxa.mod_lesson.errorstarttimedoffline')
      // Tries the site again, which may only be slow: nothing else can start the clock of a timed retake.
      this.connection.isOffline = false
      this.play.access = await this.#lessons.getAccessInformation(lesson.id, this.#how)
    }
    if (this.isTimed) {
      const [timers] = await Promise.all([
        this.#readTimers().catch(ignore('read the timers')),
        within(fileTimeout, this.#getFilesOf(start.pageId).catch(ignore('get the first files'))),
      ])
      if (timers) this.#launched = { time: performance.now(), timerCount: timers.length }
    }
    if (!isOpen()) return Promise.reject(qxCoreDontShowError)
    const { messages } = await this.#lessons.launchRetake(lesson.id, pageId, this.#how)
    this.#countBefore().catch(ignore('count the attempts'))
    return { ...start, messages }
  }

  /** Gets a page's pictures before the clock runs. Videos can play while they load. */
  async #getFilesOf(pageId: number): Promise<void> {
    const { lesson, siteId = '', password } = this.play
    const { pagecontent } = await this.#lessons.getPageData(lesson.id, pageId, { siteId, password })
    const files = extractDownloadableFilesFromHtmlAsFakeFileObjects(pagecontent ?? '').filter(
      ({ fileurl }) => getExtensionType(guessExtensionFromUrl(fileurl)) === 'image',
    )
    const owner = [qxaModLessonComponent, lesson.coursemodule] as const
    await this.qx.$qxFilepool.downloadOrPrefetchFiles(siteId, files, false, false, ...owner)
  }

  /** When the time is up, in seconds; undefined without a limit or a timer. */
  get endTime(): number | undefined {
    const { timelimit = 0 } = this.play.lesson
    return this.isTimed && this.#startTime ? this.#startTime + timelimit : undefined
  }

  async readEndTime(): Promise<number | undefined> {
    if (!this.isTimed) return undefined
    const { access } = this.play
    const reading = this.connection.read(
      async () => this.#startOfLast(await this.#readTimers()),
      async () => {
        const timers = (await forDisplay('read the timers', this.#readTimers())) ?? []
        return currentTimerOf(timers, access)?.starttime ?? this.#launchTime
      },
    )
    const [start] = await Promise.all([reading, this.renewTimeLimit()])
    this.#startTime = start
    return this.endTime
  }

  /**
   * Asks the site for the time limit, which a teacher may change during the retake. If it does not answer
   * soon, the known one counts.
   */
  async renewTimeLimit(): Promise<void> {
    const { courseId, lesson, siteId, password } = this.play
    const how = { siteId, password, cache: 'fallback' } as const
    const reading =
      password === undefined
        ? this.#lessons.getLessonById(courseId, lesson.id, how)
        : this.#lessons.getLessonWithPassword(lesson.id, how)
    const renewed = await within(limitTimeout, reading.catch(ignore('read the time limit')))
    const { timelimit = lesson.timelimit } = renewed ?? {}
    this.play.lesson = { ...lesson, timelimit }
  }

  /**
   * When the last timer has started. One that this launch has started counts from the launch at the earliest:
   * if the device takes the site's clock to be ahead, the user would otherwise lose time.
   */
  #startOfLast(timers: Timer[]): number | undefined {
    const start = timers.at(-1)?.starttime
    if (!start || !this.#launched || timers.length <= this.#launched.timerCount) return start
    noteSiteTime(this.qx, start, this.#launched.time)
    return Math.max(start, this.#launchTime ?? 0)
  }

  /** When this device has launched the retake, in seconds by the site's clock. */
  get #launchTime(): number | undefined {
    if (!this.#launched) return undefined
    return siteTime(this.qx) - Math.ceil((performance.now() - this.#launched.time) / 1000)
  }

  #readTimers(): Promise<Timer[]> {
    return this.#lessons.getTimers(this.play.lesson.id, this.#how)
  }

  get isTimed(): boolean {
    const { lesson, access } = this.play
    return !!lesson.timelimit && !access.canmanage
  }

  async readPages(): Promise<Page[]> {
    // The pages come from the cache, since the download has just read them.
    const how = { ...this.#how, cache: undefined }
    return (await this.#lessons.getPages(this.play.lesson.id, how)).map(({ page }) => page)
  }

  getPageData(pageId: number): Promise<PageData> {
    return this.connection.read(
      () => this.#lessons.getPageData(this.play.lesson.id, pageId, this.#how),
      async () => (await this.#onDevice()).getPageData(pageId),
    )
  }

  processPage(shown: ShownPage, data: Submitted): Promise<ProcessResult> {
    let kept: Promise<ProcessResult> | undefined
    const keep = () => (kept ??= this.#onDevice().then((device) => device.processPage(shown, data)))
    return this.connection.write(
      (hasLeft) => this.#inTurn(() => this.#processOnline(shown.page, data, keep, hasLeft)),
      keep,
    )
  }

  /** Ends the retake. Resolves with nothing if it had ended on the site already: there is no report then. */
  async finish(outOfTime: boolean): Promise<RetakeEnd | undefined> {
    const { lesson, siteId, review } = this.play
    const { isOffline } = this.connection
    const { attempts } = this.qx.$qxaModLessonOffline
    const hasWaiting = async () => !review && attempts.has({ lessonid: lesson.id }, siteId)
    if (this.qx.$qxApp.isOnline() && (isOffline || (await hasWaiting()))) {
      // Sending the answers can take long, and the end must outlast a restart meanwhile.
      if (isOffline) await this.#keepEnd({ outoftime: outOfTime })
      // On a silent site the end waits on the device.
      const inTime = await this.qx.$qxSite.unlessSilent(this.#synchronise())
      const { end, isOver } = inTime?.data ?? {}
      if (isOver) return end
      // Does not end the retake while an answer is missing on the site, which would then refuse the answer.
      if (!isOffline && (await hasWaiting()))
        return this.qx.$qxLang.translateAndReject('qx.core.serverconnection')
    }
    return this.connection.write(
      (hasLeft) => this.#inTurn(() => this.#finishOnline(outOfTime, hasLeft)),
      async () => (await this.#onDevice()).finishRetake(outOfTime),
    )
  }

  startReview() {
    this.play.review = true
    this.connection.isOffline = false
    this.connection.mayFallBack = false
  }

  /** Sends an answer. Until the site has replied, the device has it, too, so that it outlasts a restart. */
  async #processOnline(
    page: Page,
    data: Submitted,
    keep: () => Promise<unknown>,
    hasLeft: () => boolean,
  ): Promise<ProcessResult> {
    const { lesson, access, siteId, review } = this.play
    const forget = async () =>
      !review &&
      !hasLeft() &&
      this.qx.$qxaModLessonOffline
        .forgetAnswer(lesson.id, page.id, siteId)
        .catch(ignore('forget the answer'))
    const keeping = this.connection.mayFallBack ? keep() : this.#keepUnjudged(page, data)
    await keeping.catch(ignore('keep the answer'))
    const recovered = await this.#recover(page, data)
    if (recovered) {
      await forget()
      return recovered
    }
    const tally = review ? undefined : await this.#countBefore()
    if (hasLeft()) return Promise.reject()
    // Notes no count while offline: the answer cannot arrive, and if the count grows, that is due to
    // another device.
    const sentAfter = this.qx.$qxApp.isOnline() ? tally?.of(page.id) : undefined
    this.#unconfirmed = { submitted: describe(page, data), sentAfter }
    await this.qx.$qxaModLessonOffline
      .noteSending(lesson.id, page.id, sentAfter, siteId)
      .catch(ignore('note that the answer is sent'))
    const [result] = await Promise.all([
      this.#lessons.processPageOnline(lesson.id, page.id, data, this.#how),
      within(
        limitTimeout,
        this.#noteNewRetake().catch(ignore('look for an end on another device')),
      ),
    ]).catch(async (failure) => {
      // If the player is closed, the answer stays: the next synchronisation is refused, too, and warns of it.
      if (isRefusal(failure) && this.#isOpen()) await forget()
      throw failure
    })
    await forget()
    if (hasLeft()) return result
    this.#unconfirmed = undefined
    if (!result.noanswer) tally?.add(page.id)
    if (!this.connection.mayFallBack) return result
    // Keeps the cache current, for when the retake has to go on offline.
    const reading = [lesson.id, access.attemptscount, this.#how] as const
    const refresh = isQuestionPage(page.type)
      ? this.#lessons.getQuestionsAttemptsOnline(...reading)
      : this.#lessons.getContentPagesViewedOnline(...reading)
    refresh.catch(ignore('refresh the attempts'))
    return result
  }

  /** Stores an answer unjudged. Without offline attempts, the device lacks the lesson's pages and jumps. */
  async #keepUnjudged(page: Page, data: Submitted): Promise<void> {
    const { lesson, access, siteId, review } = this.play
    if (review || access.canmanage) return
    // A changed answer takes the place of the one that has failed.
    await this.qx.$qxaModLessonOffline.forgetAnswer(lesson.id, page.id, siteId)
    const verdict = { newpageid: page.id, answerid: 0, correct: false, userAnswer: undefined }
    const sent = { pageid: page.id, type: page.type, data, sentAfter: this.#sentAfter(page, data) }
    await this.qx.$qxaModLessonOffline.processPage({ ...this.#id, ...verdict, ...sent }, siteId)
  }

  /** If the retake was ended on another device, tells the user, and goes on with the next one. */
  async #noteNewRetake() {
    const { lesson, access, siteId, review } = this.play
    if (review || !(await this.#lessons.hasRetakeEnded(lesson.id, access.attemptscount, siteId)))
      return
    this.play.access = await this.#lessons.getAccessInformation(lesson.id, { siteId })
    this.#tally = undefined
    this.qx.$qxUtil.showModal('qx.core.notice', 'qxa.mod_lesson.retakeendedelsewhere')
  }

  /** If the site has counted this answer, and only its reply was lost, resolves with the next page. */
  async #recover(page: Page, data: Submitted): Promise<ProcessResult | undefined> {
    if (!this.#unconfirmed || this.play.review) return undefined
    const tally = await this.#readTally()
    this.#tally = Promise.resolve(tally)
    const hasArrived = tally.of(page.id) > (this.#sentAfter(page, data) ?? Infinity)
    if (!hasArrived) return undefined
    const { lastpageseen } = await this.#lessons.getAccessInformation(
      this.play.lesson.id,
      this.#how,
    )
    this.#unconfirmed = undefined
    return { newpageid: lastpageseen || page.id, inmediatejump: true }
  }

  /** The site's count for the page before it was first sent this answer, if the reply was lost. */
  #sentAfter(page: Page, data: Submitted): number | undefined {
    const sent = this.#unconfirmed
    return sent?.submitted === describe(page, data) ? sent.sentAfter : undefined
  }

  /**
   * What the site has counted before an answer is sent. If it cannot be reached, the answer waits: without the
   * count, an answer whose reply is lost would be sent and counted twice.
   */
  #countBefore(): Promise<Tally> {
    this.#tally ??= this.#readTally(false).catch((failure) => {
      this.#tally = undefined
      throw failure
    })
    return this.#tally
  }

  #readTally(isSent = true): Promise<Tally> {
    const { lesson, access, siteId } = this.play
    return Tally.read(this.qx, lesson.id, access.attemptscount, siteId, isSent)
  }

  /**
   * Ends the retake on the site, unless that has happened already, by an earlier try or on another device: a
   * second end would finish a new, empty retake.
   */
  async #finishOnline(outoftime: boolean, hasLeft: () => boolean): Promise<RetakeEnd | undefined> {
    const { $qxaModLessonOffline: offline } = this.qx
    const { lesson, access, siteId, review } = this.play
    const hasEnded = () => this.#lessons.hasRetakeEnded(lesson.id, access.attemptscount, siteId)
    const isOver = !review && (await lookUp(hasEnded()))
    // The device has the end by now, and the next synchronisation sends it.
    if (hasLeft()) return Promise.reject()
    if (isOver) {
      this.qx.$qxUtil.showModal('qx.core.notice', 'qxa.mod_lesson.warningretakefinished')
      return undefined
    }

    const isNoted = this.connection.mayFallBack
    const forget = async () =>
      !hasLeft() && offline.deleteRetake(lesson.id, siteId).catch(ignore('forget the end'))
    if (isNoted) await this.#keepEnd({ outoftime, unconfirmed: true })
    try {
      const end = await this.#lessons.finishRetakeOnline(lesson.id, outoftime, this.#how)
      if (isNoted && (await promiseWorks(hasEnded()))) await forget()
      return end
    } catch (error) {
      if (isNoted && isRefusal(error)) await forget()
      throw error
    }
  }

  /** Sends while no synchronisation runs: one can start when the user leaves, and would send the same. */
  #inTurn<T>(send: () => Promise<T>): Promise<T> {
    return this.qx.$qxaModLessonSync.inTurn(this.play.lesson.id, this.play.siteId, send)
  }

  /** Stores that the user has ended the retake. Goes on if that fails, as on a full disk. */
  async #keepEnd(end: Pick<WaitingRetake, 'outoftime' | 'unconfirmed'>) {
    await this.qx.$qxaModLessonOffline
      .finishRetake(this.#id, end, this.play.siteId)
      .catch(ignore('keep the end'))
  }

  /** Sends what waits. After a failure the retake stays on the device, and nothing is shown. */
  async #synchronise(): Promise<{ end?: RetakeEnd; isOver?: boolean }> {
    const { $qxaModLessonSync: sync } = this.qx
    const { lesson, siteId } = this.play
    const wasFinished = await this.#isFinishedOffline()
    const how = { siteId, mayAsk: true, ignoreBlock: true }
    let end: RetakeEnd | undefined
    try {
      ;({ end } = await sync.sync({ instance: lesson.id, isPlaying: true }, how))
    } catch (failure) {
      logFailure('Could not synchronise the lesson', failure)
      return {}
    }
    this.#tally = undefined
    this.#unconfirmed = undefined
    this.connection.isOffline = false
    await sync.showSyncWarnings([lesson.id], siteId)
    return { end, isOver: wasFinished }
  }

  /** Whether a new retake may begin on the device. A timed one may not: only the site can start its clock. */
  async #mayBeginOffline(): Promise<boolean> {
    const { lesson, siteId } = this.play
    if (!this.isTimed || (await this.readEndTime())) return true
    return this.qx.$qxaModLessonOffline.hasOfflineData(lesson.id, siteId)
  }

  #isFinishedOffline(): Promise<boolean> {
    return this.qx.$qxaModLessonOffline.hasFinishedRetake(this.play.lesson.id, this.play.siteId)
  }

  #onDevice(): Promise<OfflineRetake> {
    return OfflineRetake.open(this.qx, this.play)
  }

  get #id(): RetakeId {
    const { lesson, access, courseId } = this.play
    return { lessonid: lesson.id, courseid: courseId, retake: access.attemptscount }
  }

  get #how() {
    const { siteId, password, review } = this.play
    return { siteId, password, review, cache: this.connection.cache }
  }

  get #lessons() {
    return this.qx.$qxaModLesson
  }
}
