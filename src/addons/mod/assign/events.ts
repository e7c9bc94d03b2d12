import type { Services } from '@/kernel/services'
import type { SubmissionEvent } from './constants'

/** The data of an event about what the signed-in user has done. */
export function ownEvent(
  { $qxSite: site }: Services,
  assignmentId: number,
  submissionId?: number,
): SubmissionEvent {
  return { assignmentId, submissionId, userId: site.getUserId() ?? 0, siteId: site.getId() ?? '' }
}

export function isOwnEvent(
  { $qxSite: site }: Services,
  event: SubmissionEvent,
  assignmentId?: number,
): boolean {
  const isOwn = event.userId === site.getUserId() && event.siteId === site.getId()
  return isOwn && event.assignmentId === assignmentId
}
