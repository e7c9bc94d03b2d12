import { shallowRef, watch } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import type { Course } from '@/core/components/courses/wire'
import { siteTime } from '@/core/sites/time'
import { useEvent } from '@/core/ui/events'
import { usePaging } from '@/core/ui/page/paging'
import { useScreenData } from '@/core/ui/page/screen-data'
import { qxaCalendarDaysInterval, qxaCalendarDefaultNotifTimeChangedEvent } from '../constants'
import { readNextWindow, type Position } from '../windows'

const failure = 'qxa.calendar.errorloadevents'

/** The coming events, read 30 days at a time. Each event that is listed gets its reminder scheduled. */
export function useEventList() {
  const qx = useServices()
  const { $qxaCalendar: calendar, $qxCourses: courseService } = qx
  const courses = shallowRef<Course[]>()
  let isRefresh = false

  const readOn = (from: Position, refresh = false) =>
    readNextWindow(from, (days, since) =>
      // A refresh reads the user's groups anew, but only once, with the first 30 days.
      calendar.getEvents(days, qxaCalendarDaysInterval, refresh && !days, undefined, since),
    )

  async function read() {
    courses.value = await courseService.getUserCourses()
    return readOn({ since: siteTime(qx) }, isRefresh)
  }

  const { data: first, ...screen } = useScreenData(read, {
    invalidate: () => {
      isRefresh = true
      return calendar.invalidateEventsList()
    },
    shows: ['qxaCalendar'],
    failure,
  })
  const { items: events, ...paging } = usePaging(
    () => first.value,
    (_, previous) => readOn(previous),
    ({ id }) => id,
  )

  watch(events, (listed, before) => {
    // Only for the events just read: one read long ago may have moved, and would get back its old reminder.
    const read = listed.filter((event) => !before.includes(event))
    calendar.scheduleEventsNotifications(read).catch(ignore('schedule reminders'))
  })
  // Schedules the reminders of all stored events again, not only of those listed here, which may be outdated.
  useEvent(qxaCalendarDefaultNotifTimeChangedEvent, ({ siteid }) => {
    calendar
      .getAllEventsFromLocalDb(siteid)
      .then((stored) => calendar.scheduleEventsNotifications(stored, siteid))
      .catch(ignore('schedule reminders'))
  })

  return { ...screen, ...paging, courses, events }
}
