/*
 * Assembles the assignment activity from its services, offline stores and screens, and ties
 * plug-in types to their handlers and components. `defineActivity` receives the whole description,
 * with `registerPlugins` as its `configure` function. Two tables drive that function, and it
 * registers handlers by service name, so the tables and the `services` keys must agree. Screens
 * and plug-in components are dynamic imports, which keeps their code out of the first load.
 */
import { defineAsyncComponent, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import { defineActivity } from '@/core/components/course/activity/define'
import { Assign } from './assign'
import { FeedbackCommentsHandler } from './feedback/comments'
import { FeedbackDelegate } from './feedback/delegate'
import { FeedbackFilesHandler } from './feedback/files'
import { AssignOffline, gradesSchema, submissionsSchema } from './sync/offline'
import { AssignPrefetch } from './prefetch'
import { SubmissionCommentsHandler } from './submission/comments'
import { SubmissionDelegate } from './submission/delegate'
import { FileHandler } from './submission/file'
import { OnlineTextHandler } from './submission/onlinetext'
import { AssignSync } from './sync/sync'

/**
 * Each row holds the plug-in type, the base of the service name, and the loader. With `$` before
 * it and `Handler` after it, the base must be a key of `services`: 'qxaModAssignSubmissionFile'
 * leads to `$qxaModAssignSubmissionFileHandler`.
 */
const submissionPlugins = [
  [
    'comments',
    'qxaModAssignSubmissionComments',
    () => import('./submission/SubmissionComments.vue'),
  ],
  ['file', 'qxaModAssignSubmissionFile', () => import('./submission/SubmissionFiles.vue')],
  ['onlinetext', 'qxaModAssignSubmissionOnlinetext', () => import('./submission/OnlineText.vue')],
] as const

/**
 * Here 'editpdf' and 'file' share a component and a handler class, yet each has a service of its
 * own.
 */
const feedbackPlugins = [
  ['comments', 'qxaModAssignFeedbackComments', () => import('./feedback/FeedbackComments.vue')],
  ['editpdf', 'qxaModAssignFeedbackEditpdf', () => import('./ui/PlainPlugin.vue')],
  ['file', 'qxaModAssignFeedbackFile', () => import('./ui/PlainPlugin.vue')],
] as const

function registerPlugins(qx: Services) {
  const { $qxaModAssignSubmissionDelegate: submission, $qxaModAssignFeedbackDelegate: feedback } =
    qx
  for (const [type, addon, load] of submissionPlugins) {
    submission.registerHandler(addon, type, `$${addon}Handler`)
    submission.components.set(
      `qxa-mod-assign-submission-${type}`,
      defineAsyncComponent<Component>(load),
    )
  }
  for (const [type, addon, load] of feedbackPlugins) {
    feedback.registerHandler(addon, type, `$${addon}Handler`)
    // `FeedbackFilesHandler.getDirectiveName` builds this same string, such as
    // 'qxa-mod-assign-feedback-editpdf'. If only one of the two changes, the lookup in
    // `components` finds nothing.
    feedback.components.set(
      `qxa-mod-assign-feedback-${type}`,
      defineAsyncComponent<Component>(load),
    )
  }
}

/** Students hand in files and texts, and teachers grade them; both also offline. */
export const assign = defineActivity({
  type: 'assign',
  services: {
    $qxaModAssign: Assign,
    $qxaModAssignOffline: AssignOffline,
    $qxaModAssignPrefetchHandler: AssignPrefetch,
    $qxaModAssignSync: AssignSync,
    $qxaModAssignSubmissionDelegate: SubmissionDelegate,
    $qxaModAssignSubmissionCommentsHandler: SubmissionCommentsHandler,
    $qxaModAssignSubmissionFileHandler: FileHandler,
    $qxaModAssignSubmissionOnlinetextHandler: OnlineTextHandler,
    $qxaModAssignFeedbackDelegate: FeedbackDelegate,
    $qxaModAssignFeedbackCommentsHandler: FeedbackCommentsHandler,
    $qxaModAssignFeedbackEditpdfHandler: FeedbackFilesHandler,
    $qxaModAssignFeedbackFileHandler: FeedbackFilesHandler,
  },
  stores: [submissionsSchema, gradesSchema],
  screens: {
    index: () => import('./screens/index.vue'),
    description: () => import('./screens/description.vue'),
    'submission-list': () => import('./screens/submission-list.vue'),
    submission: () => import('./screens/submission-review.vue'),
    'submission-edit': () => import('./screens/submission-edit.vue'),
    'feedback-edit': () => import('./screens/feedback-edit.vue'),
  },
  configure: registerPlugins,
})
