import { logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import type { PreSets } from '@/core/sites/types'
import { isGranted } from '@/core/util/failures'
import { rejectNotListed } from '@/core/util/refusal'
import { moduleItemsOf } from './report'
import type { GradeItem, GradesTable, UserGrades } from './wire'

const tableFunction = 'gradereport_user_get_grades_table'
const itemsFunction = 'gradereport_user_get_grade_items'

type GroupId = number | null | false

const tablePrefix = (courseId: number) => `qxGrades:table:${courseId}:`
const itemsPrefix = (courseId: number) => `qxGrades:items:${courseId}:`
const tableKey = (courseId: number, userId: number) => tablePrefix(courseId) + userId
const itemsKey = (courseId: number, userId: number, groupId?: GroupId) =>
  `${itemsPrefix(courseId)}${userId}:${groupId || 0}`

const preSets = (cacheKey: string, ignoreCache = false): PreSets => ({
  cacheKey,
  ...(ignoreCache && { getFromCache: 0, emergencyCache: 0 }),
})

/**
 * A user's grades in a course. An absent user id means the site's own user, an absent site id the current
 * site. A read rejects with nothing if the site's answer is empty.
 */
export class Grades {
  constructor(private readonly qx: Services) {}

  async getGradesTable(
    courseid: number,
    userId?: number,
    siteId?: string,
    ignoreCache = false,
  ): Promise<GradesTable> {
    const site = await this.#site(siteId)
    const userid = userId || site.getUserId()
    const options = preSets(tableKey(courseid, userid), ignoreCache)
    const { tables } = await site.read(tableFunction, { courseid, userid }, options)
    return tables?.[0] ?? rejectNotListed()
  }

  async getGradeItems(
    courseid: number,
    userId?: number,
    groupId?: GroupId,
    siteId?: string,
    ignoreCache = false,
  ): Promise<UserGrades> {
    const site = await this.#site(siteId)
    const userid = userId || site.getUserId()
    const params = { courseid, userid, groupid: groupId || 0 }
    const options = preSets(itemsKey(courseid, userid, groupId), ignoreCache)
    const { usergrades } = await site.read(itemsFunction, params, options)
    return usergrades?.[0] ?? rejectNotListed()
  }

  /** The grades of one activity, from the grade items or else from the table. Rejects if there are none. */
  async getGradeModuleItems(
    courseId: number,
    moduleId: number,
    userId?: number,
    groupId?: GroupId,
    siteId?: string,
    ignoreCache = false,
  ): Promise<GradeItem[]> {
    const id = (await this.#site(siteId)).getId()
    const some = (items: GradeItem[]) => (items.length ? items : rejectNotListed())
    const fromItems = async () => {
      const { gradeitems = [] } = await this.getGradeItems(
        courseId,
        userId,
        groupId,
        id,
        ignoreCache,
      )
      return some(gradeitems.filter(({ cmid }) => Number(cmid) === Number(moduleId)))
    }
    const fromTable = async () =>
      some(moduleItemsOf(await this.getGradesTable(courseId, userId, id, ignoreCache), moduleId))
    if (!(await this.isGradeItemsAvalaible(id))) return fromTable()
    return fromItems().catch(async (failure) => {
      logFailure('Could not read the grade items', failure)
      return (await this.isPluginEnabled(id)) ? fromTable() : Promise.reject(failure)
    })
  }

  async invalidateGradesTableData(courseId: number, userId: number, siteId?: string) {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKey(tableKey(courseId, userId))
  }

  async invalidateGradeItemsData(
    courseId: number,
    userId: number,
    groupId?: GroupId,
    siteId?: string,
  ) {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKey(itemsKey(courseId, userId, groupId))
  }

  async invalidateGradesTableCourseData(courseId: number, siteId?: string) {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKeyStartingWith(tablePrefix(courseId))
  }

  async invalidateGradeCourseItemsData(courseId: number, siteId?: string) {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKeyStartingWith(itemsPrefix(courseId))
  }

  /** Invalidates what `getGradeModuleItems` reads for a user and group. */
  async invalidateGradeModuleItems(
    courseId: number,
    userId?: number,
    groupId?: GroupId,
    siteId?: string,
  ) {
    const site = await this.#site(siteId)
    const userid = userId || site.getUserId()
    await (site.wsAvailable(itemsFunction)
      ? this.invalidateGradeItemsData(courseId, userid, groupId, site.getId())
      : this.invalidateGradesTableData(courseId, userid, site.getId()))
  }

  /** Invalidates what `getGradeModuleItems` reads for everybody in a course. */
  async invalidateGradeCourseItems(courseId: number, siteId?: string) {
    const site = await this.#site(siteId)
    await (site.wsAvailable(itemsFunction)
      ? this.invalidateGradeCourseItemsData(courseId, site.getId())
      : this.invalidateGradesTableCourseData(courseId, site.getId()))
  }

  async isPluginEnabled(siteId?: string): Promise<boolean> {
    return (await this.#site(siteId)).wsAvailable(tableFunction)
  }

  async isGradeItemsAvalaible(siteId?: string): Promise<boolean> {
    return (await this.#site(siteId)).wsAvailable(itemsFunction)
  }

  /** Whether the course shows grades to its users. Rejects unless the user is enrolled in it. */
  async isPluginEnabledForCourse(courseId?: number, siteId?: string): Promise<boolean> {
    if (!courseId) return Promise.reject()
    const { showgrades } = await this.qx.$qxCourses.getUserCourse(courseId, true, siteId)
    return Number(showgrades ?? 1) !== 0
  }

  /**
   * Whether the site lets the signed-in user read this person's report. Rejects while the site does not tell.
   */
  isPluginEnabledForUser(courseid: number, userid: number): Promise<boolean> {
    // With the cache key of `getGradesTable`, a refresh invalidates this answer, too.
    const options = preSets(tableKey(courseid, userid))
    return isGranted(this.qx.$qxSite.read(tableFunction, { courseid, userid }, options))
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxGrades: Grades
  }
}
