import type { FileEntry } from '@/core/files/entries'

/* The camera and the recorder. Phones provide them natively; `$qxEmulatorMediaCapture` elsewhere. */

export const Camera = {
  DestinationType: { DATA_URL: 0, FILE_URI: 1, NATIVE_URI: 2 },
  Direction: { BACK: 0, FRONT: 1 },
  EncodingType: { JPEG: 0, PNG: 1 },
  MediaType: { PICTURE: 0, VIDEO: 1, ALLMEDIA: 2 },
  PictureSourceType: { PHOTOLIBRARY: 0, CAMERA: 1, SAVEDPHOTOALBUM: 2 },
  PopoverArrowDirection: {
    ARROW_UP: 1,
    ARROW_DOWN: 2,
    ARROW_LEFT: 4,
    ARROW_RIGHT: 8,
    ARROW_ANY: 15,
  },
} as const

/** Where a tablet shows the photo library, in pixels. */
export interface CameraPopoverOptions {
  x: number
  y: number
  width: number
  height: number
  arrowDir: number
}

/** The numeric options take the values of `Camera`. */
export interface CameraOptions {
  /** From 0 to 100. */
  quality?: number
  destinationType?: number
  sourceType?: number
  encodingType?: number
  mediaType?: number
  cameraDirection?: number
  correctOrientation?: boolean
  popoverOptions?: CameraPopoverOptions
}

export interface RecordingOptions {
  /** How many recordings to make. */
  limit?: number
  /** Seconds after which the recording stops by itself. */
  duration?: number
  /** The types that the caller accepts, the preferred one first. */
  mimetypes?: string[]
}

export interface MediaFile extends Pick<FileEntry, 'name' | 'fullPath' | 'toURL'> {
  localURL?: string
  getFormatData(success: (data: unknown) => void, error: (failure: unknown) => void): void
}

export interface CaptureError {
  code: number
  message?: string
}

/** The `code` of the `CaptureError` that means the user cancelled. */
export const captureCancelled = 3

export interface MediaCapture {
  /** Resolves with the picture's URL. Cancelling rejects with a text such as "Camera cancelled". */
  getPicture(options?: CameraOptions): Promise<string>
  captureAudio(options?: RecordingOptions): Promise<MediaFile[]>
  captureVideo(options?: RecordingOptions): Promise<MediaFile[]>
}
