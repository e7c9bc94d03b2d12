import { Job } from '@/kernel/job'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { ignoreMissing } from '@/core/files/errors'
import { getExtension, getFileExtension, removeExtension } from '@/core/files/mime'
import { Refusal } from '@/core/util/refusal'
import { contentTooLarge, judgeUpload, rejectWith } from './answers'
import type { TransferProgress, UploadedFile, UploadOptions, UploadTarget } from '../types'
import { checkReceivedFile, type ListedFile } from './received-file'
import type { ResponseWatch } from './response-watch'

export interface DownloadedFile extends FileEntry {
  /** The path of the file, with its final extension. */
  path: string
  /** The file's extension. Empty without `addExtension`; `undefined` when nothing tells one. */
  extension: string | undefined
  /** Bytes. */
  size: number
  /** Whether it is a web page, and so may be the login page of a Wi-Fi network in place of the file. */
  isDoubtful: boolean
}

/** Extensions of online documents, which say nothing about the downloaded format. */
const placeholders = ['gdoc', 'gsheet', 'gslides', 'gdraw']

/** What ends a file name and could be an extension, known or not: "sb3" of "Rocket.sb3", but no number. */
const ownExtension = /[^/]\.((?=\d*[a-z])[a-z\d]{1,10})$/i

/** Types that say little about a file: those of containers, and HTML, as which some servers send every file. */
const vagueTypes = /^(application\/(json|octet-stream|xml|zip)|text\/(html|plain|xml))$/

/**
 * Downloads to a temporary name and renames the file once it is complete. `onDoubt` is called before that for a
 * file that may be a login page, and rejects if it is one, so that an older copy stays.
 */
export function downloadFile(
  qx: Services,
  url: string,
  path: string,
  addExtension: boolean,
  listed: ListedFile = {},
  onDoubt?: () => Promise<void>,
): Job<DownloadedFile, TransferProgress> {
  return new Job(async (report, signal) => {
    if (!qx.$qxApp.isOnline(url)) return qx.$qxLang.translateAndReject('qx.core.networkerrormsg')
    const temporary = `${path}.tmp`
    try {
      const transfer = qx.$qxEmulatorFileTransfer.download(url, temporary)
      const received = await follow(transfer, report, signal)
      const isDoubtful = await checkReceivedFile(received, url, listed)
      if (isDoubtful) await onDoubt?.()
      const type = received.contentType.split(';')[0].trim()
      const place = addExtension ? settleExtension(url, path, type) : { path, extension: '' }
      const file = await qx.$qxFS.moveFile(temporary, place.path)
      return { ...file, ...place, size: received.size, isDoubtful }
    } catch (failure) {
      const removal = qx.$qxFS.removeFile(temporary).catch(ignoreMissing)
      await removal.catch(ignore('remove what was received'))
      throw failure
    }
  })
}

/** Keeps a known extension. Otherwise takes that of the MIME type, or of the URL if the type is vague. */
function settleExtension(url: string, path: string, type: string) {
  const known = getFileExtension(path)
  const isPlaceholder = !!known && placeholders.includes(known)
  if (known && (!isPlaceholder || type === 'application/json')) return { path, extension: known }
  const own = isPlaceholder
    ? undefined
    : url.split(/[?#]/)[0].match(ownExtension)?.[1].toLowerCase()
  const fromType = type && getExtension(type, url)
  const extension = (own && vagueTypes.test(type) ? own : fromType) || own || known
  if (!extension) return { path, extension }
  const base =
    own && path.endsWith(`.${own}`) ? path.slice(0, -own.length - 1) : removeExtension(path)
  return { path: `${base}.${extension}`, extension }
}

/** Uploads a file. Rejects with a text or an error marker, or with nothing if a parameter is missing. */
export function uploadFile(
  qx: Services,
  uri: string,
  options: UploadOptions,
  target: UploadTarget,
  responses: ResponseWatch,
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
    upload.onProgress(() => responses.noteSign())
    const request = follow(upload, report, signal).catch(ignore('upload the file'))
    const answer = await responses.follow(request, (received) => !!received)
    if (!answer) return language.translateAndReject('qx.core.serverconnection')
    if (answer.responseCode === contentTooLarge) {
      return Promise.reject(new Refusal(language.instant('qx.fileuploader.errortoolarge')))
    }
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
