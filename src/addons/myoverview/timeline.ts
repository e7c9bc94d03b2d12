import { dayjs } from '@/core/util/dates'
import type { ActionEvent, EventsAnswer } from './wire'

/** Events stay on the timeline for so many days after they were due. */
const overdueDays = 14

export interface EventPage {
  events: ActionEvent[]
  /** The id after which the next page starts; false on the last page. */
  canLoadMore: number | false
}

export type PagesByCourse = Record<number, EventPage | undefined>

/** The groups of the timeline; each runs from its day until that of the next. */
const periods = [
  { name: 'overdue', fromDay: -overdueDays, heading: 'qxa.myoverview.recentlyoverdue' },
  { name: 'today', fromDay: 0, heading: 'qx.core.today' },
  { name: 'week', fromDay: 1, heading: 'qxa.myoverview.next7days' },
  { name: 'month', fromDay: 7, heading: 'qxa.myoverview.next30days' },
  { name: 'later', fromDay: 30, heading: 'qxa.myoverview.future' },
]

/** The time, in seconds, at which the timeline starts. */
export function timeFloor(now: number): number {
  return dayjs.unix(now).subtract(overdueDays, 'days').unix()
}

/**
 * Drops the events of a cached answer that have become too old. Whether there are more still depends on how
 * many the answer had.
 */
export function toPage({ events, lastid }: EventsAnswer, limit: number, floor: number): EventPage {
  return {
    events: events.filter(({ timesort }) => timesort >= floor),
    canLoadMore: (events.length >= limit && lastid) || false,
  }
}

/** The groups that have events, by how soon those are due. `now` is in seconds. */
export function groupByDue(events: ActionEvent[], now: number) {
  const bounds = periods.map(({ fromDay }) => dayjs.unix(now).add(fromDay, 'days').unix())
  return periods
    .map(({ name, heading }, index) => ({
      name,
      heading,
      events: events.filter(
        ({ timesort }) => timesort >= bounds[index] && timesort < (bounds[index + 1] ?? Infinity),
      ),
    }))
    .filter((group) => group.events.length)
}
