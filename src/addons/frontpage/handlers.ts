/*
 * Offers the site home in the side menu and answers links to it. Both ways go through one private
 * check, which makes a boolean of the promise from `isFrontpageAvailable`, so a site home with
 * nothing to show is not offered.
 */
import { homeOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { ContentLinkHandler } from '@/core/components/contentlinks/handler'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'
import { isGranted } from '@/core/util/failures'
import { frontpageFeature } from './frontpage'

export class FrontPageHandlers {
  constructor(private readonly qx: Services) {}

  readonly sideMenuNav: SideMenuHandler = {
    // The login check is synchronous and comes first, so no site is looked up without a session.
    isEnabled: () => this.qx.$qxaFrontpage.isPluginEnabled() && this.#isAvailable(),
    getController: () => (entry) => {
      entry.icon = homeOutline
      entry.title = 'qxa.frontpage.sitehome'
      entry.state = 'site.frontpage'
      entry.class = 'qxa-frontpage-handler'
    },
  }

  linksHandler(): ContentLinkHandler {
    const { $qxContentLinkHandlerFactory: factory, $qxNavigation: navigation } = this.qx
    return factory.createChild(/\/course\/view\.php.*[?&]id=\d+/, frontpageFeature, false, {
      // The pattern fits any course with a numeric id. This keeps the links whose id is that of
      // the site home, and compares before it checks availability, so links to other courses read
      // no sections.
      isEnabled: async (siteId, _url, { id }) => {
        const homeId = await this.qx.$qxSitesManager.getSiteHomeId(siteId)
        return parseInt(id, 10) === homeId && this.#isAvailable(siteId)
      },
      getActions: () => [
        { action: (siteid) => navigation.go('redirect', { siteid, state: 'site.frontpage' }) },
      ],
    })
  }

  #isAvailable(siteId?: string): Promise<boolean> {
    return isGranted(this.qx.$qxaFrontpage.isFrontpageAvailable(siteId))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaFrontPageHandlers: FrontPageHandlers
  }
}
