import type { UserLike } from '@/core/components/user/user'
import type { Attachment } from '@/core/files/attachments'
import { formatTree } from '@/core/util/trees'
import type { Discussion, Post } from './wire'

/** A post of the site or a waiting reply, as the discussion screen shows it. */
export interface ShownPost extends Omit<Post, 'id' | 'attachments'> {
  /** `false` for a waiting reply, whose `created` is in milliseconds and so later than any other. */
  id: number | false
  attachments?: Attachment[]
}

export interface Branch {
  post: ShownPost
  children: Branch[]
}

export type Order = 'flat-oldest' | 'flat-newest' | 'nested'

const maxDepth = 5

/** A key that is unique among the posts of a discussion. */
export function keyOf({ id, parent }: ShownPost): string {
  return id ? `reply${id}` : `edit${parent}`
}

/** Separates the first post of a discussion from its replies. */
export function extractStartingPost(posts: ShownPost[]) {
  const first = posts.findLast(({ parent }) => Number(parent) === 0)
  return { first, replies: posts.filter((post) => post !== first) }
}

function sortDiscussionPosts(posts: ShownPost[], direction: 'ASC' | 'DESC'): ShownPost[] {
  const sign = direction === 'ASC' ? 1 : -1
  return posts.toSorted((a, b) => sign * (a.created - b.created))
}

/** The replies in the given order. Only "nested" gives them children. */
export function arrangeReplies(replies: ShownPost[], order: Order, firstId: number): Branch[] {
  if (order !== 'nested') {
    const sorted = sortDiscussionPosts(replies, order === 'flat-oldest' ? 'ASC' : 'DESC')
    return sorted.map((post) => ({ post, children: [] }))
  }
  // `formatTree` needs parents before their replies, also when both are from the same second.
  const byId = replies.toSorted((a, b) => Number(a.id) - Number(b.id))
  // Wrapped, because `formatTree` changes the `parent` of a node that is too deep.
  const nodes = sortDiscussionPosts(byId, 'ASC').map((post) => ({
    id: post.id,
    parent: post.parent,
    post,
  }))
  return formatTree(nodes, 'parent', 'id', firstId, maxDepth)
}

/* These put what was just posted into the site's cached answers. */

export const withReply =
  (reply: Post) =>
  (answer: { posts: Post[] }): typeof answer => ({ ...answer, posts: [...answer.posts, reply] })

export const withDiscussion =
  (added: Discussion) =>
  (answer: { discussions: Discussion[] }): typeof answer => ({
    ...answer,
    discussions: latestFirst([added, ...answer.discussions]),
  })

export const withReplyTo =
  (discussion: number, timemodified: number) =>
  (answer: { discussions: Discussion[] }): typeof answer => {
    const count = (each: Discussion) =>
      each.discussion === discussion
        ? { ...each, timemodified, numreplies: Number(each.numreplies) + 1 }
        : each
    return { ...answer, discussions: latestFirst(answer.discussions.map(count)) }
  }

function latestFirst(discussions: Discussion[]): Discussion[] {
  return discussions.toSorted(
    (a, b) => Number(!!b.pinned) - Number(!!a.pinned) || b.timemodified - a.timemodified,
  )
}

/** The authors and last modifiers, each as the first record names them. */
export function listPeople(records: (Post | Discussion)[]): UserLike[] {
  const people = new Map<number, UserLike>()
  const add = (userid?: number, fullname?: string, profileimageurl?: string) => {
    const id = Number(userid)
    if (id && fullname && !people.has(id)) people.set(id, { id, fullname, profileimageurl })
  }
  for (const record of records) {
    add(record.userid, record.userfullname, record.userpictureurl)
    if (!('usermodified' in record)) continue
    add(record.usermodified, record.usermodifiedfullname, record.usermodifiedpictureurl)
  }
  return [...people.values()]
}
