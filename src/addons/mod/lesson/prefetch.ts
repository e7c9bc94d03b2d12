/*
 * Downloads a lesson for offline use and works out its size and its modification time for the
 * course page. Most of the work starts in #open, which reads the lesson and its access
 * information, obtains the password, and returns the call options that the later reads share.
 * fetch then starts a retake where no clock is involved and reads the pages, files, timers and
 * reports side by side. A lesson can only be downloaded if it allows offline attempts.
 */
import { ignore, logFailure } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { Reading } from '@/core/components/course/activity/service'
import type { Place } from '@/core/components/course/types'
import { getTimemodifiedFromFileList } from '@/core/filepool/ids'
import { sumFileSizes } from '@/core/util/sizes'
import { LESSON_RANDOMBRANCH, qxaModLessonComponent } from './constants'
import type { LessonCall } from './lesson'
import { gatherLessonPassword } from './password'
import { isLessonOffline, leftDuringTimed, needsOnlyPassword } from './rules'
import type { LessonRecord } from './wire'

export class LessonPrefetch extends ActivityPrefetch {
  override readonly component = qxaModLessonComponent
  /**
   * The anchors enclose the whole group, so a name has to match in full: "mediafiles" fits through
   * ".*files", whereas "pages2" does not fit "pages".
   */
  override readonly updatesNames =
    /^(configuration|.*files|grades|gradeitems|pages|answers|questionattempts|pagesviewed)$/

  protected get service() {
    return this.qx.$qxaModLesson
  }

  override async isDownloadable(at: Place): Promise<boolean> {
    const lesson = await this.#getLesson(at)
    if (!isLessonOffline(lesson)) return false
    const access = await this.service.getAccessInformation(lesson.id, { siteId: at.site.getId() })
    // A missing password does not rule out the download, because #open can obtain it. Any other
    // reason does, and so does a password that comes together with a second reason.
    return !access.preventaccessreasons?.length || needsOnlyPassword(access)
  }

  async getFiles(at: Place) {
    return this.#listFiles(at, await this.#getLesson(at))
  }

  /** May ask for the password. */
  override async getDownloadSize(at: Place) {
    const { lesson, how } = await this.#open(at, 'never', true)
    const { size, total } = sumFileSizes(this.#listFiles(at, lesson))
    // The later key wins over the spread: the site and the password are kept, but the "never" with
    // which the lesson was opened does not apply to the pages.
    const pages = await this.service.getPages(lesson.id, { ...how, cache: undefined })
    return {
      size: pages.reduce((sum, { filessizetotal = 0 }) => sum + filessizetotal, size),
      total,
    }
  }

  /**
   * The revision is constant, here and in getRevisionAndTimemodified, so a change in the lesson
   * shows only in the modification time.
   */
  override async getRevision() {
    return 0
  }

  override async getRevisionAndTimemodified(at: Place) {
    const { lesson, how } = await this.#open(at, undefined, false)
    const [pages, timers] = await Promise.all([
      this.service.getPages(lesson.id, how),
      this.service.getTimers(lesson.id, how).catch(ignore('read the timers')),
    ])
    // Only the last timer counts. If the timers could not be read, this is undefined and its three
    // times below become 0.
    const timer = timers?.at(-1)
    const times = [
      lesson.timemodified,
      getTimemodifiedFromFileList(this.#listFiles(at, lesson)),
      ...pages.map(({ page }) => page.timemodified || page.timecreated),
      timer?.starttime,
      timer?.lessontime,
      timer?.timemodifiedoffline,
    ]
    // A single undefined would turn the maximum into NaN, hence the 0. For example, 500, undefined
    // and 700 give 700.
    return { revision: 0, timemod: Math.max(...times.map((time) => time ?? 0)) }
  }

  override async invalidateModule(at: Place): Promise<void> {
    // Only the lesson's id is needed here, so a cached record of whatever age will do.
    const { id } = await this.#getLesson(at, 'any-age')
    await Promise.all([
      this.service.invalidateLessonData(at.courseId, at.site.getId()),
      this.service.invalidateAccessInformation(id, at.site.getId()),
    ])
  }

  protected async fetch(at: Place, single: boolean) {
    // The user may be asked for the password only when this lesson is downloaded by itself, not as
    // one of several.
    const { lesson, accessinfo, how } = await this.#open(at, 'never', single)
    // Starts no timed retake, whose clock would run unseen.
    const isLaunched = !leftDuringTimed(accessinfo) && !lesson.timelimit
    // The retake is launched without waiting, so the other reads run meanwhile. If the launch
    // fails, the whole download fails.
    const launching = isLaunched ? this.#launch(at, lesson.id, how) : Promise.resolve()
    // Runs after the launch, so that the timers which are read can include the one of the new
    // retake. A failure is ignored, unlike one of the pages or files.
    const readTimers = () => this.service.getTimers(lesson.id, how).catch(ignore('read the timers'))
    await Promise.all([
      launching.then(readTimers),
      this.queueFiles(at, this.#listFiles(at, lesson)),
      this.#fetchPages(at, lesson.id, how),
      this.service.getRetakeOnline(lesson.id, accessinfo.attemptscount, how),
      this.qx.$qxCourse
        .getModuleBasicInfo(at.module.id, how.siteId)
        .catch(ignore('read the module')),
      accessinfo.canviewreports && this.#fetchReports(at, lesson.id, how),
    ])
  }

  /** Starts a retake. The cached access information stays valid, since it counts only the finished ones. */
  async #launch(at: Place, lessonId: number, how: LessonCall) {
    await this.service.launchRetake(lessonId, undefined, how)
    await this.noteNewAttempt(at)
  }

  async #fetchPages(at: Place, lessonId: number, how: LessonCall) {
    const pages = await this.service.getPages(lessonId, how)
    // Worked out before the reads below, because it decides which error the user sees if the
    // possible jumps cannot be read.
    const hasRandomBranch = pages.some(({ jumps }) => jumps?.includes(LESSON_RANDOMBRANCH))
    const fetchPage = async (pageId: number) => {
      const data = await this.service.getPageData(lessonId, pageId, how)
      const { contentfiles = [], answers = [], pagecontent } = data
      const ofAnswers = answers.flatMap(({ answerfiles = [], responsefiles = [] }) => [
        ...answerfiles,
        ...responsefiles,
      ])
      const texts = answers.flatMap(({ answer, response }) => [answer, response])
      await Promise.all([
        this.queueFiles(at, [...contentfiles, ...ofAnswers]),
        this.queueFilesOfTexts(at, [pagecontent, ...texts]),
      ])
    }
    await Promise.all([
      ...pages.map(({ page }) => fetchPage(page.id)),
      this.service.getPagesPossibleJumps(lessonId, how).catch((error) => {
        // Without a random branch the original error goes on. With one, it is logged and the user
        // gets a message about the random branch instead.
        if (!hasRandomBranch) throw error
        logFailure('Could not read the jumps of a lesson', error)
        return this.qx.$qxLang.translateAndReject('qxa.mod_lesson.errorprefetchrandombranch')
      }),
    ])
  }

  async #fetchReports({ module }: Place, lessonId: number, how: LessonCall) {
    const groups = await this.qx.$qxGroups.getActivityAllowedGroupsIfEnabled(
      module.id,
      undefined,
      how.siteId,
    )
    // Group 0 has to stay first: the destructuring below takes the first overview as the one of
    // everybody. The overviews of the other groups are read too, but their contents are not used
    // here.
    const groupIds = [0, ...groups.map(({ id }) => id)]
    const [everybody] = await Promise.all(
      groupIds.map((id) => this.service.getRetakesOverview(lessonId, id, how)),
    )
    const lastRetakes = everybody?.students?.map(({ id, attempts }) => {
      // Only the last attempt of a student is read in detail, and a student without attempts is
      // skipped. One failed read does not stop the others.
      const last = attempts?.at(-1)
      if (!last) return undefined
      const reading = this.service.getUserRetake(lessonId, last.try, id, how)
      return reading.catch(ignore('read a retake'))
    })
    await Promise.all(lastRetakes ?? [])
  }

  async #open(at: Place, cache: Reading['cache'], mayAsk: boolean) {
    const reading = { siteId: at.site.getId(), cache }
    const { instance: id, name } = at.module
    const [listed, { lesson = listed, accessinfo, password }] = await Promise.all([
      this.#getLesson(at),
      gatherLessonPassword(this.qx, { id, name }, reading, mayAsk),
    ])
    // The lesson from the password step takes precedence, with the listed one as the fallback.
    // Callers pass "how" on, so that their reads use the same site, cache policy and password.
    return { lesson, accessinfo, how: { ...reading, password } }
  }

  #listFiles({ module }: Place, lesson: LessonRecord) {
    return [...(lesson.mediafiles ?? []), ...this.getIntroFilesFromInstance(module, lesson)]
  }

  #getLesson({ module, courseId, site }: Place, cache?: Reading['cache']) {
    return this.service.getLesson(courseId, module.id, { siteId: site.getId(), cache })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModLessonPrefetchHandler: LessonPrefetch
  }
}
