/*
 * Ties the course services into the application. `configure` declares what must be known
 * beforehand: stores, the migration step and the screens, each loaded only when it is needed.
 * `run` then connects the services through events, keeping the status cache in step with the file
 * pool and tying downloads and cached state to login and logout.
 */
import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import {
  qxCoreEventCompletionModuleViewed,
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventPackageStatusChanged,
} from '@/core/events'
import { qxCoreCourseModulesStore } from './constants'
import { Course } from './course'
import { CourseContentHandler } from './default-handler'
import { CourseDelegate } from './delegate'
import { CourseHelper } from './helper'
import { CoursePrefetchDelegate } from './prefetch/delegate'
import { PrefetchFactory } from './prefetch/for-add-ons'
import { checkTimesStore } from './prefetch/update-check'

/** The inside of a course, and downloading it. */
export const course: Module = {
  name: 'qx.core.course',
  services: {
    $qxCourse: Course,
    $qxCourseContentHandler: CourseContentHandler,
    $qxCourseDelegate: CourseDelegate,
    $qxCourseHelper: CourseHelper,
    $qxCoursePrefetchDelegate: CoursePrefetchDelegate,
    $qxPrefetchFactory: PrefetchFactory,
  },
  configure(qx) {
    qx.$qxChanges.shownBy('completion', 'qxCourse:sections:', 'qxCourse:activitiescompletion:')
    // The second store holds the old download statuses. It has to remain registered because the
    // migration still reads and then clears it.
    qx.$qxSitesFactory.registerStores([
      checkTimesStore,
      { name: qxCoreCourseModulesStore, keyPath: 'id', holdsNoWork: true },
    ])
    qx.$qxUpdateManager.registerStep({ version: 2007, site: () => import('./migration') })
    // `findTarget` and the default handler refer to these states by name and by parameter, so a
    // renaming must reach them too.
    qx.$qxNavigation.states.add(
      {
        name: 'site.qx_course',
        path: '/qx_course',
        openedBy: 'texts',
        params: { courseid: null, moduleid: null, sid: null, sectionnumber: null },
        screen: () => import('./screens/sections.vue'),
      },
      {
        name: 'site.qx_course-section',
        path: '/qx_course-section',
        screen: () => import('./screens/section.vue'),
      },
      {
        name: 'site.qx_course-modcontent',
        path: '/qx_course-modcontent',
        screen: () => import('./screens/unsupported-module.vue'),
      },
    )
  },
  run(qx) {
    // `updateStatusCache` files a status under the current site, so a change from another site
    // must be dropped or it would be stored under the wrong one.
    qx.$qxEvents.on(qxCoreEventPackageStatusChanged, (change) => {
      if (change.siteid !== qx.$qxSite.getId()) return
      const { component, componentId, status } = change
      qx.$qxCoursePrefetchDelegate.updateStatusCache(component, componentId, status)
    })
    // For add-ons. The application's own views have told of the change just before, and screens load once for both.
    qx.$qxEvents.on(qxCoreEventCompletionModuleViewed, () =>
      qx.$qxChanges.tell(qx.$qxSite.getId() ?? '', ['completion']),
    )
    qx.$qxEvents.on(qxCoreEventLogin, () => {
      const resuming = qx.$qxCoursePrefetchDelegate.resumeDownloads()
      resuming.catch(ignore('go on with the downloads'))
    })
    // Statuses and the visible download buttons belong to the session that ends; the next user
    // starts without them.
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      qx.$qxCoursePrefetchDelegate.clearStatusCache()
      qx.$qxCourseHelper.setDownloadSectionsEnabled(false)
    })
  },
}
