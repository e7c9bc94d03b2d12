import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { mapLimited } from '@/core/util/promises'
import {
  qxaModAssignSubmissionStatusNew,
  qxaModAssignSubmissionStatusSubmitted,
  studentsAtOnce,
} from './constants'
import { blindName } from './labels'
import { isMarkedBlind } from './rules'
import type { Assignment, Participant, Submission } from './wire'

/** A participant in a grader's list. Under blind marking it has a `blindid`, and no name or picture. */
export interface ListEntry extends Partial<Omit<Submission, 'userid'>> {
  /** The user id, or the blind id where the site gives no other. */
  submitid: number
  status: string
  userfullname?: string
  userprofileimageurl?: string
  groupname?: string
  manyGroups?: boolean
}

/** An assignment's participants. A grader who may not see all at once gets those of the allowed groups. */
export async function getParticipants(
  qx: Services,
  { id, cmid }: Assignment,
  siteId?: string,
): Promise<Participant[]> {
  const list = (groupId?: number) => qx.$qxaModAssign.listParticipants(id, groupId, { siteId })
  const all = await list()
  if (all.length) return all
  const groups = await qx.$qxGroups.getActivityAllowedGroupsIfEnabled(cmid, undefined, siteId)
  const members = (await Promise.all(groups.map((group) => list(group.id)))).flat()
  return [...new Map(members.map((member) => [member.id, member])).values()].sort(
    (a, b) => a.id - b.id,
  )
}

/**
 * Joins submissions with their users; participants without a submission come last. No work is left out
 * because its author's name or blind id cannot be had.
 */
export async function getSubmissionsUserData(
  qx: Services,
  { assign, courseId, siteId }: { assign: Assignment; courseId: number; siteId?: string },
  submissions: Submission[],
  participants: Participant[] = [],
): Promise<ListEntry[]> {
  const isBlind = isMarkedBlind(assign)
  const blindIds = isBlind
    ? await qx.$qxaModAssign
        .getAssignmentUserMappings(assign.id, { siteId })
        .catch(ignore('read the blind ids'))
    : undefined
  const remaining = new Map(participants.map((participant) => [participant.id, participant]))

  async function join({ userid, ...submission }: Submission): Promise<ListEntry[]> {
    const submitid = userid > 0 ? userid : (submission.blindid ?? 0)
    const participant = remaining.get(submitid)
    if (submitid <= 0 || (participants.length && !remaining.delete(submitid))) return []
    const entry: ListEntry = {
      ...submission,
      submitid,
      ...(participant && describe(participant, isBlind)),
    }
    if (userid > 0 && isBlind) entry.blindid = blindIds?.get(userid)
    else if (userid > 0 && !participant) {
      const { fullname, profileimageurl } = await qx.$qxUser.getPerson(userid, courseId, siteId)
      Object.assign(entry, { userfullname: fullname, userprofileimageurl: profileimageurl })
    }
    return [entry]
  }

  const joined = (await mapLimited(submissions, studentsAtOnce, join)).flat()
  const others = [...remaining.values()].map((participant) => ({
    submitid: participant.id,
    status: participant.submitted
      ? qxaModAssignSubmissionStatusSubmitted
      : qxaModAssignSubmissionStatusNew,
    ...describe(participant, isBlind),
    ...(isBlind && { blindid: blindIds?.get(participant.id) ?? participant.id }),
  }))
  return [...joined, ...others]
}

function describe(
  { fullname, profileimageurl, groups = [], groupname }: Participant,
  isBlind: boolean,
) {
  const person = isBlind ? {} : { userfullname: fullname, userprofileimageurl: profileimageurl }
  return { ...person, groupname, manyGroups: groups.length > 1 }
}

/** A participant's name or, under blind marking, what stands in for it. */
export async function nameParticipant(
  qx: Services,
  { assign, courseId, siteId }: { assign: Assignment; courseId: number; siteId?: string },
  userId: number,
): Promise<string> {
  if (!isMarkedBlind(assign)) return (await qx.$qxUser.getPerson(userId, courseId, siteId)).fullname
  const reading = qx.$qxaModAssign.getAssignmentUserMappings(assign.id, { siteId })
  return blindName(qx, (await reading.catch(ignore('read the blind ids')))?.get(userId))
}

export async function hasChangedSinceGrading(
  qx: Services,
  { submitid, blindid, timemodified = 0 }: ListEntry,
  assignId: number,
): Promise<boolean> {
  const { feedback } = await qx.$qxaModAssign.getSubmissionStatus(assignId, submitid, {
    isBlind: !!blindid,
  })
  return !feedback?.gradeddate || feedback.gradeddate < timemodified
}
