import type { SiteFile } from '../../../core/sites/wire.ts'

/** The `groupid` of a discussion that belongs to no group. */
export const allParticipants = -1

export interface ForumRecord {
  id: number
  cmid: number
  name: string
  intro?: string
  introfiles?: SiteFile[]
  /** "single" has one discussion, "news" holds a course's announcements. */
  type: string
  /** Whether the site tracks which posts the user has read. Older sites do not say. */
  istracked?: boolean
  cancreatediscussions?: boolean
  numdiscussions: number
  /** Seconds. */
  timemodified?: number
  maxattachments?: number
  /** Per attachment; 0 for no limit. */
  maxbytes?: number
}

/** What a post and a discussion, which stands for its first post, have in common. */
interface Written {
  discussion: number
  /** 0 for the first post. */
  parent: number
  userid: number
  userfullname?: string
  userpictureurl?: string
  /** Seconds. */
  created: number
  subject: string
  message: string
  canreply: boolean
}

export interface Discussion extends Written {
  usermodified?: number
  usermodifiedfullname?: string
  usermodifiedpictureurl?: string
  /** Seconds; the time of the latest post. */
  timemodified: number
  numreplies: number | string
  numunread: number
  groupid: number
  pinned?: boolean
  locked?: boolean
}

export interface Post extends Written {
  id: number
  /** Seconds. */
  modified?: number
  attachments?: SiteFile[]
  postread: boolean
}

export interface CanAdd {
  status: boolean
  canpindiscussions: boolean
  cancreateattachment: boolean
}

/** `Files` names a post's attachments: by a draft area's id for the site, by `StoredFiles` while it waits. */
export interface PostOptions<Files = number> {
  discussionsubscribe?: boolean
  discussionpinned?: true
  attachmentsid?: Files
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_forum_get_forums_by_courses: ForumRecord[]
    mod_forum_get_forum_discussions_paginated: { discussions: Discussion[] }
    mod_forum_get_forum_discussion_posts: { posts: Post[] }
    mod_forum_can_add_discussion: Pick<CanAdd, 'status'> & Partial<CanAdd>
    mod_forum_add_discussion: { discussionid?: number }
    mod_forum_add_discussion_post: { postid?: number }
    mod_forum_view_forum: { status: boolean }
    mod_forum_view_forum_discussion: { status: boolean }
  }
}
