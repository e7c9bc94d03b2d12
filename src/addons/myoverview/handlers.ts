/*
 * Offers the dashboard as an entry of the side menu. Whether it appears is asked of the dashboard
 * service, and its controller writes the icon, text key, target state and class into the entry it
 * receives.
 */
import type { Services } from '@/kernel/services'
import { courseIcon } from '@/core/components/courses/constants'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'

export class MyOverviewHandlers {
  constructor(private readonly qx: Services) {}

  readonly sideMenuNav: SideMenuHandler = {
    isEnabled: () => this.qx.$qxaMyOverview.isSideMenuAvailable(),
    getController: () => (entry) => {
      entry.icon = courseIcon
      entry.title = 'qxa.myoverview.pluginname'
      entry.state = 'site.myoverview'
      entry.class = 'qxa-myoverview-handler'
    },
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMyOverviewHandlers: MyOverviewHandlers
  }
}
