/*
 * Turns the state of an assignment into what is shown for it: badges, keys for missing teams,
 * names under blind marking and the time left. Badges and keys still have to be translated, while
 * `blindName` and `describeSpan` return finished words. `attemptBadge` and `timeRemaining` both
 * ask `getSubmissionObjectFromAttempt` which submission counts. Dates and `now` must all be in
 * seconds, since their differences go to `describeSpan` as they are.
 */
import type { Services } from '@/kernel/services'
import { qxCoreSecondsMinute } from '@/core/constants'
import { formatDuration } from '@/core/util/times'
import {
  qxaModAssignGradingStatusGraded,
  qxaModAssignGradingStatusNotGraded,
  qxaModAssignSubmissionStatusDraft,
  qxaModAssignSubmissionStatusNew,
  qxaModAssignSubmissionStatusSubmitted,
} from './constants'
import { countsAsGraded, getSubmissionObjectFromAttempt, isSubmitted } from './rules'
import type { AssignSettings, LastAttempt, SubmissionStatus } from './wire'

export interface Badge {
  /** A language key. */
  text: string
  class: string
}

/**
 * These are more than styling: `rowBadges` compares them to decide which badges to drop, so green
 * and red must stay different.
 */
const [green, blue, red] = ['badge-balanced', 'badge-positive', 'badge-assertive']
/**
 * The three literal names come from `attemptBadge`, which uses them like statuses to get the red
 * class.
 */
const emptyStatuses = [
  qxaModAssignSubmissionStatusNew,
  'noattempt',
  'noonlinesubmissions',
  'nosubmission',
]

export const notSentBadge: Badge = { text: 'qx.core.notsent', class: 'badge-energized' }
export const notSyncedBadge: Badge = { text: 'qxa.mod_assign.gradenotsynced', class: '' }

function getSubmissionStatusClass(status: string): string {
  if (status === qxaModAssignSubmissionStatusSubmitted) return green
  if (status === qxaModAssignSubmissionStatusDraft) return blue
  return emptyStatuses.includes(status) ? red : ''
}

function getSubmissionGradingStatusClass(status?: string): string {
  if (!status) return ''
  return countsAsGraded(status) ? green : red
}

function getSubmissionGradingStatusTranslationId(status: string): string {
  const isPlain = [qxaModAssignGradingStatusGraded, qxaModAssignGradingStatusNotGraded].includes(
    status,
  )
  // The two plain statuses have keys of their own. Any other gets the prefix, so 'inmarking'
  // becomes 'qxa.mod_assign.markingworkflowstateinmarking'.
  return `qxa.mod_assign.${isPlain ? '' : 'markingworkflowstate'}${status}`
}

export function statusBadge(status: string): Badge {
  return {
    text: `qxa.mod_assign.submissionstatus_${status}`,
    class: getSubmissionStatusClass(status),
  }
}

export function gradingBadge(status?: string): Badge | undefined {
  if (!status) return undefined
  return {
    text: getSubmissionGradingStatusTranslationId(status),
    class: getSubmissionGradingStatusClass(status),
  }
}

export function attemptBadge(assign: AssignSettings, attempt: LastAttempt): Badge {
  const empty = (name: string) => ({
    text: `qxa.mod_assign.${name}`,
    class: getSubmissionStatusClass(name),
  })
  const { teamsubmission: isTeam, preventsubmissionnotingroup: needsGroup } = assign
  const status = getSubmissionObjectFromAttempt(assign, attempt)?.status
  // Tested before the status, so somebody without a required group gets this badge even if a
  // submission with a status was found.
  if (isTeam && needsGroup && !attempt.submissiongroup) return empty('nosubmission')
  if (status && status !== qxaModAssignSubmissionStatusNew) return statusBadge(status)
  if (!attempt.submissionsenabled) return empty('noonlinesubmissions')
  return empty(isTeam ? 'nosubmission' : 'noattempt')
}

/** The badges of a row in the list, but none that another implies, such as "Submitted" beside "Graded". */
export function rowBadges(
  status: string,
  gradingStatus: string | undefined,
  isGradeWaiting: boolean,
): Badge[] {
  const own = statusBadge(status)
  const grading = gradingBadge(gradingStatus)
  // "Submitted" gives way only when there is a grading badge to imply it; without a grading status
  // it stays.
  const badges = own.class === green && grading ? [] : [own]
  // The waiting grade's badge takes the place of the site's grading badge, which may already have
  // displaced "Submitted" above.
  if (isGradeWaiting) return [...badges, notSyncedBadge]
  // Two red badges, such as nothing handed in and not graded, shrink to the first.
  return grading && !(own.class === red && grading.class === red) ? [...badges, grading] : badges
}

/** The language key for somebody who has no submission group. */
export function missingTeamKey(
  { preventsubmissionnotingroup }: AssignSettings,
  hasManyGroups: boolean,
): string {
  if (!preventsubmissionnotingroup) return 'qxa.mod_assign.defaultteam'
  return hasManyGroups ? 'qxa.mod_assign.multipleteams' : 'qxa.mod_assign.noteam'
}

/** "Participant 12", for somebody who is marked blind. */
export function blindName({ $qxLang: language }: Services, blindId?: number): string {
  return `${language.instant('qxa.mod_assign.hiddenuser').trimEnd()} ${blindId ?? ''}`
}

/** A duration in words: at least a minute, since a shorter one would read like none. */
export function describeSpan(seconds: number, precision = 3): string {
  return formatDuration(Math.max(seconds, qxCoreSecondsMinute), precision)
}

export interface TimeRemaining {
  /** A language key that takes the duration; without one the duration stands alone. */
  key?: string
  duration?: string
  class?: 'overdue' | 'latesubmission' | 'earlysubmission'
}

export function timeRemaining(
  assign: AssignSettings,
  { lastattempt, gradingsummary }: SubmissionStatus,
  now: number,
): TimeRemaining | undefined {
  // The negated comparison also ends here for a missing date, not just for 0.
  if (!(assign.duedate > 0)) return undefined
  // An extension replaces the due date, and 0 or none falls back to it. With a due date of 1000,
  // an extension to 1600 and `now` at 1300, 300 seconds are left.
  const deadline = lastattempt?.extensionduedate || assign.duedate
  if (deadline > now) return { duration: describeSpan(deadline - now) }
  const submission = getSubmissionObjectFromAttempt(assign, lastattempt)
  if (submission && isSubmitted(submission)) {
    // Positive means late: for a deadline of 10000, work from 10600 is 600 late, and work from
    // 9400 gives -600, so 600 early. Exactly on the deadline counts as early.
    const delay = submission.timemodified - deadline
    const duration = describeSpan(Math.abs(delay), 2)
    return delay > 0
      ? { key: 'qxa.mod_assign.submittedlate', duration, class: 'latesubmission' }
      : { key: 'qxa.mod_assign.submittedearly', duration, class: 'earlysubmission' }
  }
  // Either source can say that submissions are enabled. If neither does, nothing can be overdue,
  // and the key stands without a duration.
  return lastattempt?.submissionsenabled || gradingsummary?.submissionsenabled
    ? {
        key: 'qxa.mod_assign.overdue',
        duration: describeSpan(now - deadline),
        class: 'overdue',
      }
    : { key: 'qxa.mod_assign.duedatereached' }
}
