import type { Module } from '@/kernel/module'
import { qxInitDelegateMaxAddonPriority } from '@/core/start'
import { EmulatorClipboard } from './clipboard'
import { EmulatorCustomURLScheme } from './custom-url-scheme'
import { EmulatorFileTransfer } from './file-transfer'
import { EmulatorFile } from './files'
import { EmulatorGlobalization } from './globalization'
import { EmulatorHelper } from './helper'
import { hostTransport } from './host-requests'
import { EmulatorInAppBrowser } from './in-app-browser'
import {
  EmulatorLocalNotifications,
  qxCoreDesktopLocalNotificationsStore,
} from './local-notifications'
import { EmulatorManager } from './manager'
import { EmulatorPushNotifications } from './push-notifications'
import { EmulatorZip } from './zip'

/** Stands in for what a phone offers, on the desktop and in a plain browser. */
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
    $qxEmulatorPushNotifications: EmulatorPushNotifications,
    $qxEmulatorZip: EmulatorZip,
  },
  configure(qx) {
    qx.$qxApp.registerStores([
      {
        name: qxCoreDesktopLocalNotificationsStore,
        keyPath: 'id',
        indexes: [{ name: 'triggered' }],
      },
    ])
    const { $qxHost: host, $qxHttp: http } = qx
    if (host.isAvailable) http.transport = hostTransport(host, http.transport)
    qx.$qxInitDelegate.registerProcess(
      'qxEmulator',
      // A phone brings everything itself and only has to be asked for its folder.
      () =>
        qx.$qxApp.isDevice() ? qx.$qxEmulatorFile.load() : qx.$qxEmulatorManager.loadHTMLAPI(),
      qxInitDelegateMaxAddonPriority + 500,
      true,
    )
  },
}
