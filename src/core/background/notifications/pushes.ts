/* What the rest of the application knows of the push add-on, which a build may leave out. */

import type { Services } from '@/kernel/services'
import { isFalseOrZero, isTrueOrOne } from '@/core/util/records'

/** The additional data of a push, or of a click on the local notification made from one. */
export interface PushData {
  /** The id of the stored site that the push is for. */
  site?: string
  /** True or 1 for a notification, false or 0 for a private message; also as strings. */
  notif?: unknown
  foreground?: unknown
  title?: string
  message?: string
}

export const isMessagePush = ({ notif }: PushData) => isFalseOrZero(notif)
export const isNotificationPush = ({ notif }: PushData) => isTrueOrOne(notif)

/** A number, or a lower bound such as "21+". */
export type UnreadCount = number | string

export interface PushRegistry {
  /** The handler returns true when it took the click. */
  registerHandler(name: string, handler: (data: PushData) => boolean): void
  registerReceiveHandler(name: string, handler: (data: PushData) => void): void
  /** With `handler`, removes only that one, in case another has taken the name since. */
  unregisterReceiveHandler(name: string, handler?: (data: PushData) => void): void
  registerCounterHandler(name: string): void
}

export interface UnreadCounters {
  updateAddonCounter(
    siteId: string | undefined,
    addon: string,
    count: UnreadCount,
  ): Promise<UnreadCount>
  getSiteCounter(siteId: string): Promise<UnreadCount>
}

export function findPushRegistry(qx: Services): PushRegistry | undefined {
  return qx.$qxAddonManager.get('$qxPushNotificationsDelegate')
}

export function findUnreadCounters(qx: Services): UnreadCounters | undefined {
  return qx.$qxAddonManager.get('$qxaPushNotifications')
}

/** Listens to pushes that arrive in the foreground. Returns a function that stops listening. */
export function onPushReceived(qx: Services, name: string, handler: (data: PushData) => void) {
  const registry = findPushRegistry(qx)
  registry?.registerReceiveHandler(name, handler)
  return () => registry?.unregisterReceiveHandler(name, handler)
}
