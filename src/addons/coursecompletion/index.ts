/*
 * Registers the completion report: its two services, one screen, and the entries on profiles and
 * in courses that open it. The entries are named by service.method strings, which have to match
 * the service keys and the methods of CourseCompletionHandlers.
 */
import type { Module } from '@/kernel/module'
import { CourseCompletion } from './coursecompletion'
import { CourseCompletionHandlers } from './handlers'

const qxaCourseCompletionPriority = 200
const qxaCourseCompletionViewCompletionPriority = 200

/** The report of a user's progress towards completing a course. */
export const courseCompletion: Module = {
  name: 'qx.addons.coursecompletion',
  services: {
    $qxaCourseCompletion: CourseCompletion,
    $qxaCourseCompletionHandlers: CourseCompletionHandlers,
  },
  configure(qx) {
    // The prefix must match the start of the service's cache keys, such as
    // "qxaCourseCompletion:view:20:3" for course 20 and user 3.
    qx.$qxChanges.shownBy('completion', 'qxaCourseCompletion:')
    qx.$qxNavigation.states.add({
      name: 'site.course-completion',
      path: '/course-completion',
      params: { course: null, userid: null },
      screen: () => import('./screens/report.vue'),
    })
    qx.$qxUserDelegate.registerProfileHandler(
      'qxaCourseCompletion:viewCompletion',
      '$qxaCourseCompletionHandlers.viewCompletion',
      qxaCourseCompletionViewCompletionPriority,
    )
    qx.$qxCoursesDelegate.registerNavHandler(
      'qxaCourseCompletion',
      '$qxaCourseCompletionHandlers.coursesNav',
      qxaCourseCompletionPriority,
    )
  },
}
