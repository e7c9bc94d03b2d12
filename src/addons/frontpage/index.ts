/*
 * Registers the site home with its services, its screen, a side menu entry and a link handler.
 * Both handlers are given as strings that name a service and its member, so they must change
 * together with the class in `./handlers`.
 */
import type { Module } from '@/kernel/module'
import { Frontpage } from './frontpage'
import { FrontPageHandlers } from './handlers'

const qxaFrontpagePriority = 1000

/** The site home: the site's own course, with news and ways to its courses. */
export const frontpage: Module = {
  name: 'qx.addons.frontpage',
  services: { $qxaFrontpage: Frontpage, $qxaFrontPageHandlers: FrontPageHandlers },
  configure(qx) {
    qx.$qxNavigation.states.add({
      name: 'site.frontpage',
      path: '/frontpage',
      openedBy: 'texts',
      params: { moduleid: null },
      // The import runs only when this function is called, so registering the state does not load
      // the screen.
      screen: () => import('./screens/index.vue'),
    })
    qx.$qxSideMenuDelegate.registerNavHandler(
      'qxaFrontpage',
      '$qxaFrontPageHandlers.sideMenuNav',
      qxaFrontpagePriority,
    )
    qx.$qxContentLinksDelegate.registerLinkHandler(
      'qxaFrontpage',
      '$qxaFrontPageHandlers.linksHandler',
    )
  },
}
