import type { Services } from '@/kernel/services'
import type { ComponentId } from '@/core/filepool'
import type { Attachment, StoredFiles } from '@/core/files/attachments'
import { ignoreMissing } from '@/core/files/errors'
import { toWriteFailure } from '@/core/util/failures'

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
      .catch((failure) =>
        Promise.reject({ ...toWriteFailure(failure), advice: 'qx.core.warningfilerefused' }),
      )
  }

  /**
   * Uploads the files of a waiting record. Those that are gone are left out, unless `needsAll`: then
   * the upload fails and the record keeps waiting, as it does when the folder cannot be read.
   */
  async uploadStored(
    folder: string,
    stored: StoredFiles,
    { componentId, needsAll = false }: { componentId?: ComponentId; needsAll?: boolean } = {},
  ): Promise<number> {
    const files = await this.restore(folder, stored)
    const isComplete = files.length >= stored.online.length + stored.offline
    return needsAll && !isComplete ? Promise.reject() : this.upload(files, componentId)
  }

  /** The attachments of a waiting record, as a form shows them. */
  restore(folder: string, stored: StoredFiles): Promise<Attachment[]> {
    return this.qx.$qxFileUploaderHelper.restoreAttachments(this.#path(folder), stored)
  }

  store(folder: string, files: Attachment[]): Promise<StoredFiles> {
    return this.qx.$qxFileUploader.storeFilesToUpload(this.#path(folder), files)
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
