/*
 * Registers the grade services and two screens, whose code is imported only when their `screen`
 * function is called.
 */
import type { Module } from '@/kernel/module'
import { Grades } from './grades'
import { GradesHelper } from './helper'

/** A user's grade report of a course, for its screens and for activities. */
export const grades: Module = {
  name: 'qx.core.grades',
  services: { $qxGrades: Grades, $qxGradesHelper: GradesHelper },
  configure(qx) {
    // The cache keys of both the table and the grade items start with this prefix; it must change
    // together with them.
    qx.$qxChanges.shownBy('grades', 'qxGrades:')
    qx.$qxNavigation.states.add(
      {
        name: 'site.grades',
        path: '/grades',
        openedBy: 'texts',
        params: { course: null, userid: null, courseid: null, forcephoneview: null },
        screen: () => import('./screens/table.vue'),
      },
      {
        name: 'site.grade',
        path: '/grade',
        openedBy: 'texts',
        params: { courseid: null, userid: null, gradeid: null },
        screen: () => import('./screens/grade.vue'),
      },
    )
  },
}
