/*
 * Adds up the bytes that a list of attachments takes to upload. A file on the device is measured
 * there; for one on the site the listed size comes first, then its downloaded copy, then a
 * request.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { attachmentKey, isOnlineAttachment, type Attachment } from '@/core/files/attachments'
import { sumSizes } from './delegate'

/** The bytes of an upload of these files. Rejects when the size of one is unknown. */
export function getUploadSize(qx: Services, files: Attachment[]): Promise<number> {
  return sumSizes(files.map((file) => getSize(qx, file)))
}

async function getSize(qx: Services, file: Attachment): Promise<number> {
  const { $qxFilepool: pool, $qxFS: files, $qxSite: site } = qx
  if (!isOnlineAttachment(file)) return files.getFileSize(file.fullPath)
  if (file.filesize !== undefined) return file.filesize
  const url = attachmentKey(file)
  const size = await pool
    .getFilePathByUrl(site.getId() ?? '', url)
    .then((path) => files.getFileSize(path))
    .catch(
      ignore('measure the downloaded file', () =>
        qx.$qxWS.getRemoteFileSize(site.fixPluginfileURL(url) ?? url),
      ),
    )
  // A negative size means an unknown one, which would otherwise lower the sum.
  return size < 0 ? Promise.reject() : size
}
