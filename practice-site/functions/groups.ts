/*
 * Answers which groups an activity or a course has for a given user, who is the caller if no
 * `userid` is sent. Groups are stored for the whole site, so each list is narrowed to one course
 * first.
 */
import { int, optional } from '../parameters.ts'
import { findCourse, findModule, isTeacher, separateGroups } from '../records.ts'
import type { Group } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

const describe = ({ text }: Call, { id, name, description }: Group) => ({
  id,
  name,
  description: text(description),
  descriptionformat: 1,
  idnumber: '',
})

export const groupFunctions: Functions = {
  core_group_get_activity_groupmode: define({ cmid: int }, ({ state }, { cmid }) => ({
    groupmode: findModule(state, cmid).groupmode ?? 0,
    warnings: [],
  })),

  core_group_get_activity_allowed_groups: define(
    { cmid: int, userid: optional(int) },
    (call, { cmid, userid = call.user.id }) => {
      const { course, groupmode } = findModule(call.state, cmid)
      // Only separate groups narrow the list to the user's own, and not for teachers. An activity
      // without a group mode therefore offers all groups of its course. The role tested is that of
      // `userid`, not of the caller.
      const seesAll =
        groupmode !== separateGroups || isTeacher(findCourse(call.state, course), userid)
      const groups = call.state.groups.filter(
        (group) => group.courseid === course && (seesAll || group.members.includes(userid)),
      )
      return { groups: groups.map((group) => describe(call, group)), warnings: [] }
    },
  ),

  core_group_get_course_user_groups: define(
    { courseid: int, userid: optional(int) },
    (call, { courseid, userid = call.user.id }) => ({
      groups: call.state.groups
        .filter((group) => group.courseid === courseid && group.members.includes(userid))
        .map((group) => describe(call, group)),
      warnings: [],
    }),
  ),
}
