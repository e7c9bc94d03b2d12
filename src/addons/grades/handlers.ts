/*
 * Decides where the grade screens are offered and what opens them. Each handler method builds an
 * object for one kind of place, while the checks themselves lie in `$qxGrades` and
 * `$qxaCoursesGrades`. The answers for profiles go through one cache that lives as long as this
 * object, and `clearViewGradesCache` is the way to drop them.
 */
import { statsChartOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { ContentLinkHandler, LinkParams } from '@/core/components/contentlinks/handler'
import type { CourseOptionHandler } from '@/core/components/courses/delegate'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'
import type { ProfileHandler } from '@/core/components/user/delegate'
import { ProfileEntryCache } from '@/core/components/user/entry-cache'

/**
 * Shared by the entries below. `Object.assign` copies from it into each entry, so the class added
 * there does not end up in this object.
 */
const look = { icon: statsChartOutline, title: 'qx.grades.grades' }

/**
 * "7" gives 7. A missing or non-numeric id gives NaN, which like 0 falls back to the course passed
 * along; the result is undefined if there is none.
 */
const courseOfLink = (params: LinkParams, courseId?: number) => parseInt(params.id, 10) || courseId

/** The ways to the grade screens: from a course, a profile, the side menu and links. */
export class GradesHandlers {
  readonly #canViewGrades: ProfileEntryCache

  constructor(private readonly qx: Services) {
    this.#canViewGrades = new ProfileEntryCache(qx)
  }

  clearViewGradesCache(courseId?: number, userId?: number) {
    this.#canViewGrades.clear(courseId, userId)
  }

  coursesNav(): CourseOptionHandler {
    const { $qxGrades: grades, $qxNavigation: navigation } = this.qx
    return {
      isEnabled: () => grades.isPluginEnabled(),
      // Guests are refused before anything is asked. If the navigation options have an answer for
      // `grades`, even false, it is used; only null or undefined leads to the check of the course.
      isEnabledForCourse: (courseId, access, navOptions) =>
        access.type !== 'guest' &&
        (navOptions?.grades ?? grades.isPluginEnabledForCourse(courseId)),
      getController: () => (option) => {
        Object.assign(option, look, { class: 'qxa-grades-mine-handler' })
        // Names no user, unlike the action of the profile entry.
        option.action = (_event, course) => navigation.go('site.grades', { course })
      },
    }
  }

  viewGrades(): ProfileHandler {
    const { $qxGrades: grades, $qxNavigation: navigation } = this.qx
    return {
      isEnabled: () => grades.isPluginEnabled(),
      isEnabledForUser: async ({ id }, courseId) => {
        // Rejects, and so hides the entry, unless the user is enrolled. Whether the course shows grades does
        // not matter: teachers see them even if students do not.
        await grades.isPluginEnabledForCourse(courseId)
        // The check is handed over as a function, so the cache can do without running it. It comes
        // after the enrolment check above, which therefore runs each time, cached answer or not.
        return this.#canViewGrades.get(courseId, id, () =>
          grades.isPluginEnabledForUser(courseId, id),
        )
      },
      getController: (user, courseId) => (entry) => {
        Object.assign(entry, look, { class: 'qxa-grades-user-handler' })
        // Only the id of the course is known here, so the target is a course object with nothing
        // else in it, together with the user whose grades are wanted.
        entry.action = () =>
          navigation.go('site.grades', { userid: user.id, course: { id: courseId } })
      },
    }
  }

  sideMenuNav(): SideMenuHandler {
    return {
      // Asks another service than the entries above, as the overview across courses has its own
      // conditions.
      isEnabled: () => this.qx.$qxaCoursesGrades.isPluginEnabled(),
      getController: () => (entry) => {
        Object.assign(entry, look, {
          state: 'site.coursesgrades',
          class: 'qxa-grades-coursesgrades',
        })
      },
    }
  }

  userLinksHandler(): ContentLinkHandler {
    const { $qxContentLinksHelper: links, $qxGrades: grades } = this.qx
    return this.qx.$qxContentLinkHandlerFactory.createChild(
      '/grade/report/user/index.php',
      '$qxUserDelegate_qxaGrades:viewGrades',
      false,
      {
        // Both checks are given the site of the link, which need not be the current one. If the
        // first gives false, the course is not asked about.
        isEnabled: async (siteId, _url, params, courseId) =>
          (await grades.isPluginEnabled(siteId)) &&
          grades.isPluginEnabledForCourse(courseOfLink(params, courseId), siteId),
        getActions: (_siteIds, _url, params, courseId) => {
          const courseid = courseOfLink(params, courseId)
          // A link with `id=2` and no user gives course 2 and a `userid` of null; with `userid=5`
          // it gives 5.
          const target = { courseid, userid: parseInt(params.userid, 10) || null }
          return [{ action: (siteId) => links.goInSite('site.grades', target, siteId) }]
        },
      },
    )
  }

  overviewLinksHandler(): ContentLinkHandler {
    // Takes the site id as its only parameter, so it can serve directly as the action below.
    const open = (siteid?: string) =>
      this.qx.$qxNavigation.go('redirect', { siteid, state: 'site.coursesgrades', params: {} })
    return this.qx.$qxContentLinkHandlerFactory.createChild(
      '/grade/report/overview/index.php',
      '$qxSideMenuDelegate_qxaGrades',
      false,
      {
        isEnabled: (siteId) => this.qx.$qxaCoursesGrades.isPluginEnabled(siteId),
        getActions: () => [{ action: open }],
      },
    )
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaGradesHandlers: GradesHandlers
  }
}
