/*
 * Hooks the comments on a submission into the submission plug-ins: it names the directive that
 * shows them and downloads them ahead of time. It adds no data to a save.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { ShownSubmission } from '../plugins/plugins'
import type { Assignment, Plugin } from '../wire'
import type { SubmissionHandler } from './delegate'

export const commentsComponent = 'assignsubmission_comments'
export const commentsArea = 'submission_comments'

/** The comments on a submission. They are only read, and so never stand in the way of editing. */
export class SubmissionCommentsHandler implements SubmissionHandler {
  constructor(private readonly qx: Services) {}

  isEnabled = () => this.qx.$qxComments.isPluginEnabled()
  isEnabledForEdit = () => true
  canEditOffline = () => true
  /**
   * Yields false while editing, so the edit form gets no directive.
   */
  getDirectiveName = (_plugin: Plugin, edit: boolean) =>
    !edit && 'qxa-mod-assign-submission-comments'

  async prefetch(
    { cmid }: Assignment,
    { id = 0 }: ShownSubmission,
    _plugin: Plugin,
    siteId: string,
  ) {
    // A failed download is swallowed, so it does not make the prefetch reject.
    await this.qx.$qxComments
      .getComments('module', cmid, commentsComponent, id, commentsArea, 0, siteId)
      .catch(ignore('download the comments'))
  }
}
