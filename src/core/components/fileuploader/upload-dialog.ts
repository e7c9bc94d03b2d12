import { shallowReactive } from 'vue'
import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { TransferProgress, UploadedFile } from '@/core/sites/types'
import { wordsFor } from '@/core/util/failures'
import { promiseWorks } from '@/core/util/promises'
import { checkSize, confirmUploadFile, mustBeOnline } from './checks'
import { nameOfPath } from './names'
import type { Upload } from './uploader'

export interface UploadRequest {
  path: string
  /** Whether the file is temporary, and deleted when the user gives up. */
  deleteAfterUpload: boolean
  /** When given, each attempt first checks the size against it and asks about a large file. */
  maxSize?: number
  start(): Upload
}

/** Uploads behind a progress dialog, and offers to retry until it works or the user gives up. */
export async function uploadWithRetry(qx: Services, request: UploadRequest): Promise<UploadedFile> {
  const user = qx.$qxSite.getId()
  let failure: unknown
  do {
    if (!qx.$qxApp.isOnline()) {
      failure = qx.$qxLang.instant(mustBeOnline)
      continue
    }
    await approveSize(qx, request)
    try {
      return await showProgress(qx, request.start())
    } catch (error) {
      logFailure('An upload failed', error)
      failure = error
    }
    // After a change of account nobody is asked: the next user would upload the file as their own.
  } while (qx.$qxSite.getId() === user && (await askToRetry(qx, failure)))

  if (request.deleteAfterUpload) {
    qx.$qxFS.removeExternalFile(request.path).catch(ignore('delete an abandoned upload'))
  }
  return Promise.reject()
}

/** A file's size. Zero when it cannot be read, so that neither limit nor question applies. */
export async function sizeOfFile(qx: Services, path: string): Promise<number> {
  return (await qx.$qxFS.getFileSize(path).catch(ignore('read the size of a file'))) ?? 0
}

async function approveSize(qx: Services, { path, maxSize }: UploadRequest) {
  if (maxSize === undefined) return
  const size = await sizeOfFile(qx, path)
  await checkSize(qx, { name: nameOfPath(path), size }, maxSize)
  await confirmUploadFile(qx, size)
}

function showProgress(qx: Services, upload: Upload): Promise<UploadedFile> {
  const props = shallowReactive<{ percent?: number }>({})
  const close = qx.$qxOverlays.showDialog(() => import('./ui/UploadProgress.vue'), props)
  return upload
    .onProgress((progress) => (props.percent = percentOf(progress) ?? props.percent))
    .finally(close)
}

function percentOf({ loaded, total, lengthComputable }: TransferProgress): number | undefined {
  const percent = Math.min(100, (loaded / total) * 100)
  return lengthComputable && percent >= 0 ? percent : undefined
}

function askToRetry({ $qxLang: language, $qxUtil: util }: Services, failure: unknown) {
  const message = wordsFor(failure) || language.instant('qx.fileuploader.errorwhileuploading')
  const okText = language.instant('qx.core.retry')
  return promiseWorks(util.showConfirm(message, language.instant('qx.core.error'), { okText }))
}
