/*
 * Downloads a forum for offline use and tells when such a download is outdated. A download reads
 * the forum, notes its revision and time, then reads the posts of the first pages of discussions;
 * from those it derives the files, people and groups to fetch. Forum and posts are looked up
 * through the forum service for the site of the given place.
 */
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import { offersUpdateCheck } from '@/core/components/course/prefetch/update-check'
import type { Place } from '@/core/components/course/types'
import { getTimemodifiedFromFileList } from '@/core/filepool/ids'
import { extractDownloadableFilesFromHtmlAsFakeFileObjects } from '@/core/util/html'
import { qxaModForumComponent } from './constants'
import { readPostingOptions } from './groups'
import type { ForumRecord, Post } from './wire'

/**
 * Discussions beyond these pages are not downloaded, nor are their files.
 */
const downloadedPages = 2

export class ForumPrefetch extends ActivityPrefetch {
  override readonly component = qxaModForumComponent
  /**
   * Anchored at both ends: "introfiles" and "discussions" match, but "discussionsread" does not.
   */
  override readonly updatesNames = /^(configuration|.*files|discussions)$/

  protected get service() {
    return this.qx.$qxaModForum
  }

  async getFiles(at: Place) {
    const forum = await this.#getForum(at)
    const posts = await this.#getPosts(at, forum)
    return this.#listFiles(at, forum, posts)
  }

  override async getRevision(at: Place): Promise<string> {
    const forum = await this.#getForum(at)
    // The count of discussions alone would miss an edited description, so the intro's digest goes
    // in as well.
    return this.withIntroDigest(String(forum.numdiscussions), forum)
  }

  override async getTimemodified(at: Place): Promise<number> {
    const forum = await this.#getForum(at)
    const siteId = at.site.getId()
    // Reads page 0 only. Below, a missing or unreadable time counts as 0, since a single NaN would
    // make the whole maximum NaN.
    const { discussions } = await this.service.getDiscussions(forum.id, 0, { siteId })
    return Math.max(
      forum.timemodified ?? 0,
      getTimemodifiedFromFileList(this.getIntroFilesFromInstance(at.module, forum)),
      // Not only the first: a pinned discussion may stand before the latest one.
      ...discussions.map(({ timemodified }) => Number(timemodified) || 0),
    )
  }

  override async invalidateModule(at: Place): Promise<void> {
    const siteId = at.site.getId()
    if (!offersUpdateCheck(at.site)) {
      // Needs the forum's id, so the forum is read here, before its own data is invalidated below.
      await this.service.invalidateDiscussionsList((await this.#getForum(at)).id, siteId)
    }
    await this.service.invalidateForumData(at.courseId, siteId)
  }

  protected async fetch(at: Place) {
    const forum = await this.#getForum(at)
    // Read before the posts: one that is added meanwhile must make the download outdated.
    const version = {
      revision: await this.getRevision(at),
      timemod: await this.getTimemodified(at),
    }
    const posts = await this.#getPosts(at, forum)
    const authors = posts.map(({ userid, userpictureurl }) => ({ userid, picture: userpictureurl }))
    // These run side by side once the posts are known, and a rejection in one of them fails the
    // download.
    await Promise.all([
      this.queueFiles(at, this.#listFiles(at, forum, posts)),
      this.fetchPeople(at, authors),
      this.#fetchGroups(at, forum),
    ])
    return version
  }

  async #getPosts({ site }: Place, forum: ForumRecord): Promise<Post[]> {
    const how = { siteId: site.getId() }
    const listed = await this.service.getDiscussionsInPages(forum.id, downloadedPages, how)
    // A failed list fails the download, whereas a single discussion that cannot be read, below,
    // merely adds no posts.
    if (listed.error) return Promise.reject()
    const reads = listed.discussions.map(({ discussion }) =>
      this.service.getDiscussionPosts(discussion, how).catch(ignore('read a discussion', () => [])),
    )
    return (await Promise.all(reads)).flat()
  }

  #listFiles({ module }: Place, forum: ForumRecord, posts: Post[]) {
    // Posts may come without attachments; the default keeps undefined out of the list.
    const attached = posts.flatMap(({ attachments = [] }) => attachments)
    const shown = posts.flatMap(({ message }) =>
      extractDownloadableFilesFromHtmlAsFakeFileObjects(message),
    )
    return [...this.getIntroFilesFromInstance(module, forum), ...attached, ...shown]
  }

  /** Reads what the form needs if the user may start a discussion, and otherwise only the groups' names. */
  async #fetchGroups({ courseId, site }: Place, { id, cmid, cancreatediscussions }: ForumRecord) {
    const siteId = site.getId()
    if (cancreatediscussions && (await this.service.isCreateDiscussionEnabled(siteId))) {
      // The result is dropped: the call is made for the answers it leaves in the cache.
      await readPostingOptions(this.qx, { forumid: id, cmid, cid: courseId, siteId })
    } else {
      await this.qx.$qxGroups.getActivityAllowedGroupsIfEnabled(cmid, undefined, siteId)
    }
  }

  #getForum({ module, courseId, site }: Place) {
    return this.service.getForum(courseId, module.id, { siteId: site.getId() })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModForumPrefetchHandler: ForumPrefetch
  }
}
