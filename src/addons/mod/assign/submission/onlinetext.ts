/*
 * Handles the part of a submission that is typed as text, from the edit form to the data that is
 * sent. A text that waits on the device goes before the one of the site, both for showing it and
 * for telling whether it has changed. Saving puts an editor object into the plug-in data, and a
 * sync passes on the one it finds in the waiting record.
 */
import type { Services } from '@/kernel/services'
import { formatHtmlLines } from '@/core/text/markup'
import type { WaitingSubmission } from '../sync/offline'
import {
  getSubmissionPluginAttachments,
  getSubmissionPluginText,
  isSameText,
  withPlaceholders,
  type EditorData,
  type InputData,
  type PluginData,
  type ShownSubmission,
} from '../plugins/plugins'
import type { Assignment, Plugin, Submission } from '../wire'
import type { SubmissionHandler } from './delegate'
import { getUploadSize } from './sizes'

export const textField = 'onlinetext_editor_text'

const editorOf = (data?: PluginData) => data?.onlinetext_editor as EditorData | undefined

/** A text written in the editor. */
export class OnlineTextHandler implements SubmissionHandler {
  constructor(private readonly qx: Services) {}

  /**
   * The delegate asks this only for a submission that is neither new nor reopened, so a first text
   * can still be written from a cached answer.
   */
  canEditOffline = () => false
  getDirectiveName = () => 'qxa-mod-assign-submission-onlinetext'

  isEnabledForEdit(): boolean {
    const { $qxSite: site } = this.qx
    return !!(site.isVersionGreaterEqualThan('3.1.1') || site.checkIfAppUsesLocalMobile())
  }

  /** The text that waits on the device, or else that of the site. It may hold placeholders. */
  async getText(
    assign: Assignment,
    { userid }: Partial<Submission>,
    plugin: Plugin,
  ): Promise<string> {
    const waiting = await this.qx.$qxaModAssignOffline.getSubmission(assign.id, userid)
    return editorOf(waiting?.plugindata)?.text ?? getSubmissionPluginText(plugin, true)
  }

  getPluginFiles(_assign: Assignment, _submission: ShownSubmission, plugin: Plugin) {
    return getSubmissionPluginAttachments(plugin)
  }

  async hasDataChanged(
    assign: Assignment,
    submission: ShownSubmission,
    plugin: Plugin,
    input: InputData,
  ) {
    const typed = input[textField]
    // Without a string in the form there is nothing to compare, so an editor that has not loaded
    // counts as unchanged.
    return (
      typeof typed === 'string' &&
      !isSameText(plugin, typed, await this.getText(assign, submission, plugin))
    )
  }

  getSizeForEdit(_assign: Assignment, _submission: ShownSubmission, plugin: Plugin): number {
    return getSubmissionPluginText(plugin, true).length
  }

  async prepareSubmissionData(
    assign: Assignment,
    submission: ShownSubmission,
    plugin: Plugin,
    input: InputData,
    pluginData: PluginData,
  ) {
    const typed = input[textField]
    // An editor that has not loaded would be saved as "no text".
    if (typeof typed !== 'string') return Promise.reject()
    const text = withPlaceholders(plugin, typed)
    const given = await this.getText(assign, submission, plugin)
    // Only a changed text from the plain editor goes through formatHtmlLines. One that still
    // matches what the form was given is kept as it is, whichever editor is on.
    const isHtml =
      (await this.qx.$qxUtil.isRichTextEditorEnabled()) || isSameText(plugin, typed, given)
    pluginData.onlinetext_editor = {
      text: isHtml ? text : formatHtmlLines(text, given),
      format: 1,
      itemid: 0,
    }
  }

  prepareSyncData(
    _assign: Assignment,
    _submission: ShownSubmission,
    _plugin: Plugin,
    waiting: WaitingSubmission,
    pluginData: PluginData,
  ) {
    // The text was formatted when it was saved, so it is passed on untouched. Without one the key
    // stays absent.
    const editor = editorOf(waiting.plugindata)
    if (editor) pluginData.onlinetext_editor = editor
  }

  async getSizeForCopy(_assign: Assignment, plugin: Plugin): Promise<number> {
    const filesSize = await getUploadSize(this.qx, getSubmissionPluginAttachments(plugin))
    return getSubmissionPluginText(plugin, true).length + filesSize
  }

  async copySubmissionData(
    assign: Assignment,
    plugin: Plugin,
    pluginData: PluginData,
    siteId: string,
  ) {
    const files = getSubmissionPluginAttachments(plugin)
    // Stays 0 without files, and then nothing is uploaded.
    const itemid =
      files.length && (await this.qx.$qxaModAssignSync.files(siteId).upload(files, assign.id))
    const text = withPlaceholders(plugin, getSubmissionPluginText(plugin, true))
    pluginData.onlinetext_editor = { text, format: 1, itemid }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignSubmissionOnlinetextHandler: OnlineTextHandler
  }
}
