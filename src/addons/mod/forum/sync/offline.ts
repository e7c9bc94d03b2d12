import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import type { StoredFiles } from '@/core/files/attachments'
import { escapeHTML } from '@/core/text/markup'
import type { PostOptions } from '../wire'

export const qxaModForumOfflineDiscussionsStore = 'qxa_mod_forum_offline_discussions'
export const qxaModForumOfflineRepliesStore = 'qxa_mod_forum_offline_replies'

const sharedIndexes = [
  ...indexesOn('courseid', 'userid', 'timecreated'),
  { name: 'forumAndUser', keyPath: ['forumid', 'userid'] },
]

/** The folder of the attachments of waiting posts, below the site's folder. */
export const filesFolder = 'offlineforum'

export const discussionsSchema: StoreSchema = {
  name: qxaModForumOfflineDiscussionsStore,
  keyPath: ['forumid', 'userid', 'timecreated'],
  indexes: [{ name: 'forumid' }, ...sharedIndexes],
}

export const repliesSchema: StoreSchema = {
  name: qxaModForumOfflineRepliesStore,
  keyPath: ['postid', 'userid'],
  indexes: [
    { name: 'postid' },
    ...sharedIndexes,
    { name: 'discussionAndUser', keyPath: ['discussionid', 'userid'] },
  ],
}

interface Waiting {
  forumid: number
  /** The forum's name, for warnings. */
  name: string
  courseid: number
  userid: number
  subject: string
  message: string
  options: PostOptions<StoredFiles>
  /** Milliseconds. */
  timecreated: number
}

/** An edit keeps its `timecreated`, which is part of its key. */
export interface WaitingDiscussion extends Waiting {
  groupid: number
}

/** A user has at most one waiting reply to each post. */
export interface WaitingReply extends Waiting {
  /** The post that it answers. */
  postid: number
  discussionid: number
}

export type WaitingPost = WaitingDiscussion | WaitingReply

/** The folder of a post's attachments, below the site's. */
export function folderOf(post: WaitingPost): string {
  const name =
    'postid' in post ? `reply_${post.postid}_${post.userid}` : `newdisc_${post.timecreated}`
  return `${filesFolder}/${post.forumid}/${name}`
}

const textsOf = ({ subject, message }: WaitingPost) => [escapeHTML(subject), message]
const filesOf = (post: WaitingPost) => [
  { folder: folderOf(post), files: post.options.attachmentsid },
]

/** Before version 2018 a post had these in place of `options`. */
interface OldFields {
  subscribe?: boolean
  attachments?: StoredFiles
}

/** The post in the current format; the same object if it has that already. */
function upgradePost<P extends WaitingPost>(post: P & OldFields): P {
  if (post.options && !('subscribe' in post) && !('attachments' in post)) return post
  const { subscribe, attachments, ...rest } = post
  const options = {
    ...(subscribe !== undefined && { discussionsubscribe: subscribe }),
    ...(attachments && { attachmentsid: attachments }),
    ...post.options,
  }
  return { ...rest, options } as P
}

export class ForumOffline {
  readonly discussions: WaitingStore<WaitingDiscussion>
  readonly replies: WaitingStore<WaitingReply>

  constructor(qx: Services) {
    const options = { folderOf, upgrade: upgradePost, textsOf, filesOf }
    this.discussions = new WaitingStore<WaitingDiscussion>(qx, discussionsSchema, options)
    this.replies = new WaitingStore<WaitingReply>(qx, repliesSchema, options)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModForumOffline: ForumOffline
  }
}
