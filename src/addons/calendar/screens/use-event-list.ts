import { computed, shallowRef, watch } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import type { Course } from '@/core/components/courses/wire'
import { siteTime } from '@/core/sites/time'
import { useEvent } from '@/core/ui/events'
import { useScreenData } from '@/core/ui/page/screen-data'
import { qxaCalendarDaysInterval, qxaCalendarDefaultNotifTimeChangedEvent } from '../constants'
import { emptyList, readNextWindow, type EventList } from '../windows'

const failure = 'qxa.calendar.errorloadevents'

/** The coming events, read a window at a time. Whatever is listed gets its reminder scheduled. */
export function useEventList() {
  const qx = useServices()
  const { $qxaCalendar: calendar, $qxCourses: courseService } = qx
  const courses = shallowRef<Course[]>()
  let isRefresh = false

  const readOn = (from: EventList, refresh: boolean) =>
    readNextWindow(from, (days, since) =>
      calendar.getEvents(days, qxaCalendarDaysInterval, refresh, undefined, since),
    )

  async function read() {
    courses.value = await courseService.getUserCourses()
    return readOn({ ...emptyList, since: siteTime(qx) }, isRefresh)
  }

  /** So that the list keeps its place. */
  async function readAsMany() {
    const { daysLoaded = 0 } = list.value ?? {}
    let listed = await read()
    while (listed.canLoadMore && listed.daysLoaded < daysLoaded)
      listed = await readOn(listed, false)
    return listed
  }

  const { data: list, ...screen } = useScreenData(read, {
    invalidate: () => {
      isRefresh = true
      return calendar.invalidateEventsList()
    },
    shows: ['qxaCalendar'],
    update: (): unknown => screen.loadWith(readAsMany),
    failure,
  })
  const events = computed(() => list.value?.events ?? [])

  async function loadMore() {
    const shown = list.value
    if (!shown) return
    const longer = await readOn(shown, false)
    // A refresh may have replaced the list meanwhile.
    if (list.value === shown) list.value = longer
  }

  watch(events, (listed, before) => {
    // One that the list has had for long may have been moved since.
    const read = listed.filter((event) => !before.includes(event))
    calendar.scheduleEventsNotifications(read).catch(ignore('schedule reminders'))
  })
  // Not the listed ones: an event may have been moved since, and others have reminders, too.
  useEvent(qxaCalendarDefaultNotifTimeChangedEvent, ({ siteid }) => {
    calendar
      .getAllEventsFromLocalDb(siteid)
      .then((stored) => calendar.scheduleEventsNotifications(stored, siteid))
      .catch(ignore('schedule reminders'))
  })

  const canLoadMore = computed(() => !!list.value?.canLoadMore)
  return { ...screen, courses, events, canLoadMore, loadMore }
}
