import { pictureOf } from '../files.ts'
import { int, list, optional, record, text } from '../parameters.ts'
import { findCourse, findUser, fullName, isMember } from '../records.ts'
import { Refusal } from '../refusal.ts'
import type { Course, User } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

function checkMember(course: Course, { id }: User) {
  if (!isMember(course, id)) {
    throw new Refusal('notenrolled', `You are not enrolled in ${course.fullname}`)
  }
}

/** A person as the profile functions tell of them. People see their own address, others do not. */
function describe({ site, text, user: viewer }: Call, user: User) {
  const { id, username, firstname, lastname, city, country, interests, description } = user
  return {
    id,
    username,
    firstname,
    lastname,
    fullname: fullName(user),
    ...(id === viewer.id && { email: user.email }),
    city,
    country,
    interests,
    description: text(description),
    descriptionformat: 1,
    customfields: Object.entries(user.customfields ?? {}).map(([shortname, value]) => ({
      type: 'text',
      name: shortname[0].toUpperCase() + shortname.slice(1),
      shortname,
      value,
    })),
    profileimageurl: pictureOf(site, user),
    profileimageurlsmall: pictureOf(site, user),
  }
}

const rolesOf = ({ members }: Course, { id }: User) =>
  members
    .filter(({ userid }) => userid === id)
    .map(({ role }) => ({
      roleid: role === 'teacher' ? 3 : 5,
      name: '',
      shortname: role === 'teacher' ? 'editingteacher' : 'student',
      sortorder: 0,
    }))

export const userFunctions: Functions = {
  core_user_get_users_by_field: define({ field: text, values: list(text) }, (call, asked) => {
    const { field, values } = asked
    if (!['id', 'username', 'email'].includes(field)) {
      throw new Refusal('invalidparameter', `Users cannot be found by "${field}"`, 400)
    }
    const of = field as 'id' | 'username' | 'email'
    return call.state.users
      .filter((user) => !user.isDeleted && values.includes(String(user[of])))
      .map((user) => describe(call, user))
  }),

  core_user_get_users_by_id: define({ userids: list(int) }, (call, { userids }) =>
    userids.map((id) => describe(call, findUser(call.state, id))),
  ),

  core_user_get_course_user_profiles: define(
    { userlist: list(record({ userid: int, courseid: int })) },
    (call, { userlist }) =>
      userlist.map(({ userid, courseid }) => {
        const course = findCourse(call.state, courseid)
        checkMember(course, call.user)
        const user = findUser(call.state, userid)
        return { ...describe(call, user), roles: rolesOf(course, user) }
      }),
  ),

  core_enrol_get_enrolled_users: define(
    { courseid: int, options: optional(list(record({ name: text, value: text })), []) },
    (call, { courseid, options }) => {
      const course = findCourse(call.state, courseid)
      checkMember(course, call.user)
      const option = Object.fromEntries(options.map(({ name, value }) => [name, Number(value)]))
      const { limitfrom: from = 0, limitnumber: count = course.members.length } = option
      return course.members.slice(from, from + count).map(({ userid, lastaccess }) => {
        const user = findUser(call.state, userid)
        return { ...describe(call, user), lastaccess, roles: rolesOf(course, user) }
      })
    },
  ),
}
