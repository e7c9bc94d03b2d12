/*
 * Wires the content link services into the application: it adds the screen for choosing an account
 * and hands launch URLs to the helper, which passes content links on to the handlers' actions.
 */
import type { Module } from '@/kernel/module'
import { ContentLinksDelegate } from './delegate'
import { ContentLinkHandlerFactory } from './handler'
import { ContentLinksHelper } from './helper'

/** Links to pages of a site open the application's own screens. */
export const contentLinks: Module = {
  name: 'qx.core.contentlinks',
  services: {
    $qxContentLinkHandlerFactory: ContentLinkHandlerFactory,
    $qxContentLinksDelegate: ContentLinksDelegate,
    $qxContentLinksHelper: ContentLinksHelper,
  },
  configure(qx) {
    qx.$qxNavigation.states.add({
      name: 'qx_contentlinks.choosesite',
      path: '/qx_contentlinks/choosesite',
      openedBy: 'application',
      screen: () => import('./screens/choose-site.vue'),
    })
  },
  run(qx) {
    // The answer comes at once, while the link is still opening.
    qx.$qxURLDelegate.register('qxContentLinks', (url) =>
      qx.$qxContentLinksHelper.handleCustomUrl(url),
    )
  },
}
