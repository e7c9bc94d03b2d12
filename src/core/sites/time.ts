import type { Services } from '@/kernel/services'
import { deviceTime } from '@/core/util/times'

interface ClockOwner {
  getURL(): string | undefined
}

/**
 * The time in seconds by the clock of a site, by default the current one. Compare the site's times only with
 * this one: the device's clock may be wrong, and be set at any moment.
 *
 * Reactive: templates and computed values that call it update every minute, and after the device has slept.
 */
export function siteTime(qx: Services, site: ClockOwner = qx.$qxSite): number {
  return qx.$qxWS.getSiteTime(site.getURL() ?? '')
}

/**
 * Corrects the current site's clock by a time in seconds that the site has just set, such as that of a new
 * record. `asked` is when the request was sent, by `performance.now()`.
 */
export function noteSiteTime(qx: Services, time: number, asked: number) {
  qx.$qxWS.noteSiteTime(qx.$qxSite.getURL() ?? '', time, asked)
}

const minute = 60_000

/** By site URL: how far the device's clock was ahead when `toDeviceDate` last looked, in milliseconds. */
const roundedLeads = new Map<string, number>()

/**
 * Converts a time of a site to the device's clock, by which the system shows notifications. The difference
 * between the clocks is rounded to the minute, so that the same time always gives the same date.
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
