/*
 * Works out what the caller may do with a feedback and refuses calls that go too far. The rights
 * are computed afresh on each opening from the caller's role, earlier submissions and the opening
 * times. The stricter functions build on the plain opening and hand back the same bundle, so
 * callers need not look anything up again.
 */
import type { FeedbackAccess } from '../../../src/addons/mod/feedback/wire.ts'
import { now } from '../../content/dates.ts'
import type { Call } from '../../functions/define.ts'
import { findById, findCourse, isMember, isTeacher } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import type { SiteState } from '../../state.ts'
import { openInstance } from '../modules.ts'
import type { Feedback } from './content.ts'

export function findFeedback({ feedbacks }: SiteState, id: number): Feedback {
  return findById(feedbacks, id, 'feedback')
}

export type Opened = ReturnType<typeof openFeedback>

export function openFeedback(call: Call, id: number) {
  const module = openInstance(call, 'feedback', id)
  const course = findCourse(call.state, module.course)
  const feedback = findFeedback(call.state, id)
  const { timeopen = 0, timeclose = 0 } = feedback
  const teaches = isTeacher(course, call.user.id)
  // Submissions are appended as they come in, so the last match is the caller's latest.
  const lastSubmission = feedback.submissions.findLast(({ userid }) => userid === call.user.id)
  const cancomplete = !teaches && isMember(course, call.user.id)
  // Teachers never complete a feedback themselves. A timeclose of 0 means that it has no end, and
  // both time limits are inclusive.
  const access: FeedbackAccess = {
    cancomplete,
    cansubmit: cancomplete && (!lastSubmission || !!feedback.allowsSeveral),
    canviewanalysis: teaches || (!!lastSubmission && !!feedback.publishesAnalysis),
    canedititems: teaches,
    canviewreports: teaches,
    isempty: !feedback.items.length,
    isopen: timeopen <= now() && (!timeclose || timeclose >= now()),
    isanonymous: !!feedback.isAnonymous,
  }
  return { module, course, feedback, access, lastSubmission }
}

/** Refuses a caller who lacks the right. */
export function openWith(call: Call, id: number, right: keyof FeedbackAccess): Opened {
  const opened = openFeedback(call, id)
  if (!opened.access[right]) throw new Refusal('nopermissions', 'You may not do that here.')
  return opened
}

/**
 * The checks run from the general to the particular: a caller who may not take part learns that
 * first, then whether the feedback is open, then whether an earlier submission rules out another.
 */
export function openForAnswering(call: Call, id: number): Opened {
  const opened = openWith(call, id, 'cancomplete')
  const { isopen, cansubmit } = opened.access
  if (!isopen) throw new Refusal('feedback_is_not_open', 'The feedback is not open.')
  if (!cansubmit) throw new Refusal('alreadysubmitted', 'This feedback was already submitted.')
  return opened
}
