/*
 * Turns a request for a picture or recording into a stream, a capture screen and a saved result.
 * The public methods differ in the request they build, in how they save the captured blob and in
 * the value they reject with on cancelling. They all end in `#capture`, which owns the stream from
 * its opening until the promise settles. Files go to the `media` folder below the temporary
 * folder.
 */
import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { concatenatePaths } from '@/core/files/paths'
import { readFileData, readFormats } from '@/core/files/reading'
import {
  Camera,
  captureCancelled,
  type CameraOptions,
  type CaptureError,
  type MediaCapture,
  type MediaFile,
  type RecordingOptions,
} from '@/core/media-capture'
import { readableTimestamp } from '@/core/util/times'
import { extensionOf, pictureRequest, recordingRequest, type CaptureRequest } from './request'
import { openStream, stopStream } from './stream'

/**
 * The rejection of the methods that answer with files; `getPicture` rejects with a plain string
 * instead.
 */
const cancelled: CaptureError = { code: captureCancelled, message: 'Canceled.' }

/** The camera and the recorder of the desktop and of plain browsers, built on `getUserMedia`. */
export class EmulatorMediaCapture implements MediaCapture {
  constructor(private readonly qx: Services) {}

  async getPicture(options: CameraOptions = {}): Promise<string> {
    const { sourceType = Camera.PictureSourceType.CAMERA, destinationType } = options
    // Refused before a stream is opened, so no camera starts and nothing needs releasing.
    if (sourceType !== Camera.PictureSourceType.CAMERA) {
      return Promise.reject('This source type is not supported in desktop.')
    }
    // Runs as the `save` step, so a failure here also leaves the screen open for another try.
    const toUrl = async (picture: Blob) =>
      destinationType === Camera.DestinationType.DATA_URL
        ? readFileData(picture, readFormats.dataUrl)
        : (await this.#write('image', picture)).toURL()
    return this.#capture(pictureRequest(options), toUrl, 'Camera cancelled')
  }

  captureImage(options: CameraOptions = {}): Promise<MediaFile[]> {
    return this.#captureFile(pictureRequest(options))
  }

  /**
   * Being `async` turns an error thrown while the request is built, as when `MediaRecorder` does
   * not exist, into a rejection.
   */
  async captureAudio(options: RecordingOptions = {}): Promise<MediaFile[]> {
    return this.#captureFile(recordingRequest('audio', options))
  }

  async captureVideo(options: RecordingOptions = {}): Promise<MediaFile[]> {
    return this.#captureFile(recordingRequest('video', options))
  }

  #captureFile(request: CaptureRequest): Promise<MediaFile[]> {
    const toFiles = async (media: Blob): Promise<MediaFile[]> => {
      const entry = await this.#write(request.kind, media)
      return [{ ...entry, getFormatData: (_, error) => error('Not supported') }]
    }
    return this.#capture(request, toFiles, cancelled)
  }

  /** Shows the capture screen until the user cancels or `save` has succeeded. */
  async #capture<T>(
    request: CaptureRequest,
    save: (media: Blob) => Promise<T>,
    cancelValue: unknown,
  ): Promise<T> {
    const { $qxOverlays: overlays, $qxUtil: util } = this.qx
    const loading = util.showModalLoading()
    // The loading indicator goes away whether or not the stream opens. If it does not, the error
    // leaves here before there is a dialog to close.
    const stream = await openStream(this.qx, request.constraints).finally(() => loading.dismiss())
    // The dialog's callbacks settle this promise from outside. The first one to do so counts, so a
    // late `onClose` cannot undo a successful save.
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    const close = overlays.showDialog(() => import('./CaptureScreen.vue'), {
      request,
      stream,
      // After a failed write the screen stays, so the recording is not lost.
      onDone: (media: Blob) =>
        util.perform(() => save(media).then(resolve), 'qx.core.capturenotsaved'),
      onFail: reject,
      onClose: () => reject(cancelValue),
    })
    // Runs after success, failure and cancelling alike. Without it the camera or microphone would
    // stay in use after the screen is gone.
    return promise.finally(() => {
      close()
      stopStream(stream)
    })
  }

  async #write(kind: string, media: Blob): Promise<FileEntry> {
    const { $qxFS: files } = this.qx
    const folder = concatenatePaths(files.getTmpFolder(), 'media')
    // The extension follows the type of the data, not the request: a video of type
    // `video/webm;codecs=vp9` gets a name of the form `video_<timestamp>.webm`.
    const wanted = `${kind}_${readableTimestamp()}.${extensionOf(media.type)}`
    const name = await files.getUniqueNameInFolder(folder, wanted)
    return files.writeFile(concatenatePaths(folder, name), media)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorMediaCapture: EmulatorMediaCapture
  }
}
