import type { Services } from '@/kernel/services'
import type { CopyFiles } from '@/core/components/course/activity/sync/save'
import { isOnlineAttachment, isPickedAttachment, type Attachment } from '@/core/files/attachments'
import { qxaModAssignComponent } from '../constants'
import {
  filesField,
  getSubmissionFilesFolder,
  storedFilesOf,
  type WaitingSubmission,
} from '../sync/offline'
import {
  getSubmissionPluginAttachments,
  type InputData,
  type PluginData,
  type ShownSubmission,
} from '../plugins/plugins'
import type { Assignment, Plugin, Submission } from '../wire'
import type { SubmissionHandler } from './delegate'
import { getUploadSize } from './sizes'

/** Attached files. Every save replaces them all, so those that the site has are uploaded again. */
export class FileHandler implements SubmissionHandler {
  constructor(private readonly qx: Services) {}

  isEnabledForEdit = () => true
  canEditOffline = () => true
  getDirectiveName = () => 'qxa-mod-assign-submission-file'

  /** The files that wait on the device, or else those of the site. */
  async listFiles(
    assign: Assignment,
    { userid }: Partial<Submission>,
    plugin: Plugin,
  ): Promise<Attachment[]> {
    const waiting = await this.qx.$qxaModAssignOffline.getSubmission(assign.id, userid)
    const stored = storedFilesOf(waiting?.plugindata)
    if (!waiting || !stored) return getSubmissionPluginAttachments(plugin)
    return this.#files().restore(getSubmissionFilesFolder(waiting), stored)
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
    if (!(filesField in input)) return false
    const edited = this.#edited(input)
    const waiting = await this.qx.$qxaModAssignOffline.getSubmission(assign.id, submission.userid)
    const stored = storedFilesOf(waiting?.plugindata)
    // Also counts files that are gone from the device. The form lacks these, so it counts as changed, and the
    // user can save the submission without them.
    const count = stored
      ? stored.online.length + stored.offline
      : getSubmissionPluginAttachments(plugin).length
    return edited.length !== count || edited.some(isPickedAttachment)
  }

  getSizeForEdit(
    _assign: Assignment,
    _submission: ShownSubmission,
    _plugin: Plugin,
    input: InputData,
  ): Promise<number> {
    return getUploadSize(this.qx, this.#edited(input))
  }

  async prepareSubmissionData(
    assign: Assignment,
    _submission: ShownSubmission,
    plugin: Plugin,
    input: InputData,
    pluginData: PluginData,
    copyFiles: CopyFiles | false,
    userId: number,
    siteId: string,
  ) {
    // A list that has not loaded would be saved as "no files".
    if (!(filesField in input)) return Promise.reject()
    const files = this.#edited(input, siteId)
    const repeated = this.qx.$qxUtil.hasRepeatedFilenames(files)
    if (repeated) return Promise.reject(repeated)
    updateKept(files, plugin)
    pluginData[filesField] = copyFiles
      ? await copyFiles(
          getSubmissionFilesFolder({ assignmentid: assign.id, userid: userId }),
          files,
        )
      : await this.#upload(files, assign, plugin, siteId)
  }

  clearTmpData(
    _assign: Assignment,
    _submission: ShownSubmission,
    _plugin: Plugin,
    input: InputData,
  ) {
    this.qx.$qxFileUploaderHelper.clearTmpFiles(this.#edited(input))
    this.qx.$qxFileSession.clearFiles(qxaModAssignComponent, String(input[filesField]))
  }

  async prepareSyncData(
    assign: Assignment,
    _submission: ShownSubmission,
    plugin: Plugin,
    waiting: WaitingSubmission,
    pluginData: PluginData,
    siteId: string,
  ) {
    const stored = storedFilesOf(waiting.plugindata)
    if (!stored) return
    const files = await this.#files(siteId).restoreAll(getSubmissionFilesFolder(waiting), stored)
    updateKept(files, plugin)
    pluginData[filesField] = await this.#upload(files, assign, plugin, siteId)
  }

  getSizeForCopy(_assign: Assignment, plugin: Plugin): Promise<number> {
    return getUploadSize(this.qx, getSubmissionPluginAttachments(plugin))
  }

  async copySubmissionData(
    assign: Assignment,
    plugin: Plugin,
    pluginData: PluginData,
    siteId: string,
  ) {
    pluginData[filesField] = await this.#files(siteId).upload(
      getSubmissionPluginAttachments(plugin),
      assign.id,
    )
  }

  /** Resolves with nothing for unchanged files that a site without downloads keeps if the save leaves them out. */
  async #upload(files: Attachment[], { id }: Assignment, plugin: Plugin, siteId: string) {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const isUnchanged =
      files.every(isOnlineAttachment) &&
      files.length === getSubmissionPluginAttachments(plugin).length
    const isLeftOut = isUnchanged && files.length > 0 && !site.canDownloadFiles()
    return isLeftOut ? undefined : this.#files(siteId).upload(files, id)
  }

  /** The form's list of files, which the edit screen changes in place. */
  #edited(input: InputData, siteId?: string): Attachment[] {
    return this.qx.$qxFileSession.getFiles(qxaModAssignComponent, String(input[filesField]), siteId)
  }

  #files(siteId?: string) {
    return this.qx.$qxaModAssignSync.files(siteId)
  }
}

/** Takes over the files that somebody has replaced on the site since they were listed. */
function updateKept(files: Attachment[], plugin: Plugin) {
  const onSite = getSubmissionPluginAttachments(plugin)
  for (const file of files.filter(isOnlineAttachment)) {
    const current = onSite.find(({ filename }) => filename === file.filename)
    Object.assign(file, current)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignSubmissionFileHandler: FileHandler
  }
}
