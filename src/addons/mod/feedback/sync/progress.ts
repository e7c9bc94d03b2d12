import type { Services } from '@/kernel/services'
import { lookUp } from '@/core/util/failures'
import type { Responses } from '../pages'

/** How far the user is on the site. Both times are the site's, in seconds; 0 for never. */
export interface Progress {
  /** When the open form was last saved. */
  savedAt: number
  /** When a form was last submitted. */
  submittedAt: number
}

export async function readProgress(qx: Services, id: number, siteId?: string): Promise<Progress> {
  const { $qxaModFeedback: feedbacks } = qx
  const how = { siteId, cache: 'never' } as const
  const [savedAt, submission] = await Promise.all([
    feedbacks.getCurrentCompletedTimeModified(id, how),
    // The site refuses when the user has never submitted.
    lookUp(feedbacks.getLastCompleted(id, how)),
  ])
  return { savedAt, submittedAt: submission?.timemodified ?? 0 }
}

/** One try to send a page that may have submitted the form. */
export interface Attempt {
  version: Responses
  /** How far the user was on the site just before. */
  before?: Progress
}

/**
 * The version that the last submission holds, which the site does not tell: that of the last attempt
 * before it. `attempts` are in order.
 */
export function findSubmitted(attempts: Attempt[], now: Progress): Responses | undefined {
  return attempts.findLast(({ before }) => before && hasSubmittedSince(before, now))?.version
}

/** A form that is still open has not been submitted. */
function hasSubmittedSince(before: Progress, { savedAt, submittedAt }: Progress): boolean {
  if (savedAt || !submittedAt) return false
  // The form may have been saved and submitted within one second.
  return submittedAt > before.submittedAt || submittedAt === before.savedAt
}
