/*
 * Describes how the side menu and the settings present the notifications. The menu's object is
 * also the periodic task: it carries the members of unreadCheckTask beside its own, and both
 * halves work on one inbox description. The settings entry only fills in a link to the
 * preferences.
 */
import { notificationsOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { PeriodicTask } from '@/core/background/cron'
import type { SettingsHandler } from '@/core/components/settings/delegate'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'
import { showUnreadBadge, unreadCheckTask } from '@/core/components/sidemenu/inbox'
import { notificationsInbox } from './inbox'

/** The ways into the notifications: the menu and the settings. */
export class NotificationsHandlers {
  constructor(private readonly qx: Services) {}

  /** The side menu entry, and the periodic task that keeps its badge up to date. */
  sideMenuNav(): SideMenuHandler & PeriodicTask {
    const inbox = notificationsInbox(this.qx)
    return {
      // Asks at each call, because the answer belongs to the current site and can change with it.
      isEnabled: () => this.qx.$qxaNotifications.isPluginEnabled(),
      getController: () => (entry) => {
        entry.icon = notificationsOutline
        entry.title = 'qxa.notifications.notifications'
        entry.state = inbox.state
        entry.class = 'qxa-notifications-handler'
        // The result has to be passed on: it is the function that stops the badge's updates, and
        // may be undefined.
        return showUnreadBadge(this.qx, entry, inbox)
      },
      ...unreadCheckTask(this.qx, inbox),
    }
  }

  readonly preferences: SettingsHandler = {
    getController: () => (entry) => {
      entry.icon = notificationsOutline
      entry.title = 'qxa.notifications.notificationpreferences'
      entry.class = 'qxa-notifications-notificationpreferences-handler'
      entry.state = 'site.notifications-preferences'
    },
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaNotificationsHandlers: NotificationsHandlers
  }
}
