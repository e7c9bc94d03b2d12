/*
 * Answers calendar queries in two ways: as plain events chosen by id, type and time window, and as
 * action events, the open tasks of a user sorted by due time. Plain events pass a visibility check
 * and a role check before they are described. Action events require membership and an uncompleted
 * module instead, and are then cut into pages by one function that the three timesort queries
 * share.
 */
import type { CalendarEntry } from '../content/calendar.ts'
import { flag, int, list, optional, record } from '../parameters.ts'
import { checkMayEnter, findCourse, findModule, isMember, isTeacher, mayEnter } from '../records.ts'
import { define, type Call, type Functions } from './define.ts'

const ids = optional(list(int), [])

function maySee({ state, user }: Call, { courseid, groupid, userid }: CalendarEntry): boolean {
  // Personal entries are settled first, before any course is looked up for them.
  if (userid) return userid === user.id
  const course = findCourse(state, courseid)
  const group = state.groups.find(({ id }) => id === groupid)
  // A group entry is for the group's members and the course's teachers. If no group has the id,
  // the course rule below decides.
  if (group) return group.members.includes(user.id) || isTeacher(course, user.id)
  return mayEnter(course, user.id)
}

function isForUser({ state, user }: Call, { action, courseid }: CalendarEntry): boolean {
  // Entries without an action concern everybody. With one, teachers get the teacher actions and
  // everyone else gets the rest, never both.
  if (!action) return true
  return isTeacher(findCourse(state, courseid), user.id) === (action.role === 'teacher')
}

function describeEvent({ state, text }: Call, entry: CalendarEntry) {
  const { id, name, eventtype, courseid, groupid = 0, userid = 0, timestart, timeduration } = entry
  // Entries that belong to no activity are described with a null module name and instance 0.
  const module = entry.cmid ? findModule(state, entry.cmid) : undefined
  return {
    ...{ id, name, eventtype, courseid, groupid, userid, timestart, timeduration },
    description: text(entry.description),
    format: 1,
    modulename: module?.modname ?? null,
    instance: module?.instance ?? 0,
    visible: 1,
  }
}

/** What the user still has to do, in the order in which it is due. */
function actionEvents(call: Call, from: number) {
  const { site, state, user } = call
  // toSorted makes a copy, so the order of the entries in the site state is left alone.
  const sorted = state.calendarEvents.toSorted((a, b) => a.timestart - b.timestart)
  return sorted.flatMap((entry) => {
    const { id, name, cmid, action, timestart } = entry
    // An empty array makes flatMap drop the entry. The cheap tests come before the lookups of
    // module and course.
    if (!action || !cmid || timestart < from || !isForUser(call, entry)) return []
    const { modname, completed } = findModule(state, cmid)
    const course = findCourse(state, entry.courseid)
    // Tasks disappear as soon as the user has a completion time for the module, and people who can
    // enter the course without being members get none.
    if (!isMember(course, user.id) || completed?.[user.id]) return []
    const url = `${site.url}/mod/${modname}/view.php?id=${cmid}`
    return {
      ...{ id, name, url, timesort: timestart },
      icon: { key: 'icon', component: modname, alttext: 'Activity event' },
      course: { id: course.id, fullname: course.fullname, fullnamedisplay: course.fullname },
      action: {
        name: action.name,
        url,
        actionable: (action.opens ?? 0) <= Date.now() / 1000,
        showitemcount: !!action.itemcount,
        itemcount: action.itemcount ?? 1,
      },
    }
  })
}

interface Paging {
  timesortfrom: number
  limitnum: number
  aftereventid?: number
  courseid?: number
}

/**
 * Returns one page of tasks with the first and last id on it; the caller passes lastid back as
 * aftereventid to continue. Asked for several courses, it runs once per course, so limitnum
 * applies to each course separately.
 */
function pageOf(call: Call, { timesortfrom, limitnum, aftereventid, courseid }: Paging) {
  if (courseid) checkMayEnter(findCourse(call.state, courseid), call.user)
  const all = actionEvents(call, timesortfrom).filter(
    ({ course }) => !courseid || course.id === courseid,
  )
  // findIndex gives -1 for a missing or unknown id, and adding 1 turns that into a start at the
  // beginning. An event found at index 4 starts the page at 5.
  const start = all.findIndex(({ id }) => id === aftereventid) + 1
  const events = all.slice(start, start + limitnum)
  // Both ids are null on an empty page.
  return { events, firstid: events[0]?.id ?? null, lastid: events.at(-1)?.id ?? null }
}

const paging = { timesortfrom: optional(int, 0), limitnum: optional(int, 20) }

export const calendarFunctions: Functions = {
  core_calendar_get_calendar_events: define(
    {
      events: record({ eventids: ids, courseids: ids, groupids: ids }),
      options: record({
        userevents: flag,
        siteevents: flag,
        timestart: optional(int, 0),
        timeend: optional(int, Infinity),
      }),
    },
    (call, { events: { eventids, courseids, groupids }, options }) => {
      const isAskedFor = ({ eventtype, courseid, groupid }: CalendarEntry) => {
        if (eventtype === 'user') return options.userevents
        if (eventtype === 'site') return options.siteevents
        // An entry with a group is matched by its group alone: asking for its course does not
        // bring it in.
        return groupid ? groupids.includes(groupid) : courseids.includes(courseid)
      }
      // Both edges count and any overlap is enough: an event from 100 lasting 50 is still found by
      // a window that starts at 150.
      const isInWindow = ({ timestart, timeduration }: CalendarEntry) =>
        timestart <= options.timeend && timestart + timeduration >= options.timestart
      // Events named by id skip the type and time tests, but not the checks of visibility and role
      // that follow.
      const events = call.state.calendarEvents
        .filter((entry) => eventids.includes(entry.id) || (isAskedFor(entry) && isInWindow(entry)))
        .filter((entry) => maySee(call, entry) && isForUser(call, entry))
      return { events: events.map((entry) => describeEvent(call, entry)), warnings: [] }
    },
  ),

  core_calendar_get_action_events_by_timesort: define(
    { ...paging, aftereventid: optional(int) },
    pageOf,
  ),

  core_calendar_get_action_events_by_course: define(
    { ...paging, aftereventid: optional(int), courseid: int },
    pageOf,
  ),

  core_calendar_get_action_events_by_courses: define(
    { ...paging, courseids: list(int) },
    (call, { courseids, ...rest }) => ({
      groupedbycourse: courseids.map((courseid) => ({
        courseid,
        ...pageOf(call, { ...rest, courseid }),
      })),
    }),
  ),
}
