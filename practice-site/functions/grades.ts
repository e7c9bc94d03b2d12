/*
 * Serves a user's grades in a course as a table or as a list of items, and the caller's totals
 * over their courses. The functions that take a user share one check, which finds the course and
 * the user and refuses before any grade is read. The overview needs no such check, as it covers
 * only the caller's own grades.
 */
import { GradeReport } from '../rules/grade-report.ts'
import { formatGrade, gradeItemsOf, gradeOf, scaleItem, sumOf } from '../rules/gradebook.ts'
import { int, optional } from '../parameters.ts'
import { findCourse, findUser, fullName, isMember, isTeacher } from '../records.ts'
import { Refusal } from '../refusal.ts'
import { define, type Call, type Functions } from './define.ts'

/**
 * Outcomes are numbered from here in the order of the module's list: 1000, 1001 and so on. Stored
 * outcome grades use the same numbers as keys, so both must change together.
 */
const firstOutcomeItem = 1000

/** A site can show grades on a scale with their percentage, which is then no item of the scale. */
function scaleItemWithShare(scale: string, position: number | null): string {
  // Positions count from 1: the third item of a four-item scale has a share of 75. For null or 0
  // the share is calculated but unused, and the result is '-'.
  const share = formatGrade((100 * (position ?? 0)) / scale.split(',').length)
  return position ? `${scaleItem(scale, position)} (${share} %)` : '-'
}

/**
 * A `userid` that is left out becomes 0, which `openReport` takes to mean the caller.
 */
const whose = { courseid: int, userid: optional(int, 0) }

/** Students see their own grades, teachers those of everybody in their course. */
function openReport({ state, user: viewer }: Call, asked: { courseid: number; userid: number }) {
  const course = findCourse(state, asked.courseid)
  const user = findUser(state, asked.userid || viewer.id)
  const maySee = user.id === viewer.id || isTeacher(course, viewer.id)
  // Being allowed to look is not enough: the person asked about must be a member too. Callers
  // outside the course are thus refused even for themselves.
  if (!maySee || !isMember(course, user.id)) {
    throw new Refusal('nopermissiontoviewgrades', 'You cannot view these grades.')
  }
  return {
    course,
    user,
    about: { courseid: course.id, userid: user.id, userfullname: fullName(user) },
  }
}

export const gradeFunctions: Functions = {
  gradereport_user_get_grades_table: define(whose, (call, asked) => {
    const { course, user, about } = openReport(call, asked)
    const table = new GradeReport(call.site, course, user.id).toTable()
    return { tables: [{ ...about, ...table }], warnings: [] }
  }),

  gradereport_user_get_grade_items: define(
    { ...whose, groupid: optional(int, 0) },
    (call, asked) => {
      const { course, user, about } = openReport(call, asked)
      // `flatMap` lets one grade item yield several rows, with its outcomes directly after it.
      const gradeitems = gradeItemsOf(call.state, course).flatMap(({ id, name, max, module }) => {
        const given = gradeOf(call.state, id, user.id)
        // An item without a grade is still listed, with null for grade and time.
        const { grade = null, feedback, time = null } = given ?? {}
        const item = {
          id,
          itemname: name,
          itemtype: module ? 'mod' : 'manual',
          itemmodule: module?.modname,
          cmid: module?.id,
          itemnumber: 0,
          outcomeid: null,
          scaleid: null,
          graderaw: grade,
          grademax: max,
          gradeformatted: module?.scale
            ? scaleItemWithShare(module.scale, grade)
            : formatGrade(grade),
          gradedategraded: time,
          feedback: call.text(feedback),
        }
        const outcomes = (module?.outcomes ?? []).map(({ id, name, scale }, index) => ({
          cmid: item.cmid,
          itemname: name,
          itemnumber: firstOutcomeItem + index,
          outcomeid: Number(id),
          scaleid: 1,
          gradeformatted: scaleItem(scale, given?.outcomes?.[firstOutcomeItem + index]),
          gradedategraded: time,
        }))
        return [item, ...outcomes]
      })
      return { usergrades: [{ ...about, gradeitems }], warnings: [] }
    },
  ),

  gradereport_user_view_grade_report: define(whose, (call, asked) => {
    // Called only for its refusal; the report it returns is not needed.
    openReport(call, asked)
    return { status: true, warnings: [] }
  }),

  gradereport_overview_get_course_grades: define({}, ({ state, user }) => ({
    grades: state.courses
      .filter((course) => isMember(course, user.id) && !isTeacher(course, user.id))
      .map((course) => {
        // Courses that the caller teaches are left out.
        const sum = sumOf(state, gradeItemsOf(state, course), user.id)
        return { courseid: course.id, grade: formatGrade(sum?.grade) }
      }),
    warnings: [],
  })),

  gradereport_overview_view_grade_report: define({ courseid: int }, ({ state }, { courseid }) => {
    findCourse(state, courseid)
    return { status: true, warnings: [] }
  }),
}
