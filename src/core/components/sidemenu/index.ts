import type { Module } from '@/kernel/module'
import { SideMenuDelegate } from './delegate'
import { SideMenu } from './sidemenu'

/** The frame around every screen of a signed-in site. */
export const sideMenu: Module = {
  name: 'qx.core.sidemenu',
  services: { $qxSideMenu: SideMenu, $qxSideMenuDelegate: SideMenuDelegate },
  configure(qx) {
    qx.$qxNavigation.states.add(
      {
        name: 'site',
        path: '/site',
        frame: true,
        clearsHistory: true,
        screen: () => import('./screens/frame.vue'),
      },
      {
        name: 'site.iframe-view',
        path: '/iframe-view',
        openedBy: 'application',
        params: { title: null, url: null },
        screen: () => import('./screens/embedded-page.vue'),
      },
    )
  },
  run(qx) {
    // The detail of a split view, whose state has a name of three parts, leaves the panel of its list open.
    qx.$qxNavigation.on('start', ({ state }) => {
      if (state.split('.').length === 2) qx.$qxSideMenu.toggleRightSideMenu(false)
    })
  },
}
