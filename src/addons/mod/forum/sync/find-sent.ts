import { isSameText } from '@/core/components/course/activity/sync/send-once'
import type { Forum } from '../forum'
import type { WaitingDiscussion, WaitingPost, WaitingReply } from './offline'
import { allParticipants, type Discussion, type Post } from '../wire'

/** A post that may have reached the site although its answer never came. */
export interface Search<P extends WaitingPost> {
  post: P
  fileCount: number
  /** Seconds. */
  since: number
  siteId?: string
}

/** The id of the reply on the site, if it is there. */
export async function findSentReply(forums: Forum, search: Search<WaitingReply>) {
  const { post, siteId } = search
  const posts = await forums.getDiscussionPosts(post.discussionid, { siteId, cache: 'never' })
  return posts.find((found) => found.parent === post.postid && isSamePost(found, search))?.id
}

/** The id of the discussion on the site, if it is there. */
export async function findSentDiscussion(forums: Forum, search: Search<WaitingDiscussion>) {
  const { post, since, siteId } = search
  const how = { siteId, cache: 'never' } as const
  const isCandidate = (found: Discussion) =>
    isSameHeading(found, search) && [found.groupid, allParticipants].includes(post.groupid)
  for (let page = 0; ; page++) {
    const { discussions, canLoadMore } = await forums.getDiscussions(post.forumid, page, how)
    for (const { discussion } of discussions.filter(isCandidate)) {
      const posts = await forums.getDiscussionPosts(discussion, how)
      if (posts.some((found) => !found.parent && isSamePost(found, search))) return discussion
    }
    const isPast = discussions.some(({ pinned, timemodified }) => !pinned && timemodified < since)
    if (isPast || !canLoadMore) return undefined
  }
}

function isSameHeading(found: Discussion | Post, { post, since }: Search<WaitingPost>): boolean {
  const isOwnAndNew = found.userid === post.userid && found.created >= since
  return isOwnAndNew && isSameText(found.subject, post.subject)
}

function isSamePost(found: Post, search: Search<WaitingPost>): boolean {
  return (
    isSameHeading(found, search) &&
    isSameText(found.message, search.post.message) &&
    (found.attachments?.length ?? 0) === search.fileCount
  )
}
