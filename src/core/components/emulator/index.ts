import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { qxInitDelegateMaxAddonPriority } from '@/core/start'
import { EmulatorMediaCapture } from './capture/media-capture'
import { EmulatorClipboard } from './clipboard'
import { EmulatorCustomURLScheme } from './window/custom-url-scheme'
import { EmulatorFileTransfer } from './transfer/file-transfer'
import { EmulatorFile } from './files/files'
import { EmulatorGlobalization } from './globalization'
import { EmulatorHelper, qxCoreEmulatorLastReceivedNotificationStore } from './helper'
import { hostTransport } from './transfer/host-requests'
import { EmulatorInAppBrowser } from './window/in-app-browser'
import {
  EmulatorLocalNotifications,
  qxCoreDesktopLocalNotificationsStore,
} from './notifications/local-notifications'
import { EmulatorManager } from './manager'
import { EmulatorPushNotifications } from './notifications/push-notifications'
import { EmulatorZip } from './files/zip'

/** Emulates a phone's native plug-ins on the desktop and in a plain browser. */
export const emulator: Module = {
  name: 'qx.core.emulator',
  services: {
    $qxEmulatorClipboard: EmulatorClipboard,
    $qxEmulatorCustomURLScheme: EmulatorCustomURLScheme,
    $qxEmulatorFile: EmulatorFile,
    $qxEmulatorFileTransfer: EmulatorFileTransfer,
    $qxEmulatorGlobalization: EmulatorGlobalization,
    $qxEmulatorHelper: EmulatorHelper,
    $qxEmulatorInAppBrowser: EmulatorInAppBrowser,
    $qxEmulatorLocalNotifications: EmulatorLocalNotifications,
    $qxEmulatorManager: EmulatorManager,
    $qxEmulatorMediaCapture: EmulatorMediaCapture,
    $qxEmulatorPushNotifications: EmulatorPushNotifications,
    $qxEmulatorZip: EmulatorZip,
  },
  configure(qx) {
    // This store belongs to the application's database, because notifications are kept across
    // sites; the next one is created in the database of each site.
    qx.$qxApp.registerStores([
      {
        name: qxCoreDesktopLocalNotificationsStore,
        keyPath: 'id',
        indexes: [{ name: 'triggered' }],
      },
    ])
    qx.$qxSitesFactory.registerStores([
      {
        name: qxCoreEmulatorLastReceivedNotificationStore,
        keyPath: 'component',
        holdsNoWork: true,
      },
    ])
    const { $qxHost: host, $qxHttp: http } = qx
    // The present transport is read and handed over before it is replaced. Without a host,
    // requests keep going the way they did.
    if (host.isAvailable) http.transport = hostTransport(host, http.transport)
    // The callback asks for the kind of device when the process runs, not while the module is
    // being configured.
    qx.$qxInitDelegate.registerProcess(
      'qxEmulator',
      // A phone has the native plug-ins; only its folder has to be resolved.
      () =>
        qx.$qxApp.isDevice() ? qx.$qxEmulatorFile.load() : qx.$qxEmulatorManager.loadHTMLAPI(),
      qxInitDelegateMaxAddonPriority + 500,
      true,
    )
  },
  run(qx) {
    warnWithoutStorage(qx).catch(ignore('check the file storage'))
  },
}

async function warnWithoutStorage(qx: Services): Promise<void> {
  // The file backend is chosen by a process of the start, so asking before `ready` could raise a
  // false alarm.
  await qx.$qxApp.ready()
  if (qx.$qxFS.isAvailable()) return
  const text = await qx.$qxLang.translate('qx.core.nofilestorage')
  qx.$qxUtil.showModal('qx.core.notice', text)
}
