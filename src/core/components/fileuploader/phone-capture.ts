/*
 * Wraps the native bridge's callback calls in promises, so that a phone's camera and recorders fit
 * the `MediaCapture` interface.
 */
import type { CameraOptions, MediaCapture, MediaFile, RecordingOptions } from '@/core/media-capture'

type NativeCall<Result, Options> = (
  success: (result: Result) => void,
  error: (failure: unknown) => void,
  options?: Options,
) => void

/** What a phone's native bridge adds to `navigator`. */
interface NativeBridge {
  camera: { getPicture: NativeCall<string, CameraOptions> }
  device: {
    capture: Record<'captureAudio' | 'captureVideo', NativeCall<MediaFile[], RecordingOptions>>
  }
}

/**
 * The cast adds nothing at run time. The bridge's members are read inside each call, so importing
 * this module without a bridge does not throw.
 */
const bridge = navigator as Navigator & NativeBridge

export const phoneCapture: MediaCapture = {
  getPicture: (options) =>
    new Promise((resolve, reject) => bridge.camera.getPicture(resolve, reject, options)),
  captureAudio: (options) =>
    new Promise((resolve, reject) => bridge.device.capture.captureAudio(resolve, reject, options)),
  captureVideo: (options) =>
    new Promise((resolve, reject) => bridge.device.capture.captureVideo(resolve, reject, options)),
}
