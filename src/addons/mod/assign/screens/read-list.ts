/*
 * Builds the rows of a grader's list of submissions. `readList` reads the submissions, the
 * participants and the stored grades together, joins the first two into entries, and narrows these
 * by status before it adds names, teams and badges. For the filter on work that needs grading,
 * `findUngraded` returns a reactive array that can still grow after the promise has resolved, so a
 * caller must keep that very array and not a copy.
 */
import { shallowReactive } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { lookUp } from '@/core/util/failures'
import { mapLimited } from '@/core/util/promises'
import {
  qxaModAssignNeedGrading,
  qxaModAssignSubmissionStatusSubmitted,
  studentsAtOnce,
} from '../constants'
import { blindName, missingTeamKey, rowBadges } from '../labels'
import {
  getParticipants,
  getSubmissionsUserData,
  hasChangedSinceGrading,
  type ListEntry,
} from '../participants'
import { countsAsGraded } from '../rules'
import type { Assignment } from '../wire'

/** The rows of a grader's list: all, those of one status, or those that need grading. */
export async function readList(
  qx: Services,
  assign: Assignment,
  courseId: number,
  filter?: string,
) {
  const [{ canviewsubmissions, submissions }, participants, waitingGrades] = await Promise.all([
    qx.$qxaModAssign.getSubmissions(assign.id),
    getParticipants(qx, assign).catch(ignore('read the participants')),
    qx.$qxaModAssignOffline.grades
      .list({ assignmentid: assign.id })
      .catch(ignore('read the stored grades')),
  ])
  // The list can do without the participants or the stored grades, but not without the right to
  // view submissions.
  if (!canviewsubmissions) return Promise.reject()
  const entries = await getSubmissionsUserData(qx, { assign, courseId }, submissions, participants)
  // Needing grading is no status of its own: the rows are first narrowed to submitted ones, and
  // `findUngraded` sorts out the rest.
  const status = filter === qxaModAssignNeedGrading ? qxaModAssignSubmissionStatusSubmitted : filter
  const rows = entries
    .filter((entry) => !status || entry.status === status)
    .map((entry) => {
      const isGradeWaiting = !!waitingGrades?.some(({ userid }) => userid === entry.submitid)
      return {
        ...entry,
        name: entry.userfullname ?? blindName(qx, entry.blindid),
        team: teamOf(qx, assign, entry),
        badges: rowBadges(entry.status, entry.gradingstatus, isGradeWaiting),
      }
    })
  return {
    rows: filter === qxaModAssignNeedGrading ? await findUngraded(qx, assign, rows) : rows,
    hasAllParticipants: !!participants,
  }
}

/**
 * Finds the submissions that need grading, and resolves with the first ones. Those that have changed since
 * their grading join them later, because each takes a request.
 */
async function findUngraded<Row extends ListEntry>(
  qx: Services,
  { id }: Assignment,
  rows: Row[],
): Promise<readonly Row[]> {
  const found = new Set(rows.filter(({ gradingstatus }) => !countsAsGraded(gradingstatus)))
  const shown = shallowReactive([...found])
  const first = Promise.withResolvers<void>()
  const check = async (row: Row) => {
    // The site refuses the status of somebody who has left the course. Their row is left out.
    if (!(await lookUp(hasChangedSinceGrading(qx, row, id)))) return
    found.add(row)
    // Rebuilt from `rows` instead of appended to, so that a late find takes its place in the
    // list's order: if C was shown first and A is found later, the array becomes A, C.
    shown.splice(0, shown.length, ...rows.filter((each) => found.has(each)))
    first.resolve()
  }
  const latestFirst = rows
    .filter((row) => !found.has(row))
    .sort((a, b) => (b.timemodified ?? 0) - (a.timemodified ?? 0))
  const checking = mapLimited(latestFirst, studentsAtOnce, check)
  // With nothing to show yet, waits for the first find or the end of the checks. Without the
  // latter, a list in which nothing has changed would never resolve.
  if (!shown.length) await Promise.race([first.promise, checking])
  checking.catch(ignore('look for changed submissions'))
  return shown
}

function teamOf(
  qx: Services,
  assign: Assignment,
  { groupname, manyGroups, blindid }: ListEntry,
): string | undefined {
  if (!assign.teamsubmission) return undefined
  if (groupname) return groupname
  if (blindid && assign.preventsubmissionnotingroup) return undefined
  return qx.$qxLang.instant(missingTeamKey(assign, !!manyGroups))
}
