export interface CalendarEvent {
  id: number
  name: string
  description?: string
  /** "course", "group", "site", "user", or an activity's own kind such as "due". */
  eventtype: string
  /** The module type, for events of an activity. */
  modulename?: string | null
  courseid: number
  /** Seconds. */
  timestart: number
  timeduration: number
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_calendar_get_calendar_events: { events: CalendarEvent[] }
  }
}
