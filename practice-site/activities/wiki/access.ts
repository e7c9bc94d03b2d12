/*
 * Decides which subwikis a user may see and which they may edit. `visibleOwners` works out the
 * pairs of group and user, and `listSubwikis` finds the stored subwiki of each or makes up an
 * empty one. Opening a subwiki or a page searches that same list, so seeing and opening follow one
 * rule. Editing has a stricter rule of its own, which callers must check separately.
 */
import type { Call } from '../../functions/define.ts'
import { findById, findCourse, isMember, isTeacher, visibleGroups } from '../../records.ts'
import { need, Refusal } from '../../refusal.ts'
import type { CourseModule } from '../../state.ts'
import { openInstance } from '../modules.ts'
import type { Subwiki, Wiki } from './content.ts'

/** The id of every subwiki that has no page yet. */
export const notCreated = -1

export function findWiki({ state }: Call, id: number): Wiki {
  return findById(state.wikis, id, 'wiki')
}

/** The groups and users whose subwikis the caller may see. */
function visibleOwners(call: Call, module: CourseModule) {
  const { state, user } = call
  const course = findCourse(state, module.course)
  // Teachers see all groups of the course, and with visible groups so does everybody else;
  // otherwise users see only their own.
  const seesAll = isTeacher(course, user.id) || module.groupmode === visibleGroups
  const groups = state.groups.filter(
    ({ courseid, members }) => courseid === course.id && (seesAll || members.includes(user.id)),
  )
  const ofGroups = module.groupmode ? groups : []
  // One subwiki for each group, with user 0. Group 0 is the one for all: who sees all groups 1 and
  // 2 gets 0, 1 and 2, a member of group 1 with separate groups only 1, and a user without a group
  // 0.
  if (!findWiki(call, module.instance).isIndividual) {
    const forAll = seesAll || !ofGroups.length ? [0] : []
    return [...forAll, ...ofGroups.map(({ id }) => id)].map((groupid) => ({ groupid, userid: 0 }))
  }
  // One subwiki for each member of each visible group. Somebody in two groups has two, told apart
  // by the group.
  if (ofGroups.length) {
    return ofGroups.flatMap(({ id, members }) => members.map((userid) => ({ groupid: id, userid })))
  }
  const users = seesAll ? course.members.map(({ userid }) => userid) : [user.id]
  return users.map((userid) => ({ groupid: 0, userid }))
}

/** The subwikis that the caller may see, also those that have no page yet. */
export function listSubwikis(call: Call, module: CourseModule): Subwiki[] {
  const stored = call.state.subwikis.filter(({ wikiid }) => wikiid === module.instance)
  // The made-up subwiki is not in the state, so pages added to it are lost unless the caller
  // stores it.
  return visibleOwners(call, module).map(
    (owner) =>
      stored.find(
        ({ groupid, userid }) => groupid === owner.groupid && userid === owner.userid,
      ) ?? {
        id: notCreated,
        wikiid: module.instance,
        ...owner,
        pages: [],
      },
  )
}

/**
 * The first rule that applies decides: a teacher may edit, then a personal subwiki belongs to its
 * user, and without groups any member of the course may. Otherwise only members of the group may,
 * so with visible groups a user can read another team's pages but not change them.
 */
export function mayEdit(call: Call, { wikiid, groupid, userid }: Subwiki): boolean {
  const { state, user } = call
  const module = openInstance(call, 'wiki', wikiid)
  const course = findCourse(state, module.course)
  if (isTeacher(course, user.id)) return true
  if (userid) return userid === user.id
  if (!module.groupmode) return isMember(course, user.id)
  return state.groups.some(({ id, members }) => id === groupid && members.includes(user.id))
}

export function checkMayEdit(call: Call, subwiki: Subwiki) {
  if (!mayEdit(call, subwiki)) throw new Refusal('cannoteditpage', 'You may not edit this page.')
}

type Owner = Pick<Subwiki, 'wikiid' | 'groupid' | 'userid'>

/** Refuses a subwiki that the caller may not see. A group of -1 stands for none. */
export function openSubwiki(call: Call, { wikiid, groupid, userid }: Owner) {
  const module = openInstance(call, 'wiki', wikiid)
  // Turns a group of -1 into 0, the form in which subwikis are stored. A subwiki without pages is
  // found too, with `notCreated` as its id.
  const subwiki = listSubwikis(call, module).find(
    (each) => each.groupid === Math.max(groupid, 0) && each.userid === userid,
  )
  if (!subwiki) throw new Refusal('cannotviewpage', 'You may not see these pages.')
  return { module, subwiki }
}

export function openPage(call: Call, pageid: number) {
  // Searches the pages of all wikis, so page ids must be unique across them. Only then does
  // `openSubwiki` check whether the caller may see the owner.
  const pages = call.state.subwikis.flatMap((owner) => owner.pages.map((page) => ({ owner, page })))
  const { owner, page } = need(
    pages.find(({ page }) => page.id === pageid),
    `page ${pageid}`,
  )
  return { ...openSubwiki(call, owner), page }
}
