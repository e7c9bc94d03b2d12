import type { Page } from '@/core/ui/page/paging'
import { qxaCalendarDaysInterval } from './constants'
import type { CalendarEvent } from './wire'

/** How many windows (periods of 30 days) without events are read before the list stops offering more. */
const maxEmptyWindows = 6

/** How far the list of events has been read. */
export interface Position {
  /** The start of the first window, in seconds: the next ones join on to it. */
  since: number
  daysLoaded?: number
  emptyWindows?: number
}

/** Reads on to the next window that has events. */
export async function readNextWindow(
  { since, daysLoaded = 0, emptyWindows = 0 }: Position,
  read: (daysToStart: number, since: number) => Promise<CalendarEvent[]>,
): Promise<Page<CalendarEvent> & Position> {
  while (emptyWindows < maxEmptyWindows) {
    const found = await read(daysLoaded, since)
    daysLoaded += qxaCalendarDaysInterval
    if (found.length) {
      const items = found.toSorted((a, b) => a.timestart - b.timestart)
      return { items, canLoadMore: true, since, daysLoaded, emptyWindows }
    }
    emptyWindows++
  }
  return { items: [], canLoadMore: false, since }
}
