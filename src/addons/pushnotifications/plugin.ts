import type { Services } from '@/kernel/services'
import type { PushData } from '@/core/background/notifications/pushes'

/** A push as the platform delivers it. */
export interface Push {
  title?: string
  message?: string
  additionalData?: PushData
}

export interface PushOptions {
  android: { senderID: string; sound: boolean }
  ios: { alert: boolean; badge: boolean; sound: boolean }
}

/** The platform's push service. Native mobile shells define it as `window.pushNotifications`. */
export interface PushPlugin {
  /** Starts afresh: listeners of an earlier initialisation are dropped. */
  initialize(options: PushOptions): Promise<unknown>
  onNotification(listener: (push: Push) => void): void
  onError(listener: (error: unknown) => void): void
  /** Registers the device for pushes, and resolves with its push token. */
  register(): Promise<string>
  setBadgeNumber(count: number): Promise<unknown>
}

/** The mobile shell's plug-in. Elsewhere nothing is pushed, and only the badge works. */
export function getPushPlugin(qx: Services): PushPlugin {
  const native = qx.$qxApp.isDevice() && (window as { pushNotifications?: PushPlugin })
  if (native && native.pushNotifications) return native.pushNotifications
  return {
    initialize: async () => {},
    onNotification() {},
    onError() {},
    register: () => Promise.reject(),
    setBadgeNumber: (count) => qx.$qxEmulatorPushNotifications.setApplicationIconBadgeNumber(count),
  }
}
