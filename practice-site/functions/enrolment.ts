/*
 * Tells which ways lead into a course and enrols the caller as a student. Instance ids are
 * calculated from course ids and not stored, so looking one up means calculating the id for each
 * course until one fits. Enrolling adds an entry to the course's `members`.
 */
import { int, optional, text } from '../parameters.ts'
import { findCourse, isMember } from '../records.ts'
import { need } from '../refusal.ts'
import { define, type Functions } from './define.ts'

/** Enrolment instances have ids of their own: the course's id with a digit for the method. */
const selfInstance = (courseid: number) => courseid * 10 + 1
/**
 * Course 12 has 121 for self enrolment and 122 for guests. The last digit keeps the methods apart,
 * so ids of different courses cannot clash.
 */
const guestInstance = (courseid: number) => courseid * 10 + 2

const wrongKey = '4'

export const enrolmentFunctions: Functions = {
  core_enrol_get_course_enrolment_methods: define({ courseid: int }, ({ state }, { courseid }) => {
    const { selfEnrolment, guestAccess } = findCourse(state, courseid)
    const common = { courseid, status: true }
    return [
      ...(selfEnrolment
        ? [{ ...common, id: selfInstance(courseid), type: 'self', name: 'Self enrolment' }]
        : []),
      ...(guestAccess
        ? [{ ...common, id: guestInstance(courseid), type: 'guest', name: 'Guest access' }]
        : []),
    ]
  }),

  enrol_guest_get_instance_info: define({ instanceid: int }, ({ state }, { instanceid }) => {
    // The course is found whether or not it admits guests; `status` in the answer tells which.
    const { id, guestAccess } = need(
      state.courses.find((course) => guestInstance(course.id) === instanceid),
      `enrolment ${instanceid}`,
    )
    return {
      instanceinfo: {
        id: instanceid,
        courseid: id,
        type: 'guest',
        name: 'Guest access',
        status: !!guestAccess,
        passwordrequired: false,
      },
      warnings: [],
    }
  }),

  enrol_self_enrol_user: define(
    { courseid: int, password: optional(text, ''), instanceid: optional(int) },
    ({ state, user }, { courseid, password }) => {
      const course = findCourse(state, courseid)
      const { selfEnrolment } = course
      // Problems with enrolling come back as an ordinary answer with `status: false` and a
      // warning, not as a thrown refusal, so the client can react to the `warningcode`.
      const refuse = (warningcode: string, message: string) => ({
        status: false,
        warnings: [{ item: 'instance', itemid: selfInstance(courseid), warningcode, message }],
      })
      if (!selfEnrolment) return refuse('1', 'Nobody can enrol themselves in this course.')
      // A course without a key lets people in whatever password they send.
      if (selfEnrolment.key && selfEnrolment.key !== password) {
        return refuse(wrongKey, 'Incorrect enrolment key, please try again')
      }
      // Enrolling twice adds no second entry, and an existing member, such as a teacher, keeps
      // their role. The answer is a success either way.
      if (!isMember(course, user.id)) {
        course.members.push({ userid: user.id, role: 'student', lastaccess: 0 })
      }
      return { status: true, warnings: [] }
    },
  ),
}
