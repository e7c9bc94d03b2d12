import { qxaCalendarDaysInterval } from './constants'
import type { CalendarEvent } from './wire'

/** How many windows without events are read in all before the list stops offering more. */
const maxEmptyWindows = 6

/** How far the list of events has been read. */
export interface EventList {
  events: CalendarEvent[]
  /** The start of the first window, in seconds: the next ones join on to it. */
  since: number
  daysLoaded: number
  emptyWindows: number
  canLoadMore: boolean
}

export const emptyList: EventList = {
  events: [],
  since: 0,
  daysLoaded: 0,
  emptyWindows: 0,
  canLoadMore: false,
}

/** Extends the list by the next window that has events. An event in two windows is listed once. */
export async function readNextWindow(
  list: EventList,
  read: (daysToStart: number, since: number) => Promise<CalendarEvent[]>,
): Promise<EventList> {
  let { daysLoaded, emptyWindows } = list
  while (emptyWindows < maxEmptyWindows) {
    const found = await read(daysLoaded, list.since)
    daysLoaded += qxaCalendarDaysInterval
    if (found.length) {
      const all = [...list.events, ...found.toSorted((a, b) => a.timestart - b.timestart)]
      const events = [...new Map(all.map((event) => [event.id, event])).values()]
      return { ...list, events, daysLoaded, emptyWindows, canLoadMore: true }
    }
    emptyWindows++
  }
  return { ...list, daysLoaded, emptyWindows, canLoadMore: false }
}
