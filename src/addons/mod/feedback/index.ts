/*
 * Gathers the services, offline store, screens and links of the feedback activity into one
 * definition, so that they are declared in a single place under the type `feedback`.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Feedback } from './feedback'
import { FeedbackHelper } from './helper'
import { links } from './links'
import { FeedbackOffline, responsesSchema } from './sync/offline'
import { FeedbackPrefetch } from './prefetch'
import { FeedbackSync } from './sync/sync'

/** A form of several pages, answered online or offline, and the reports on its responses. */
export const feedback = defineActivity({
  type: 'feedback',
  services: {
    $qxaModFeedback: Feedback,
    $qxaModFeedbackHelper: FeedbackHelper,
    $qxaModFeedbackOffline: FeedbackOffline,
    $qxaModFeedbackPrefetchHandler: FeedbackPrefetch,
    $qxaModFeedbackSync: FeedbackSync,
  },
  stores: [responsesSchema],
  screens: {
    // Each screen is a function around a dynamic import, so its code loads when the function is
    // called, not along with this definition.
    index: () => import('./screens/index.vue'),
    form: () => import('./screens/form.vue'),
    respondents: () => import('./screens/respondents.vue'),
    nonrespondents: () => import('./screens/non-respondents.vue'),
    attempt: () => import('./screens/attempt.vue'),
  },
  links,
})
