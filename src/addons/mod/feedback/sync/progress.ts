import type { Services } from '@/kernel/services'
import { lookUp } from '@/core/util/failures'
import type { Responses } from '../pages'

/** How far the user is on the site. Both times are the site's, in seconds; 0 for never. */
export interface Progress {
  /** When the open form was last saved. */
  savedAt: number
  /** When a form was last submitted; absent if the site does not tell, as with anonymous ones. */
  submittedAt?: number
}

export async function readProgress(qx: Services, id: number, siteId?: string): Promise<Progress> {
  const { $qxaModFeedback: feedbacks } = qx
  const how = { siteId, cache: 'never' } as const
  const [savedAt, submission, access] = await Promise.all([
    feedbacks.getCurrentCompletedTimeModified(id, how),
    // The site refuses when the user has never submitted.
    lookUp(feedbacks.getLastCompleted(id, how)),
    lookUp(feedbacks.getFeedbackAccessInformation(id, { siteId })),
  ])
  const isUntold = !submission && access?.isanonymous
  return { savedAt, submittedAt: isUntold ? undefined : (submission?.timemodified ?? 0) }
}

/** One try to send a page that may have submitted the form. */
export interface PageAttempt {
  version: Responses
  /** How far the user was on the site just before; absent if the site failed to tell. */
  before?: Progress
}

/**
 * The answers to a page that were submitted. The site does not tell which: they are those of the last attempt
 * to send the page before the submission. `attempts` are in order.
 */
export function findSubmitted(attempts: PageAttempt[], now: Progress): Responses | undefined {
  return attempts.findLast(({ before }) => before && hasSubmittedSince(before, now))?.version
}

/** Whether the form was submitted since `before`. One that is still open was not. */
function hasSubmittedSince(before: Progress, { savedAt, submittedAt }: Progress): boolean {
  if (savedAt || submittedAt === 0) return false
  if (submittedAt === undefined) return before.savedAt > 0
  // The form may have been saved and submitted within one second.
  return submittedAt > (before.submittedAt ?? 0) || submittedAt === before.savedAt
}
