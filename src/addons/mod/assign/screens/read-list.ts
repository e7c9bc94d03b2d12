import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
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
  needsSubmissionToBeGraded,
  type ListEntry,
} from '../participants'
import type { Assignment } from '../wire'

/** The rows of a grader's list: all, those of one status, or those that need grading. */
export async function readList(
  qx: Services,
  assign: Assignment,
  courseId: number,
  filter?: string,
) {
  const { canviewsubmissions, submissions } = await qx.$qxaModAssign.getSubmissions(assign.id)
  if (!canviewsubmissions) return Promise.reject()
  const [participants, waitingGrades] = await Promise.all([
    getParticipants(qx, assign).catch(ignore('read the participants')),
    qx.$qxaModAssignOffline.grades
      .list({ assignmentid: assign.id })
      .catch(ignore('read the stored grades')),
  ])
  const entries = await getSubmissionsUserData(qx, { assign, courseId }, submissions, participants)
  const matches = await mapLimited(entries, studentsAtOnce, (entry) =>
    matchesFilter(qx, assign, entry, filter),
  )
  const rows = entries
    .filter((_, index) => matches[index])
    .map((entry) => {
      const isGradeWaiting = !!waitingGrades?.some(({ userid }) => userid === entry.submitid)
      return {
        ...entry,
        name: entry.userfullname ?? blindName(qx, entry.blindid),
        team: teamOf(qx, assign, entry),
        badges: rowBadges(entry.status, entry.gradingstatus, isGradeWaiting),
      }
    })
  return { rows, hasAllParticipants: !!participants }
}

async function matchesFilter(
  qx: Services,
  assign: Assignment,
  entry: ListEntry,
  filter?: string,
): Promise<boolean> {
  if (filter !== qxaModAssignNeedGrading) return !filter || entry.status === filter
  return (
    entry.status === qxaModAssignSubmissionStatusSubmitted &&
    needsSubmissionToBeGraded(qx, entry, assign.id)
  )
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
