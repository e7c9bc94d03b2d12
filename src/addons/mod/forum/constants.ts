export const qxaModForumComponent = 'qxaModForum'
export const qxaModForumDiscPerPage = 10
export const qxaModForumSyncTime = 300000

export const discussionState = 'site.mod_forum-discussion'
export const newDiscussionState = 'site.mod_forum-newdiscussion'

/** The parameters of a discussion's screen. A link gives only `discussionid`, and perhaps the course. */
export interface DiscussionParams {
  discussionid: number
  cid?: number
  forumid?: number
  cmid?: number
  trackposts?: boolean
  locked?: boolean
}

export interface NewDiscussionParams {
  cid: number
  forumid: number
  cmid: number
  /** Names the waiting discussion to edit. */
  timecreated?: number
}

/** The user's own post was sent, stored or discarded. */
export const qxaModForumNewDiscussionEvent = 'qxa-mod_forum_new_discussion'
export const qxaModForumReplyDiscussionEvent = 'qxa-mod_forum_reply_discussion'
/** Waiting posts were sent or given up: by the periodic task, or by a screen. */
export const qxaModForumAutomSyncedEvent = 'qxa-mod_forum_autom_synced'
export const qxaModForumManualSyncedEvent = 'qxa-mod_forum_manual_synced'

/** The site has marked a discussion's posts as read. */
export const qxaModForumDiscussionReadEvent = 'qxa-mod_forum_discussion_read'

export interface PostEvent {
  forumid?: number
  cmid?: number
  discussionid?: number
}

interface SyncedEvent {
  siteid: string
  forumid: number
  userid: number
  warnings: string[]
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModForumNewDiscussionEvent]: PostEvent
    [qxaModForumReplyDiscussionEvent]: PostEvent
    [qxaModForumAutomSyncedEvent]: SyncedEvent & { discussionid?: number }
    [qxaModForumManualSyncedEvent]: SyncedEvent
    [qxaModForumDiscussionReadEvent]: { discussionid: number }
  }
}
