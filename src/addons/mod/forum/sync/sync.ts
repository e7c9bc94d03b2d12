import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import type { WaitingStore } from '@/core/background/waiting-store'
import { identifyFiles } from '@/core/components/course/activity/sync/file-identity'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import type { Attachment } from '@/core/files/attachments'
import {
  qxaModForumAutomSyncedEvent,
  qxaModForumComponent,
  qxaModForumManualSyncedEvent,
  qxaModForumSyncTime,
} from '../constants'
import { searchDiscussion, searchReply, type PostVersion } from './find-sent'
import {
  filesFolder,
  folderOf,
  type WaitingDiscussion,
  type WaitingPost,
  type WaitingReply,
} from './offline'
import { allParticipants } from '../wire'

/** One user's new discussions in a forum or, with `discussionid`, their replies in a discussion. */
export interface ForumItem {
  /** 0 in a discussion whose forum is not known. */
  instance: number
  userid: number
  discussionid?: number
}

export function itemOf(post: WaitingPost): ForumItem {
  const item = { instance: post.forumid, userid: post.userid }
  return 'postid' in post ? { ...item, discussionid: post.discussionid } : item
}

/** Sends discussions and replies, at once or when the site can be reached again. */
export class ForumSync extends ActivitySync<ForumItem> {
  override readonly component = qxaModForumComponent
  protected override readonly moduleName = 'forum'
  protected override readonly filesFolder = filesFolder
  override readonly syncInterval = qxaModForumSyncTime

  idOf({ instance, userid, discussionid }: ForumItem): string {
    return discussionid ? `discussion#${discussionid}#${userid}` : `forum#${instance}#${userid}`
  }

  /** Stores warnings under the forum, because a refused reply's discussion has often been deleted. */
  override warningsIdOf({ instance, userid }: ForumItem): string {
    return this.idOf({ instance, userid })
  }

  /** Starts a discussion. Resolves with its id, or with false if it waits. `groupid` is 0 for no group. */
  addNewDiscussion(
    post: WaitingDiscussion,
    files: Attachment[],
    shown?: Shown<WaitingDiscussion>,
  ): Promise<number | false> {
    const { forumid, userid, timecreated } = post
    const replaces = { forumid, userid, timecreated }
    return this.#save(this.#offline.discussions, replaces, post, files, shown)
  }

  /** Replies to a post. Resolves to whether the reply was sent. Without a `forumid` it cannot wait. */
  async replyPost(
    post: WaitingReply,
    files: Attachment[],
    shown?: Shown<WaitingReply>,
  ): Promise<boolean> {
    const { postid, userid } = post
    return !!(await this.#save(this.#offline.replies, { postid, userid }, post, files, shown))
  }

  protected async waitingItems(siteId: string): Promise<ForumItem[]> {
    const { discussions, replies } = this.#offline
    const posts = await Promise.all([discussions.list({}, siteId), replies.list({}, siteId)])
    return posts.flat().map(itemOf)
  }

  protected async work({ instance: forumid, userid, discussionid }: ForumItem, run: SyncRun) {
    const { discussions, replies } = this.#offline
    if (!discussionid) return this.#sendWaiting(run, discussions, { forumid, userid })
    await this.#sendWaiting(run, replies, { discussionid, userid })
    // Invalidates the posts even if nothing waited, so that a discussion opens with its latest posts.
    await this.qx.$qxaModForum
      .invalidateDiscussionPosts(discussionid, run.siteId)
      .catch(ignore('invalidate the posts'))
  }

  protected override async readAgain({ instance, discussionid }: ForumItem, siteId: string) {
    const { $qxaModForum: forums } = this.qx
    if (discussionid) await forums.getDiscussionPosts(discussionid, { siteId })
    else await forums.getDiscussions(instance, 0, { siteId })
  }

  protected announce({ instance, ...item }: ForumItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, forumid: instance, ...item, warnings }
    this.qx.$qxEvents.trigger(qxaModForumAutomSyncedEvent, data)
  }

  protected override announceManual({ instance, userid }: ForumItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, forumid: instance, userid, warnings }
    this.qx.$qxEvents.trigger(qxaModForumManualSyncedEvent, data)
  }

  async #save(
    store: WaitingStore<WaitingPost>,
    replaces: Partial<WaitingPost>,
    post: WaitingPost,
    files: Attachment[],
    shown?: Shown<WaitingPost>,
  ): Promise<number | false> {
    const siteId = this.qx.$qxSite.getId() ?? ''
    const result = await this.sendOrKeep(itemOf(post), {
      store,
      replaces,
      shown,
      creates: true,
      key: this.#keyOf(post),
      waits: post.forumid ? 'if-needed' : 'never',
      send: () => this.#send(store, post, files, siteId),
      async toRecord(copyFiles) {
        const attachmentsid = await copyFiles(folderOf(post), files)
        return files.length ? { ...post, options: { ...post.options, attachmentsid } } : post
      },
    })
    return result.sent && result.answer
  }

  async #sendWaiting(
    run: SyncRun,
    store: WaitingStore<WaitingPost>,
    of: Partial<WaitingPost>,
  ): Promise<void> {
    const { siteId } = run
    await run.send(store, await store.list(of, siteId), {
      send: async (post) => {
        const stored = post.options.attachmentsid
        const files = stored ? await this.files(siteId).restoreAll(folderOf(post), stored) : []
        await this.#send(store, post, files, siteId)
      },
      warning: ({ name }, error) => this.deletedWarning(name, error),
    })
  }

  /** Sends a discussion or reply, and resolves with the id that it has on the site. */
  async #send(
    store: WaitingStore<WaitingPost>,
    post: WaitingPost,
    files: Attachment[],
    siteId: string,
  ) {
    const { $qxaModForum: forums } = this.qx
    const { subject, message, options } = post
    const version: PostVersion = { subject, message, files: await identifyFiles(files) }
    if (!('postid' in post)) version.groupid = post.groupid || allParticipants
    const send = (attachmentsid?: number) => {
      const sent = { subject, message, options: { ...options, attachmentsid } }
      return 'postid' in post
        ? forums.replyPostOnline(post, sent, siteId)
        : forums.addNewDiscussionOnline(post.forumid, sent, post.groupid, siteId)
    }
    const write = {
      key: this.#keyOf(post),
      version,
      ...('postid' in post
        ? searchReply(this.qx, post, siteId)
        : searchDiscussion(this.qx, post, siteId)),
      prepare: async () =>
        files.length ? this.files(siteId).upload(files, post.forumid) : undefined,
      send,
      isWaiting: async () => !!(await store.reread(post, siteId)),
    }
    const id = await this.sendOnce(write, siteId)
    // Makes the discussion readable offline. Not awaited: the list would show it as sent and as waiting.
    if (!('postid' in post))
      forums.getDiscussionPosts(id, { siteId }).catch(ignore('read the discussion back'))
    return id
  }

  #keyOf(post: WaitingPost): string {
    return `${this.idOf(itemOf(post))}#${'postid' in post ? post.postid : post.timecreated}`
  }

  get #offline() {
    return this.qx.$qxaModForumOffline
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModForumSync: ForumSync
  }
}
