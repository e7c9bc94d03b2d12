/*
 * Offers two services and, in `configure`, ties them to the rest of the application: one state for
 * the overview screen and five handlers. Each handler is given as a string, the service's key in
 * `services` and then a member of it, so renaming either means changing the string too.
 */
import type { Module } from '@/kernel/module'
import { CoursesGrades } from './courses-grades'
import { GradesHandlers } from './handlers'

const qxaGradesPriority = 400
/**
 * Equal to the one above, but passed to another delegate, so either can change alone.
 */
const qxaGradesViewGradesPriority = 400
const qxaGradesSideMenuPriority = 950

/** The overview of all courses' grades, and every way to a course's grade report. */
export const gradesAddon: Module = {
  name: 'qx.addons.grades',
  services: { $qxaCoursesGrades: CoursesGrades, $qxaGradesHandlers: GradesHandlers },
  configure(qx) {
    qx.$qxChanges.shownBy('grades', 'qxaGrades:')
    qx.$qxNavigation.states.add({
      name: 'site.coursesgrades',
      path: '/coursesgrades',
      openedBy: 'texts',
      // Imported when the function is called, so that loading this module does not load the
      // screen.
      screen: () => import('./screens/courses.vue'),
    })
    qx.$qxCoursesDelegate.registerNavHandler(
      'qxaGrades',
      '$qxaGradesHandlers.coursesNav',
      qxaGradesPriority,
    )
    qx.$qxUserDelegate.registerProfileHandler(
      'qxaGrades:viewGrades',
      '$qxaGradesHandlers.viewGrades',
      qxaGradesViewGradesPriority,
    )
    qx.$qxSideMenuDelegate.registerNavHandler(
      'qxaGrades',
      '$qxaGradesHandlers.sideMenuNav',
      qxaGradesSideMenuPriority,
    )
    const { $qxContentLinksDelegate: links } = qx
    links.registerLinkHandler('qxaGrades:user', '$qxaGradesHandlers.userLinksHandler')
    links.registerLinkHandler('qxaGrades:overview', '$qxaGradesHandlers.overviewLinksHandler')
  },
}
