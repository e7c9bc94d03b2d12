import { int, optional } from '../parameters.ts'
import type { Group } from '../state.ts'
import { define, type Call } from './define.ts'
import { findCourse, findModule } from './records.ts'

const describe = ({ text }: Call, { id, name, description }: Group) => ({
  id,
  name,
  description: text(description),
  descriptionformat: 1,
  idnumber: '',
})

const separateGroups = 1

export const groupFunctions = {
  core_group_get_activity_groupmode: define({ cmid: int }, ({ state }, { cmid }) => ({
    groupmode: findModule(state, cmid).groupmode ?? 0,
    warnings: [],
  })),

  core_group_get_activity_allowed_groups: define(
    { cmid: int, userid: optional(int) },
    (call, { cmid, userid = call.user.id }) => {
      const { course, groupmode } = findModule(call.state, cmid)
      const { members } = findCourse(call.state, course)
      const isTeacher = members.some(
        (member) => member.userid === userid && member.role === 'teacher',
      )
      const seesOwnOnly = groupmode === separateGroups && !isTeacher
      const groups = call.state.groups.filter(
        (group) => group.courseid === course && (!seesOwnOnly || group.members.includes(userid)),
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
