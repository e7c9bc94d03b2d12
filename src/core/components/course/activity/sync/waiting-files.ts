import type { Services } from '@/kernel/services'
import { storeFiles } from '@/core/components/fileuploader/stored-files'
import type { ComponentId } from '@/core/filepool'
import { filenameOf, type Attachment, type StoredFiles } from '@/core/files/attachments'
import { ignoreMissing } from '@/core/files/errors'
import { toWriteFailure, type WriteFailure } from '@/core/util/failures'

/**
 * The attachments of one activity type on one site. A `folder` is relative to the site's folder, as
 * in `WaitingStore`. Only `prune` and `removeAll` delete anything.
 */
export class WaitingFiles {
  constructor(
    private readonly qx: Services,
    private readonly component: string,
    private readonly siteId: string,
  ) {}

  /** Uploads to a new draft area and resolves with its id. Fails with a `WriteFailure`. */
  upload(files: Attachment[], componentId?: ComponentId): Promise<number> {
    return this.qx.$qxFileUploader
      .uploadOrReuploadFiles(files, this.component, componentId, this.siteId)
      .catch((failure) => {
        const failed = toWriteFailure(failure)
        if (failed.wserror) failed.advice ??= 'qx.core.warningfilerefused'
        return Promise.reject(failed)
      })
  }

  /** Uploads the files of a waiting record. Fails like `restoreAll`. */
  async uploadStored(
    folder: string,
    stored: StoredFiles,
    componentId?: ComponentId,
  ): Promise<number> {
    return this.upload(await this.restoreAll(folder, stored), componentId)
  }

  /**
   * The attachments of a waiting record that is to be sent. If one is gone from the device, the record keeps
   * waiting and the user is told, as with a refused file.
   */
  async restoreAll(folder: string, stored: StoredFiles): Promise<Attachment[]> {
    const files = await this.restore(folder, stored)
    if (isWhole(files, stored)) return files
    const found = files.map(({ name }) => name)
    const lost = stored.names?.filter((name) => !found.includes(name)) ?? []
    const name = lost.map((each) => filenameOf(stored, each)).join(', ')
    const error = this.qx.$qxLang.instant('qx.core.errorfilelost', { name })
    const failure: WriteFailure = { error, wserror: true, advice: 'qx.core.warningfilelost' }
    return Promise.reject(failure)
  }

  async hasAll(folder: string, stored: StoredFiles): Promise<boolean> {
    return isWhole(await this.restore(folder, stored), stored)
  }

  /** The attachments of a waiting record, as a form shows them: without those that are gone. */
  restore(folder: string, stored: StoredFiles): Promise<Attachment[]> {
    return this.qx.$qxFileUploaderHelper.restoreAttachments(this.#path(folder), stored)
  }

  store(folder: string, files: Attachment[]): Promise<StoredFiles> {
    return storeFiles(this.qx, this.#path(folder), files)
  }

  /** Deletes the files that the record, already written, no longer lists. */
  prune(folder: string, stored: StoredFiles): Promise<void> {
    return this.qx.$qxFileUploader.pruneStoredFiles(this.#path(folder), stored)
  }

  /** Deletes a folder that no record uses. */
  async removeAll(folder: string): Promise<void> {
    const { $qxFS: files } = this.qx
    if (files.isAvailable()) await files.removeDir(this.#path(folder)).catch(ignoreMissing)
  }

  #path(folder: string): string {
    return `${this.qx.$qxFS.getSiteFolder(this.siteId)}/${folder}`
  }
}

const isWhole = (files: Attachment[], { online, offline }: StoredFiles) =>
  files.length >= online.length + offline
