import type { Services } from '@/kernel/services'
import { deviceTime } from '@/core/util/times'

interface ClockOwner {
  getURL(): string | undefined
}

/**
 * The time in seconds by the clock of a site, by default the current one. Only this is compared with the
 * site's times: the device's clock may be wrong, and be set at any moment. It never jumps because of that.
 *
 * Reactive: a template or a computed value that calls it follows with each minute, and after a sleep.
 */
export function siteTime(qx: Services, site: ClockOwner = qx.$qxSite): number {
  return qx.$qxWS.getSiteTime(site.getURL() ?? '')
}

/** Takes a time in seconds that the current site has just set, such as that of a new record. */
export function noteSiteTime(qx: Services, time: number) {
  qx.$qxWS.noteSiteTime(qx.$qxSite.getURL() ?? '', time)
}

const minute = 60_000

/**
 * When it will be this time at a site, for what the system does by the device's clock. Rounded to the minute,
 * so that the same time always gives the same result.
 */
export function toDeviceDate(qx: Services, seconds: number, site?: ClockOwner): Date {
  const lead = deviceTime() - siteTime(qx, site) * 1000
  return new Date(seconds * 1000 + Math.round(lead / minute) * minute)
}
