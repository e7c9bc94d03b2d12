import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  attachmentKey,
  isPickedAttachment,
  type Attachment,
  type PickedAttachment,
  type StoredAttachment,
  type StoredFiles,
} from '@/core/files/attachments'
import type { FileEntry } from '@/core/files/entries'
import { concatenatePaths } from '@/core/files/paths'
import type { UploadedFile } from '@/core/sites/types'
import { record, takePicture } from './capture'
import {
  checkSize,
  confirmUploadFile,
  errorMaxBytes,
  isInvalidMimetype,
  noSizeLimit,
} from './checks'
import type { PickResult } from './delegate'
import { freeNamesIn } from './names'
import { FileSelection, type SelectionOptions } from './selection'
import { listStoredFiles, markOfflineFiles, restoreAttachments } from './stored-files'
import { uploadWithRetry } from './upload-dialog'

/**
 * The user's side of uploads: the picker sheet, questions, progress and retry. Sizes are in bytes, and
 * a `maxSize` of -1 is no limit. A rejection without a message means that nothing is left to show.
 */
export class FileUploaderHelper {
  #selection: FileSelection | undefined

  constructor(private readonly qx: Services) {}

  /** Lets the user pick a file, and resolves with its copy in the temporary folder. */
  selectFile(
    maxSize = noSizeLimit,
    allowOffline = false,
    title?: string,
    filterMethods?: string[],
    mimetypes?: string[],
  ): Promise<PickedAttachment> {
    const options = { maxSize, upload: false, allowOffline, title, filterMethods, mimetypes }
    return this.#select(options) as Promise<PickedAttachment>
  }

  /** Lets the user pick a file, and uploads it to a new draft area of the current site. */
  selectAndUploadFile(
    maxSize = noSizeLimit,
    title?: string,
    filterMethods?: string[],
    mimetypes?: string[],
  ): Promise<UploadedFile> {
    const options = { maxSize, upload: true, allowOffline: false, title, filterMethods, mimetypes }
    return this.#select(options) as Promise<UploadedFile>
  }

  /** Completes the open selection; for pickers that work without an `action`. */
  fileUploaded(result: PickResult) {
    this.#selection?.complete(result)
  }

  filePickerClosed() {
    this.#selection?.cancel()
  }

  /** Asks about a large or unknown (negative) size; a size of 0 never asks. */
  confirmUploadFile(
    size: number,
    alwaysConfirm?: boolean,
    allowOffline?: boolean,
    ...thresholds: [wifi?: number, limited?: number]
  ): Promise<void> {
    return confirmUploadFile(this.qx, size, alwaysConfirm, allowOffline, ...thresholds)
  }

  isInvalidMimetype(mimetypes?: string[], path?: string, mimetype?: string): string | false {
    return isInvalidMimetype(this.qx, mimetypes, path, mimetype)
  }

  errorMaxBytes(maxSize: number, fileName: string): Promise<never> {
    return errorMaxBytes(this.qx, maxSize, fileName)
  }

  uploadImage(fromAlbum: boolean, maxSize: number, upload: boolean, mimetypes?: string[]) {
    return takePicture(this.qx, fromAlbum, { maxSize, upload, mimetypes })
  }

  uploadAudioOrVideo(isAudio: boolean, maxSize: number, upload: boolean, mimetypes?: string[]) {
    return record(this.qx, isAudio, { maxSize, upload, mimetypes })
  }

  async uploadFileObject(file: File, maxSize: number, upload: boolean, allowOffline = false) {
    await checkSize(this.qx, file, maxSize)
    await this.confirmUploadFile(file.size, false, allowOffline)
    return this.copyAndUploadFile(file, upload)
  }

  async uploadFileEntry(
    entry: FileEntry,
    deleteAfter: boolean,
    maxSize: number,
    upload: boolean,
    allowOffline = false,
  ): Promise<PickResult> {
    const result = await this.uploadFileObject(await entry.file(), maxSize, upload, allowOffline)
    if (deleteAfter) this.#remove(entry)
    return result
  }

  async copyAndUploadFile(file: File, upload: boolean): Promise<PickResult> {
    const copy = await this.qx.$qxSitesManager.forCurrentUser(this.#copyToTmp(file))
    return upload ? this.uploadGenericFile(copy.toURL(), file.name, file.type, true) : copy
  }

  /** Uploads a local file to a new draft area, with progress and retry. */
  uploadGenericFile(
    uri: string,
    fileName: string,
    mimeType?: string,
    deleteAfterUpload = false,
    siteId?: string,
  ): Promise<UploadedFile> {
    const options = { fileName, mimeType, deleteAfterUpload }
    const start = () => this.qx.$qxFileUploader.uploadFile(uri, options, siteId)
    return uploadWithRetry(this.qx, { path: uri, deleteAfterUpload, start })
  }

  /** Uploads a file to any stored site, and tells the user how it went. */
  async showConfirmAndUploadInSite(entry: FileEntry, deleteAfterUpload: boolean, siteId?: string) {
    const { $qxLang: language, $qxUtil: util } = this.qx
    try {
      const file = await entry
        .file()
        .catch(
          ignore('read the picked file', () =>
            language.translateAndReject('qx.fileuploader.errorreadingfile'),
          ),
        )
      await this.confirmUploadFile(file.size)
      await this.uploadGenericFile(entry.toURL(), file.name, file.type, deleteAfterUpload, siteId)
      util.showModal('qx.core.success', 'qx.fileuploader.fileuploaded')
    } catch (error) {
      if (error) util.showErrorModal(error)
      return Promise.reject()
    }
  }

  areFileListDifferent(a?: readonly Attachment[], b?: readonly Attachment[]): boolean {
    const [first, second] = [a, b].map((files) => files?.map(attachmentKey) ?? [])
    return first.length !== second.length || first.some((key, index) => key !== second[index])
  }

  /** Deletes the temporary copies of picked files. Online and stored attachments stay. */
  clearTmpFiles(files: readonly Attachment[] = []) {
    for (const file of files.filter(isPickedAttachment)) this.#remove(file)
  }

  /**
   * The files in an offline item's folder. Rejects when the folder is missing and when it cannot be
   * read; `.catch(ignoreMissing)` swallows only the former.
   */
  getStoredFiles(folderPath: string): Promise<StoredAttachment[]> {
    return listStoredFiles(this.qx, folderPath)
  }

  /**
   * Rebuilds the list that `storeFilesToUpload` stored. Files that no longer exist are left out (compare
   * with `stored.offline`); a folder that cannot be read rejects.
   */
  restoreAttachments(folderPath: string, stored: StoredFiles): Promise<Attachment[]> {
    return restoreAttachments(this.qx, folderPath, stored)
  }

  markOfflineFiles(files: FileEntry[]): StoredAttachment[] {
    return markOfflineFiles(files)
  }

  #select(options: SelectionOptions): Promise<PickResult> {
    this.#selection?.cancel()
    this.#selection = new FileSelection(this.qx, options)
    return this.#selection.result
  }

  async #copyToTmp(file: File): Promise<FileEntry> {
    const { $qxFS: files, $qxLang: language, $qxLog: log, $qxUtil: util } = this.qx
    const loading = util.showModalLoading('qx.fileuploader.readingfile', true)
    try {
      const folder = files.getTmpFolder()
      const freeName = await freeNamesIn(this.qx, folder)
      // Written as a Blob, so the browser streams it from disk and the page never holds the bytes.
      return await files.writeFile(concatenatePaths(folder, freeName(file.name)), file)
    } catch (error) {
      log.getInstance('$qxFileUploaderHelper').error('Could not copy a picked file.', error)
      return language.translateAndReject('qx.fileuploader.errorreadingfile')
    } finally {
      loading.dismiss()
    }
  }

  #remove(entry: FileEntry) {
    this.qx.$qxFS.removeFileByFileEntry(entry).catch(ignore('delete a picked file'))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxFileUploaderHelper: FileUploaderHelper
  }
}
