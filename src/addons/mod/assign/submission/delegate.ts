import type { CopyFiles } from '@/core/components/course/activity/sync/save'
import { qxaModAssignSubmissionStatusNew, qxaModAssignSubmissionStatusReopened } from '../constants'
import type { WaitingSubmission } from '../sync/offline'
import {
  collectData,
  hasAnyChanged,
  PluginRegistry,
  type Awaitable,
  type PluginHandler,
  type PluginHost,
} from '../plugins/plugin-registry'
import type { InputData, PluginData, ShownSubmission } from '../plugins/plugins'
import type { Assignment, Plugin } from '../wire'

export interface SubmissionHost extends PluginHost {
  allowOffline: boolean
}

/** The arguments that most operations begin with. */
type Of = [assign: Assignment, submission: ShownSubmission, plugin: Plugin]

export interface SubmissionHandler extends PluginHandler<ShownSubmission> {
  /** Whether a cached answer, whose texts the site has filtered, is good enough to edit. */
  canEditOffline?(...of: Of): boolean
  hasDataChanged?(...args: [...Of, inputData: InputData]): Awaitable<boolean>
  /** The size of what an edit would upload, in bytes. */
  getSizeForEdit?(...args: [...Of, inputData: InputData]): Awaitable<number>
  /**
   * Adds the plug-in's input to the data to save. Data that waits on the device needs copies of its files, which
   * `copyFiles` makes; it is false for data that is sent now. The user may have left the account `siteId`.
   */
  prepareSubmissionData?(
    ...args: [
      ...Of,
      inputData: InputData,
      pluginData: PluginData,
      copyFiles: CopyFiles | false,
      userId: number,
      siteId: string,
    ]
  ): unknown
  /** Called when the edit screen has closed, to delete its temporary files. */
  clearTmpData?(...args: [...Of, inputData: InputData]): void
  /** Turns its part of the waiting data into data to send. */
  prepareSyncData?(
    ...args: [...Of, offlineData: WaitingSubmission, pluginData: PluginData, siteId: string]
  ): unknown
  /** Deletes what the plug-in keeps outside the submission's folder, which is deleted with the record. */
  deleteOfflineData?(...args: [...Of, offlineData: WaitingSubmission, siteId: string]): unknown
  getSizeForCopy?(assign: Assignment, plugin: Plugin): Awaitable<number>
  copySubmissionData?(
    assign: Assignment,
    plugin: Plugin,
    pluginData: PluginData,
    siteId: string,
  ): unknown
}

/** The submission plug-ins, and what is asked of all those of one submission together. */
export class SubmissionDelegate extends PluginRegistry<ShownSubmission, SubmissionHandler> {
  readonly subtype = 'assignsubmission'
  protected readonly keyPrefix = 'qxa.mod_assign_submission_'
  protected override readonly kind = 'submission plug-in'

  /** The names of the plug-ins that the application cannot edit. */
  async getUnsupportedEditPlugins(plugins: Plugin[]): Promise<string[]> {
    const supported = await Promise.all(
      plugins.map(({ type }) => this.isPluginSupportedForEdit(type)),
    )
    return plugins
      .filter((_, index) => !supported[index])
      .map((plugin) => this.getPluginName(plugin) ?? plugin.type)
  }

  canEditSubmissionOffline(assign: Assignment, submission: ShownSubmission): boolean {
    const { status, plugins } = submission
    if (!status) return false
    const isEmpty = [
      qxaModAssignSubmissionStatusNew,
      qxaModAssignSubmissionStatusReopened,
    ].includes(status)
    return (
      isEmpty ||
      plugins.every((plugin) => this.get(plugin.type)?.canEditOffline?.(assign, submission, plugin))
    )
  }

  hasSubmissionDataChanged(
    assign: Assignment,
    submission: ShownSubmission,
    input: InputData,
  ): Promise<boolean> {
    return hasAnyChanged(submission.plugins, (plugin) =>
      this.get(plugin.type)?.hasDataChanged?.(assign, submission, plugin, input),
    )
  }

  getSubmissionSizeForEdit(
    assign: Assignment,
    submission: ShownSubmission,
    input: InputData,
  ): Promise<number> {
    return sumSizes(
      submission.plugins.map((plugin) =>
        this.get(plugin.type)?.getSizeForEdit?.(assign, submission, plugin, input),
      ),
    )
  }

  prepareSubmissionPluginData(
    assign: Assignment,
    submission: ShownSubmission,
    input: InputData,
    copyFiles: CopyFiles | false,
    userId: number,
    siteId: string,
  ): Promise<PluginData> {
    return collectData(submission.plugins, (plugin, data) =>
      this.get(plugin.type)?.prepareSubmissionData?.(
        assign,
        submission,
        plugin,
        input,
        data,
        copyFiles,
        userId,
        siteId,
      ),
    )
  }

  clearSubmissionPluginTmpData(assign: Assignment, submission: ShownSubmission, input: InputData) {
    for (const plugin of submission.plugins)
      this.get(plugin.type)?.clearTmpData?.(assign, submission, plugin, input)
  }

  /**
   * Turns waiting data into data to send. Rejects, without a reason, if a part of it has no plug-in. Parts are
   * counted, since an add-on may send its own under another key.
   */
  async preparePluginSyncData(
    assign: Assignment,
    submission: ShownSubmission,
    waiting: WaitingSubmission,
    siteId: string,
  ): Promise<PluginData> {
    const prepared = await collectData(submission.plugins, (plugin, data) =>
      this.getRegistered(plugin.type)?.prepareSyncData?.(
        assign,
        submission,
        plugin,
        waiting,
        data,
        siteId,
      ),
    )
    const countParts = (data: PluginData) => Object.keys(data).length
    return countParts(prepared) >= countParts(waiting.plugindata) ? prepared : Promise.reject()
  }

  async deletePluginOfflineData(
    assign: Assignment,
    submission: ShownSubmission,
    waiting: WaitingSubmission,
    siteId: string,
  ): Promise<void> {
    await collectData(submission.plugins, (plugin) =>
      this.getRegistered(plugin.type)?.deleteOfflineData?.(
        assign,
        submission,
        plugin,
        waiting,
        siteId,
      ),
    )
  }

  getSubmissionSizeForCopy(assign: Assignment, plugins: Plugin[]): Promise<number> {
    return sumSizes(
      plugins.map((plugin) => this.get(plugin.type)?.getSizeForCopy?.(assign, plugin)),
    )
  }

  copyPluginSubmissionData(
    assign: Assignment,
    plugins: Plugin[],
    siteId: string,
  ): Promise<PluginData> {
    return collectData(plugins, (plugin, data) =>
      this.get(plugin.type)?.copySubmissionData?.(assign, plugin, data, siteId),
    )
  }
}

export async function sumSizes(sizes: (Awaitable<number> | undefined)[]): Promise<number> {
  return (await Promise.all(sizes)).reduce<number>((sum, size) => sum + (size ?? 0), 0)
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignSubmissionDelegate: SubmissionDelegate
  }
}
