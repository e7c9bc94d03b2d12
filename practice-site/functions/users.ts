/*
 * Finds users, lists the participants of a course and lets users change their own picture and
 * preferences. describe gives the common form of a user, depending on who is looking, and
 * participantsOf builds the checked and sorted course list that three of the functions narrow,
 * page or rename. Changes go to the caller's own record only; an id sent along is compared with it
 * by checkSelf and not used to choose whom to change.
 */
import { areaOf } from '../areas.ts'
import { profileFields } from '../content/profile-fields.ts'
import { filesIn, pictureOf } from '../files/files.ts'
import { mimeType } from '../files/mime-types.ts'
import { flag, int, list, optional, record, text } from '../parameters.ts'
import { findById, findCourse, findUser, fullName, isMember } from '../records.ts'
import { Refusal } from '../refusal.ts'
import type { Course, User } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

function checkMember(course: Course, { id }: User) {
  if (!isMember(course, id)) {
    throw new Refusal('notenrolled', `You are not enrolled in ${course.fullname}`)
  }
}

/**
 * An id of 0, the default of the optional parameters, means the caller and passes.
 */
function checkSelf({ user }: Call, userid: number) {
  if (userid && userid !== user.id) {
    throw new Refusal('nopermissions', 'You cannot edit the profile of somebody else.')
  }
}

/** A user as the profile functions return it. */
function describe({ site, text, user: viewer }: Call, user: User) {
  const { id, username, firstname, lastname, city, country, interests, description } = user
  const { phone1, phone2, address, url, customfields = {} } = user
  // The email key is missing altogether when the user hides it, except for the user's own view.
  // Custom fields follow the order of profileFields, and those without a value are left out.
  return {
    id,
    username,
    firstname,
    lastname,
    fullname: fullName(user),
    ...((id === viewer.id || !user.hidesEmail) && { email: user.email }),
    phone1,
    phone2,
    address,
    url,
    city,
    country,
    interests,
    description: text(description),
    descriptionformat: 1,
    customfields: profileFields
      .filter(({ shortname }) => customfields[shortname])
      .map(({ datatype: type, name, shortname }) => ({
        type,
        name,
        shortname,
        value: customfields[shortname],
      })),
    profileimageurl: pictureOf(site, user),
    profileimageurlsmall: pictureOf(site, user),
  }
}

/**
 * Gives one role for each membership entry, so somebody entered twice has two. Every role other
 * than teacher is presented as student.
 */
const rolesOf = ({ members }: Course, { id }: User) =>
  members
    .filter(({ userid }) => userid === id)
    .map(({ role }) => ({
      roleid: role === 'teacher' ? 3 : 5,
      name: '',
      shortname: role === 'teacher' ? 'editingteacher' : 'student',
      sortorder: 0,
    }))

/** In the site's order: by surname, then by first name. */
function participantsOf(call: Call, courseid: number) {
  // Callers outside the course are refused before any participant is described.
  const course = findCourse(call.state, courseid)
  checkMember(course, call.user)
  // The filter makes a new array, so the sort does not reorder the site's own users. First names
  // matter only between equal surnames.
  return call.state.users
    .filter(({ id, isDeleted }) => !isDeleted && isMember(course, id))
    .sort((a, b) => a.lastname.localeCompare(b.lastname) || a.firstname.localeCompare(b.firstname))
    .map((user) => ({ ...describe(call, user), roles: rolesOf(course, user) }))
}

export const userFunctions: Functions = {
  core_user_get_users_by_field: define({ field: text, values: list(text) }, (call, asked) => {
    const { field, values } = asked
    // This check is what makes the cast below sound. Other fields must not become searchable,
    // since a match would reveal their values.
    if (!['id', 'username', 'email'].includes(field)) {
      throw new Refusal('invalidparameter', `Users cannot be found by "${field}"`, 400)
    }
    const of = field as 'id' | 'username' | 'email'
    // Values arrive as strings, so '12' finds the user with id 12. Results follow the site's order
    // rather than that of the values, and values without a match are left out silently.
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
      userlist.flatMap(({ userid, courseid }) =>
        participantsOf(call, courseid).filter(({ id }) => id === userid),
      ),
  ),

  core_user_view_user_profile: define(
    { userid: int, courseid: optional(int, 0) },
    ({ state }, { userid }) => {
      // findById is used so that a deleted account can be told apart here and get its own error.
      const { isDeleted } = findById(state.users, userid, 'user')
      if (isDeleted) throw new Refusal('userdeleted', 'This user account has been deleted')
      return { status: true, warnings: [] }
    },
  ),

  core_user_update_picture: define(
    { draftitemid: int, delete: optional(flag, false), userid: optional(int, 0) },
    (call, { draftitemid, userid }) => {
      const { site, state, user } = call
      checkSelf(call, userid)
      // The draft area is looked up under the caller's id, so a draft number of another user finds
      // nothing of theirs.
      const [sent] = filesIn(state, areaOf('user', user.id, `user/draft/${draftitemid}`))
      // Checked before the old picture is removed, so a missing or unsuitable file leaves the
      // current one in place.
      if (!sent || !mimeType(sent.name).startsWith('image/'))
        return { success: false, warnings: [] }
      const area = areaOf('user', user.id, 'user/icon')
      // The old icon has to go before the draft moves into the area. The other way round, this
      // filter would throw out the new picture too.
      state.files = state.files.filter((file) => file.area !== area)
      // A new address, so that no cache shows the old picture.
      Object.assign(sent, { area, name: `${draftitemid}-${sent.name}` })
      // The address is read after the move, so it belongs to the new picture.
      return { success: true, profileimageurl: pictureOf(site, user), warnings: [] }
    },
  ),

  core_user_update_user_preferences: define(
    {
      userid: optional(int, 0),
      emailstop: optional(flag),
      preferences: optional(list(record({ type: text, value: text })), []),
    },
    (call, { userid, emailstop, preferences }) => {
      checkSelf(call, userid)
      // When a type is sent twice, the last value wins.
      const changed = Object.fromEntries(preferences.map(({ type, value }) => [type, value]))
      // Merged over the existing preferences, so those not sent keep their values.
      call.user.preferences = { ...call.user.preferences, ...changed }
      // With ?? an explicit false is stored, and only a missing value keeps the old setting.
      call.user.emailstop = emailstop ?? call.user.emailstop
      return null
    },
  ),

  core_enrol_get_enrolled_users: define(
    { courseid: int, options: optional(list(record({ name: text, value: text })), []) },
    (call, { courseid, options }) => {
      const option = Object.fromEntries(options.map(({ name, value }) => [name, Number(value)]))
      // The options come as names with text values and are read as numbers. From 50 with a count
      // of 25 gives participants 50 to 74; a count of 0 or none gives everybody from there on.
      const { limitfrom: from = 0, limitnumber: count } = option
      return participantsOf(call, courseid).slice(from, count ? from + count : undefined)
    },
  ),

  /** The older form: everybody at once, under other field names. */
  kelvra_enrol_get_enrolled_users: define({ courseid: int }, (call, { courseid }) =>
    participantsOf(call, courseid).map(({ id, fullname, profileimageurl }) => ({
      userid: id,
      fullname,
      profileimgurl: profileimageurl,
    })),
  ),

  core_user_view_user_list: define({ courseid: int }, ({ state, user }, { courseid }) => {
    // Viewing changes nothing: the call succeeds for members and is refused for everybody else.
    checkMember(findCourse(state, courseid), user)
    return { status: true, warnings: [] }
  }),
}
