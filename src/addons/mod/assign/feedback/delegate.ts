import {
  collectData,
  hasAnyChanged,
  PluginRegistry,
  type Awaitable,
  type PluginHandler,
  type PluginHost,
} from '../plugins/plugin-registry'
import type { InputData, PluginData } from '../plugins/plugins'
import type { Assignment, Plugin, SubmissionStatus } from '../wire'

export interface FeedbackHost extends PluginHost {
  /** The graded user. */
  userid: number
  canEdit: boolean
  goToEdit(): void
}

/** An edit becomes a draft that the handler holds until it goes out with the grade. */
export interface FeedbackHandler extends PluginHandler<SubmissionStatus> {
  /** `inputData` has the controls of the edit form or, when the grading form asks, the data to send. */
  hasDataChanged?(
    assign: Assignment,
    plugin: Plugin,
    inputData: InputData,
    userId: number,
  ): Awaitable<boolean>
  getFeedbackDataToDraft?(plugin: Plugin, inputData: InputData): unknown
  saveDraft?(assignId: number, userId: number, draft: unknown, siteId?: string): unknown
  hasDraftData?(assignId: number, userId: number, siteId?: string): Awaitable<boolean>
  discardDraft?(assignId: number, userId: number, siteId?: string): unknown
  prepareFeedbackData?(
    assignId: number,
    userId: number,
    pluginData: PluginData,
    siteId?: string,
  ): unknown
}

/** The feedback plug-ins, and what is asked of all those of one user's feedback together. */
export class FeedbackDelegate extends PluginRegistry<SubmissionStatus, FeedbackHandler> {
  readonly subtype = 'assignfeedback'
  protected readonly keyPrefix = 'qxa.mod_assign_feedback_'
  protected override readonly kind = 'feedback plug-in'

  hasPluginDataChanged(
    assign: Assignment,
    userId: number,
    plugins: Plugin[],
    input: InputData,
  ): Promise<boolean> {
    return hasAnyChanged(plugins, (plugin) =>
      this.get(plugin.type)?.hasDataChanged?.(assign, plugin, input, userId),
    )
  }

  /**
   * Whether what would be sent with the grade differs from what was saved. Without a draft this returns
   * `false` rather than a promise, which a closing window could not wait for.
   */
  hasFeedbackDataChanged(
    assign: Assignment,
    userId: number,
    plugins: Plugin[],
  ): Awaitable<boolean> {
    const mayHaveDraft = ({ type }: Plugin) => {
      const handler = this.get(type)
      return !!handler?.hasDataChanged && handler.hasDraftData?.(assign.id, userId) !== false
    }
    const compare = async () => {
      const prepared = await this.prepareFeedbackPluginData(assign.id, userId, plugins)
      return this.hasPluginDataChanged(assign, userId, plugins, prepared)
    }
    return plugins.some(mayHaveDraft) && compare()
  }

  /** Keeps the form's input as a draft. Resolves to whether there was any to keep. */
  async saveFeedbackDraft(
    assignId: number,
    userId: number,
    plugin: Plugin,
    input: InputData,
  ): Promise<boolean> {
    const handler = this.get(plugin.type)
    const draft = await handler?.getFeedbackDataToDraft?.(plugin, input)
    if (draft) await handler?.saveDraft?.(assignId, userId, draft)
    return !!draft
  }

  async hasPluginDraftData(
    assignId: number,
    userId: number,
    plugin: Plugin,
    siteId?: string,
  ): Promise<boolean> {
    return !!(await this.get(plugin.type)?.hasDraftData?.(assignId, userId, siteId))
  }

  prepareFeedbackPluginData(
    assignId: number,
    userId: number,
    plugins: Plugin[],
  ): Promise<PluginData> {
    return collectData(plugins, ({ type }, data) =>
      this.get(type)?.prepareFeedbackData?.(assignId, userId, data),
    )
  }

  async discardFeedbackPluginData(
    assignId: number,
    userId: number,
    plugins: Plugin[],
  ): Promise<void> {
    await collectData(plugins, ({ type }) => this.get(type)?.discardDraft?.(assignId, userId))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignFeedbackDelegate: FeedbackDelegate
  }
}
