import type { Services } from '@/kernel/services'
import { qxCoreEventOnline, qxCoreEventOnlineStatusChanged } from './events'

/** Signals that come shortly after another are not announced one by one. */
const quietTime = 5000
const announcementDelay = 1000

/**
 * Announces when the connection comes and goes. When a quiet time ends with another state than the
 * one announced last, that state is announced too.
 */
export function watchConnection(qx: Services) {
  let announced = qx.$qxApp.isOnline()
  let isQuiet = false

  const announce = (online: boolean) => {
    announced = online
    if (online) qx.$qxEvents.trigger(qxCoreEventOnline)
    qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, online)
  }
  const take = (online: boolean) => {
    if (isQuiet) return
    isQuiet = true
    setTimeout(() => announce(online), announcementDelay)
    setTimeout(() => {
      isQuiet = false
      if (qx.$qxApp.isOnline() !== announced) take(!announced)
    }, quietTime)
  }
  window.addEventListener('online', () => take(true))
  window.addEventListener('offline', () => take(false))
}
