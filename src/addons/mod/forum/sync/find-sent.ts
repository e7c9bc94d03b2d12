import {
  hasSameFiles,
  isSameText,
  isSameTitle,
  isSince,
  markAt,
  markOf,
  type Mark,
} from '@/core/components/course/activity/sync/look-alikes'
import type { FileIdentity } from '@/core/components/course/activity/sync/file-identity'
import type { Forum } from '../forum'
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
  findSent(version: PostVersion, mark?: Mark): Promise<number[]>
}

export function searchReply(forums: Forum, reply: WaitingReply, siteId?: string): PostSearch {
  const how = { siteId, cache: 'never', filter: false } as const
  const read = () => forums.getDiscussionPosts(reply.discussionid, how)
  return {
    readMark: async () => markOf(await read()),
    async findSent(version, mark) {
      if (!mark) return []
      const isSent = (post: Post) =>
        post.parent === reply.postid && isSince(mark, post) && isSamePost(post, reply, version)
      return (await read()).filter(isSent).map(({ id }) => id)
    },
  }
}

export function searchDiscussion(
  forums: Forum,
  { forumid, userid }: WaitingDiscussion,
  siteId?: string,
): PostSearch {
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
      return markAt(Math.max(0, ...discussions.map(({ modified }) => modified)), discussions)
    },
    async findSent(version, mark) {
      const sent: number[] = []
      if (!mark) return sent
      for (let page = 0; ; page++) {
        const { discussions, canLoadMore } = await readPage(page)
        for (const found of discussions.filter((each) => isSince(mark, each))) {
          if (found.userid !== userid || found.groupid !== version.groupid) continue
          const posts = await forums.getDiscussionPosts(found.id, how)
          const first = posts.find(({ parent }) => !parent)
          if (first && isSamePost(first, { userid }, version)) sent.push(found.id)
        }
        const isPast = discussions.some(({ pinned, modified }) => !pinned && modified < mark.time)
        if (isPast || !canLoadMore) return sent
      }
    },
  }
}

function isSamePost(
  post: Post,
  { userid }: Pick<WaitingPost, 'userid'>,
  { subject, message, files }: PostVersion,
): boolean {
  return (
    post.userid === userid &&
    isSameTitle(post.subject, subject) &&
    isSameText(post.message, message) &&
    hasSameFiles(post.attachments, files)
  )
}
