/*
 * Connects the notifications to the app. Configuring adds the two screens and registers the menu
 * and settings entries; running ties clicks on announcements to the inbox and registers the
 * periodic check. Handlers are given as strings, made of a service's name and a member's, so
 * renaming either means changing the strings too.
 */
import type { Module } from '@/kernel/module'
import { openOnClick } from '@/core/components/sidemenu/inbox'
import { qxaNotificationsPreferencesPriority, qxaNotificationsPriority } from './constants'
import { NotificationsHandlers } from './handlers'
import { notificationsInbox } from './inbox'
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
        openedBy: 'texts',
        // The dynamic import puts off loading the screen's code until this function is first
        // called.
        screen: () => import('./screens/list.vue'),
      },
      {
        name: 'site.notifications-preferences',
        path: '/notifications-preferences',
        openedBy: 'texts',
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
    openOnClick(qx, notificationsInbox(qx))
    // Names the same member as the menu entry does, since the object it returns also has the
    // task's members.
    qx.$qxCronDelegate.register('qxaNotificationsMenu', '$qxaNotificationsHandlers.sideMenuNav')
  },
}
