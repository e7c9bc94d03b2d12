import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { lookUp } from '@/core/util/failures'
import { allParticipants } from './wire'

interface GroupOption {
  id: number
  name: string
}

export interface PostingOptions {
  mode: number
  /** The groups that the user may start a discussion in; absent in a forum without groups. */
  groups?: GroupOption[]
  /**
   * The site could not tell whether the user may post to all. Then the form suggests no group, since that
   * could hide the post from the other groups.
   */
  isUndecided?: boolean
  canPin: boolean
  canCreateAttachments: boolean
}

interface Asking {
  forumid: number
  cmid: number
  cid: number
  siteId?: string
}

/** What the form for a new discussion offers. A download reads the same, to have it cached. */
export async function readPostingOptions(qx: Services, asking: Asking): Promise<PostingOptions> {
  const { $qxaModForum: forums, $qxGroups: groups } = qx
  const { forumid, cmid, siteId } = asking
  const site = await qx.$qxSitesManager.getSite(siteId)
  const mode = await groups.getActivityGroupMode(cmid, siteId)
  const askForAll = async () =>
    (await forums.isCanAddDiscussionAvailable(siteId))
      ? lookUp(forums.canAddDiscussionToAll(forumid, { siteId }))
      : undefined
  const answer = await site
    .inTime(askForAll())
    .catch(ignore('ask who may post', () => 'undecided' as const))
  const toAll = answer === 'undecided' ? undefined : answer
  const rights = {
    mode,
    ...(answer === 'undecided' && { isUndecided: true }),
    canPin: toAll?.canpindiscussions ?? false,
    canCreateAttachments: toAll?.cancreateattachment ?? true,
  }
  if (mode !== groups.SEPARATEGROUPS && mode !== groups.VISIBLEGROUPS) return rights

  const allowed = await groups.getActivityAllowedGroups(cmid, undefined, siteId)
  if (toAll?.status) {
    const isOffered = await forums.isAllParticipantsFixed(siteId)
    return { ...rights, groups: isOffered ? [everybody(qx), ...allowed] : allowed }
  }
  const isVisible = mode === groups.VISIBLEGROUPS
  return { ...rights, groups: isVisible ? await filterGroups(qx, allowed, asking) : allowed }
}

/** The groups that the user may post in. In the mode "visible groups" they see the others, too. */
async function filterGroups(qx: Services, allowed: GroupOption[], asking: Asking) {
  const { $qxaModForum: forums } = qx
  const { forumid, cid, siteId } = asking
  if (await forums.isCanAddDiscussionAvailable(siteId)) {
    const site = await qx.$qxSitesManager.getSite(siteId)
    const ask = ({ id }: GroupOption) =>
      site
        .inTime(forums.canAddDiscussion(forumid, id, { siteId }))
        .catch(ignore('ask who may post'))
    const answers = await Promise.all(allowed.map(ask))
    return allowed.filter((_, index) => answers[index]?.status ?? true)
  }
  // Read anew, since the groups have no cache key that a refresh could invalidate.
  const own = await qx.$qxGroups.getUserGroupsInCourse(cid, true, siteId)
  return own.length ? allowed.filter(({ id }) => own.some((group) => group.id === id)) : allowed
}

/** The names that discussions are labelled with, by group id; none in a forum without groups. */
export async function readGroupNames(qx: Services, cmid: number): Promise<Map<number, string>> {
  const { $qxGroups: groups } = qx
  const mode = groups.canGetActivityGroupMode() && (await groups.getActivityGroupMode(cmid))
  if (mode !== groups.SEPARATEGROUPS && mode !== groups.VISIBLEGROUPS) return new Map()
  const allowed = await groups.getActivityAllowedGroups(cmid).catch(ignore('read the groups'))
  return new Map(allowed && [everybody(qx), ...allowed].map(({ id, name }) => [id, name]))
}

function everybody(qx: Services): GroupOption {
  return { id: allParticipants, name: qx.$qxLang.instant('qx.core.allparticipants') }
}
