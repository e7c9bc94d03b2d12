/*
 * Tells whether a waiting post has already reached the site, for example when its answer was lost.
 * `readMark` notes what the site holds, and `findSent` later reads it again and returns the posts
 * since that mark that have the same author, title, text and files. Without a mark it finds
 * nothing. The site's id goes along with each request, so the search does not rest on which site
 * is current.
 */
import type { Services } from '@/kernel/services'
import { hasFiles, type FileIdentity } from '@/core/components/course/activity/sync/file-identity'
import {
  isSameText,
  isSameTitle,
  isSince,
  markAt,
  markOf,
  type Mark,
} from '@/core/components/course/activity/sync/look-alikes'
import type { WaitingDiscussion, WaitingPost, WaitingReply } from './offline'
import type { Post } from '../wire'

/** All of a post that can be edited while it waits. */
export interface PostVersion {
  subject: string
  message: string
  files: FileIdentity[]
  /** Only a discussion has one. */
  groupid?: number
}

/** How `sendOnce` finds a post on the site. */
export interface PostSearch {
  readMark(): Promise<Mark>
  /**
   * Gives ids of posts for a reply, but of discussions for a discussion. Several are possible when
   * posts look alike.
   */
  findSent(version: PostVersion, mark?: Mark): Promise<number[]>
}

export function searchReply(qx: Services, reply: WaitingReply, siteId: string): PostSearch {
  // A cached answer could lack a post that has just arrived, and filtered text could differ from
  // the text that was sent.
  const how = { siteId, cache: 'never', filter: false } as const
  const read = () => qx.$qxaModForum.getDiscussionPosts(reply.discussionid, how)
  return {
    readMark: async () => markOf(await read()),
    async findSent(version, mark) {
      const sent: number[] = []
      if (!mark) return sent
      for (const post of await read()) {
        const isNew = post.parent === reply.postid && isSince(mark, post)
        if (isNew && (await isSamePost(qx, post, reply, version, siteId))) sent.push(post.id)
      }
      return sent
    },
  }
}

export function searchDiscussion(
  qx: Services,
  { forumid, userid }: WaitingDiscussion,
  siteId: string,
): PostSearch {
  const { $qxaModForum: forums } = qx
  const how = { siteId, cache: 'never', filter: false } as const
  const readPage = async (page: number) => {
    const { discussions, canLoadMore } = await forums.getDiscussions(forumid, page, how)
    const toItem = (found: (typeof discussions)[number]) => ({
      ...found,
      id: found.discussion,
      modified: found.timemodified,
    })
    return { discussions: discussions.map(toItem), canLoadMore }
  }
  return {
    async readMark() {
      const { discussions } = await readPage(0)
      // The 0 gives an empty forum a mark at time 0, where `Math.max` of nothing would be
      // -Infinity.
      return markAt(Math.max(0, ...discussions.map(({ modified }) => modified)), discussions)
    },
    async findSent(version, mark) {
      const sent: number[] = []
      if (!mark) return sent
      for (let page = 0; ; page++) {
        const { discussions, canLoadMore } = await readPage(page)
        for (const found of discussions.filter((each) => isSince(mark, each))) {
          // The same words may stand in another group, which makes them another discussion.
          if (found.userid !== userid || found.groupid !== version.groupid) continue
          const posts = await forums.getDiscussionPosts(found.id, how)
          const first = posts.find(({ parent }) => !parent)
          if (first && (await isSamePost(qx, first, { userid }, version, siteId)))
            sent.push(found.id)
        }
        // The pages are taken to run from new to old, apart from pinned discussions. With a mark
        // at 100, an unpinned one of 90 ends the search after this page; a pinned one of 90, or an
        // unpinned one of exactly 100, does not.
        const isPast = discussions.some(({ pinned, modified }) => !pinned && modified < mark.time)
        if (isPast || !canLoadMore) return sent
      }
    },
  }
}

async function isSamePost(
  qx: Services,
  post: Post,
  { userid }: Pick<WaitingPost, 'userid'>,
  { subject, message, files }: PostVersion,
  siteId: string,
): Promise<boolean> {
  // The files come last, because comparing them may need requests; a difference in author or words
  // settles the matter before that.
  return (
    post.userid === userid &&
    isSameTitle(post.subject, subject) &&
    isSameText(post.message, message) &&
    (await hasFiles(qx, siteId, post.attachments ?? [], files))
  )
}
