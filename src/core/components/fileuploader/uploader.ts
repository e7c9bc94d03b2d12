import { Job } from '@/kernel/job'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { ComponentId } from '@/core/filepool'
import {
  filenameOfLocal,
  isOnlineAttachment,
  uniqueFilenames,
  type Attachment,
  type OnlineAttachment,
  type StoredFiles,
} from '@/core/files/attachments'
import type { TransferError } from '@/core/files/errors'
import type { MediaFile } from '@/core/media-capture'
import { follow } from '@/core/sites/calls/transfers'
import type { TransferProgress, UploadedFile, UploadOptions } from '@/core/sites/types'
import { refuseWrite } from '@/core/util/failures'
import { readableTimestamp } from '@/core/util/times'
import { describeImage, nameOfPath, stampName } from './names'
import { pruneStoredFiles, storeFiles } from './stored-files'

export interface FileUploadOptions extends Partial<UploadOptions> {
  /** Deletes the local file once the site has it. This option is not sent to the site. */
  deleteAfterUpload?: boolean
}

export type Upload<T = UploadedFile> = Job<T, TransferProgress>

/** Milliseconds between a successful upload and the deletion of its temporary file. */
const deleteDelay = 500

/** The draft id of an empty list: sites accept any non-zero id, and find no files under it. */
const emptyDraftId = 1

/**
 * Uploads local files to the user's draft areas, or stores them for a later upload. Failures of the
 * site are passed on unchanged, so `isWebServiceError` recognises a refusal. `siteId` defaults to the
 * current site.
 */
export class FileUploader {
  constructor(private readonly qx: Services) {}

  uploadFile(uri: string, options: FileUploadOptions = {}, siteId?: string): Upload {
    const { deleteAfterUpload, fileKey = 'file', fileName = nameOfPath(uri), ...rest } = options
    return new Job(async (report, signal) => {
      const site = await this.qx.$qxSitesManager.getSite(siteId)
      const upload = site.uploadFile(uri, { ...rest, fileKey, fileName })
      const uploaded = await follow(upload, report, signal)
      if (deleteAfterUpload) setTimeout(() => this.#remove(uri), deleteDelay)
      return uploaded
    })
  }

  /** A camera picture is deleted after the upload; a picture of the library never is. */
  uploadImage(uri: string, isFromAlbum = false): Upload {
    if (!uri) return new Job(() => Promise.reject())
    const image = describeImage(uri, isFromAlbum, readableTimestamp())
    return this.uploadFile(uri, { ...image, deleteAfterUpload: !isFromAlbum })
  }

  uploadMedia({ name, fullPath }: Pick<MediaFile, 'name' | 'fullPath'>): Upload {
    const fileName = stampName(name, readableTimestamp())
    return this.uploadFile(fullPath, { fileName, deleteAfterUpload: true })
  }

  uploadGenericFile(
    uri: string,
    fileName: string,
    mimeType?: string,
    deleteAfterUpload = false,
    fileArea?: string,
    itemId = 0,
    siteId?: string,
  ): Upload {
    return this.uploadFile(uri, { fileName, mimeType, deleteAfterUpload, fileArea, itemId }, siteId)
  }

  /**
   * Uploads one attachment to the draft area `itemId` (0 for a new one) and resolves with the area's
   * id. The local file stays: the post that it belongs to can still fail.
   */
  uploadOrReuploadFile(
    file: Attachment,
    itemId = 0,
    component?: string,
    componentId?: ComponentId,
    siteId?: string,
    fileName = isOnlineAttachment(file) ? file.filename : filenameOfLocal(file),
  ): Upload<number> {
    return new Job(async (report, signal) => {
      const id = (await this.qx.$qxSitesManager.getSite(siteId)).getId()
      const { uri, ...described } = isOnlineAttachment(file)
        ? { uri: await this.#download(file, id, component, componentId) }
        : { uri: file.toURL(), mimeType: file.type }
      const options = { ...described, fileName, fileArea: 'draft', itemId }
      const upload = this.uploadFile(uri, options, id)
      return (await follow(upload, report, signal)).itemid
    })
  }

  /** Uploads a list of files to a new draft area, and resolves with the area's id. The local files stay. */
  uploadOrReuploadFiles(
    files: readonly Attachment[] | undefined,
    component?: string,
    componentId?: ComponentId,
    siteId?: string,
  ): Upload<number> {
    return new Job(async (report, signal) => {
      if (!files?.length) return emptyDraftId
      const id = (await this.qx.$qxSitesManager.getSite(siteId)).getId()
      const names = uniqueFilenames(files)
      const upload = (file: Attachment, name: string, itemId: number) => {
        const owner = [component, componentId, id] as const
        return follow(this.uploadOrReuploadFile(file, itemId, ...owner, name), report, signal)
      }
      const [first, ...others] = files
      const draftId = await upload(first, names[0], 0)
      await Promise.all(others.map((file, index) => upload(file, names[index + 1], draftId)))
      return draftId
    })
  }

  /**
   * Leaves a folder with just the local files of a list; an empty list changes nothing. Only for add-ons: the
   * application's own waiting work goes through `storeFiles`, which deletes nothing.
   */
  async storeFilesToUpload(
    folderPath: string,
    files: readonly Attachment[] = [],
  ): Promise<StoredFiles> {
    const local = files.filter((file) => !isOnlineAttachment(file))
    if (files.length) await this.qx.$qxFS.removeUnusedFiles(folderPath, local)
    return storeFiles(this.qx, folderPath, files)
  }

  /** Deletes the files of an offline item's folder that its record no longer lists. Never fails. */
  pruneStoredFiles(folderPath: string, stored: StoredFiles): Promise<void> {
    return pruneStoredFiles(this.qx, folderPath, stored)
  }

  async #download(file: OnlineAttachment, siteId: string, component?: string, id?: ComponentId) {
    const { $qxFilepool: pool, $qxFS: files, $qxLang: language } = this.qx
    const { url = file.fileurl ?? '', filesize, isexternalfile } = file
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    // The files of the site go back with the new ones, so this work can never be sent.
    if (!site.canDownloadFiles())
      return refuseWrite(language.instant('qx.core.cannotdownloadfiles'))
    const uri = await pool
      .downloadCurrent(siteId, file, component, id)
      .catch((failure: unknown) => {
        const { http_status: status = 0 } = (failure ?? {}) as Partial<TransferError>
        // Not 403, which may also be a gateway's, or stand for a passing error of the site.
        if (![404, 410].includes(status)) throw failure
        // Somebody else has removed the file from the site, so no later attempt would find it.
        const gone = language.instant('qx.core.errorfilegone', { name: file.filename })
        return refuseWrite(gone, 'qx.core.warningfilelost')
      })
    const isWhole = !filesize || isexternalfile || (await files.getFileSize(uri)) === filesize
    if (isWhole) return uri
    // A gateway may have answered with a page of its own. Uploading that would replace the user's file.
    await pool.invalidateFileByUrl(siteId, url)
    return language.translateAndReject('qx.core.errordownloading')
  }

  #remove(uri: string) {
    this.qx.$qxFS.removeExternalFile(uri).catch(ignore('delete an uploaded file'))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxFileUploader: FileUploader
  }
}
