/*
 * Answers questions about courses: their descriptions, a search, the categories, and what a user
 * may open or administer in them. Most handlers pick courses from the site state and turn each
 * into the same description, which needs the whole call because the summary is formatted with the
 * caller's settings. Lists that are not tied to given ids or to a user's memberships start from
 * the courses visible to the caller. The handlers only read the state and write nothing to it
 * themselves.
 */
import { areaOf } from '../areas.ts'
import { describeFile, filesIn } from '../files/files.ts'
import { flag, int, list, optional, record, text } from '../parameters.ts'
import {
  checkMayEnter,
  findCourse,
  findUser,
  fullName,
  isMember,
  isTeacher,
  pageOf,
  siteHomeId,
} from '../records.ts'
import { Refusal } from '../refusal.ts'
import type { Course, SiteState, User } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

/**
 * The position in `state.courses` becomes `sortorder`, so reordering that array changes what
 * clients show. A course whose category does not exist gets an empty category name instead of
 * failing.
 */
function describeCourse(call: Call, course: Course) {
  const { id, shortname, fullname, categoryid, summary, startdate, enddate, isHidden } = course
  const { state, site } = call
  const category = state.categories.find((category) => category.id === categoryid)
  return {
    id,
    shortname,
    fullname,
    displayname: fullname,
    categoryid,
    categoryname: category?.name ?? '',
    sortorder: state.courses.indexOf(course),
    summary: call.text(summary, areaOf('course', id, 'course/summary')),
    summaryformat: 1,
    summaryfiles: [],
    overviewfiles: filesIn(state, areaOf('course', id, 'course/overviewfiles')).map((file) =>
      describeFile(site, file),
    ),
    contacts: state.users
      .filter((user) => isTeacher(course, user.id))
      .map((user) => ({ id: user.id, fullname: fullName(user) })),
    enrollmentmethods: [
      'manual',
      ...(course.selfEnrolment ? ['self'] : []),
      ...(course.guestAccess ? ['guest'] : []),
    ],
    visible: Number(!isHidden),
    startdate,
    enddate,
    lang: '',
    format: 'topics',
  }
}

/** The percentage of tracked activities that the user has completed. */
function progressOf({ modules }: SiteState, { id }: Course, user: User): number | null {
  const tracked = modules.filter((module) => module.course === id && module.completion)
  const done = tracked.filter(({ completed }) => completed?.[user.id])
  // Three completed out of four tracked activities give 75, and the result is not rounded. Without
  // tracked activities it is null, which avoids dividing by zero and differs from 0, where nothing
  // is done yet.
  return tracked.length ? (done.length / tracked.length) * 100 : null
}

/**
 * A rule or a single tracked activity is enough. A course with a rule but no tracked activity
 * therefore reports completion as enabled while its progress is null.
 */
function tracksCompletion({ completionRules, modules }: SiteState, { id }: Course): boolean {
  return (
    completionRules.some(({ courseid }) => courseid === id) ||
    modules.some(({ course, completion }) => course === id && completion)
  )
}

/** Only its teachers see a hidden course. */
function coursesFor({ state, user }: Call): Course[] {
  return state.courses.filter((course) => !course.isHidden || isTeacher(course, user.id))
}

/**
 * The keys are sent to the client as option names, so renaming one changes the answer. Badges are
 * also open to non-members on the site home, and competencies need both membership and at least
 * one competency linked to the course.
 */
function navigationOptions(state: SiteState, course: Course, user: User) {
  const isInside = isMember(course, user.id)
  const hasCompetencies = state.courseCompetencies.some(({ courseid }) => courseid === course.id)
  return {
    participants: isInside,
    grades: isInside,
    notes: isTeacher(course, user.id),
    badges: isInside || course.id === siteHomeId,
    competencies: isInside && hasCompetencies,
    tags: isInside,
    blogs: isInside,
  }
}

export const courseFunctions: Functions = {
  core_course_view_course: define(
    { courseid: int, sectionnumber: optional(int) },
    ({ state, user }, { courseid }) => {
      checkMayEnter(findCourse(state, courseid), user)
      return { status: true, warnings: [] }
    },
  ),

  core_course_get_courses: define(
    { options: optional(record({ ids: optional(list(int)) }), { ids: undefined }) },
    (call, { options: { ids } }) =>
      (ids?.map((id) => findCourse(call.state, id)) ?? coursesFor(call)).map((course) => {
        // Guests may look around in a course, but not read its settings.
        if (course.id !== siteHomeId && !isMember(course, call.user.id)) {
          // Throwing inside `map` ends the whole request, so a single course that the caller is
          // not a member of is enough to get no list at all. This holds with and without `ids`.
          throw new Refusal('nopermissions', 'You do not have the permission to view this course.')
        }
        return describeCourse(call, course)
      }),
  ),

  core_course_get_courses_by_field: define(
    { field: optional(text, ''), value: optional(text, '') },
    (call, { field, value }) => {
      // One test for each field that can be asked for; the empty name is the default and selects
      // every visible course.
      const test: Record<string, (course: Course) => boolean> = {
        '': () => true,
        // `value` is text, so ids are compared as text: '7' finds course 7, but '07' does not.
        id: ({ id }) => String(id) === value,
        // '3,5' finds courses 3 and 5. Ids without a visible course are left out of the answer
        // rather than refused.
        ids: ({ id }) => value.split(',').includes(String(id)),
        shortname: ({ shortname }) => shortname === value,
        category: ({ categoryid }) => String(categoryid) === value,
      }
      if (!test[field]) throw new Refusal('invalidparameter', 'Invalid field name', 400)
      const courses = coursesFor(call).filter(test[field])
      return { courses: courses.map((course) => describeCourse(call, course)), warnings: [] }
    },
  ),

  core_course_search_courses: define(
    {
      criterianame: text,
      criteriavalue: text,
      page: optional(int, 0),
      perpage: optional(int, 0),
      requiredcapabilities: optional(list(text)),
      limittoenrolled: optional(flag),
    },
    (call, { criteriavalue, page, perpage }) => {
      // Both sides are put in lower case, so case does not matter. An empty search text matches
      // every visible course except the site home.
      const wanted = criteriavalue.toLowerCase()
      const found = coursesFor(call).filter(
        ({ id, fullname, summary }) =>
          id !== siteHomeId && `${fullname} ${summary}`.toLowerCase().includes(wanted),
      )
      // A `perpage` of 0, the default, puts everything found on one page. `total` below still
      // counts all matches, so a client can tell whether more pages follow.
      const size = perpage || found.length
      const courses = pageOf(found, page, size)
      return {
        total: found.length,
        courses: courses.map((course) => describeCourse(call, course)),
        warnings: [],
      }
    },
  ),

  core_course_get_categories: define(
    {
      criteria: optional(list(record({ key: text, value: text })), []),
      addsubcategories: optional(flag, true),
    },
    ({ state, text }, { criteria, addsubcategories }) => {
      const { categories, courses } = state
      // A category must meet all criteria. Without criteria `every` is true for each category, so
      // all of them are wanted.
      const wanted = categories.filter((category) =>
        criteria.every(({ key, value }) => String(category[key as 'id' | 'parent']) === value),
      )
      // Climbs from parent to parent until it meets a wanted category. With 1 above 2 above 3 and
      // only 1 wanted, 3 counts as below because its parent 2 is below 1. The climb ends at a
      // parent id that no category has, so the parents must not form a loop.
      const isBelow = ({ parent }: { parent: number }): boolean =>
        wanted.some(({ id }) => id === parent) ||
        categories.some((category) => category.id === parent && isBelow(category))
      // Takes the id of the parent, not of the category itself. A top category has parent 0 and
      // depth 1; with 1 above 2 above 3, category 3 gets `depthOf(2)`, which is 1 + 1 + 1 = 3.
      const depthOf = (parent: number): number =>
        parent ? 1 + depthOf(categories.find(({ id }) => id === parent)?.parent ?? 0) : 1
      // A single filter over all categories keeps their stored order and lists a category once,
      // even if it is both wanted and below another wanted one.
      return categories
        .filter((category) => wanted.includes(category) || (addsubcategories && isBelow(category)))
        .map(({ id, name, description, parent }) => ({
          id,
          name,
          parent,
          description: text(description),
          descriptionformat: 1,
          sortorder: id * 10000,
          coursecount: courses.filter(({ categoryid }) => categoryid === id).length,
          depth: depthOf(parent),
          path: `/${id}`,
        }))
    },
  ),

  core_course_get_user_navigation_options: define(
    { courseids: list(int) },
    ({ state, user }, { courseids }) => ({
      courses: courseids.map((id) => {
        const options = Object.entries(navigationOptions(state, findCourse(state, id), user))
        return { id, options: options.map(([name, available]) => ({ name, available })) }
      }),
      warnings: [],
    }),
  ),

  core_course_get_user_administration_options: define(
    { courseids: list(int) },
    ({ state, user }, { courseids }) => ({
      courses: courseids.map((id) => {
        // All six options share this one answer, which is worked out separately for each course.
        const available = isTeacher(findCourse(state, id), user.id)
        const names = ['update', 'filters', 'reports', 'backup', 'restore', 'files']
        return { id, options: names.map((name) => ({ name, available })) }
      }),
      warnings: [],
    }),
  ),

  core_enrol_get_users_courses: define({ userid: int }, (call, { userid }) => {
    // The filter below needs only the id, but the progress calculation takes the user record.
    // `enrolledusercount` counts all members, teachers included.
    const user = findUser(call.state, userid)
    return call.state.courses
      .filter((course) => isMember(course, userid))
      .map((course) => ({
        ...describeCourse(call, course),
        enablecompletion: tracksCompletion(call.state, course),
        enrolledusercount: course.members.length,
        progress: progressOf(call.state, course, user),
      }))
  }),
}
