/*
 * Reads group modes, allowed groups and course groups from a site's web services and works out
 * which groups an activity offers. The mode decides first: the allowed groups are requested only
 * if it is separate or visible. Reads and invalidations of these two answers build their cache
 * keys with the same functions at the end, so that an invalidation finds what a read has stored.
 * The groups of a course have no such key and are renewed through `refresh`.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { orNone } from '@/core/util/failures'
import type { Group } from './wire'

const groupModeFunction = 'core_group_get_activity_groupmode'
const allowedGroupsFunction = 'core_group_get_activity_allowed_groups'
const userGroupsFunction = 'core_group_get_course_user_groups'

export interface ActivityGroupInfo {
  /** May begin with an entry of id 0 for all participants. */
  groups: Group[]
  /**
   * Both flags are also false when the mode is separate or visible but the user may see no group,
   * so they do not tell the mode on their own.
   */
  separateGroups: boolean
  visibleGroups: boolean
}

/** The groups of activities and of people in courses. The current site counts when none is named. */
export class Groups {
  /**
   * The values that the site's groupmode is compared with. A number other than 1 or 2 counts as no
   * groups.
   */
  readonly NOGROUPS = 0
  readonly SEPARATEGROUPS = 1
  readonly VISIBLEGROUPS = 2

  constructor(private readonly qx: Services) {}

  canGetActivityGroupMode(): boolean {
    // Asks the current site only, while the reads below can be pointed at another one.
    return this.qx.$qxSite.wsAvailable(groupModeFunction)
  }

  async getActivityGroupMode(cmId: number, siteId?: string): Promise<number> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const { groupmode } = await site.read(
      groupModeFunction,
      { cmid: cmId },
      { cacheKey: groupModeKey(cmId) },
    )
    return groupmode
  }

  /** The groups that a user may see in an activity. */
  async getActivityAllowedGroups(cmId: number, userId?: number, siteId?: string): Promise<Group[]> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    // Resolved before the key is built, so that a call without a user and one with the site's own
    // user share a cached answer.
    const userid = userId ?? site.getUserId()
    const { groups } = await site.read(
      allowedGroupsFunction,
      { cmid: cmId, userid },
      { cacheKey: allowedGroupsKey(cmId, userid) },
    )
    return groups
  }

  /**
   * Reads the mode, then the allowed groups if the mode calls for them. A failure of either read
   * rejects; getGroupChoice is the variant that does not.
   */
  async getActivityGroupInfo(
    cmId: number,
    addAllParts = true,
    userId?: number,
    siteId?: string,
  ): Promise<ActivityGroupInfo> {
    const mode = await this.getActivityGroupMode(cmId, siteId)
    const separateGroups = mode === this.SEPARATEGROUPS
    const visibleGroups = mode === this.VISIBLEGROUPS
    const allowed =
      separateGroups || visibleGroups
        ? await this.getActivityAllowedGroups(cmId, userId, siteId)
        : []
    // Leaves before the entry for everybody is added, so an activity without groups to show gives
    // an empty list even with `addAllParts`.
    if (!allowed.length) return { groups: [], separateGroups: false, visibleGroups: false }
    const everybody = { id: 0, name: this.qx.$qxLang.instant('qx.core.allparticipants') }
    // With two allowed groups and `addAllParts` false, separate mode gives 2 entries and visible
    // mode 3, because visible mode adds everybody regardless.
    const groups = addAllParts || visibleGroups ? [everybody, ...allowed] : allowed
    return { groups, separateGroups, visibleGroups }
  }

  /** What a group picker offers. Without a choice, as after a failure, the list is empty. Never rejects. */
  getGroupChoice(cmId: number, addAllParts = true, siteId?: string): Promise<ActivityGroupInfo> {
    // To the caller, a failed read looks exactly like an activity without groups.
    const noChoice = { groups: [], separateGroups: false, visibleGroups: false }
    return this.getActivityGroupInfo(cmId, addAllParts, undefined, siteId).catch(
      ignore('read the groups', () => noChoice),
    )
  }

  /** Whether the activity has groups; false when that cannot be read. */
  async activityHasGroups(cmId: number, siteId?: string): Promise<boolean> {
    // After a failure the mode equals neither constant, which makes the result false.
    const mode = await this.getActivityGroupMode(cmId, siteId).catch(ignore('read the group mode'))
    return mode === this.SEPARATEGROUPS || mode === this.VISIBLEGROUPS
  }

  /**
   * If the mode cannot be read the list is empty, but a failure to read the groups after that
   * rejects, since only activityHasGroups catches.
   */
  async getActivityAllowedGroupsIfEnabled(
    cmId: number,
    userId?: number,
    siteId?: string,
  ): Promise<Group[]> {
    const hasGroups = await this.activityHasGroups(cmId, siteId)
    return hasGroups ? this.getActivityAllowedGroups(cmId, userId, siteId) : []
  }

  /**
   * The groups of one course, by default those of the site's own user. With `refresh` the read is
   * told not to take its answer from the cache.
   */
  async getUserGroupsInCourse(
    courseid: number,
    refresh = false,
    siteId?: string,
    userId?: number,
  ): Promise<Group[]> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const { groups } = await site.read(
      userGroupsFunction,
      { userid: userId ?? site.getUserId(), courseid },
      { getFromCache: !refresh },
    )
    return groups
  }

  /**
   * The user's groups in all these courses, as one list. A course that refuses to tell adds nothing. Any
   * other failure rejects, since an incomplete list would pass for the whole one.
   */
  async getUserGroups(
    courses: (number | { id: number })[],
    refresh = false,
    siteId?: string,
    userId?: number,
  ): Promise<Group[]> {
    const read = (course: number | { id: number }) => {
      const courseId = typeof course === 'object' ? course.id : course
      // Applied to each course by itself, so that one refusal does not cost the groups of the
      // others.
      return orNone(this.getUserGroupsInCourse(courseId, refresh, siteId, userId), [])
    }
    const found = await Promise.all(courses.map(read))
    // Keeps the order of the courses: [[a], [], [b, c]] becomes [a, b, c]. A course that is listed
    // twice adds its groups twice.
    return found.flat()
  }

  async invalidateActivityGroupMode(cmId: number, siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKey(groupModeKey(cmId))
  }

  async invalidateActivityAllowedGroups(
    cmId: number,
    userId?: number,
    siteId?: string,
  ): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    // Needs the same fallback as the read, or the key would miss the stored answer. It names one
    // user, so another user's answer for the activity has a different key.
    await site.invalidateWsCacheForKey(allowedGroupsKey(cmId, userId ?? site.getUserId()))
  }

  /**
   * The two keys do not depend on each other, so both are invalidated at once. Pass the same user
   * as for the read.
   */
  async invalidateActivityGroupInfo(cmId: number, userId?: number, siteId?: string): Promise<void> {
    await Promise.all([
      this.invalidateActivityAllowedGroups(cmId, userId, siteId),
      this.invalidateActivityGroupMode(cmId, siteId),
    ])
  }
}

/**
 * Activity 12 gives "qxGroups:groupmode:12". This also starts with the key of activity 1, so a
 * single activity has to be invalidated by its whole key, not by a prefix.
 */
function groupModeKey(cmId: number): string {
  return `qxGroups:groupmode:${cmId}`
}

/**
 * Holds the user as well, since the allowed groups depend on who asks: activity 12 and user 3 give
 * "qxGroups:allowedgroups:12:3".
 */
function allowedGroupsKey(cmId: number, userId: number): string {
  return `qxGroups:allowedgroups:${cmId}:${userId}`
}

declare module '@/kernel/services' {
  interface Services {
    $qxGroups: Groups
  }
}
