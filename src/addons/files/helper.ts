import type { Services } from '@/kernel/services'
import type { SiteInfo } from '@/core/sites/types'
import { promiseWorks } from '@/core/util/promises'

type Limits = Pick<SiteInfo, 'userquota' | 'usermaxuploadfilesize'>

/** The most bytes that the user can upload; -1 for no limit. Without an upload limit, no quota applies. */
export function maxUploadSize({ userquota, usermaxuploadfilesize: limit }: Limits = {}): number {
  if (!userquota || userquota < 0) return limit ?? -1
  return Math.min(limit ?? userquota, userquota)
}

/** Uploading to the private files. */
export class FilesHelper {
  constructor(private readonly qx: Services) {}

  /** What the upload buttons do. Resolves with whether a file has arrived; failures have been shown. */
  async startUpload(): Promise<boolean> {
    const { $qxaFiles: files, $qxApp: app, $qxUtil: util } = this.qx
    if (!(await files.versionCanUploadFiles())) {
      util.showModal('qx.core.notice', 'qxa.files.erroruploadnotworking')
      return false
    }
    if (!app.isOnline()) {
      util.showErrorModal('qx.fileuploader.errormustbeonlinetoupload', true)
      return false
    }
    return promiseWorks(this.selectAndUploadFile())
  }

  /** Lets the user pick a file, and uploads it. Rejects, without a reason, if it is not there afterwards. */
  async selectAndUploadFile(): Promise<void> {
    const { $qxaFiles: files, $qxFileUploaderHelper: uploader, $qxUtil: util } = this.qx
    const site = await this.qx.$qxSitesManager.getSite()
    const { itemid } = await uploader.selectAndUploadFile(maxUploadSize(site.getInfo()))
    if (await files.shouldMoveFromDraftToPrivate(site.getId())) {
      const isMoved = await util.perform(
        () => files.moveFromDraftToPrivate(itemid, site.getId()),
        'qx.fileuploader.errorwhileuploading',
        'qx.fileuploader.uploading',
      )
      if (!isMoved) return Promise.reject()
    }
    util.showModal('qx.core.success', 'qx.fileuploader.fileuploaded')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaFilesHelper: FilesHelper
  }
}
