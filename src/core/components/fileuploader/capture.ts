import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { concatenatePaths } from '@/core/files/paths'
import {
  Camera,
  captureCancelled,
  type CameraOptions,
  type MediaCapture,
} from '@/core/media-capture'
import { checkSize, isInvalidMimetype } from './checks'
import type { PickResult } from './delegate'
import { nameOfPath } from './names'
import { phoneCapture } from './phone-capture'
import { sizeOfFile, uploadWithRetry, type UploadRequest } from './upload-dialog'

export interface CaptureRequest {
  maxSize: number
  /** Upload the result, or only put it into the temporary folder. */
  upload: boolean
  mimetypes?: string[]
}

export async function takePicture(qx: Services, fromAlbum: boolean, request: CaptureRequest) {
  const fallback = fromAlbum ? 'errorgettingimagealbum' : 'errorcapturingimage'
  const path = await mediaCapture(qx)
    .getPicture(cameraOptions(fromAlbum, request.mimetypes))
    .catch((error) => treatImageError(qx, error, `qx.fileuploader.${fallback}`))
  const start = () => qx.$qxFileUploader.uploadImage(path, fromAlbum)
  return deliver(qx, { path, deleteAfterUpload: !fromAlbum, start }, request, 'jpg')
}

export async function record(qx: Services, isAudio: boolean, request: CaptureRequest) {
  const options = { limit: 1, mimetypes: request.mimetypes }
  const fallback = isAudio ? 'errorcapturingaudio' : 'errorcapturingvideo'
  const capture = mediaCapture(qx)
  const recording = isAudio ? capture.captureAudio(options) : capture.captureVideo(options)
  const [file] = await recording.catch((error) =>
    treatCaptureError(qx, error, `qx.fileuploader.${fallback}`),
  )
  const path = file.localURL ?? file.toURL()
  const start = () => qx.$qxFileUploader.uploadMedia(file)
  return deliver(qx, { path, deleteAfterUpload: true, start }, request)
}

function mediaCapture(qx: Services): MediaCapture {
  return qx.$qxApp.isDevice() ? phoneCapture : qx.$qxEmulatorMediaCapture
}

async function deliver(
  qx: Services,
  file: UploadRequest,
  { maxSize, upload, mimetypes }: CaptureRequest,
  defaultExtension?: string,
): Promise<PickResult> {
  const invalid = isInvalidMimetype(qx, mimetypes, file.path)
  if (invalid) return Promise.reject(invalid)
  if (upload) return uploadWithRetry(qx, { ...file, maxSize })
  return copyToTmpFolder(qx, file.path, file.deleteAfterUpload, maxSize, defaultExtension)
}

async function copyToTmpFolder(
  qx: Services,
  path: string,
  shouldDelete: boolean,
  maxSize: number,
  defaultExtension?: string,
): Promise<FileEntry> {
  const { $qxFS: files } = qx
  const name = nameOfPath(path)
  await checkSize(qx, { name, size: await sizeOfFile(qx, path) }, maxSize)
  const folder = files.getTmpFolder()
  const freeName = await files.getUniqueNameInFolder(folder, name, defaultExtension)
  const target = concatenatePaths(folder, freeName)
  return shouldDelete ? files.moveExternalFile(path, target) : files.copyExternalFile(path, target)
}

export function cameraOptions(fromAlbum: boolean, mimetypes?: string[]): CameraOptions {
  const common = {
    quality: 50,
    destinationType: Camera.DestinationType.FILE_URI,
    correctOrientation: true,
  }
  if (!fromAlbum) return { ...common, encodingType: encodingFor(mimetypes) }
  return {
    ...common,
    sourceType: Camera.PictureSourceType.PHOTOLIBRARY,
    mediaType: mediaTypeFor(mimetypes),
    popoverOptions: {
      x: 10,
      y: 10,
      width: innerWidth - 200,
      height: innerHeight - 200,
      arrowDir: Camera.PopoverArrowDirection.ARROW_ANY,
    },
  }
}

function encodingFor(mimetypes: string[] = []): number | undefined {
  if (mimetypes.includes('image/jpeg')) return Camera.EncodingType.JPEG
  return mimetypes.includes('image/png') ? Camera.EncodingType.PNG : undefined
}

function mediaTypeFor(mimetypes?: string[]): number | undefined {
  const wants = (prefix: string) => mimetypes?.some((type) => type.startsWith(prefix)) ?? true
  const [images, videos] = [wants('image/'), wants('video/')]
  if (images !== videos) return images ? Camera.MediaType.PICTURE : Camera.MediaType.VIDEO
  return isPlatform('ios') ? Camera.MediaType.ALLMEDIA : undefined
}

/** Cameras report errors and cancellation alike as text; only the wording tells them apart. */
function treatImageError(qx: Services, error: unknown, fallback: string): Promise<never> {
  if (!error) return Promise.reject()
  if (typeof error !== 'string') return logAndReject(qx, error, fallback)
  return Promise.reject(/error|unable/i.test(error) ? error : undefined)
}

function treatCaptureError(qx: Services, error: unknown, fallback: string): Promise<never> {
  if (!error || (error as { code?: unknown }).code === captureCancelled) return Promise.reject()
  // Android's wording when no recorder app is installed.
  const hasNoApp = typeof error === 'string' && error.includes('No Activity found')
  return logAndReject(qx, error, hasNoApp ? 'qx.fileuploader.errornoapp' : fallback)
}

function logAndReject(qx: Services, error: unknown, key: string): Promise<never> {
  qx.$qxLog.getInstance('$qxFileUploaderHelper').error('Capturing failed.', error)
  return qx.$qxLang.translateAndReject(key)
}
