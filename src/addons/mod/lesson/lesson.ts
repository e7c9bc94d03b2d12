/*
 * Reads lessons from the site through a cache, sends what a player does, and keeps lesson
 * passwords. Reading methods build a cache key from a kind and its ids, and the invalidating ones
 * use the same keys or their beginnings, so both depend on the order of the ids. Whatever changes
 * something on the site goes through `#post`. Reading does not look up a stored password: callers
 * fetch it with `getStoredPassword` and pass it in `how`.
 */
import { ignore } from '@/kernel/log'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { PasswordStore } from '@/core/sites/accounts/password-store'
import type { CallParams, PreSets, Subject } from '@/core/sites/types'
import { parseJSON } from '@/core/util/decoding'
import { allPromises } from '@/core/util/promises'
import { objectToArrayOfObjects, withNumbers } from '@/core/util/records'
import { qxaModLessonComponent } from './constants'
import type { Jumps, RetakeEnd, Submitted } from './engine/types'
import { needsOnlyPassword } from './rules'
import type { AccessInformation, LessonRecord, Timer } from './wire'

/**
 * Also names the store in the activity's definition. Passwords saved under this name would not be
 * found after a change of it.
 */
export const qxaModLessonPasswordStore = 'qxa_mod_lesson_password'

/** What calls on a lesson's pages need besides the site and the cache. */
export interface LessonCall extends Reading {
  password?: string
  review?: boolean
}

type Kind =
  | 'lessonWithPswrd'
  | 'accessInfo'
  | 'pages'
  | 'pagesJumps'
  | 'pageData'
  | 'questionsAttempts'
  | 'contentPagesViewed'
  | 'timers'
  | 'retakesOverview'
  | 'userRetake'

/**
 * The lesson id comes first in every kind, followed by narrower ids. So the key of `userRetake`
 * with lesson 1 and user 5 is the beginning of the keys of all retakes of that user.
 */
const keyOf = (kind: Kind, ...ids: (number | undefined)[]) =>
  [qxaModLessonComponent, kind, ...ids].join(':')

/**
 * What moves on while a user plays, as opposed to the pages and settings that a teacher makes.
 */
const progressKinds: Kind[] = ['accessInfo', 'contentPagesViewed', 'questionsAttempts', 'timers']

/**
 * Only `undefined` leaves the parameter out; an empty password is still sent.
 */
const withPassword = (data: CallParams, password?: string) =>
  password === undefined ? data : { ...data, password }

/** Some sites send these numbers as text, and the text "0" would count as a limit. */
const withLimits = (lesson: LessonRecord) =>
  withNumbers(lesson, 'timelimit', 'maxattempts', 'minquestions', 'grade')

/** Talks to the site about lessons, and keeps their passwords. */
export class Lesson extends ActivityService<LessonRecord> {
  readonly component = qxaModLessonComponent
  protected override readonly contributesTo = ['grades', 'completion', 'timeline']
  protected override readonly needs = ['mod_lesson_get_lesson_access_information']
  readonly #passwords = new PasswordStore(this.qx, qxaModLessonPasswordStore)

  getLesson(courseId: number, moduleId: number, how?: Reading): Promise<LessonRecord> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  getLessonById(courseId: number, lessonId: number, how?: Reading): Promise<LessonRecord> {
    return this.find(courseId, 'id', lessonId, how)
  }

  /** The lesson with all its settings. Rejects if the password is wrong, and deletes the stored one. */
  async getLessonWithPassword(lessonid: number, how: LessonCall) {
    const key = keyOf('lessonWithPswrd', lessonid)
    const method = 'mod_lesson_get_lesson'
    const answer = await this.#readProtected(method, { lessonid }, key, how)
    const lesson = withLimits(answer.lesson)
    // A wrong password does not make the call fail: the lesson comes back without its settings,
    // and a missing `ongoing` gives that away.
    if (lesson.ongoing !== undefined) return lesson
    // Failures of the clean-up are ignored, so that the caller gets the message about the password
    // and not one about storage.
    await this.removeStoredPassword(lessonid, how.siteId).catch(ignore('forget the password'))
    // Without this, the reduced answer could be served from the cache once the right password is
    // given.
    await this.invalidate([key], how.siteId).catch(ignore('invalidate the lesson'))
    return this.qx.$qxLang.translateAndReject('qxa.mod_lesson.loginfail')
  }

  getAccessInformation(lessonid: number, how?: Reading) {
    const key = keyOf('accessInfo', lessonid)
    const method = 'mod_lesson_get_lesson_access_information'
    // A lesson that lacks only its password does not shut the user out, since the password can
    // still be entered.
    const shutsOut = (access: AccessInformation) =>
      !!access.preventaccessreasons?.length && !needsOnlyPassword(access)
    return this.read(method, { lessonid }, key, how, { shutsOut })
  }

  /** Whether a retake has ended. Asks the site, and so also caches the number of the retake that is due. */
  async hasRetakeEnded(lessonid: number, retake: number, siteId?: string): Promise<boolean> {
    // Retakes count from 0, so with an `attemptscount` of 1, retake 0 has ended and retake 1 is
    // the one due.
    const { attemptscount } = await this.getAccessInformation(lessonid, { siteId, cache: 'never' })
    return attemptscount > retake
  }

  async getPages(lessonid: number, how: LessonCall) {
    const key = keyOf('pages', lessonid)
    const method = 'mod_lesson_get_pages'
    return (await this.#readProtected(method, { lessonid }, key, how)).pages
  }

  async getPagesPossibleJumps(lessonid: number, how?: Reading): Promise<Jumps> {
    const key = keyOf('pagesJumps', lessonid)
    const method = 'mod_lesson_get_pages_possible_jumps'
    const jumps = await this.readMember(method, 'jumps', { lessonid }, key, how)
    const byPage: Jumps = {}
    // Adds to what the page already has. Jumps 0 and -1 of page 7 end up side by side under
    // `byPage[7]`, and a repeated pair keeps its last entry.
    for (const jump of jumps) byPage[jump.pageid] = { ...byPage[jump.pageid], [jump.jumpto]: jump }
    return byPage
  }

  /** Reads a page. A reviewed one holds the user's answers, so it bypasses the cache both ways. */
  getPageData(lessonid: number, pageid: number, how: LessonCall) {
    const data = { lessonid, pageid, review: Number(!!how.review), returncontents: 1 }
    // The key does not tell a review from normal play, so a stored review would later be served to
    // someone who plays the page.
    const key = keyOf('pageData', lessonid, pageid)
    const reading: LessonCall = how.review ? { ...how, cache: 'never' } : how
    const preSets = { saveToCache: !how.review }
    return this.#readProtected('mod_lesson_get_page_data', data, key, reading, preSets)
  }

  async getQuestionsAttemptsOnline(lessonid: number, retake: number, how?: Reading) {
    const userid = await this.userId(how?.siteId)
    const key = keyOf('questionsAttempts', lessonid, userid, retake)
    const data = { lessonid, attempt: retake, userid }
    const method = 'mod_lesson_get_questions_attempts'
    const attempts = await this.readMember(method, 'attempts', data, key, how)
    // As text, a `correct` of "0" would count as true.
    return attempts.map((attempt) => withNumbers(attempt, 'pageid', 'correct', 'timeseen'))
  }

  async getContentPagesViewedOnline(lessonid: number, retake: number, how?: Reading) {
    const key = keyOf('contentPagesViewed', lessonid, retake)
    const data = { lessonid, lessonattempt: retake }
    const method = 'mod_lesson_get_content_pages_viewed'
    const views = await this.readMember(method, 'pages', data, key, how)
    return views.map((view) => withNumbers(view, 'pageid', 'timeseen'))
  }

  /** The attempts and views that the site has of a retake. Offline play needs both in the cache. */
  async getRetakeOnline(lessonId: number, retake: number, how?: Reading) {
    // If either read fails, so does the whole, and a caller never gets attempts without their
    // views.
    const [attempts, views] = await Promise.all([
      this.getQuestionsAttemptsOnline(lessonId, retake, how),
      this.getContentPagesViewedOnline(lessonId, retake, how),
    ])
    return { attempts, views }
  }

  async getTimers(lessonid: number, how?: Reading): Promise<Timer[]> {
    const userid = await this.userId(how?.siteId)
    const key = keyOf('timers', lessonid, userid)
    const method = 'mod_lesson_get_user_timers'
    const timers = await this.readMember(method, 'timers', { lessonid, userid }, key, how)
    return timers.map((timer) => withNumbers(timer, 'starttime'))
  }

  async getRetakesOverview(lessonid: number, groupid = 0, how?: Reading) {
    // Leaving out the group is the same as asking for group 0, so both share one cached answer.
    const key = keyOf('retakesOverview', lessonid, groupid)
    const data = { lessonid, groupid }
    return (await this.read('mod_lesson_get_attempts_overview', data, key, how)).data
  }

  getUserRetake(lessonid: number, retake: number, userid: number, how?: Reading) {
    const key = keyOf('userRetake', lessonid, userid, retake)
    const data = { lessonid, userid, lessonattempt: retake }
    return this.read('mod_lesson_get_user_attempt', data, key, how)
  }

  async logViewLesson(lessonid: number, how: LessonCall): Promise<void> {
    const { status } = await this.#post('mod_lesson_view_lesson', { lessonid }, how)
    // An answer without a status counts as a failure, although the call itself succeeded. The
    // rejection carries no error to show.
    if (!status) return Promise.reject()
  }

  launchRetake(lessonid: number, pageid: number | undefined, how: LessonCall) {
    // Without a page id, or with 0, the parameter is left out altogether.
    const data = { lessonid, review: Number(!!how.review), ...(pageid && { pageid }) }
    return this.#post('mod_lesson_launch_attempt', data, how)
  }

  async processPageOnline(lessonid: number, pageid: number, values: Submitted, how: LessonCall) {
    // The site takes the form as a list of names and values, so a `jumpto` of "104" becomes one
    // entry with that name and value.
    const data = objectToArrayOfObjects(values, 'name', 'value', true)
    const review = Number(!!how.review)
    const params = { lessonid, pageid, data, review }
    return this.#post('mod_lesson_process_page', params, how)
  }

  async finishRetakeOnline(
    lessonid: number,
    outOfTime: boolean,
    how: LessonCall,
  ): Promise<RetakeEnd> {
    const data = { lessonid, outoftime: Number(outOfTime), review: Number(!!how.review) }
    // Unlike viewing, launching and processing, the end of a retake passes on `changes`.
    const answer = await this.#post('mod_lesson_finish_attempt', data, how, this.changes)
    // An answer that has only warnings does not confirm that the retake has ended.
    if (!answer.data) return this.qx.$qxLang.translateAndReject('qx.core.errorinvalidresponse')
    // The values arrive as JSON text and are parsed, except "1", which stays text. The list
    // becomes a record by name, so a repeated name keeps its last entry.
    const entries = answer.data.map(({ value, ...entry }) => [
      entry.name,
      { ...entry, value: value === '1' ? value : parseJSON(value) },
    ])
    return { ...answer, data: Object.fromEntries(entries) }
  }

  getStoredPassword(lessonId: number, siteId?: string): Promise<string | undefined> {
    return this.#passwords.find(lessonId, siteId)
  }

  storePassword(lessonId: number, password: string, siteId?: string): Promise<void> {
    return this.#passwords.save(lessonId, password, siteId)
  }

  removeStoredPassword(lessonId: number, siteId?: string): Promise<void> {
    return this.#passwords.remove(lessonId, siteId)
  }

  /**
   * The lessons of a course come in one list, so this affects all of them and not a single lesson.
   */
  invalidateLessonData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  invalidateAccessInformation(lessonId: number, siteId?: string): Promise<void> {
    return this.#invalidateKinds(['accessInfo'], lessonId, siteId)
  }

  /** Invalidates all that the index screen shows of one lesson. */
  invalidateLesson(lessonId: number, siteId?: string): Promise<void> {
    // Jumps, page contents and single retakes are left out here; `invalidateAnswers` adds them
    // when everything has to go.
    const kinds: Kind[] = [...progressKinds, 'lessonWithPswrd', 'pages', 'retakesOverview']
    return this.#invalidateKinds(kinds, lessonId, siteId)
  }

  invalidateRetakesOverview(lessonId: number, siteId?: string): Promise<void> {
    return this.#invalidateKinds(['retakesOverview'], lessonId, siteId)
  }

  invalidateUserRetakesForUser(lessonId: number, userId: number, siteId?: string) {
    return this.invalidatePrefix(keyOf('userRetake', lessonId, userId), siteId)
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    // Only the id is needed, so a cached answer of any age will do. It is read before the list
    // that it comes from is invalidated.
    const { id } = await this.getLesson(courseId, moduleId, { siteId, cache: 'any-age' })
    await allPromises([
      this.invalidateLessonData(courseId, siteId),
      this.invalidateLesson(id, siteId),
      this.#invalidateKinds(['pagesJumps', 'pageData', 'userRetake'], id, siteId),
    ])
  }

  protected async list(courseId: number, how?: Reading) {
    const method = 'mod_lesson_get_lessons_by_courses'
    return (await this.readList(method, 'lessons', courseId, how)).map(withLimits)
  }

  async #invalidateKinds(kinds: Kind[], lessonId: number, siteId?: string) {
    // Works by prefix, since some kinds add a user, retake, page or group after the lesson id, and
    // all of these have to go.
    await allPromises(kinds.map((kind) => this.invalidatePrefix(keyOf(kind, lessonId), siteId)))
  }

  #readProtected<Name extends string>(
    method: Name,
    data: CallParams,
    key: string,
    how: LessonCall,
    more?: PreSets,
  ) {
    // What a caller passes in `more` comes last and so wins over the setting made here.
    const preSets = { hasPassword: how.password !== undefined, ...more }
    return this.read(method, withPassword(data, how.password), key, how, preSets)
  }

  /** Like `write`, but fails with the plain error, which the screens show as it is. */
  async #post<Name extends string>(
    method: Name,
    data: CallParams,
    how: LessonCall,
    changes?: readonly Subject[],
  ) {
    const site = await this.site(how.siteId)
    return site.write(method, withPassword(data, how.password), { mayEmptyTexts: true, changes })
  }
}

/**
 * Gives the service its type under the name by which the activity's definition registers it, so
 * the two names have to change together.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxaModLesson: Lesson
  }
}
