/*
 * Reads learning plans and competencies from a site, invalidates their cached answers and logs
 * views of them. A read files its answer under a key from `cacheKeys`, and the matching invalidate
 * method builds the same key again, so both must be given the same ids. For fresh data, invalidate
 * first and read afterwards. A missing site id is handed on to getSite, and a missing user id
 * becomes the account's user. The log methods only write and name no cache key.
 */
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import { orNone } from '@/core/util/failures'
import { qxaCompetencyStatusComplete } from './statuses'
import type { CompetencySummary, CoursePage, Plan, PlanPage, UserCompetencyPage } from './wire'

/**
 * One function serves courses and the other plans. A site that lacks either is treated as having
 * no competencies at all.
 */
const neededFunctions = ['core_competency_list_course_competencies', 'tool_lp_data_for_plans_page']

/**
 * Reads and invalidations both take their keys from here, so that they cannot drift apart. The
 * order of the ids counts: inPlan(1, 6) gives 'qxaCompetency:plancompetency:1:6'. Keys without a
 * user id belong to requests that send none.
 */
const cacheKeys = {
  plans: (userId: number) => `qxaCompetency:userplans:${userId}`,
  plan: (planId: number) => `qxaCompetency:learningplan:${planId}`,
  inPlan: (planId: number, competencyId: number) =>
    `qxaCompetency:plancompetency:${planId}:${competencyId}`,
  inCourse: (userId: number, courseId: number, competencyId: number) =>
    `qxaCompetency:coursecompetency:${userId}:${courseId}:${competencyId}`,
  summary: (userId: number, competencyId: number) =>
    `qxaCompetency:competencysummary:${userId}:${competencyId}`,
  course: (courseId: number) => `qxaCompetency:coursecompetencies:${courseId}`,
}

/**
 * With `||`, a user id of 0 also means the account's user. The site's own id is turned into a
 * number, as the requests and keys expect.
 */
const userOf = (site: Site, userId?: number) => userId || Number(site.getUserId())

/** Learning plans and competencies. Without a user id, those of the account's user. */
export class Competencies {
  constructor(private readonly qx: Services) {}

  /** Whether the user has learning plans. Rejects when they cannot be read, as when competencies are off. */
  async isPluginEnabled(siteId?: string): Promise<boolean> {
    const site = await this.#site(siteId)
    if (!neededFunctions.every((name) => site.wsAvailable(name))) return false
    // Only the success of this read counts. The list itself is dropped, so a user without any
    // plans gets true as well.
    await this.getLearningPlans(undefined, site.getId())
    return true
  }

  /**
   * The course's competencies, or false when the user cannot have them. Rejects while the site cannot
   * tell.
   */
  async isPluginForCourseEnabled(courseId: number, siteId?: string): Promise<CoursePage | false> {
    // This looks at the current session, even when the id of another site is passed.
    if (!this.qx.$qxSite.isLoggedIn()) return false
    // Fixed before the first wait, so that both reads below go to the same site even if the user
    // changes accounts in between.
    const id = siteId || this.qx.$qxSite.getId()
    // A false from the first check becomes the result, and the course is then not read.
    const read = async () =>
      (await this.isPluginEnabled(id)) && this.getCourseCompetencies(courseId, id)
    return orNone(read(), false)
  }

  async getLearningPlans(userId?: number, siteId?: string): Promise<Plan[]> {
    const site = await this.#site(siteId)
    // Resolved before the key is built, so that a call without an id and one with the account's
    // own id share an entry: for user 5 both use 'qxaCompetency:userplans:5'.
    const userid = userOf(site, userId)
    const preSets = { cacheKey: cacheKeys.plans(userid) }
    return (await site.read('tool_lp_data_for_plans_page', { userid }, preSets)).plans
  }

  async getLearningPlan(planid: number, siteId?: string): Promise<PlanPage> {
    const site = await this.#site(siteId)
    return site.read('tool_lp_data_for_plan_page', { planid }, { cacheKey: cacheKeys.plan(planid) })
  }

  async getCompetencyInPlan(
    planid: number,
    competencyid: number,
    siteId?: string,
  ): Promise<UserCompetencyPage> {
    const site = await this.#site(siteId)
    const cacheKey = cacheKeys.inPlan(planid, competencyid)
    return site.read(
      'tool_lp_data_for_user_competency_summary_in_plan',
      { planid, competencyid },
      { cacheKey },
    )
  }

  async getCompetencyInCourse(
    courseid: number,
    competencyid: number,
    userId?: number,
    siteId?: string,
  ): Promise<UserCompetencyPage> {
    const site = await this.#site(siteId)
    const userid = userOf(site, userId)
    // The user is part of the key, since a teacher may look at several students. Competency 4 in
    // course 2 is kept as '5:2:4' for user 5 and as '6:2:4' for user 6, after the common prefix.
    const cacheKey = cacheKeys.inCourse(userid, courseid, competencyid)
    return site.read(
      'tool_lp_data_for_user_competency_summary_in_course',
      { courseid, competencyid, userid },
      { cacheKey },
    )
  }

  async getCompetencySummary(
    competencyid: number,
    userId?: number,
    siteId?: string,
  ): Promise<CompetencySummary> {
    const site = await this.#site(siteId)
    const userid = userOf(site, userId)
    const { competency } = await site.read(
      'tool_lp_data_for_user_competency_summary',
      { competencyid, userid },
      { cacheKey: cacheKeys.summary(userid, competencyid) },
    )
    // Callers get the inner summary, while the cache entry belongs to the whole answer.
    return competency
  }

  async getCourseCompetencies(courseid: number, siteId?: string): Promise<CoursePage> {
    const site = await this.#site(siteId)
    const preSets = { cacheKey: cacheKeys.course(courseid) }
    return site.read('tool_lp_data_for_course_competencies_page', { courseid }, preSets)
  }

  invalidateLearningPlans(userId?: number, siteId?: string): Promise<void> {
    return this.#invalidate(siteId, (site) => cacheKeys.plans(userOf(site, userId)))
  }

  invalidateLearningPlan(planId: number, siteId?: string): Promise<void> {
    return this.#invalidate(siteId, () => cacheKeys.plan(planId))
  }

  invalidateCompetencyInPlan(planId: number, competencyId: number, siteId?: string): Promise<void> {
    return this.#invalidate(siteId, () => cacheKeys.inPlan(planId, competencyId))
  }

  invalidateCompetencyInCourse(
    courseId: number,
    competencyId: number,
    userId?: number,
    siteId?: string,
  ): Promise<void> {
    return this.#invalidate(siteId, (site) =>
      cacheKeys.inCourse(userOf(site, userId), courseId, competencyId),
    )
  }

  invalidateCompetencySummary(competencyId: number, userId?: number, siteId?: string) {
    return this.#invalidate(siteId, (site) => cacheKeys.summary(userOf(site, userId), competencyId))
  }

  invalidateCourseCompetencies(courseId: number, siteId?: string): Promise<void> {
    return this.#invalidate(siteId, () => cacheKeys.course(courseId))
  }

  async logCompetencyInPlanView(
    planid: number,
    competencyid: number,
    planStatus?: number,
    userId?: number,
    siteId?: string,
  ): Promise<void> {
    // An id that is missing or 0 rejects before anything is sent. The rejection carries no reason,
    // so a handler must not expect an error object.
    if (!planid || !competencyid) return Promise.reject()
    const site = await this.#site(siteId)
    // The site logs a completed plan through a function of its own. A status that was left out
    // counts as not completed.
    const method =
      planStatus === qxaCompetencyStatusComplete
        ? 'core_competency_user_competency_plan_viewed'
        : 'core_competency_user_competency_viewed_in_plan'
    await site.write(method, { planid, competencyid, userid: userOf(site, userId) })
  }

  async logCompetencyInCourseView(
    courseid: number,
    competencyid: number,
    userId?: number,
    siteId?: string,
  ): Promise<void> {
    if (!courseid || !competencyid) return Promise.reject()
    const site = await this.#site(siteId)
    const params = { courseid, competencyid, userid: userOf(site, userId) }
    await site.write('core_competency_user_competency_viewed_in_course', params)
  }

  /**
   * Logs a view of the competency itself, so no plan, course or user is sent with it.
   */
  async logCompetencyView(id: number, siteId?: string): Promise<void> {
    if (!id) return Promise.reject()
    const site = await this.#site(siteId)
    await site.write('core_competency_competency_viewed', { id })
  }

  /**
   * The key is passed as a function because some keys need the account's user id, which is known
   * only once the site has been found.
   */
  async #invalidate(siteId: string | undefined, keyIn: (site: Site) => string): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKey(keyIn(site))
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCompetency: Competencies
  }
}
