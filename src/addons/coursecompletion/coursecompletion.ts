import type { Services } from '@/kernel/services'
import { isGranted } from '@/core/util/failures'
import { isFalseOrZero } from '@/core/util/records'
import type { CompletionStatus } from './wire'

const statusFunction = 'core_completion_get_course_completion_status'
const selfCompletionFunction = 'core_completion_mark_course_self_completed'
const selfCompletionType = 1

const cacheKey = (courseId: number, userId: number) =>
  `qxaCourseCompletion:view:${courseId}:${userId}`

/** How far users are towards completing a course of the current site. */
export class CourseCompletion {
  constructor(private readonly qx: Services) {}

  async getCompletion(courseid: number, userId?: number): Promise<CompletionStatus> {
    const userid = this.#userId(userId)
    const key = cacheKey(courseid, userid)
    const preSets = { cacheKey: key }
    const answer = await this.qx.$qxSite.read(statusFunction, { courseid, userid }, preSets)
    return answer.completionstatus
  }

  async invalidateCourseCompletion(courseId: number, userId?: number): Promise<void> {
    await this.qx.$qxSite.invalidateWsCacheForKey(cacheKey(courseId, this.#userId(userId)))
  }

  /** The language key of the overall status. */
  getCompletedStatusText({ completed, completions }: CompletionStatus): string {
    if (completed) return 'qxa.coursecompletion.completed'
    const hasStarted = completions.some(({ complete, timecompleted }) => complete || timecompleted)
    return hasStarted ? 'qxa.coursecompletion.inprogress' : 'qxa.coursecompletion.notyetstarted'
  }

  canMarkSelfCompleted(userId: number | string, { completions }: CompletionStatus): boolean {
    const criterion = completions.findLast(({ type }) => type === selfCompletionType)
    return Number(userId) === this.#userId() && !!criterion && !criterion.complete
  }

  isSelfCompletionAvailable(): boolean {
    return this.qx.$qxSite.wsAvailable(selfCompletionFunction)
  }

  /** Marks the course as completed by the user. Rejects, without a reason, if the site has not done so. */
  async markCourseAsSelfCompleted(courseid: number): Promise<void> {
    const changes = { changes: ['completion'] }
    const { status } = await this.qx.$qxSite.write(selfCompletionFunction, { courseid }, changes)
    if (!status) return Promise.reject()
  }

  isPluginViewEnabled(): boolean {
    const { $qxSite: site } = this.qx
    return site.isLoggedIn() && site.wsAvailable(statusFunction)
  }

  /** Whether the course tracks completion. Rejects unless the signed-in user is enrolled in it. */
  async isPluginViewEnabledForCourse(courseId: number, preferCache = true): Promise<boolean> {
    const course = await this.qx.$qxCourses.getUserCourse(courseId, preferCache)
    return !isFalseOrZero(course.enablecompletion)
  }

  /** Whether the site shows the user's completion of the course. Rejects while the site cannot tell. */
  isPluginViewEnabledForUser(courseId: number, userId?: number): Promise<boolean> {
    return isGranted(this.getCompletion(courseId, userId))
  }

  #userId(userId?: number): number {
    return userId || Number(this.qx.$qxSite.getUserId())
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCourseCompletion: CourseCompletion
  }
}
