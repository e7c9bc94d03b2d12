/*
 * Registers the forum activity: its services, the stores for waiting posts, its screens and the
 * links it can open.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { discussionState } from './constants'
import { Forum } from './forum'
import { discussionsSchema, ForumOffline, repliesSchema } from './sync/offline'
import { ForumPrefetch } from './prefetch'
import { ForumSync } from './sync/sync'

/** Discussions and their replies, written online or offline. */
export const forum = defineActivity({
  type: 'forum',
  services: {
    $qxaModForum: Forum,
    $qxaModForumOffline: ForumOffline,
    $qxaModForumPrefetchHandler: ForumPrefetch,
    $qxaModForumSync: ForumSync,
  },
  stores: [discussionsSchema, repliesSchema],
  screens: {
    // Imported on demand, so a screen's code loads when it is first opened.
    index: () => import('./screens/index.vue'),
    discussion: () => import('./screens/discussion.vue'),
    newdiscussion: () => import('./screens/new-discussion.vue'),
  },
  links: {
    discussion: {
      pattern: /\/mod\/forum\/discuss\.php.*[&?]d=\d+/,
      // A link ending in discuss.php?d=12 opens discussion 12; cid is left out when the course is
      // unknown, rather than set to undefined.
      open: (_qx, { params, courseId }) => ({
        state: discussionState,
        params: { discussionid: parseInt(params.d, 10), ...(courseId && { cid: courseId }) },
      }),
    },
  },
})
