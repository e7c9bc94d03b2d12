/** A calendar event that asks the user to do something. */
export interface ActionEvent {
  id: number
  name: string
  url: string
  /** Seconds. */
  timesort: number
  /** `component` is the module type. */
  icon: { component: string }
  course?: { fullnamedisplay: string }
  action?: EventAction
}

export interface EventAction {
  name: string
  /** With HTML entities. */
  url: string
  /** Whether the action can be taken now. */
  actionable: boolean
  showitemcount: boolean
  itemcount: number
}

export interface EventsAnswer {
  events: ActionEvent[]
  lastid: number | null
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_calendar_get_action_events_by_timesort: EventsAnswer
    core_calendar_get_action_events_by_course: EventsAnswer
    core_calendar_get_action_events_by_courses: {
      groupedbycourse: (EventsAnswer & { courseid: number })[]
    }
  }
}
