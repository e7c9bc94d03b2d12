import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { escapeHTML } from '@/core/text/markup'
import type { Page } from '@/core/ui/page/paging'
import { readBesideWaiting } from '@/core/util-service/beside-waiting'
import { readGroupNames } from '../groups'
import type { Discussion, ForumRecord } from '../wire'

/** What a forum's screen shows when it opens. */
export async function readForum(qx: Services, forum: ForumRecord, userid: number, how: Reading) {
  const reading = readWaitingDiscussions(qx, forum, userid)
  const noPage = { items: [], canLoadMore: false }
  const [firstPage, groupNames, waiting, isCreateEnabled] = await Promise.all([
    readBesideWaiting(qx, readPage(qx, forum, userid, 0, how), reading, noPage),
    readGroupNames(qx, forum.cmid).catch(ignore('name the groups', () => new Map())),
    reading,
    qx.$qxaModForum.isCreateDiscussionEnabled(),
  ])
  const canAdd = isCreateEnabled && !!forum.cancreatediscussions
  return { forum, firstPage, groupNames, waiting, canAdd }
}

/** One page of discussions, whose counts of replies include the user's replies that wait on the device. */
export async function readPage(
  qx: Services,
  forum: ForumRecord,
  userid: number,
  page: number,
  how?: Reading,
): Promise<Page<Discussion>> {
  const [{ discussions, canLoadMore }, replies] = await Promise.all([
    qx.$qxaModForum.getDiscussions(forum.id, page, how),
    qx.$qxaModForumOffline.replies.list({ forumid: forum.id, userid }),
  ])
  const repliesTo = Map.groupBy(replies, ({ discussionid }) => discussionid)
  const items = discussions.map((record) => ({
    ...record,
    ...hiddenAuthor(forum, record),
    numreplies: Number(record.numreplies) + (repliesTo.get(record.discussion)?.length ?? 0),
  }))
  return { items, canLoadMore }
}

/** Hides the author of a forum's description, which is the first post of a single-discussion forum. */
export function hiddenAuthor(forum: ForumRecord | undefined, { parent }: { parent: number }) {
  return forum?.type === 'single' && !Number(parent) ? { userfullname: undefined } : {}
}

/** The author of what waits: the current user, for whose name nobody has to ask the site. */
export function waitingAuthor({ $qxSite: site }: Services) {
  const { fullname, userpictureurl } = site.getInfo() ?? {}
  return { userfullname: fullname, userpictureurl }
}

/** The user's waiting discussions, the latest first. */
async function readWaitingDiscussions(qx: Services, forum: ForumRecord, userid: number) {
  const posts = await qx.$qxaModForumOffline.discussions.list({ forumid: forum.id, userid })
  posts.sort((a, b) => b.timecreated - a.timecreated)
  return posts.map((post) => ({
    ...post,
    ...waitingAuthor(qx),
    // The site's subjects are HTML; this one is as it was typed.
    subject: escapeHTML(post.subject),
  }))
}
