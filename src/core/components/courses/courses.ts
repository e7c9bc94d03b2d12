import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import type { CallParams, PreSets } from '@/core/sites/types'
import { isRefusal } from '@/core/util/failures'
import { rejectNotListed } from '@/core/util/refusal'
import { InFlight } from '@/core/util/in-flight'
import { withNumbers } from '@/core/util/records'
import {
  myCoursesFeature,
  qxCoursesEnrolInvalidKey,
  qxCoursesSearchPerPage,
  searchFeature,
} from './constants'
import { bySortOrder, toOptionMaps, type InvalidKey, type OptionMapsByCourse } from './records'
import type { Category, Course, EnrolmentMethod, GuestAccess, SearchPage } from './wire'

const cacheKeys = {
  userCourses: 'qxCourses:usercourses',
  courses: (ids: number[]) => `qxCourses:course:${JSON.stringify(ids)}`,
  byField: (field: string, value: string | number) =>
    `qxCourses:coursesbyfield:${field}:${field ? value : ''}`,
  categories: (id: number, addSubcategories: boolean) =>
    `qxCourses:categories:${id}:${addSubcategories}`,
  enrolmentMethods: (courseId: number) => `qxCourses:enrolmentmethods:${courseId}`,
  guestInfo: (instanceId: number) => `qxCourses:guestinfo:${instanceId}`,
  navigation: (ids: number[]) => `qxCourses:navigationOptions:${ids.join(',')}`,
  administration: (ids: number[]) => `qxCourses:administrationOptions:${ids.join(',')}`,
}

/** The warning codes for a missing and a wrong enrolment key. */
const invalidKeyCodes = [2, 4]

/** A site's courses, categories and enrolment. The current site counts when none is named. */
export class Courses {
  readonly #currentCourses = new Map<number, Course>()
  readonly #reads = new InFlight<Promise<Course[]>>()

  constructor(private readonly qx: Services) {}

  /** The user's enrolled courses. With `preferCache` a cached answer of any age will do. */
  async getUserCourses(preferCache = false, siteId?: string, preSets?: PreSets): Promise<Course[]> {
    const site = await this.#site(siteId)
    const userid = site.getUserId()
    if (!userid) return Promise.reject()
    const answer = await site.read(
      'core_enrol_get_users_courses',
      { userid },
      {
        ...preSets,
        cacheKey: cacheKeys.userCourses,
        omitExpires: preferCache,
        // Ask again after an empty list: many users are enrolled only after their first sign-in.
        shutsOut: (known: Course[]) => !known.length,
      },
    )
    const courses = answer.map((course) => withNumbers(course, 'startdate', 'enddate'))
    if (site.getId() === this.qx.$qxSite.getId()) {
      for (const course of courses) this.#currentCourses.set(course.id, structuredClone(course))
    }
    return courses
  }

  /**
   * One of the user's courses. Rejects when they are not enrolled in it. Callers at the same time, such as
   * the cards of a dashboard, share one read of the list.
   */
  async getUserCourse(id: number | string, preferCache = false, siteId?: string): Promise<Course> {
    if (!id) return Promise.reject()
    const site = (await this.#site(siteId)).getId()
    const read = () => this.getUserCourses(preferCache, site)
    const courses = await this.#reads.join(`${site}:${preferCache}`, read)
    const course = courses.find((course) => course.id === Number(id))
    return course ? structuredClone(course) : rejectNotListed()
  }

  /** @deprecated Use `getUserCourse`. */
  getStoredCourse(id: number): Course | undefined {
    this.qx.$qxLog
      .getInstance('$qxCourses')
      .warn("The function 'getStoredCourse' is deprecated. Please use 'getUserCourse' instead")
    return this.#currentCourses.get(id)
  }

  clearCurrentCourses() {
    this.#currentCourses.clear()
  }

  async getCourses(ids: number[], siteId?: string): Promise<Course[]> {
    if (!Array.isArray(ids)) return Promise.reject()
    if (!ids.length) return []
    const site = await this.#site(siteId)
    return site.read(
      'core_course_get_courses',
      { options: { ids } },
      { cacheKey: cacheKeys.courses(ids) },
    )
  }

  /** A course by its id, also one in which the user is not enrolled, if they may read it. */
  async getCourse(id: number, siteId?: string): Promise<Course> {
    const courses = await this.getCourses([id], siteId)
    return courses[0] ?? rejectNotListed()
  }

  /** The courses with a value in one field; without a field, every course of the site. */
  async getCoursesByField(
    field = '',
    value: string | number = '',
    siteId?: string,
  ): Promise<Course[]> {
    const site = await this.#site(siteId)
    const { courses } = await site.read(
      'core_course_get_courses_by_field',
      { field, value: field ? value : '' },
      { cacheKey: cacheKeys.byField(field, value) },
    )
    return courses.toSorted(bySortOrder)
  }

  /** A category and, with `addSubcategories`, those below it. Id 0 stands for the top level. */
  async getCategories(id: number, addSubcategories = false, siteId?: string): Promise<Category[]> {
    const site = await this.#site(siteId)
    return site.read(
      'core_course_get_categories',
      {
        criteria: [{ key: id === 0 ? 'parent' : 'id', value: id }],
        addsubcategories: Number(addSubcategories),
      },
      { cacheKey: cacheKeys.categories(id, addSubcategories) },
    )
  }

  async search(text: string, page = 0, perPage = qxCoursesSearchPerPage): Promise<SearchPage> {
    const { total, courses } = await this.qx.$qxSite.read(
      'core_course_search_courses',
      {
        criterianame: 'search',
        criteriavalue: text,
        page,
        perpage: perPage || qxCoursesSearchPerPage,
      },
      { getFromCache: false },
    )
    return { total, courses }
  }

  getCourseEnrolmentMethods(courseid: number): Promise<EnrolmentMethod[]> {
    return this.qx.$qxSite.read(
      'core_enrol_get_course_enrolment_methods',
      { courseid },
      { cacheKey: cacheKeys.enrolmentMethods(courseid) },
    )
  }

  async getCourseGuestEnrolmentInfo(instanceid: number): Promise<GuestAccess> {
    const { instanceinfo } = await this.qx.$qxSite.read(
      'enrol_guest_get_instance_info',
      { instanceid },
      { cacheKey: cacheKeys.guestInfo(instanceid) },
    )
    return instanceinfo
  }

  /** Enrols the user in a course. Rejects with an `InvalidKey` when the key is missing or wrong. */
  async selfEnrol(courseid: number, password = '', instanceid?: number): Promise<true> {
    const siteId = this.qx.$qxSite.getId()
    const params: CallParams = { courseid, password, ...(instanceid && { instanceid }) }
    const writing = this.qx.$qxSite.write('enrol_self_enrol_user', params)
    const { status, warnings } = await writing.catch(async (failure) => {
      // If this is no refusal, the site may have enrolled the user, and only its answer was lost.
      const isEnrolled = !isRefusal(failure) && (await this.#isEnrolledNow(courseid, siteId))
      return isEnrolled ? { status: true, warnings: [] } : Promise.reject(failure)
    })
    if (status) return true
    const warning = warnings?.findLast(({ warningcode }) => invalidKeyCodes.includes(+warningcode))
    if (!warning) return Promise.reject()
    const failure: InvalidKey = { code: qxCoursesEnrolInvalidKey, message: warning.message }
    return Promise.reject(failure)
  }

  async #isEnrolledNow(courseId: number, siteId?: string): Promise<boolean> {
    await this.invalidateUserCourses(siteId).catch(ignore('invalidate the course list'))
    const site = await this.#site(siteId)
    // Only a new answer counts. While the site is silent, a read would return the cached list.
    const { userCourses: cacheKey } = cacheKeys
    const preSets = { cacheKey, getFromCache: false, emergencyCache: false }
    const reading = site.read('core_enrol_get_users_courses', { userid: site.getUserId() }, preSets)
    const courses = await reading.catch(ignore('look for the enrolment', () => []))
    return courses.some(({ id }) => id === courseId)
  }

  async getUserNavigationOptions(ids: number[], siteId?: string): Promise<OptionMapsByCourse> {
    const site = await this.#site(siteId)
    const answer = await site.read(
      'core_course_get_user_navigation_options',
      { courseids: ids },
      { cacheKey: cacheKeys.navigation(ids) },
    )
    return toOptionMaps(answer)
  }

  async getUserAdministrationOptions(ids: number[], siteId?: string): Promise<OptionMapsByCourse> {
    const site = await this.#site(siteId)
    const answer = await site.read(
      'core_course_get_user_administration_options',
      { courseids: ids },
      { cacheKey: cacheKeys.administration(ids) },
    )
    return toOptionMaps(answer)
  }

  /** Both option maps of exactly these courses. A read that fails counts as an empty map. */
  async getOptionMaps(
    ids: number[],
    siteId?: string,
  ): Promise<{ navOptions: OptionMapsByCourse; admOptions: OptionMapsByCourse }> {
    const [navOptions = {}, admOptions = {}] = await Promise.all([
      this.getUserNavigationOptions(ids, siteId).catch(ignore('read navigation options')),
      this.getUserAdministrationOptions(ids, siteId).catch(ignore('read administration options')),
    ])
    return { navOptions, admOptions }
  }

  /** Like `getOptionMaps`, for these courses and the site home. */
  async getCoursesOptions(ids: number[], siteId?: string) {
    const site = await this.#site(siteId)
    return this.getOptionMaps([...ids, site.getSiteHomeId()], site.getId())
  }

  isGetCategoriesAvailable(site: Pick<Site, 'wsAvailable'> = this.qx.$qxSite): boolean {
    return site.wsAvailable('core_course_get_categories')
  }

  isGetCoursesByFieldAvailable(site: Pick<Site, 'wsAvailable'> = this.qx.$qxSite): boolean {
    return site.wsAvailable('core_course_get_courses_by_field')
  }

  isSearchCoursesAvailable(): boolean {
    return this.qx.$qxSite.wsAvailable('core_course_search_courses')
  }

  isSelfEnrolmentEnabled(): boolean {
    return this.qx.$qxSite.wsAvailable('enrol_self_enrol_user')
  }

  isGuestWSAvailable(): boolean {
    return this.qx.$qxSite.wsAvailable('enrol_guest_get_instance_info')
  }

  /** Whether the current site has course search and has not switched it off. */
  isSearchOffered(): boolean {
    return this.isSearchCoursesAvailable() && !this.isSearchCoursesDisabledInSite()
  }

  isMyCoursesDisabledInSite(site?: Site): boolean {
    return (site ?? this.qx.$qxSite).isFeatureDisabled(myCoursesFeature)
  }

  async isMyCoursesDisabled(siteId?: string): Promise<boolean> {
    return this.isMyCoursesDisabledInSite(await this.#site(siteId))
  }

  isSearchCoursesDisabledInSite(site?: Site): boolean {
    return (site ?? this.qx.$qxSite).isFeatureDisabled(searchFeature)
  }

  async isSearchCoursesDisabled(siteId?: string): Promise<boolean> {
    return this.isSearchCoursesDisabledInSite(await this.#site(siteId))
  }

  invalidateUserCourses(siteId?: string): Promise<void> {
    return this.#invalidate(cacheKeys.userCourses, siteId)
  }

  /** Invalidates an answer of `getCourses`. `ids` need that call's order, as the cache key contains them. */
  invalidateCourses(ids: number[], siteId?: string): Promise<void> {
    return this.#invalidate(cacheKeys.courses(ids), siteId)
  }

  invalidateCourse(id: number, siteId?: string): Promise<void> {
    return this.invalidateCourses([id], siteId)
  }

  invalidateCoursesByField(field = '', value: string | number = '', siteId?: string) {
    return this.#invalidate(cacheKeys.byField(field, value), siteId)
  }

  invalidateCategories(id: number, addSubcategories = false, siteId?: string): Promise<void> {
    return this.#invalidate(cacheKeys.categories(id, addSubcategories), siteId)
  }

  invalidateCourseEnrolmentMethods(courseId: number): Promise<void> {
    return this.#invalidate(cacheKeys.enrolmentMethods(courseId))
  }

  invalidateCourseGuestEnrolmentInfo(instanceId: number): Promise<void> {
    return this.#invalidate(cacheKeys.guestInfo(instanceId))
  }

  async invalidateUserNavigationOptions(siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKeyStartingWith(cacheKeys.navigation([]))
  }

  async invalidateUserAdministrationOptions(siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKeyStartingWith(cacheKeys.administration([]))
  }

  invalidateUserNavigationOptionsForCourses(ids: number[], siteId?: string): Promise<void> {
    return this.#invalidate(cacheKeys.navigation(ids), siteId)
  }

  invalidateUserAdministrationOptionsForCourses(ids: number[], siteId?: string): Promise<void> {
    return this.#invalidate(cacheKeys.administration(ids), siteId)
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }

  async #invalidate(key: string, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKey(key)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCourses: Courses
  }
}
