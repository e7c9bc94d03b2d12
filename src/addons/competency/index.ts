/*
 * Registers the competency add-on with the application: its services, its screens as navigation
 * states, and the handlers that lead to them from the side menu, a course and a user profile.
 * Handlers are named by strings of the form service.method, so renaming a service key or a method
 * of CompetencyHandlers means changing the string here as well; the type checker may not notice a
 * mismatch.
 */
import type { Module } from '@/kernel/module'
import { Competencies } from './competency'
import { CompetencyHandlers } from './handlers'
import { CompetencyHelper } from './helper'

/**
 * Shared by the side menu entry and the profile entry, so a new value affects both places.
 */
const qxaCompetencyPriority = 900
const qxaCourseCompetenciesPriority = 700

/** Learning plans, the competencies of courses, and how users are rated in them. */
export const competency: Module = {
  name: 'qx.addons.competency',
  services: {
    $qxaCompetency: Competencies,
    $qxaCompetencyHelper: CompetencyHelper,
    $qxaCompetencyHandlers: CompetencyHandlers,
  },
  configure(qx) {
    // Ties changes announced as 'completion', such as a course that a user marks as completed, to
    // the data kept under this prefix.
    qx.$qxChanges.shownBy('completion', 'qxaCompetency:')
    qx.$qxNavigation.states.add(
      {
        name: 'site.learningplans',
        path: '/learningplans',
        openedBy: 'texts',
        params: { userid: null },
        // The import sits inside a function, so the code of a screen is loaded when the screen is
        // first asked for and not at start-up.
        screen: () => import('./screens/planlist.vue'),
      },
      {
        name: 'site.learningplan',
        path: '/learningplan',
        openedBy: 'texts',
        params: { id: null },
        screen: () => import('./screens/plan.vue'),
      },
      {
        name: 'site.competencies',
        path: '/competencies',
        openedBy: 'texts',
        params: { pid: null, cid: null, compid: null, uid: null },
        screen: () => import('./screens/competencies.vue'),
      },
      {
        name: 'site.competency',
        path: '/competency',
        openedBy: 'texts',
        params: { planid: null, courseid: null, competencyid: null, userid: null },
        screen: () => import('./screens/competency.vue'),
      },
      {
        name: 'site.coursecompetencies',
        path: '/coursecompetencies',
        openedBy: 'texts',
        params: { courseid: null, userid: null },
        screen: () => import('./screens/coursecompetencies.vue'),
      },
      {
        name: 'site.competencysummary',
        path: '/competencysummary',
        openedBy: 'texts',
        params: { competencyid: null },
        screen: () => import('./screens/competencysummary.vue'),
      },
    )
    qx.$qxSideMenuDelegate.registerNavHandler(
      'qxaCompetency',
      '$qxaCompetencyHandlers.sideMenuNav',
      qxaCompetencyPriority,
    )
    qx.$qxCoursesDelegate.registerNavHandler(
      'qxaCompetency',
      '$qxaCompetencyHandlers.coursesNav',
      qxaCourseCompetenciesPriority,
    )
    // The part after the colon names the one profile entry, while the other two registrations use
    // the bare add-on name.
    qx.$qxUserDelegate.registerProfileHandler(
      'qxaCompetency:learningPlan',
      '$qxaCompetencyHandlers.learningPlan',
      qxaCompetencyPriority,
    )
  },
}
