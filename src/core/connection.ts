import type { Services } from '@/kernel/services'
import { qxCoreEventOnline, qxCoreEventOnlineStatusChanged, qxCoreEventSiteBack } from './events'

/** Milliseconds after a browser event in which further ones are not announced one by one. */
const throttleTime = 5000
const announcementDelay = 1000

/**
 * Triggers the online status events, throttled. If the status at the end of the interval differs
 * from the last one announced, it is announced too.
 */
export function watchConnection(qx: Services) {
  let isThrottled = false
  let hasMissedChange = false

  const announce = (online: boolean) => {
    const siteId = qx.$qxSite.getId()
    if (online) qx.$qxEvents.trigger(qxCoreEventOnline)
    if (online && siteId) qx.$qxEvents.trigger(qxCoreEventSiteBack, siteId)
    qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, online)
  }
  const onChange = (online: boolean) => {
    hasMissedChange = isThrottled
    if (isThrottled) return
    isThrottled = true
    setTimeout(() => announce(online), announcementDelay)
    setTimeout(() => {
      isThrottled = false
      const isOnline = qx.$qxApp.isOnline()
      if (isOnline !== online || (isOnline && hasMissedChange)) onChange(isOnline)
    }, throttleTime)
  }
  window.addEventListener('online', () => onChange(true))
  window.addEventListener('offline', () => onChange(false))
}
