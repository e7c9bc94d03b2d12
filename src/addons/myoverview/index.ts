/*
 * Registers the dashboard with the app: two services, a lazily loaded screen and a side menu
 * entry, whose handler is given by its path as text.
 */
import type { Module } from '@/kernel/module'
import { MyOverviewHandlers } from './handlers'
import { MyOverview } from './myoverview'

const qxaMyOverviewSideMenuPriority = 1100

/** The dashboard: the user's courses, and a timeline of what is due. */
export const myOverview: Module = {
  name: 'qx.addons.myoverview',
  services: { $qxaMyOverview: MyOverview, $qxaMyOverviewHandlers: MyOverviewHandlers },
  configure(qx) {
    // The prefix covers the cache keys of both timelines, `myoverview:bytimesort:` and
    // `myoverview:bycourse`.
    qx.$qxChanges.shownBy('timeline', 'myoverview:')
    qx.$qxNavigation.states.add({
      name: 'site.myoverview',
      path: '/myoverview',
      openedBy: 'texts',
      screen: () => import('./screens/index.vue'),
    })
    qx.$qxSideMenuDelegate.registerNavHandler(
      'qxaMyOverview',
      '$qxaMyOverviewHandlers.sideMenuNav',
      qxaMyOverviewSideMenuPriority,
    )
  },
}
