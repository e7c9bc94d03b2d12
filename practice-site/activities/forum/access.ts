/*
 * Decides who may see, start and answer forum discussions, from the forum type, the group mode,
 * enrolment and whether the caller teaches. Listing and opening share maySee, so a discussion left
 * out of a list cannot be opened by its id either.
 */
import { allParticipants } from '../../../src/addons/mod/forum/wire.ts'
import type { Call } from '../../functions/define.ts'
import { findById, separateGroups } from '../../records.ts'
import { need, Refusal } from '../../refusal.ts'
import type { CourseModule } from '../../state.ts'
import { isEnrolled, openInstance, ownGroups, teaches } from '../modules.ts'
import type { Discussion, Forum } from './content.ts'

/**
 * Forums are keyed by the module's instance, not by its own id: module 131 leads to forum 2.
 */
export function findForum({ state }: Call, { instance }: CourseModule): Forum {
  return findById(state.forums, instance, 'forum')
}

/**
 * In a news forum only teachers take part, and even they must be enrolled.
 */
function takesPart(call: Call, module: CourseModule): boolean {
  const isOpen = findForum(call, module).type !== 'news' || teaches(call, module)
  return isOpen && isEnrolled(call, module)
}

/** With groups, only teachers address everybody or a group that is not their own. */
export function mayAdd(call: Call, module: CourseModule, groupid: number): boolean {
  // A single-discussion forum takes no further discussion, not even from a teacher.
  if (!takesPart(call, module) || findForum(call, module).type === 'single') return false
  return !module.groupmode || teaches(call, module) || ownGroups(call, module).includes(groupid)
}

export function mayReply(call: Call, module: CourseModule, discussion: Discussion): boolean {
  // Teachers return before the lock and group checks, so they can still answer in a locked
  // discussion.
  if (teaches(call, module)) return true
  return takesPart(call, module) && !discussion.locked && isAddressed(call, module, discussion)
}

function isAddressed(call: Call, module: CourseModule, { groupid }: Discussion): boolean {
  return groupid === allParticipants || ownGroups(call, module).includes(groupid)
}

function maySee(call: Call, module: CourseModule, discussion: Discussion): boolean {
  // Only separate groups hide discussions. In any other group mode a student can read another
  // group's discussion, yet mayReply still refuses the answer.
  const seesAll = module.groupmode !== separateGroups || teaches(call, module)
  return seesAll || isAddressed(call, module, discussion)
}

export function visibleDiscussions(call: Call, module: CourseModule): Discussion[] {
  return call.state.discussions.filter(
    (discussion) => discussion.forumid === module.instance && maySee(call, module, discussion),
  )
}

/** Refuses a discussion that does not exist or is another group's. */
export function openDiscussion(call: Call, isWanted: (discussion: Discussion) => boolean) {
  const discussion = need(call.state.discussions.find(isWanted), 'the discussion')
  const module = openInstance(call, 'forum', discussion.forumid)
  if (!maySee(call, module, discussion)) {
    throw new Refusal('noviewdiscussionspermission', 'This discussion belongs to another group.')
  }
  return { discussion, module }
}
