import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventAccountEnded,
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventOnlineStatusChanged,
  qxCoreEventSiteBack,
  qxCoreEventSiteDeleted,
  qxCoreEventSiteUpdated,
} from '@/core/events'
import { Clock } from './clock'
import { URLDelegate } from './launch-urls'
import {
  LocalNotifications,
  qxCoreNotificationsTriggeredStore,
  type NotificationCentre,
} from './notifications/local-notifications'
import {
  qxCoreNotificationsComponentsStore,
  qxCoreNotificationsSitesStore,
} from './notifications/codes'
import { IdleAccounts, qxCoreIdleAccountsStore } from './idle-accounts'
import { CronDelegate, qxCoreCronStore } from './cron'
import { Sync } from './sync'
import { SyncBlock } from './sync-block'
import { SyncWarnings, qxCoreSynchronizationWarningsStore } from './sync-warnings'
import { qxCoreSynchronizationStore } from './synchroniser'
import { qxCoreUnfinishedSavesStore } from './unfinished-saves'
import { WebWorkers } from './workers'

/** The globals that a native mobile shell shares with the page. */
interface DeviceWindow {
  localNotifications?: NotificationCentre
  /** Called with every URL that opens the application. */
  handleOpenURL?: (url: string) => void
}

/** Periodic tasks, synchronisation, local notifications, launch URLs and web workers. */
export const background: Module = {
  name: 'qx.core.background',
  services: {
    $qxClock: Clock,
    $qxCronDelegate: CronDelegate,
    $qxIdleAccounts: IdleAccounts,
    $qxLocalNotifications: LocalNotifications,
    $qxSync: Sync,
    $qxSyncBlock: SyncBlock,
    $qxSyncWarnings: SyncWarnings,
    $qxURLDelegate: URLDelegate,
    $qxWebWorkers: WebWorkers,
  },
  configure(qx) {
    qx.$qxApp.registerStores([
      { name: qxCoreCronStore, keyPath: 'id' },
      { name: qxCoreIdleAccountsStore, keyPath: 'id' },
      { name: qxCoreNotificationsSitesStore, keyPath: 'id', indexes: [{ name: 'code' }] },
      { name: qxCoreNotificationsComponentsStore, keyPath: 'id', indexes: [{ name: 'code' }] },
      { name: qxCoreNotificationsTriggeredStore, keyPath: 'id' },
    ])
    qx.$qxSitesFactory.registerStores([
      { name: qxCoreSynchronizationStore, keyPath: ['component', 'id'], holdsNoWork: true },
      { name: qxCoreSynchronizationWarningsStore, keyPath: ['component', 'id'], holdsNoWork: true },
      { name: qxCoreUnfinishedSavesStore, keyPath: 'id' },
    ])
  },
  run(qx) {
    const { $qxCronDelegate: cron, $qxEvents: events, $qxIdleAccounts: idleAccounts } = qx
    events.on(qxCoreEventOnlineStatusChanged, (isOnline) => {
      if (!isOnline) return
      cron.startNetworkHooks()
      cron.catchUp().catch(ignore('send what waited for the connection'))
    })
    void qx.$qxApp.ready().then(() => cron.catchUpSoon())
    events.on(qxCoreEventLogin, () => {
      // Takes the Web Lock ahead of saves: a SCORM package saves while the window closes, too late to wait.
      idleAccounts.use(qx.$qxSite.getId() ?? '')?.catch(ignore('note that an account is used'))
      cron.catchUpSoon()
      // Else the browser may delete accounts and waiting work when the disk runs full. It refuses
      // this to pages that are hardly used yet, so ask each time.
      navigator.storage?.persist().catch(ignore('request persistent storage'))
    })
    // Signing in again to an open account triggers no login event, only this one.
    events.on(qxCoreEventSiteUpdated, () => cron.catchUpSoon())
    // A network without internet counts as a connection, so no online event tells when it works again.
    events.on(qxCoreEventSiteBack, () => cron.catchUpSoon())
    events.on(qxCoreEventLogout, (siteId) => qx.$qxSyncBlock.clearAllBlocks(siteId))
    events.on(qxCoreEventAccountEnded, (site) => {
      qx.$qxSyncBlock.clearAllBlocks(site.getId())
      qx.$qxLocalNotifications
        .cancelSiteNotifications(site.getId())
        .catch(ignore('cancel the notifications of an account that has ended'))
    })
    events.on(qxCoreEventSiteDeleted, (site) => {
      idleAccounts.forget(site.getId()).catch(ignore('forget a deleted account'))
    })
    connectToDevice(qx)
  },
}

function connectToDevice(qx: Services) {
  const device = window as DeviceWindow
  if (device.localNotifications) qx.$qxLocalNotifications.useCentre(device.localNotifications)
  device.handleOpenURL = (url) => {
    qx.$qxLog.debug('App launched by URL.')
    qx.$qxURLDelegate.notify(url)
  }
}
