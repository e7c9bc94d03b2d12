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

/**
 * Takes a time in seconds that the current site has set since it was `asked`, such as that of a new record. `asked` is
 * by `performance.now()`.
 */
export function noteSiteTime(qx: Services, time: number, asked: number) {
  qx.$qxWS.noteSiteTime(qx.$qxSite.getURL() ?? '', time, asked)
}

const minute = 60_000

/** By site URL: milliseconds by which the device's clock was ahead when `toDeviceDate` last looked. */
const roundedLeads = new Map<string, number>()

/**
 * When it will be this time at a site, for what the system does by the device's clock. Rounded to the minute,
 * so that the same time always gives the same result, also with a clock that is half a minute off.
 */
export function toDeviceDate(qx: Services, seconds: number, site: ClockOwner = qx.$qxSite): Date {
  const url = site.getURL() ?? ''
  const lead = deviceTime() - siteTime(qx, site) * 1000
  const former = roundedLeads.get(url)
  const isSame = former !== undefined && Math.abs(lead - former) < 0.75 * minute
  const rounded = isSame ? former : Math.round(lead / minute) * minute
  roundedLeads.set(url, rounded)
  return new Date(seconds * 1000 + rounded)
}
