import {
  qxaModAssignGradingStatusGraded,
  qxaModAssignSubmissionStatusReopened,
  qxaModAssignSubmissionStatusSubmitted,
  qxaModMarkingWorkflowStateReleased,
} from './constants'
import type { AssignSettings, LastAttempt, Submission, SubmissionStatus } from './wire'

export function isMarkedBlind({ blindmarking, revealidentities }: AssignSettings): boolean {
  return !!blindmarking && !revealidentities
}

export function isSubmitted(submission?: { status?: string }): boolean {
  return submission?.status === qxaModAssignSubmissionStatusSubmitted
}

/** When the work was submitted, in seconds; 0 if it was not. */
export function submittedAt(submission?: Partial<Submission>): number {
  return isSubmitted(submission) ? (submission?.timemodified ?? 0) : 0
}

/**
 * Whether a student has submitted for grading. In a team in which every member must, the submission
 * stays a draft until the last one has.
 */
export function hasUserSubmitted(userId: number, attempt: Partial<LastAttempt> = {}): boolean {
  const { submission, teamsubmission, canedit, cansubmit } = attempt
  const ids = attempt.submissiongroupmemberswhoneedtosubmit ?? []
  const isHidden = !!attempt.submissiongroupmemberswhoneedtosubmitblind?.length
  // If the members are given by blind ids, a student cannot be found among them.
  const isTeamWaitingForOthers = isHidden
    ? !!canedit && !cansubmit
    : ids.length > 0 && !ids.includes(userId)
  return isSubmitted(submission) || isSubmitted(teamsubmission) || isTeamWaitingForOthers
}

/** Whether it is a team in which every member must submit, and some have yet to do so. */
export function needsAllMembers(attempt: Partial<LastAttempt> = {}): boolean {
  const { submissiongroupmemberswhoneedtosubmit: ids } = attempt
  return !!(ids?.length || attempt.submissiongroupmemberswhoneedtosubmitblind?.length)
}

export function countsAsGraded(gradingStatus?: string): boolean {
  return [qxaModAssignGradingStatusGraded, qxaModMarkingWorkflowStateReleased].includes(
    gradingStatus ?? '',
  )
}

export function getSubmissionObjectFromAttempt(
  assign: AssignSettings,
  attempt?: Pick<LastAttempt, 'submission' | 'teamsubmission'>,
): Submission | undefined {
  return assign.teamsubmission ? attempt?.teamsubmission : attempt?.submission
}

/** The submission of the latest attempt before the current one. */
export function previousSubmissionOf(
  assign: AssignSettings,
  { previousattempts = [] }: SubmissionStatus,
): Submission | undefined {
  const sorted = previousattempts.toSorted((a, b) => a.attemptnumber - b.attemptnumber)
  return getSubmissionObjectFromAttempt(assign, sorted.at(-1))
}

/** An attempt that was just reopened is shown with what the one before it contains. */
export function shownSubmissionOf(
  assign: AssignSettings,
  status: SubmissionStatus,
): Submission | undefined {
  const current = getSubmissionObjectFromAttempt(assign, status.lastattempt)
  if (current?.status !== qxaModAssignSubmissionStatusReopened) return current
  return { ...current, plugins: previousSubmissionOf(assign, status)?.plugins ?? current.plugins }
}

/** The due date never closes submitting, and an extension moves only a cut-off date. */
export function isSubmissionOpen(
  assign: AssignSettings,
  { lastattempt }: SubmissionStatus,
  now: number,
): boolean {
  if (lastattempt?.locked || assign.allowsubmissionsfromdate > now) return false
  if (assign.cutoffdate && now > Math.max(assign.cutoffdate, lastattempt?.extensionduedate ?? 0))
    return false
  return !(
    assign.submissiondrafts && isSubmitted(getSubmissionObjectFromAttempt(assign, lastattempt))
  )
}

/** Whether the user may submit, as the device judges it while the site has not seen the work. */
export function canSubmitOffline(
  assign: AssignSettings,
  status: SubmissionStatus,
  now: number,
): boolean {
  if (!isSubmissionOpen(assign, status, now)) return false
  const { submission, teamsubmission, submissiongroup } = status.lastattempt ?? {}
  if (isSubmitted(teamsubmission) || isSubmitted(submission)) return false
  if (teamsubmission && assign.preventsubmissionnotingroup && !submissiongroup) return false
  return !!(teamsubmission ?? submission) && !!assign.submissiondrafts
}
