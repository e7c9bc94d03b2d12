import { notificationsOutline } from 'ionicons/icons'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { PushData } from '@/core/background/pushes'
import type { PeriodicTask } from '@/core/background/schedule'
import type { SettingsHandler } from '@/core/components/settings/delegate'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'
import { showUnreadBadge, unreadCheckTask } from '@/core/components/sidemenu/unread-badge'
import { isTrueOrOne } from '@/core/util/records'
import {
  qxaNotificationsPushSimulationComponent,
  qxaNotificationsReadChangedEvent,
  qxaNotificationsReadCronEvent,
} from './constants'
import { removeRules } from './format'

/** Pushes are either notifications or private messages. */
export const isNotificationPush = ({ notif }: PushData) => isTrueOrOne(notif)

export class NotificationsHandlers {
  constructor(private readonly qx: Services) {}

  /** The side menu entry, and the periodic task that keeps its badge up to date. */
  readonly sideMenuNav = (): SideMenuHandler & PeriodicTask => ({
    ...this.#menuEntry(),
    ...this.#unreadCheck(),
  })

  readonly preferences: SettingsHandler = {
    getController: () => (entry) => {
      entry.icon = notificationsOutline
      entry.title = 'qxa.notifications.notificationpreferences'
      entry.class = 'qxa-notifications-notificationpreferences-handler'
      entry.state = 'site.notifications-preferences'
    },
  }

  /** Opens the list of the site whose push or system notification was clicked. */
  async notificationClicked(siteId?: string): Promise<void> {
    const { $qxaNotifications: notifications, $qxSitesManager: sites } = this.qx
    await notifications.isPluginEnabledForSite(siteId)
    if (await sites.isFeatureDisabled('$qxSideMenuDelegate_qxaNotifications', siteId)) return
    await notifications.invalidateNotificationsList(siteId).catch(ignore('invalidate the list'))
    await this.qx.$qxNavigation.go('redirect', { siteid: siteId, state: 'site.notifications' })
  }

  #menuEntry(): SideMenuHandler {
    const { $qxaNotifications: notifications } = this.qx
    return {
      isEnabled: () => notifications.isPluginEnabled(),
      getController: () => (entry) => {
        entry.icon = notificationsOutline
        entry.title = 'qxa.notifications.notifications'
        entry.state = 'site.notifications'
        entry.class = 'qxa-notifications-handler'
        if (!notifications.isNotificationCountEnabled(true)) return
        return showUnreadBadge(this.qx, entry, {
          addon: 'qxaNotifications',
          count: (siteId) => notifications.getUnreadNotificationsCount(undefined, siteId),
          events: [qxaNotificationsReadChangedEvent, qxaNotificationsReadCronEvent],
          isOwnPush: isNotificationPush,
        })
      },
    }
  }

  #unreadCheck(): PeriodicTask {
    const { qx } = this
    return unreadCheckTask(qx, {
      announce(siteid) {
        if (!qx.$qxaNotifications.isNotificationCountEnabled(true)) return
        // Otherwise the badge could count a notification that the cached list does not show.
        qx.$qxaNotifications
          .invalidateNotificationsList(siteid)
          .catch(ignore('invalidate the list'))
        qx.$qxEvents.trigger(qxaNotificationsReadCronEvent, { siteid })
      },
      checkNewItems: (siteId) =>
        qx.$qxEmulatorHelper.checkNewNotifications(
          qxaNotificationsPushSimulationComponent,
          (id) => qx.$qxaNotifications.getUnreadNotifications(0, undefined, true, false, true, id),
          ({ userfromfullname, mobiletext }) => ({
            title: userfromfullname,
            text: removeRules(mobiletext),
          }),
          siteId,
        ),
      hasCountFunction: () => qx.$qxaNotifications.isNotificationCountEnabled(),
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaNotificationsHandlers: NotificationsHandlers
  }
}
