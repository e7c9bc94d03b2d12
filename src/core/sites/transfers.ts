import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { getExtension, getFileExtension, removeExtension } from '@/core/files/mime'
import { explainCode, type Failure } from './answers'
import type { TransferProgress, UploadedFile, UploadOptions, UploadTarget } from './types'

export interface DownloadedFile extends FileEntry {
  /** Where the file is in the end. */
  path: string
  /** Empty when it was not asked for, nothing when the site does not tell it either. */
  extension: string | undefined
}

/** Extensions that say where a document is edited, not what the file holds. */
const placeholders = ['gdoc', 'gsheet', 'gslides', 'gdraw']

/** A file stays under a temporary name until it is whole. */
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
  const told = type && getExtension(type, url)
  if (!told || (extension && type === 'application/json')) return { path, extension }
  return { path: `${removeExtension(path)}.${told}`, extension: told }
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
    const answer = await follow(upload, report, signal).catch(() => undefined)
    if (!answer || isOverloaded(answer.responseCode)) {
      return language.translateAndReject('qx.core.serverconnection')
    }
    const verdict = judgeUpload(answer.response)
    if ('file' in verdict) return verdict.file
    return 'failureKey' in verdict
      ? language.translateAndReject(verdict.failureKey)
      : Promise.reject(verdict.failure)
  })
}

/** Whatever comes with such a status says nothing against the file. */
function isOverloaded(status: number): boolean {
  return status === 429 || status >= 500
}

type UploadVerdict = { file: UploadedFile } | Failure

/** What a site's answer to an upload comes to. */
export function judgeUpload(text: string): UploadVerdict {
  if (!text.trim()) return { failureKey: 'qx.core.serverconnection' }
  let answer
  try {
    answer = JSON.parse(text)
  } catch {
    return { failureKey: 'qx.core.errorinvalidresponse' }
  }
  if (!answer) return { failureKey: 'qx.core.serverconnection' }
  if (typeof answer !== 'object') return { failureKey: 'qx.core.errorinvalidresponse' }
  const { errorcode = '', message = '' } = answer
  if (answer.exception !== undefined) return explainCode(errorcode, message)
  const [first] = Array.isArray(answer) ? answer : []
  const error = answer.error ?? first?.error
  if (error !== undefined) return explainCode(errorcode, String(error))
  return first ? { file: first } : { failureKey: 'qx.core.errorinvalidresponse' }
}

/** Passes on what an inner job tells, and stops it when the outer one is stopped. */
export function follow<T, P>(job: Job<T, P>, report: (progress: P) => void, signal: AbortSignal) {
  if (signal.aborted) job.abort()
  signal.addEventListener('abort', () => job.abort(), { once: true })
  return job.onProgress(report).then((result) => result)
}
