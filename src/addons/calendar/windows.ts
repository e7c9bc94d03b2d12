import { qxaCalendarDaysInterval } from './constants'
import type { CalendarEvent } from './wire'

/** How many windows without events are read in all before the list stops offering more. */
const maxEmptyWindows = 6

/** How far the list of events has been read. */
export interface EventList {
  events: CalendarEvent[]
  daysLoaded: number
  emptyWindows: number
  canLoadMore: boolean
}

export const emptyList: EventList = {
  events: [],
  daysLoaded: 0,
  emptyWindows: 0,
  canLoadMore: false,
}

/** Extends the list by the next window that has events. An event in two windows is listed once. */
export async function readNextWindow(
  list: EventList,
  read: (daysToStart: number) => Promise<CalendarEvent[]>,
): Promise<EventList> {
  let { daysLoaded, emptyWindows } = list
  while (emptyWindows < maxEmptyWindows) {
    const found = await read(daysLoaded)
    daysLoaded += qxaCalendarDaysInterval
    if (found.length) {
      const all = [...list.events, ...found.toSorted((a, b) => a.timestart - b.timestart)]
      const events = [...new Map(all.map((event) => [event.id, event])).values()]
      return { events, daysLoaded, emptyWindows, canLoadMore: true }
    }
    emptyWindows++
  }
  return { events: list.events, daysLoaded, emptyWindows, canLoadMore: false }
}
