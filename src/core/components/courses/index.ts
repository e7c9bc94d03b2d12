/*
 * Registers the course services, screens, link handlers and menu entry, and keeps course data in
 * step with enrolments and logouts. Handlers are named by strings such as
 * '$qxCoursesHandlers.sideMenuNav', a service and its member, so renaming either one means
 * changing the string here too.
 */
import type { Module } from '@/kernel/module'
import type { Params, ViewState } from '@/kernel/navigation/states'
import { qxCoreEventLogout } from '@/core/events'
import { qxaMyCoursesSideMenuPriority, qxCoursesEventMyCoursesUpdated } from './constants'
import { Courses } from './courses'
import { CoursesDelegate } from './delegate'
import { CoursesHandlers } from './handlers'

/**
 * Derives the state name and the path from one name: 'qx_courses' becomes 'site.qx_courses' at
 * '/qx_courses'.
 */
function list(name: string, screen: ViewState['screen'], params?: Params): ViewState {
  return { name: `site.${name}`, path: `/${name}`, openedBy: 'texts', screen, params }
}

/** Course lists, search and enrolment, and the options that features add to a course. */
export const courses: Module = {
  name: 'qx.core.courses',
  services: {
    $qxCourses: Courses,
    $qxCoursesDelegate: CoursesDelegate,
    $qxCoursesHandlers: CoursesHandlers,
  },
  configure(qx) {
    qx.$qxChanges.shownBy('completion', 'qxCourses:usercourses')
    // The categories screen starts from categoryid 0, the top level, when a link gives none. The
    // preview's course defaults to null and is handed over by whoever navigates there.
    qx.$qxNavigation.states.add(
      list('qx_courses', () => import('./screens/my-courses.vue')),
      list('qx_availablecourses', () => import('./screens/available.vue')),
      list('qx_coursescategories', () => import('./screens/categories.vue'), { categoryid: 0 }),
      list('qx_searchcourses', () => import('./screens/search.vue')),
      {
        name: 'site.qx_viewresult',
        path: '/qx_viewresult',
        params: { course: null },
        screen: () => import('./screens/preview.vue'),
      },
    )
    const links = qx.$qxContentLinksDelegate
    links.registerLinkHandler('qxCourses:courses', '$qxCoursesHandlers.coursesLinksHandler')
    links.registerLinkHandler('qxCourses:course', '$qxCoursesHandlers.courseLinksHandler')
    links.registerLinkHandler('qxCourses:dashboard', '$qxCoursesHandlers.dashboardLinksHandler')
    qx.$qxSideMenuDelegate.registerNavHandler(
      'qxCourses',
      '$qxCoursesHandlers.sideMenuNav',
      qxaMyCoursesSideMenuPriority,
    )
  },
  run(qx) {
    // The event carries a site id, and news about other sites is ignored.
    qx.$qxEvents.on(qxCoursesEventMyCoursesUpdated, (siteId) => {
      if (siteId !== qx.$qxSite.getId()) return
      void qx.$qxSite.noteChange('completion', 'timeline', 'grades', 'qxaCalendar')
    })
    // The services outlive a login, so what they hold for one user is dropped before the next
    // signs in.
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      qx.$qxCoursesDelegate.clearCoursesHandlers()
      qx.$qxCourses.clearCurrentCourses()
    })
  },
}
