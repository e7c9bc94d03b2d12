/*
 * Describes the notifications to the shared inbox code, which can then run the badge, the periodic
 * check and the clicks without knowing this addon. The functions look up the services only when
 * called, so the object can be built several times and holds no state of its own.
 */
import type { Services } from '@/kernel/services'
import { isNotificationPush } from '@/core/background/notifications/pushes'
import type { Inbox } from '@/core/components/sidemenu/inbox'
import {
  qxaNotificationsPushSimulationComponent,
  qxaNotificationsReadChangedEvent,
  qxaNotificationsReadCronEvent,
} from './constants'
import { removeRules } from './format'

export function notificationsInbox(qx: Services): Inbox {
  return {
    addon: 'qxaNotifications',
    state: 'site.notifications',
    simulationComponent: qxaNotificationsPushSimulationComponent,
    readEvent: qxaNotificationsReadChangedEvent,
    cronEvent: qxaNotificationsReadCronEvent,
    isOwnPush: isNotificationPush,
    assertEnabled: (siteId) => qx.$qxaNotifications.isPluginEnabledForSite(siteId),
    canCount: (useFallback) => qx.$qxaNotifications.isNotificationCountEnabled(useFallback),
    count: (siteId) => qx.$qxaNotifications.getUnreadNotificationsCount(undefined, siteId),
    invalidateList: (siteId) => qx.$qxaNotifications.invalidateNotificationsList(siteId),
    // Passes toDisplay as true, so on the desktop this check also records the newest notification
    // as received. It ignores the cache, where a new one would be missing.
    checkNewItems: (siteId) =>
      qx.$qxEmulatorHelper.checkNewNotifications(
        qxaNotificationsPushSimulationComponent,
        (id) => qx.$qxaNotifications.getUnreadNotifications(0, undefined, true, false, true, id),
        ({ userfromfullname, mobiletext }) => ({
          title: qx.$qxText.plain(userfromfullname),
          text: removeRules(mobiletext),
        }),
        siteId,
      ),
  }
}
