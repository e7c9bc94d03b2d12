import { Job } from '@/kernel/job'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { getExtension, getFileExtension, removeExtension } from '@/core/files/mime'
import { judgeUpload, rejectWith } from './answers'
import type { TransferProgress, UploadedFile, UploadOptions, UploadTarget } from '../types'

export interface DownloadedFile extends FileEntry {
  /** The final path. */
  path: string
  /** Empty without `addExtension`; `undefined` when neither the path nor the MIME type gives one. */
  extension: string | undefined
}

/** Extensions of online documents, which say nothing about the downloaded format. */
const placeholders = ['gdoc', 'gsheet', 'gslides', 'gdraw']

/** Downloads to a temporary name and renames the file once it is complete. */
export function downloadFile(
  qx: Services,
  url: string,
  path: string,
  addExtension: boolean,
): Job<DownloadedFile, TransferProgress> {
  return new Job(async (report, signal) => {
    if (!qx.$qxApp.isOnline(url)) return qx.$qxLang.translateAndReject('qx.core.networkerrormsg')
    const temporary = `${path}.tmp`
    await qx.$qxFS.createFile(temporary)
    await follow(qx.$qxEmulatorFileTransfer.download(url, temporary), report, signal)
    const place = addExtension ? await settleExtension(qx, url, path) : { path, extension: '' }
    return { ...(await qx.$qxFS.moveFile(temporary, place.path)), ...place }
  })
}

async function settleExtension(qx: Services, url: string, path: string) {
  const extension = getFileExtension(path)
  if (extension && !placeholders.includes(extension)) return { path, extension }
  const type = await qx.$qxWS.getRemoteFileMimeType(url)
  const fromType = type && getExtension(type, url)
  if (!fromType || (extension && type === 'application/json')) return { path, extension }
  return { path: `${removeExtension(path)}.${fromType}`, extension: fromType }
}

/** Rejects with a text or an error marker, or with nothing when something was not given. */
export function uploadFile(
  qx: Services,
  uri: string,
  options: UploadOptions,
  target: UploadTarget,
): Job<UploadedFile, TransferProgress> {
  return new Job(async (report, signal) => {
    if (!uri || !options || !target) return Promise.reject()
    const { $qxLang: language } = qx
    if (!qx.$qxApp.isOnline(target.siteurl))
      return language.translateAndReject('qx.core.networkerrormsg')
    const { fileArea = 'draft', itemId = 0, ...file } = options
    const params = { token: target.token, filearea: fileArea, itemid: String(itemId) }
    const upload = qx.$qxEmulatorFileTransfer.upload(
      uri,
      `${target.siteurl}/webservice/upload.php`,
      {
        ...file,
        params,
      },
    )
    const answer = await follow(upload, report, signal).catch(ignore('upload the file'))
    if (!answer) return language.translateAndReject('qx.core.serverconnection')
    const outcome = judgeUpload(answer.responseCode, answer.response)
    return 'answer' in outcome ? outcome.answer : rejectWith(outcome, language)
  })
}

/** Forwards an inner job's progress, and aborts it when the outer job is aborted. */
export function follow<T, P>(job: Job<T, P>, report: (progress: P) => void, signal: AbortSignal) {
  if (signal.aborted) job.abort()
  signal.addEventListener('abort', () => job.abort(), { once: true })
  return job.onProgress(report).then((result) => result)
}
