import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import type { PushData } from '@/core/background/notifications/pushes'
import {
  qxCoreEventAccountEnded,
  qxCoreEventLogin,
  qxCoreEventNotificationSoundChanged,
} from '@/core/events'
import { badgeStore } from './badges'
import { qxaPushNotificationsComponent } from './constants'
import { PushNotificationsDelegate } from './delegate'
import { PushNotifications } from './pushnotifications'

/** Push registration on phones, and the unread counters of the sites list and the application icon. */
export const pushNotifications: Module = {
  name: 'qx.addons.pushnotifications',
  services: {
    $qxaPushNotifications: PushNotifications,
    $qxPushNotificationsDelegate: PushNotificationsDelegate,
  },
  configure(qx) {
    qx.$qxApp.registerStores([badgeStore])
  },
  run(qx) {
    const { $qxaPushNotifications: push, $qxEvents: events } = qx
    const register = () => void push.registerDevice().catch(ignore('register for pushes'))
    void qx.$qxApp.ready().then(register)
    events.on(qxCoreEventNotificationSoundChanged, register)
    events.on(qxCoreEventLogin, () => {
      push.registerDeviceOnKelvra().catch(ignore('register the device with the site'))
    })
    events.on(qxCoreEventAccountEnded, (site) => {
      push.unregisterDeviceOnKelvra(site).catch(ignore('remove the device from the site'))
      push.cleanSiteCounters(site.getId()).catch(ignore('remove the counters of the site'))
    })
    qx.$qxLocalNotifications.registerClick(qxaPushNotificationsComponent, (data) =>
      push.notificationClicked(data as PushData),
    )
  },
}
