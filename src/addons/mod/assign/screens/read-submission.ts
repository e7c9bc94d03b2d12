/*
 * Gathers what the site and the device hold about one participant's submission into a single
 * object for display. `readSubmission` first reads the status, the stored submission and the
 * submitter together, and then what depends on the status, such as the team and the grader. Where
 * the status function fails in a way that is no refusal, `readStatus` falls back to the grader's
 * list, and the result has a submission but no attempt. A stored submission, grader or group that
 * cannot be read leaves a gap, whereas other failures of the status read reach the caller.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { siteTime } from '@/core/sites/time'
import { isRefusal, isAnswer, wordsFor } from '@/core/util/failures'
import {
  qxaModAssignAttemptReopenMethodNone,
  qxaModAssignSubmissionStatusNew,
  qxaModAssignSubmissionStatusSubmitted,
} from '../constants'
import {
  attemptBadge,
  blindName,
  gradingBadge,
  missingTeamKey,
  notSentBadge,
  statusBadge,
  timeRemaining,
} from '../labels'
import { hasPluginData, type WaitingSubmission } from '../sync/offline'
import { withPlugins } from '../plugins/plugins'
import {
  canSubmitOffline,
  getSubmissionObjectFromAttempt,
  isMarkedBlind,
  previousSubmissionOf,
  shownSubmissionOf,
} from '../rules'
import type { Assignment, LastAttempt, Submission, SubmissionStatus } from '../wire'

/** Whose submission is shown: without `submitId`, the signed-in user's own. */
export interface Subject {
  assign: Assignment
  courseId: number
  submitId?: number
  blindId?: number
}

export interface Person {
  /** Absent for somebody who is marked blind. */
  id?: number
  fullname?: string
  profileimageurl?: string
}

export type SubmissionDetails = Awaited<ReturnType<typeof readSubmission>>

/** All that the submission view shows, apart from the grading form. */
export async function readSubmission(qx: Services, subject: Subject) {
  const {
    $qxaModAssignSubmissionDelegate: plugins,
    $qxaModAssignFeedbackDelegate: feedbackPlugins,
  } = qx
  const { assign, courseId, submitId } = subject
  const userId = submitId ?? qx.$qxSite.getUserId() ?? 0
  // The results of the last two are not used. They hold back the code below until both delegates
  // have loaded, since it asks one of them for unsupported plug-ins.
  const [{ status, listed }, waiting, submitter] = await Promise.all([
    readStatus(qx, subject, userId),
    qx.$qxaModAssignOffline
      .getSubmission(assign.id, userId)
      .catch(ignore('read the stored submission')),
    readSubmitter(qx, subject),
    plugins.whenLoaded(),
    feedbackPlugins.whenLoaded(),
  ])
  const { lastattempt: attempt, feedback } = status
  // `listed` is set only when the status is empty, so it never competes with a submission from an
  // attempt.
  const current = listed ?? getSubmissionObjectFromAttempt(assign, attempt)
  const submission = withPlugins(assign, current)
  const previous = previousSubmissionOf(assign, status)
  const hasOffline = hasPluginData(waiting)
  const isOwn = !submitId
  const graderId = feedback?.grade?.grader ?? 0
  const [team, grader, unsupportedPlugins, isSaveSupported] = await Promise.all([
    assign.teamsubmission && attempt ? readTeam(qx, subject, attempt) : undefined,
    graderId > 0 ? readPerson(qx, graderId, courseId).catch(ignore('read the grader')) : undefined,
    plugins.getUnsupportedEditPlugins(submission.plugins),
    qx.$qxaModAssign.isSaveAndSubmitSupported(),
  ])
  const siteBadge = attempt ? attemptBadge(assign, attempt) : listed && statusBadge(listed.status)
  // A listed submission shows its number even if the assignment never reopens attempts. Numbers
  // start at 0, so `attemptnumber` 0 becomes attempt 1 below.
  const countsAttempts =
    listed || assign.attemptreopenmethod !== qxaModAssignAttemptReopenMethodNone

  return {
    ...subject,
    /** Differs for every read, so that the plug-ins start anew. */
    version: crypto.randomUUID(),
    userId,
    isOwn,
    submitter,
    team,
    attempt,
    submission,
    previous,
    feedback,
    grader,
    hasOffline,
    unsupportedPlugins,
    isSaveSupported,
    // A reopened attempt shows the previous one's plug-ins, unless work for the current attempt waits.
    listedPlugins: hasOffline
      ? submission.plugins
      : ((listed ?? shownSubmissionOf(assign, status))?.plugins ?? []),
    statusBadge: waitingBadge(waiting) ?? siteBadge,
    gradingBadge: gradingBadge(attempt?.gradingstatus),
    /** From 1; 0 where attempts are not counted. */
    currentAttempt: current && countsAttempts ? current.attemptnumber + 1 : 0,
    // These two are functions, not values, so that each call uses the site's time at that moment.
    // A screen that stays open would otherwise show the time of its last read.
    timeRemaining: () => timeRemaining(assign, status, siteTime(qx)),
    opensLater: () => assign.allowsubmissionsfromdate > siteTime(qx),
    canEdit:
      isOwn &&
      !!attempt?.canedit &&
      !(waiting?.submitted && assign.submissiondrafts && !waiting.isRefused),
    canSubmit:
      isOwn &&
      !!attempt &&
      !waiting?.submitted &&
      (attempt.cansubmit || (hasOffline && canSubmitOffline(assign, status, siteTime(qx)))),
  }
}

/**
 * Stored work takes precedence over the site's badge. Undefined lets that badge through, also when
 * a stored record has neither plug-in data nor a request to submit.
 */
function waitingBadge(waiting?: WaitingSubmission) {
  if (waiting?.isSubmitted) return statusBadge(qxaModAssignSubmissionStatusSubmitted)
  return hasPluginData(waiting) || waiting?.submitted ? notSentBadge : undefined
}

/** A site without the status function still lists a grader's submissions. */
async function readStatus(
  qx: Services,
  { assign, blindId }: Subject,
  userId: number,
): Promise<{ status: SubmissionStatus; listed?: Submission }> {
  const { $qxaModAssign: assigns } = qx
  try {
    return { status: await assigns.getSubmissionStatus(assign.id, userId, { isBlind: !!blindId }) }
  } catch (failure) {
    // The user is told here, and the empty status still lets the view open, without an attempt.
    if (wordsFor(failure) === 'error/nopermission') {
      qx.$qxUtil.showModal('qx.core.notice', 'qxa.mod_assign.errorshowinginformation')
      return { status: {} }
    }
    // Refusals, and failures that are no answer from the site, go to the caller, or they would
    // pass for an empty submission. In the list the user may be absent, and `listed` is then
    // undefined.
    if (isRefusal(failure) || !isAnswer(failure)) throw failure
    const { submissions } = await assigns.getSubmissions(assign.id)
    return { status: {}, listed: submissions.find(({ userid }) => userid === userId) }
  }
}

async function readSubmitter(
  qx: Services,
  { assign, courseId, submitId, blindId }: Subject,
): Promise<Person | undefined> {
  if (!submitId) return undefined
  // With blind marking the profile is not even requested, so the result holds neither an id nor a
  // picture that could reveal the person.
  return isMarkedBlind(assign)
    ? { fullname: blindName(qx, blindId) }
    : qx.$qxUser.getPerson(submitId, courseId)
}

/** Reads a person's name and picture, for which a stored user will do. */
function readPerson({ $qxUser: users }: Services, id: number, courseId: number): Promise<Person> {
  return users.getProfile(id, courseId, true)
}

/** The group's name, and who of it has yet to submit. */
async function readTeam(qx: Services, subject: Subject, attempt: LastAttempt) {
  const { assign } = subject
  const status = attempt.teamsubmission?.status ?? qxaModAssignSubmissionStatusNew
  // For a team submission that nobody has begun, no members are listed and no profiles are read.
  const members =
    status === qxaModAssignSubmissionStatusNew ? [] : await readMembers(qx, subject, attempt)
  if (!attempt.submissiongroup) {
    return {
      members,
      name: qx.$qxLang.instant(missingTeamKey(assign, !!attempt.usergroups?.length)),
    }
  }
  const groups = await qx.$qxGroups
    .getActivityAllowedGroups(assign.cmid)
    .catch(ignore('read the groups'))
  // The name is undefined if the groups could not be read or the team is not among the allowed
  // ones.
  return { members, name: groups?.find(({ id }) => id === attempt.submissiongroup)?.name }
}

async function readMembers(
  qx: Services,
  { assign, courseId, submitId }: Subject,
  attempt: LastAttempt,
): Promise<Person[]> {
  const {
    submissiongroupmemberswhoneedtosubmit: ids = [],
    submissiongroupmemberswhoneedtosubmitblind: blindIds = [],
  } = attempt
  const hide = (blindId: number) => ({ fullname: blindName(qx, blindId) })
  // A grader who marks blind gets blind names for plain ids, too. An id without a mapping is
  // dropped, because showing it would reveal the person: with ids 7 and 9 and a mapping for 7
  // alone, one name joins those from `blindIds`.
  if (submitId && isMarkedBlind(assign)) {
    const mappings = await qx.$qxaModAssign
      .getAssignmentUserMappings(assign.id)
      .catch(ignore('read the blind ids'))
    return [...ids.flatMap((id) => mappings?.get(id) ?? []), ...blindIds].map(hide)
  }
  // Each failure is caught on its own, so a member whose profile cannot be read drops out without
  // emptying the list.
  const people = await Promise.all(
    ids.map((id) => readPerson(qx, id, courseId).catch(ignore('read a member'))),
  )
  return [...people.filter((person) => !!person), ...blindIds.map(hide)]
}
