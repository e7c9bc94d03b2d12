import { getExtension } from '@/core/files/mime'
import { Camera, type CameraOptions, type RecordingOptions } from '@/core/media-capture'

export type CaptureKind = 'image' | 'video' | 'audio'
type RecordingKind = Exclude<CaptureKind, 'image'>

/** Everything that is decided before the capture screen opens. */
export interface CaptureRequest {
  kind: CaptureKind
  constraints: MediaStreamConstraints
  /** Absent when the recorder supports none of our types; it then uses its own. */
  mimetype?: string
  /** The quality of the encoded picture, from 0 to 1. */
  quality?: number
  /** Milliseconds after which a recording stops. */
  maxTime?: number
}

/** The MIME types for recordings, in order of preference. */
const recordingTypes = {
  video: ['video/webm;codecs=vp9', 'video/webm;codecs=vp8', 'video/ogg'],
  audio: ['audio/webm', 'audio/ogg'],
}

/** The extensions of the types for which the MIME table has several, or none. */
const extensions: Record<string, string> = {
  'image/jpeg': 'jpeg',
  'video/webm': 'webm',
  'video/ogg': 'ogv',
  'audio/webm': 'weba',
  'audio/ogg': 'ogg',
}

const defaultQuality = 0.92

export function pictureRequest(options: CameraOptions): CaptureRequest {
  const { cameraDirection, encodingType, quality = NaN } = options
  const facingMode = cameraDirection === Camera.Direction.FRONT ? 'user' : 'environment'
  return {
    kind: 'image',
    // Chromium's default is 640 x 480, too little for a written page.
    constraints: { video: { facingMode, width: 1920, height: 1440 }, audio: false },
    mimetype: encodingType === Camera.EncodingType.PNG ? 'image/png' : 'image/jpeg',
    quality: quality >= 0 && quality <= 100 ? quality / 100 : defaultQuality,
  }
}

export function recordingRequest(
  kind: RecordingKind,
  { mimetypes = [], duration }: RecordingOptions,
  isSupported = (type: string) => MediaRecorder.isTypeSupported(type),
): CaptureRequest {
  const accepted = mimetypes.filter((type) => type.startsWith(`${kind}/`))
  return {
    kind,
    constraints: { video: kind === 'video' && { facingMode: 'environment' }, audio: true },
    mimetype: [...accepted, ...recordingTypes[kind]].find(isSupported),
    maxTime: duration ? duration * 1000 : undefined,
  }
}

/** The extension for the type of captured data, which may name its codecs. */
export function extensionOf(mimetype: string): string {
  const [type] = mimetype.split(';')
  return extensions[type] ?? getExtension(type) ?? type.split('/')[1]
}
