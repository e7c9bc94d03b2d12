import { markRaw } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { escapeHTML } from '@/core/text/markup'
import type { DiscussionParams } from '../constants'
import type { WaitingReply } from '../sync/offline'
import { extractStartingPost, type ShownPost } from '../posts'
import { hiddenAuthor, waitingAuthor } from './read-forum'
import type { ForumRecord } from '../wire'

export type Thread = Awaited<ReturnType<typeof readDiscussion>>

/** What a discussion's screen shows: the site's posts, and the user's waiting replies among them. */
export async function readDiscussion(
  qx: Services,
  params: DiscussionParams,
  userid: number,
  how: Reading,
) {
  const { $qxaModForum: forums, $qxaModForumOffline: offline } = qx
  const { discussionid } = params
  const waiting = await offline.replies.list({ discussionid, userid })
  const [onSite, converted, forum, canReply, canAttach] = await Promise.all([
    forums.getDiscussionPosts(discussionid, how),
    Promise.all(waiting.map((reply) => convertOfflineReplyToOnline(qx, reply))),
    findForum(qx, params, how).catch(ignore('read the forum')),
    forums.isReplyPostEnabled(),
    forums.canAddAttachments(),
  ])
  // A post with a waiting reply cannot be answered again, since a second reply would replace the first.
  const answered = new Set(waiting.map(({ postid }) => postid))
  const posts = onSite.map((post) => ({
    ...post,
    ...hiddenAuthor(forum, post),
    canreply: canReply && post.canreply && !answered.has(post.id),
  }))
  // The parameters of a link do not tell whether the site tracks what the user has read.
  const tracking = forum?.istracked ?? params.trackposts
  // Not reactive: the thread is only ever replaced whole, and may hold hundreds of posts.
  return markRaw({
    ...extractStartingPost([...converted, ...posts]),
    forum,
    canAttach,
    courseId: params.cid,
    cmid: forum?.cmid ?? params.cmid,
    tracksPosts: !!tracking,
    hasUnread: tracking !== false && onSite.some(({ postread }) => !postread),
    hasWaiting: waiting.length > 0,
  })
}

/** Completes a link's parameters, which lack the forum and often the course: a waiting reply knows both. */
export async function completeParams(qx: Services, params: DiscussionParams, userid: number) {
  const { discussionid, cid, forumid } = params
  if (cid && forumid) return params
  const reply = await qx.$qxaModForumOffline.replies.find({ discussionid, userid })
  return { ...params, cid: cid ?? reply?.courseid, forumid: forumid ?? reply?.forumid }
}

async function findForum(
  { $qxaModForum: forums }: Services,
  { cid, cmid, forumid }: DiscussionParams,
  how: Reading,
): Promise<ForumRecord | undefined> {
  if (cid && cmid) return forums.getForum(cid, cmid, how)
  return cid && forumid ? forums.getForumById(cid, forumid, how) : undefined
}

async function convertOfflineReplyToOnline(qx: Services, reply: WaitingReply): Promise<ShownPost> {
  const attachments = await qx.$qxaModForumOffline.replies.restoreFiles(reply)
  return {
    ...waitingAuthor(qx),
    id: false,
    discussion: reply.discussionid,
    parent: reply.postid,
    userid: reply.userid,
    created: reply.timecreated,
    subject: escapeHTML(reply.subject),
    message: reply.message,
    attachments,
    canreply: false,
    postread: false,
  }
}
