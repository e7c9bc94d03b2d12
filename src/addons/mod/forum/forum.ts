/*
 * Reads forums, discussions and posts from the site, writes new ones, and keeps the cached answers
 * in step with both. Reads go through the base class under the keys in `cacheKeys`, and the
 * invalidating methods must use the same keys. A write first builds the post as the site is
 * expected to list it, then hands over `amends`, which puts it into the cached answers once the
 * site has given it an id. This way a screen can show a new post before the site lists it. Authors
 * found in discussions and posts are stored on the side, and a failure there does not affect the
 * read.
 */
import { ignore } from '@/kernel/log'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { withTimes } from '@/core/filepool/ids'
import { siteTime } from '@/core/sites/time'
import { escapeHTML } from '@/core/text/markup'
import { confirmWrite } from '@/core/util/failures'
import { objectToArrayOfObjects } from '@/core/util/records'
import {
  qxaModForumComponent,
  qxaModForumDiscPerPage,
  qxaModForumDiscussionReadEvent,
} from './constants'
import { listPeople, withDiscussion, withReply, withReplyTo } from './posts'
import type { WaitingReply } from './sync/offline'
import {
  allParticipants,
  type CanAdd,
  type Discussion,
  type ForumRecord,
  type Post,
  type PostOptions,
} from './wire'

const cacheKeys = {
  // With an empty id this is the common beginning of the keys of all lists, which
  // `logDiscussionView` uses to invalidate them together.
  discussions: (forumId: number | '') => `qxaModForum:discussions:${forumId}`,
  posts: (discussionId: number) => `qxaModForum:discussion:${discussionId}`,
  // The closing colon ends the forum's id, so that invalidating by prefix for forum 1 (`...:1:`)
  // leaves forum 12 (`...:12:`) alone. The group's id is added behind it.
  canAdd: (forumId: number) => `qxaModForum:canadddiscussion:${forumId}:`,
}

interface NewPost {
  subject: string
  message: string
  options: PostOptions
}

/** Talks to the site about forums. Screens post through `$qxaModForumSync`, which can wait. */
export class Forum extends ActivityService<ForumRecord> {
  readonly component = qxaModForumComponent
  protected override readonly needs = [
    'mod_forum_get_forums_by_courses',
    'mod_forum_get_forum_discussions_paginated',
    'mod_forum_get_forum_discussion_posts',
  ]

  isCreateDiscussionEnabled(siteId?: string): Promise<boolean> {
    const groups = ['core_group_get_activity_groupmode', 'core_group_get_activity_allowed_groups']
    return this.offers([...groups, 'mod_forum_add_discussion'], siteId)
  }

  isReplyPostEnabled(siteId?: string): Promise<boolean> {
    return this.offers(['mod_forum_add_discussion_post'], siteId)
  }

  isCanAddDiscussionAvailable(siteId?: string): Promise<boolean> {
    return this.offers(['mod_forum_can_add_discussion'], siteId)
  }

  async canAddAttachments(siteId?: string): Promise<boolean> {
    return (await this.site(siteId)).isVersionGreaterEqualThan('3.1')
  }

  /** Whether the site can post to all participants of a forum that has groups. */
  async isAllParticipantsFixed(siteId?: string): Promise<boolean> {
    return (await this.site(siteId)).isVersionGreaterEqualThan(['3.1.5', '3.2.2'])
  }

  getCourseForums(courseId: number, how?: Reading): Promise<ForumRecord[]> {
    const data = { courseids: [courseId] }
    const key = this.listKeyOf(courseId)
    return this.read('mod_forum_get_forums_by_courses', data, key, how)
  }

  getForum(courseId: number, moduleId: number, how?: Reading): Promise<ForumRecord> {
    return this.find(courseId, 'cmid', moduleId, how)
  }

  getForumById(courseId: number, forumId: number, how?: Reading): Promise<ForumRecord> {
    return this.find(courseId, 'id', forumId, how)
  }

  /** One page of discussions, counted from 0: pinned ones first, then those with the latest posts. */
  async getDiscussions(forumid: number, page = 0, how?: Reading) {
    const order = { sortby: 'timemodified', sortdirection: 'DESC' }
    const data = { forumid, ...order, page, perpage: qxaModForumDiscPerPage }
    // All pages of a forum share this key, so invalidating it once covers each of them.
    const key = cacheKeys.discussions(forumid)
    const method = 'mod_forum_get_forum_discussions_paginated'
    const discussions = await this.readMember(method, 'discussions', data, key, how)
    this.#storePeople(discussions, how)
    // A full page is taken to mean that more may follow. With exactly 20 discussions, the second
    // page still says so, and the third comes back empty and ends the list.
    return { discussions, canLoadMore: discussions.length >= qxaModForumDiscPerPage }
  }

  /** The first `numPages` pages. Never rejects: it stops at a page that fails, and sets `error`. */
  async getDiscussionsInPages(forumId: number, numPages = Infinity, how?: Reading) {
    const discussions: Discussion[] = []
    for (let page = 0; page < numPages; page++) {
      const answer = await this.getDiscussions(forumId, page, how).catch(ignore('read a page'))
      // The pages read so far are still returned, so a caller that needs the whole list has to
      // look at `error`.
      if (!answer) return { discussions, error: true }
      discussions.push(...answer.discussions)
      if (!answer.canLoadMore) break
    }
    return { discussions, error: false }
  }

  async getDiscussionPosts(discussionid: number, how?: Reading): Promise<Post[]> {
    const [data, key] = [{ discussionid }, cacheKeys.posts(discussionid)]
    const method = 'mod_forum_get_forum_discussion_posts'
    const posts = await this.readMember(method, 'posts', data, key, how)
    this.#storePeople(posts, how)
    // An attachment without a time of its own takes that of its post. Otherwise a replaced file
    // could not be told from the old one.
    return posts.map((post) => ({
      ...post,
      attachments: withTimes(post.attachments, post.modified),
    }))
  }

  async canAddDiscussion(forumid: number, groupid: number, how?: Reading): Promise<CanAdd> {
    const key = cacheKeys.canAdd(forumid) + groupid
    const method = 'mod_forum_can_add_discussion'
    const answer = await this.read(method, { forumid, groupid }, key, how)
    // The defaults apply where the site's answer lacks these members; what it does say wins, as it
    // is spread last.
    return { canpindiscussions: false, cancreateattachment: true, ...answer }
  }

  canAddDiscussionToAll(forumId: number, how?: Reading): Promise<CanAdd> {
    return this.canAddDiscussion(forumId, allParticipants, how)
  }

  /** Starts a discussion, and resolves with its id. Without a group the site chooses one. */
  async addNewDiscussionOnline(forumid: number, post: NewPost, groupid?: number, siteId?: string) {
    // A `groupid` of 0 or undefined is left out of the request altogether, since spreading such a
    // value adds nothing.
    const data = { forumid, ...toParams(post), ...(groupid && { groupid }) }
    // Built before the request, so that `amends` has all it needs at hand when the answer comes.
    const written = await this.#foresee(post, siteId)
    // Maps the key of a cached answer to the change it needs. An answer without an id changes
    // nothing, as there is then no discussion to list.
    const amends = ({ discussionid: discussion }: { discussionid?: number }) =>
      !discussion
        ? {}
        : {
            [cacheKeys.discussions(forumid)]: withDiscussion({
              ...written,
              discussion,
              parent: 0,
              timemodified: written.created,
              numreplies: 0,
              numunread: 0,
              groupid: groupid ?? allParticipants,
              pinned: post.options.discussionpinned,
            }),
          }
    const answer = await this.write('mod_forum_add_discussion', data, siteId, { amends })
    return confirmWrite(answer, 'discussionid')
  }

  /** Replies to the post `postid` of a discussion, and resolves with the reply's id. */
  async replyPostOnline(
    { postid, discussionid, forumid }: Pick<WaitingReply, 'postid' | 'discussionid' | 'forumid'>,
    post: NewPost,
    siteId?: string,
  ) {
    // Only `postid` goes to the site. The ids of the discussion and the forum just select the
    // cached answers to amend.
    const data = { postid, ...toParams(post) }
    const written = await this.#foresee(post, siteId)
    // A reply touches two cached answers: the posts of its discussion, where it is added below
    // `postid`, and the forum's list, where its discussion has a new reply of that time.
    const amends = ({ postid: id }: { postid?: number }) =>
      !id
        ? {}
        : {
            [cacheKeys.posts(discussionid)]: withReply({
              ...written,
              id,
              discussion: discussionid,
              parent: postid,
              postread: true,
            }),
            [cacheKeys.discussions(forumid)]: withReplyTo(discussionid, written.created),
          }
    const answer = await this.write('mod_forum_add_discussion_post', data, siteId, { amends })
    return confirmWrite(answer, 'postid')
  }

  async logView(forumid: number): Promise<void> {
    await this.report('mod_forum_view_forum', { forumid })
  }

  /** Reports a view. The site then marks all posts as read, which changes some if `hasUnread`. */
  async logDiscussionView(discussionid: number, hasUnread: boolean): Promise<void> {
    // Comes first, since the steps below hold only once the site has taken the report: if it
    // fails, no event is sent and the cached answers stay. They also stay if nothing was unread,
    // because then they are still right.
    await this.report('mod_forum_view_forum_discussion', { discussionid })
    if (!hasUnread) return
    this.qx.$qxEvents.trigger(qxaModForumDiscussionReadEvent, { discussionid })
    await this.invalidateDiscussionPosts(discussionid)
    // The forum's list counts the unread posts. All lists, since after a link the forum's id is unknown.
    await this.invalidatePrefix(cacheKeys.discussions(''))
  }

  invalidateForumData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  invalidateDiscussionsList(forumId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeys.discussions(forumId)], siteId)
  }

  invalidateDiscussionPosts(discussionId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeys.posts(discussionId)], siteId)
  }

  invalidateCanAddDiscussion(forumId: number, siteId?: string): Promise<void> {
    // The prefix covers the answers for all groups of the forum, including the one for all
    // participants.
    return this.invalidatePrefix(cacheKeys.canAdd(forumId), siteId)
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    // The caller knows the module's id, while the keys are made with the forum's own.
    const { id } = await this.getForum(courseId, moduleId, { siteId })
    // The list serves only to find out whose posts to invalidate, so a cached one of any age will
    // do. It has to be read before its own key is invalidated below.
    const listed = await this.getDiscussionsInPages(id, Infinity, { siteId, cache: 'any-age' })
    const posts = listed.discussions.map(({ discussion }) => cacheKeys.posts(discussion))
    await Promise.all([
      this.invalidate([this.listKeyOf(courseId), cacheKeys.discussions(id), ...posts], siteId),
      this.invalidateCanAddDiscussion(id, siteId),
    ])
  }

  protected list(courseId: number, how?: Reading) {
    return this.getCourseForums(courseId, how)
  }

  /** The post as the site will list it, to show it at once. Its attachments have no URLs yet. */
  async #foresee({ subject, message }: NewPost, siteId?: string) {
    const site = await this.site(siteId)
    return {
      userid: site.getUserId(),
      userfullname: site.getInfo()?.fullname,
      userpictureurl: site.getInfo()?.userpictureurl,
      created: siteTime(this.qx, site),
      subject: escapeHTML(subject),
      message,
      canreply: true,
    }
  }

  #storePeople(records: (Discussion | Post)[], how?: Reading) {
    // Not awaited, so a read neither waits for the authors to be stored nor fails because of them.
    this.qx.$qxUser.storeUsers(listPeople(records), how?.siteId).catch(ignore('store the authors'))
  }
}

function toParams({ subject, message, options }: NewPost) {
  const listed = objectToArrayOfObjects(options, 'name', 'value')
  // Turns `{ a: false, b: undefined }` into the single entry `{ name: 'a', value: false }`:
  // options that are not set are dropped, while false and 0 are sent.
  return { subject, message, options: listed.filter(({ value }) => value !== undefined) }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModForum: Forum
  }
}
