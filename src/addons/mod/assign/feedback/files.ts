/*
 * Feedback plug-ins are shown by a component named after their type, and their files come from the
 * plug-in alone, whatever the assignment or status.
 */
import { getSubmissionPluginAttachments } from '../plugins/plugins'
import type { Assignment, Plugin, SubmissionStatus } from '../wire'
import type { FeedbackHandler } from './delegate'

/** Feedback that is only files, such as annotated PDFs. */
export class FeedbackFilesHandler implements FeedbackHandler {
  getDirectiveName = ({ type }: Plugin) => `qxa-mod-assign-feedback-${type}`

  getPluginFiles(_assign: Assignment, _status: SubmissionStatus, plugin: Plugin) {
    return getSubmissionPluginAttachments(plugin)
  }
}
