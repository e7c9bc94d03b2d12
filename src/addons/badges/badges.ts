/*
 * Reads the badges issued to a user and drops cached answers when they are outdated. Reading and
 * invalidating build their cache key with the same function, so they must be given the course in
 * the same form to meet the same entry.
 */
import type { Services } from '@/kernel/services'
import type { IssuedBadge } from './wire'

/** 0 or absent: the whole site. A text when it comes from a screen's address. */
export type CourseId = number | string | null | undefined

const neededFunctions = ['core_badges_get_user_badges', 'core_course_get_user_navigation_options']

/**
 * `null` gives `qxaBadges:badges:all:3` for user 3, but 0 gives `qxaBadges:badges:0:3`: two
 * entries, though both mean the whole site.
 */
const cacheKey = (courseId: CourseId, userId: number) =>
  `qxaBadges:badges:${courseId ?? 'all'}:${userId}`

/** The badges issued to users. */
export class Badges {
  constructor(private readonly qx: Services) {}

  async isPluginEnabled(siteId?: string): Promise<boolean> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    return (
      site.canUseAdvancedFeature('enablebadges', false) &&
      neededFunctions.every((name) => site.wsAvailable(name))
    )
  }

  async getUserBadges(courseId: CourseId, userid: number, siteId?: string): Promise<IssuedBadge[]> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    // Tests for absence, not for a falsy value: 0 is sent as `courseid: 0`, the text "2" as 2, and
    // `null` leaves the parameter out.
    const hasCourse = courseId !== undefined && courseId !== null
    const params = { ...(hasCourse && { courseid: Number(courseId) }), userid }
    const preSets = { cacheKey: cacheKey(courseId, userid) }
    return (await site.read('core_badges_get_user_badges', params, preSets)).badges
  }

  async invalidateUserBadges(courseId: CourseId, userId: number, siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKey(cacheKey(courseId, userId))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaBadges: Badges
  }
}
