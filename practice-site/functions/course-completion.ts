/*
 * Reports how far a student has come with each completion criterion of a course, and lets people
 * mark a course as completed themselves. Both functions start from the course's rule in the site
 * state and refuse if there is none. The time that self-marking writes into the 'self' criterion
 * is what the report later reads back. For activities and grades the report works out the state
 * anew from the modules and the gradebook at each call.
 */
import type { CompletionCriterion, CompletionRule } from '../content/course-completion.ts'
import { now } from '../content/dates.ts'
import { formatGrade, gradeItemsOf, gradeOf } from '../rules/gradebook.ts'
import { int } from '../parameters.ts'
import { checkMaySeeProgress, findCourse, findModule } from '../records.ts'
import { need, Refusal } from '../refusal.ts'
import type { Course, SiteState } from '../state.ts'
import { define, type Functions } from './define.ts'

/**
 * The caller takes `time` out and derives `status`, `complete` and `timecompleted` from it, so a
 * criterion that is not met must leave it undefined.
 */
interface Progress {
  type: number
  title: string
  details: { criteria: string; requirement: string; status: string }
  /** When the criterion was met. */
  time?: number
}

function ruleOf({ completionRules }: SiteState, courseid: number): CompletionRule {
  const rule = completionRules.find((rule) => rule.courseid === courseid)
  if (!rule) throw new Refusal('nocriteriaset', 'No completion criteria are set for this course.')
  return rule
}

function progressOf(
  state: SiteState,
  course: Course,
  criterion: CompletionCriterion,
  userid: number,
): Progress {
  if (criterion.kind === 'self') {
    const title = 'Self completion'
    const details = { criteria: title, requirement: 'Marking yourself complete', status: '' }
    return { type: 1, title, details, time: criterion.completed[userid] }
  }
  if (criterion.kind === 'activity') {
    const { name, completion, completed } = findModule(state, criterion.cmid)
    const requirement = completion === 'manual' ? 'Ticking it off' : 'Finishing the activity'
    const details = { criteria: name, requirement, status: '' }
    return { type: 4, title: 'Activity completion', details, time: completed?.[userid] }
  }
  const { itemid, points } = criterion
  const item = gradeItemsOf(state, course).find(({ id }) => id === itemid)
  const given = gradeOf(state, itemid, userid)
  const details = {
    criteria: need(item, `grade item ${itemid}`).name,
    requirement: `At least ${points} points`,
    status: formatGrade(given?.grade),
  }
  // A missing grade counts as 0. If `points` is 0, an ungraded student passes this test, yet the
  // criterion stays open because there is no `given.time`.
  const isReached = (given?.grade ?? 0) >= points
  return { type: 6, title: 'Grade', details, time: isReached ? given?.time : undefined }
}

export const courseCompletionFunctions: Functions = {
  core_completion_get_course_completion_status: define(
    { courseid: int, userid: int },
    ({ state, user }, { courseid, userid }) => {
      const course = findCourse(state, courseid)
      checkMaySeeProgress(course, user, userid)
      // The role is checked for the person asked about, not for the caller.
      if (!course.members.some((member) => member.userid === userid && member.role === 'student')) {
        throw new Refusal('usernotenroled', 'Completion is only tracked for students.')
      }
      const { needs, criteria } = ruleOf(state, courseid)
      const completions = criteria.map((criterion) => {
        const { time, ...progress } = progressOf(state, course, criterion, userid)
        const status = time ? 'Yes' : 'No'
        return { ...progress, status, complete: !!time, timecompleted: time ?? null }
      })
      const met = completions.filter(({ complete }) => complete).length
      // With three criteria, 'all' needs `met` to be 3, while otherwise 1 is enough. An empty list
      // is completed under 'all' (0 >= 0) but not otherwise.
      const completed = met >= (needs === 'all' ? criteria.length : 1)
      const aggregation = needs === 'all' ? 1 : 2
      return { completionstatus: { completed, aggregation, completions }, warnings: [] }
    },
  ),

  core_completion_mark_course_self_completed: define(
    { courseid: int },
    ({ state, user }, { courseid }) => {
      checkMaySeeProgress(findCourse(state, courseid), user, user.id)
      // This is the criterion object in the state itself, so writing to its `completed` map below
      // is what stores the mark.
      const own = ruleOf(state, courseid).criteria.find((criterion) => criterion.kind === 'self')
      if (!own) {
        throw new Refusal('noselfcompletioncriteria', 'This course has no self completion.')
      }
      // A second mark is refused, which keeps the time of the first.
      if (own.completed[user.id]) {
        throw new Refusal('useralreadymarkedcomplete', 'You have marked this course already.')
      }
      own.completed[user.id] = now()
      return { status: true, warnings: [] }
    },
  ),
}
