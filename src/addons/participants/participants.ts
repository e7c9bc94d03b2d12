/*
 * Reads a course's participants from the site, page by page where the site can do that, and brings
 * old and new answers into one form. The same read, limited to one person, serves as the test of
 * whether the user may see the list. People who were read are also stored locally as a side
 * effect.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { UserSummary } from '@/core/components/user/wire'
import { isGranted } from '@/core/util/failures'
import type { EnrolledUser } from './wire'

export const qxaParticipantsListLimit = 50
export const participantsFeature = '$qxCoursesDelegate_qxaParticipants'

const pagedFunction = 'core_enrol_get_enrolled_users'
/**
 * The key names the course but no offset or limit, so one invalidation covers all its pages.
 */
const cacheKey = (courseId: number) => `qxaParticipants:list:${courseId}`

export interface ParticipantsPage {
  participants: UserSummary[]
  canLoadMore: boolean
}

const toParticipant = (user: EnrolledUser): UserSummary => ({
  ...user,
  id: user.id ?? user.userid ?? 0,
  profileimageurl: user.profileimageurl ?? user.profileimgurl,
})

/** The people enrolled in a course. */
export class Participants {
  constructor(private readonly qx: Services) {}

  /** One page of a course's participants; an old site sends everybody at once. */
  async getParticipants(
    courseid: number,
    limitFrom = 0,
    limitNumber = qxaParticipantsListLimit,
    siteId?: string,
  ): Promise<ParticipantsPage> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const preSets = { cacheKey: cacheKey(courseid) }
    const options = [
      { name: 'limitfrom', value: limitFrom },
      { name: 'limitnumber', value: limitNumber },
      { name: 'sortby', value: 'siteorder' },
    ]
    // Without the paged function the offset and limit are not sent, and the whole list comes back.
    const isPaged = site.wsAvailable(pagedFunction)
    const users = isPaged
      ? await site.read(pagedFunction, { courseid, options }, preSets)
      : await site.read('kelvra_enrol_get_enrolled_users', { courseid }, preSets)
    const participants = users.map(toParticipant)
    // Not awaited: a failure to store is ignored and does not hold up the list.
    this.qx.$qxUser.storeUsers(participants, site.getId()).catch(ignore('store the participants'))
    // A full page suggests more. With 120 people and a limit of 50, the pages hold 50, 50 and 20,
    // and the last one ends it. With exactly 100, a third, empty page is read.
    return { participants, canLoadMore: isPaged && participants.length >= limitNumber }
  }

  async invalidateParticipantsList(courseId: number, siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKey(cacheKey(courseId))
  }

  async isDisabled(siteId?: string): Promise<boolean> {
    return this.isDisabledInSite(await this.qx.$qxSitesManager.getSite(siteId))
  }

  /**
   * Without a current site this gives false, so the feature does not count as disabled.
   */
  isDisabledInSite(site = this.qx.$qxSitesManager.getCurrentSite()): boolean {
    return !!site?.isFeatureDisabled(participantsFeature)
  }

  /**
   * Whether the user may see the participants: tries to read the first one. Rejects while the site cannot
   * tell, and without a course.
   */
  isPluginEnabledForCourse(courseId?: number, siteId?: string): Promise<boolean> {
    // Course 0 counts as no course. The probe uses the list's own cache key, so invalidating the
    // list also renews this answer.
    return courseId ? isGranted(this.getParticipants(courseId, 0, 1, siteId)) : Promise.reject()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaParticipants: Participants
  }
}
