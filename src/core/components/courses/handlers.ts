/*
 * Turns links to a course, the course index or the dashboard into navigation within the app, and
 * fills in a side menu entry. A link method pairs a URL pattern with an action that receives a
 * site id, and the actions lead to #redirect, which passes that id along, so the target may belong
 * to a site other than the current one. A course link on the current site must get past
 * CourseEntrance first.
 */
import type { Target } from '@/kernel/navigation/states'
import type { Services } from '@/kernel/services'
import type { ContentLinkHandler, LinkParams } from '../contentlinks/handler'
import type { SideMenuHandler } from '../sidemenu/delegate'
import { courseIcon, myCoursesFeature } from './constants'
import { CourseEntrance, toCourseParams } from './course-link'

/** The links to courses and course lists, and the "My courses" entry of the side menu. */
export class CoursesHandlers {
  constructor(private readonly qx: Services) {}

  readonly sideMenuNav: SideMenuHandler = {
    // On sites with a dashboard, its menu entry takes the place of this one.
    isEnabled: async () => {
      const dashboard = this.qx.$qxAddonManager.get('$qxaMyOverview')
      // Without the dashboard add-on this awaits undefined, which is falsy, so the site's own
      // setting decides.
      if (await dashboard?.isSideMenuAvailable()) return false
      return !this.qx.$qxCourses.isMyCoursesDisabledInSite()
    },
    getController: () => (entry) => {
      entry.icon = courseIcon
      entry.title = 'qx.courses.mycourses'
      entry.state = 'site.qx_courses'
      entry.class = 'qx-mycourses-handler'
    },
  }

  coursesLinksHandler(): ContentLinkHandler {
    // Matches /course, /course/ and /course/index.php?categoryid=3, but not /course/view.php?id=2.
    const pattern = /\/course\/?(index\.php.*)?$/
    return this.qx.$qxContentLinkHandlerFactory.createChild(pattern, myCoursesFeature, false, {
      getActions: (_siteIds, _url, params) => [
        {
          action: async (siteId) => this.#redirect(siteId, await this.#indexTarget(params, siteId)),
        },
      ],
    })
  }

  courseLinksHandler(): ContentLinkHandler {
    const pattern =
      /((\/enrol\/index\.php)|(\/course\/enrol\.php)|(\/course\/view\.php)).*[?&]id=\d+/
    return this.qx.$qxContentLinkHandlerFactory.createChild(pattern, undefined, false, {
      // Links to the site home have a handler of their own.
      isEnabled: async (siteId, _url, params) => {
        // An id of 0 or one that does not parse is falsy, so the link is declined before the site
        // home is looked up.
        const courseId = parseInt(params.id, 10)
        return !!courseId && courseId !== (await this.qx.$qxSitesManager.getSiteHomeId(siteId))
      },
      getActions: (_siteIds, url, params) => [
        { action: (siteId) => this.#openCourse(url, params, siteId) },
      ],
    })
  }

  dashboardLinksHandler(): ContentLinkHandler {
    return this.qx.$qxContentLinkHandlerFactory.createChild(/\/my\/?$/, myCoursesFeature, false, {
      getActions: () => [
        { action: (siteId) => this.#redirect(siteId, { state: 'site.qx_courses' }) },
      ],
    })
  }

  /**
   * Asks the link's own site what it offers, since it may not be the current one. With categoryid
   * "3" the target is category 3, without one the available courses; a site that cannot look up
   * courses by field gets the user's own list.
   */
  async #indexTarget({ categoryid }: LinkParams, siteId?: string): Promise<Target> {
    const { $qxCourses: courses, $qxSitesManager: sites } = this.qx
    const site = await sites.getSite(siteId)
    if (!courses.isGetCoursesByFieldAvailable(site)) return { state: 'site.qx_courses' }
    return categoryid && courses.isGetCategoriesAvailable(site)
      ? { state: 'site.qx_coursescategories', params: { categoryid: parseInt(categoryid, 10) } }
      : { state: 'site.qx_availablecourses' }
  }

  /**
   * CourseEntrance runs only for the current site, and a falsy result ends the action without
   * navigating.
   */
  async #openCourse(url: string, link: LinkParams, siteId = this.qx.$qxSite.getId()) {
    const params = toCourseParams(link)
    const isCurrentSite = siteId === this.qx.$qxSite.getId()
    if (isCurrentSite && !(await new CourseEntrance(this.qx, params.courseid, url).enter())) return
    await this.#redirect(siteId, { state: 'site.qx_course', params })
  }

  #redirect(siteid: string | undefined, target: Target): Promise<boolean> {
    return this.qx.$qxNavigation.go('redirect', { siteid, ...target })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCoursesHandlers: CoursesHandlers
  }
}
