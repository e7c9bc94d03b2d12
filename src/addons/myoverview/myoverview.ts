import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import { siteTime } from '@/core/sites/time'
import { listIds } from '@/core/util/records'
import type { EventsAnswer } from './wire'
import { timeFloor, toPage, type EventPage, type PagesByCourse } from './timeline'

/** The events whose actions the user cannot take yet. */
const opensLater = ({ events }: EventsAnswer) =>
  listIds(events.filter(({ action }) => action?.actionable === false))

const byTimesortKey = 'myoverview:bytimesort:'
const byCourseKey = 'myoverview:bycourse'

/** The dashboard's action events. The current site counts when none is named. */
export class MyOverview {
  readonly eventsLimit = 20
  readonly eventsLimitPerCourse = 10

  constructor(private readonly qx: Services) {}

  /** One page of the events of all courses, in the order in which they are due. */
  async getActionEventsByTimesort(afterEventId = 0, siteId?: string): Promise<EventPage> {
    const site = await this.#site(siteId)
    const floor = timeFloor(siteTime(this.qx, site))
    const answer = await site.read(
      'core_calendar_get_action_events_by_timesort',
      { timesortfrom: floor, limitnum: this.eventsLimit, ...after(afterEventId) },
      {
        cacheKey: `${byTimesortKey}${afterEventId}:${this.eventsLimit}`,
        getCacheUsingCacheKey: true,
        uniqueCacheKey: true,
        shutsOut: opensLater,
      },
    )
    return toPage(answer, this.eventsLimit, floor)
  }

  /** The first page of each course, by course id. */
  async getActionEventsByCourses(courseIds: number[], siteId?: string): Promise<PagesByCourse> {
    const site = await this.#site(siteId)
    const floor = timeFloor(siteTime(this.qx, site))
    const limit = this.eventsLimitPerCourse
    const { groupedbycourse: groups } = await site.read(
      'core_calendar_get_action_events_by_courses',
      { timesortfrom: floor, courseids: courseIds, limitnum: limit },
      {
        cacheKey: byCourseKey,
        // `timesortfrom` changes every second, so offline a cached answer can only be found by its key.
        getEmergencyCacheUsingCacheKey: true,
        uniqueCacheKey: true,
        shutsOut: (answer: { groupedbycourse: EventsAnswer[] }) =>
          answer.groupedbycourse.map(opensLater).join(''),
      },
    )
    return Object.fromEntries(groups.map((group) => [group.courseid, toPage(group, limit, floor)]))
  }

  async getActionEventsByCourse(
    courseId: number,
    afterEventId = 0,
    siteId?: string,
  ): Promise<EventPage> {
    const site = await this.#site(siteId)
    const floor = timeFloor(siteTime(this.qx, site))
    const limit = this.eventsLimitPerCourse
    const answer = await site.read(
      'core_calendar_get_action_events_by_course',
      { timesortfrom: floor, courseid: courseId, limitnum: limit, ...after(afterEventId) },
      {
        cacheKey: `${byCourseKey}:${courseId}`,
        uniqueCacheKey: true,
      },
    )
    return toPage(answer, limit, floor)
  }

  async invalidateActionEventsByTimesort(siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKeyStartingWith(byTimesortKey)
  }

  /** Invalidates the events by course, also the further pages of single courses. */
  async invalidateActionEventsByCourses(siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKeyStartingWith(byCourseKey)
  }

  async isPluginEnabled(siteId?: string): Promise<boolean> {
    const site = await this.#site(siteId)
    return site.wsAvailable('core_calendar_get_action_events_by_courses')
  }

  isMyOverviewDisabledInSite(site?: Site): boolean {
    return (site ?? this.qx.$qxSite).isFeatureDisabled('$qxSideMenuDelegate_qxaMyOverview')
  }

  /** Whether the current site has a dashboard. Never rejects. */
  async isSideMenuAvailable(): Promise<boolean> {
    if (this.isMyOverviewDisabledInSite()) return false
    return !!(await this.isPluginEnabled().catch(ignore('check for the dashboard')))
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }
}

function after(eventId: number) {
  return eventId ? { aftereventid: eventId } : {}
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMyOverview: MyOverview
  }
}
