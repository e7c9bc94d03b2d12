/*
 * Supplies the comment shown to a grader, tells whether it was changed and adds it to the data
 * sent with a grade. Text comes from three places in a fixed order: a draft held in memory, a
 * grade waiting offline, and the plug-in data from the site. An edit passes through
 * `getFeedbackDataToDraft` and `saveDraft`, and `prepareFeedbackData` later picks it up.
 */
import type { Services } from '@/kernel/services'
import { formatHtmlLines } from '@/core/text/markup'
import {
  getSubmissionPluginText,
  isSameText,
  withPlaceholders,
  type EditorData,
  type InputData,
  type PluginData,
} from '../plugins/plugins'
import type { Assignment, Plugin } from '../wire'
import type { FeedbackHandler } from './delegate'

/** The editor's field, and the key of its data. */
export const commentsField = 'assignfeedbackcomments_editor'

/**
 * The grader's comment. The one of a waiting grade never becomes a draft: the draft would still be there
 * after a synchronisation has sent the grade, and later overwrite newer comments.
 */
export class FeedbackCommentsHandler implements FeedbackHandler {
  readonly #drafts = new Map<string, EditorData>()

  constructor(private readonly qx: Services) {}

  isEnabledForEdit = () => true
  getDirectiveName = () => 'qxa-mod-assign-feedback-comments'

  /** The draft, or else the comment that waits, or else the site's. It may hold placeholders. */
  async getContents(assignId: number, userId: number, plugin: Plugin) {
    const unsent = this.getDraft(assignId, userId) ?? (await this.#getWaiting(assignId, userId))
    // `??` lets an empty text through, so a comment that the grader has cleared does not bring
    // back the site's.
    return { text: unsent?.text ?? getSubmissionPluginText(plugin, true), isSent: !unsent }
  }

  async hasDataChanged({ id }: Assignment, plugin: Plugin, input: InputData, userId: number) {
    const given = input[commentsField] as string | EditorData | undefined
    if (given === undefined) return false
    // A string comes from the edit form and is compared with what the form started from, drafts
    // included.
    if (typeof given === 'string')
      return !isSameText(plugin, given, (await this.getContents(id, userId, plugin)).text)
    // An object is data prepared for sending, possibly the draft itself. It is compared with the
    // waiting or the site's comment, since a comparison with the draft would find no change.
    const saved = (await this.#getWaiting(id, userId))?.text ?? getSubmissionPluginText(plugin)
    return !isSameText(plugin, given.text, saved)
  }

  getFeedbackDataToDraft(plugin: Plugin, input: InputData): EditorData | undefined {
    const typed = input[commentsField]
    return typeof typed === 'string'
      ? { text: withPlaceholders(plugin, typed), format: 1 }
      : undefined
  }

  getDraft(assignId: number, userId: number, siteId?: string): EditorData | undefined {
    return this.#drafts.get(this.#idOf(assignId, userId, siteId))
  }

  /**
   * Must stay synchronous: `hasFeedbackDataChanged` compares the result with `false`, and a
   * promise would count as a possible draft.
   */
  hasDraftData(assignId: number, userId: number, siteId?: string): boolean {
    return !!this.getDraft(assignId, userId, siteId)
  }

  saveDraft(assignId: number, userId: number, draft?: EditorData, siteId?: string) {
    if (draft) this.#drafts.set(this.#idOf(assignId, userId, siteId), draft)
  }

  discardDraft(assignId: number, userId: number, siteId?: string) {
    this.#drafts.delete(this.#idOf(assignId, userId, siteId))
  }

  async prepareFeedbackData(
    assignId: number,
    userId: number,
    pluginData: PluginData,
    siteId?: string,
  ) {
    const draft = this.getDraft(assignId, userId, siteId)
    if (draft && !(await this.qx.$qxUtil.isRichTextEditorEnabled()))
      draft.text = formatHtmlLines(draft.text)
    // A newer draft wins over the waiting comment. With neither, the field stays out of the data.
    const unsent = draft ?? (await this.#getWaiting(assignId, userId, siteId))
    if (unsent) pluginData[commentsField] = unsent
  }

  async #getWaiting(assignId: number, userId: number, siteId?: string) {
    const grade = await this.qx.$qxaModAssignOffline.getSubmissionGrade(assignId, userId, siteId)
    return grade?.plugindata[commentsField] as EditorData | undefined
  }

  /**
   * An omitted `siteId` means the current site, so a draft saved without one is found again with
   * that site's id.
   */
  #idOf(assignId: number, userId: number, siteId = this.qx.$qxSite.getId()): string {
    return `${siteId}#${assignId}#${userId}`
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignFeedbackCommentsHandler: FeedbackCommentsHandler
  }
}
