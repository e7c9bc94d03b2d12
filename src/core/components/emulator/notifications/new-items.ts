/** A message or notification, as far as the check for new items reads it. */
export interface ReceivedItem {
  id: number | string
  timecreated: number
}

/** The unit of a component's `timecreated`. */
export type TimeUnit = 'seconds' | 'milliseconds'

/** Recorded when a site has no unread item, so that the next one counts as new. */
export const noItem: ReceivedItem = { id: -1, timecreated: 0 }

/** Milliseconds, a day. Older items get no system notification. */
const maxAge = 86_400_000

/** Whether an item deserves a system notification. `now` is in milliseconds. */
export function isNewItem(item: ReceivedItem, last: ReceivedItem, now: number, unit: TimeUnit) {
  if (String(item.id) === String(last.id) || item.timecreated <= last.timecreated) return false
  return now - item.timecreated * (unit === 'seconds' ? 1000 : 1) <= maxAge
}
