/*
 * Fills the calendar with deadlines of activities and with meetings. Both kinds are built by
 * `meeting`, which supplies defaults; `deadline` adds the activity and the action that puts it on
 * the dashboard. `makeCalendarEvents` joins the two lists and numbers them. Times are relative to
 * the moment of the call, so some events are always near.
 */
import { siteHomeId } from '../records.ts'
import { astronomyId, spanishId, writingId } from './catalogue.ts'
import { biologyId, historyId } from './courses.ts'
import { day } from './dates.ts'

export interface CalendarEntry {
  id: number
  name: string
  description: string
  /** "site", "course", "group", "user", or an activity's own kind such as "due" or "close". */
  eventtype: string
  /** 0 for a user's own event. */
  courseid: number
  groupid?: number
  userid?: number
  /** The activity that the event belongs to. */
  cmid?: number
  timestart: number
  timeduration: number
  /** Puts an activity's event on the dashboard of those who have not completed the activity. */
  action?: { name: string; role: 'student' | 'teacher'; opens?: number; itemcount?: number }
}

declare module '../state.ts' {
  interface SiteState {
    calendarEvents: CalendarEntry[]
  }
}

/**
 * Entries are written without an id, which they get from their place in the joined list.
 */
type Entry = Omit<CalendarEntry, 'id'>

const hour = 3600
/**
 * Hours may be fractions: 15.5 adds 55,800 seconds, for half past three.
 */
const at = (daysAhead: number, hours: number) => day(daysAhead) + hours * hour

/**
 * `more` is spread last, so it can override any default. Without it the event is of type "course"
 * but has course 0, so callers pass a course or another type.
 */
function meeting(name: string, timestart: number, hours: number, more: Partial<Entry>): Entry {
  const timeduration = hours * hour
  return {
    name,
    description: '',
    eventtype: 'course',
    courseid: 0,
    timestart,
    timeduration,
    ...more,
  }
}

/**
 * Makes an event without duration, since a deadline is a moment. The action is meant for students
 * unless `more` names another role, as the grading entry does.
 */
function deadline(
  [courseid, cmid]: [number, number],
  name: string,
  timestart: number,
  action: string,
  more?: Partial<CalendarEntry['action']>,
): Entry {
  const activity = { courseid, cmid, action: { name: action, role: 'student' as const, ...more } }
  return meeting(name, timestart, 0, { eventtype: 'due', ...activity })
}

/**
 * The second number of each pair has to be the id of an existing module. 2104 and 2003 are worked
 * out in catalogue.ts from the position of a reading, the fourth in Spanish and the third in
 * writing, so reordering readings there would point these deadlines at other pages.
 */
function makeDeadlines(): Entry[] {
  // Rounds down to the full hour before adding five, so the choice closes between four and five
  // hours from now. At 10:40 that is 15:00. The other deadlines hang on the day, but this one is
  // still open at whatever time the site starts.
  const inFiveHours = (Math.floor(Date.now() / 1000 / hour) + 5) * hour
  return [
    deadline([historyId, 212], 'Would you have signed? is due', at(-2, 18), 'Post a reply'),
    deadline([biologyId, 125], 'Your day in the laboratory closes', inFiveHours, 'Make a choice'),
    deadline([biologyId, 115], 'Draw what you see is due', at(3, 17), 'Add submission'),
    deadline([spanishId, 2104], 'Read: Asking the way', at(4, 9), 'View'),
    deadline([biologyId, 113], 'Parts of a cell closes', at(6, 20), 'Attempt quiz now'),
    deadline([writingId, 2003], 'Read: Dialogue that moves', at(9, 16), 'View'),
    deadline([historyId, 221], 'Compare two maps is due', at(12, 17), 'Add submission'),
    deadline([biologyId, 121], 'From gene to protein closes', at(17, 20), 'Start lesson'),
    deadline([historyId, 213], 'Dates and names closes', at(24, 12), 'Attempt quiz now'),
    deadline([biologyId, 134], 'How was the field trip? closes', at(40, 18), 'Give feedback'),
    deadline([biologyId, 115], 'Draw what you see is due to be graded', at(10, 17), 'Grade', {
      role: 'teacher',
      itemcount: 3,
    }),
  ]
}

/**
 * The user's own event keeps the default course 0, while events of the whole site name the site
 * home as their course.
 */
function makeMeetings(): Entry[] {
  return [
    meeting('Microscope practical', at(1, 10), 1.5, {
      courseid: biologyId,
      description: '<p>Laboratory 2. Bring a <b>sharp pencil</b> and your lab coat.</p>',
    }),
    meeting('Return library books', at(2, 15.5), 0, { eventtype: 'user', userid: 3 }),
    meeting('Pond team: water samples', at(5, 14), 2, {
      eventtype: 'group',
      courseid: biologyId,
      groupid: 1,
      description: '<p>We meet at the boathouse. Boots and jars are provided.</p>',
    }),
    meeting('Meadow team: counting insects', at(7, 14), 2, {
      eventtype: 'group',
      courseid: biologyId,
      groupid: 2,
    }),
    meeting('Open evening', at(8, 18), 3, {
      eventtype: 'site',
      courseid: siteHomeId,
      description: '<p>Families and friends are welcome. Tours start every half hour.</p>',
    }),
    meeting('Visit to the city archive', at(15, 9), 4, {
      courseid: historyId,
      description: '<p>The bus leaves from the main gate.</p>',
    }),
    meeting('First night at the telescope', at(22, 21), 2, { courseid: astronomyId }),
    meeting('Field trip to the marshes', at(36, 8), 8, { courseid: biologyId }),
    meeting('Exam week begins', at(80, 9), 0, { eventtype: 'site', courseid: siteHomeId }),
  ]
}

/**
 * Deadlines come first, so the 11 of them get ids 1 to 11 and the microscope practical gets 12.
 * Another deadline shifts the id of every meeting. The list isn't in order of time.
 */
export const makeCalendarEvents = (): CalendarEntry[] =>
  [...makeDeadlines(), ...makeMeetings()].map((entry, index) => ({ id: index + 1, ...entry }))
