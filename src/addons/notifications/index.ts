import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import { findPushRegistry } from '@/core/background/pushes'
import {
  qxaNotificationsPreferencesPriority,
  qxaNotificationsPriority,
  qxaNotificationsPushSimulationComponent,
} from './constants'
import { isNotificationPush, NotificationsHandlers } from './handlers'
import { Notifications } from './notifications'

/** What the site has notified the user of, and how the user wants to be notified. */
export const notifications: Module = {
  name: 'qx.addons.notifications',
  services: { $qxaNotifications: Notifications, $qxaNotificationsHandlers: NotificationsHandlers },
  configure(qx) {
    qx.$qxNavigation.states.add(
      {
        name: 'site.notifications',
        path: '/notifications',
        screen: () => import('./screens/list.vue'),
      },
      {
        name: 'site.notifications-preferences',
        path: '/notifications-preferences',
        screen: () => import('./screens/preferences.vue'),
      },
    )
    qx.$qxSideMenuDelegate.registerNavHandler(
      'qxaNotifications',
      '$qxaNotificationsHandlers.sideMenuNav',
      qxaNotificationsPriority,
    )
    qx.$qxSettingsDelegate.registerHandler(
      'qxaNotifications:preferences',
      '$qxaNotificationsHandlers.preferences',
      qxaNotificationsPreferencesPriority,
    )
  },
  run(qx) {
    const openList = (siteId?: string) => {
      qx.$qxaNotificationsHandlers.notificationClicked(siteId).catch(ignore('open notifications'))
    }
    findPushRegistry(qx)?.registerHandler('qxaNotifications', (data) => {
      if (!isNotificationPush(data)) return false
      openList(data.site)
      return true
    })
    qx.$qxCronDelegate.register('qxaNotificationsMenu', '$qxaNotificationsHandlers.sideMenuNav')
    // Only the desktop schedules local notifications of this component.
    qx.$qxLocalNotifications.registerClick(qxaNotificationsPushSimulationComponent, ({ siteid }) =>
      openList(siteid),
    )
  },
}
