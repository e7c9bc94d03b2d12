/** Events are read 30 days at a time: such a period is called a window. */
export const qxaCalendarDaysInterval = 30
/** The default reminder time, in minutes before the start of an event. */
export const qxaCalendarDefaultNotifTime = 60
export const qxaCalendarComponent = 'qxaCalendarEvents'
export const qxaCalendarPriority = 400
export const qxaCalendarDefaultNotifTimeSetting = 'qxaCalendarDefaultNotifTime'
export const qxaCalendarDefaultNotifTimeChangedEvent = 'qxa_calendar_default_notif_time_changed'
export const qxaCalendarEventsStore = 'calendar_events'

/** Reminder times are minutes before the start, or one of these two. */
export const defaultReminder = -1
export const noReminder = 0

/** Site-wide events belong to this course. */
export const siteCourseId = 1

declare module '@/core/events' {
  interface EventMap {
    [qxaCalendarDefaultNotifTimeChangedEvent]: { siteid: string; time: number }
  }
}
