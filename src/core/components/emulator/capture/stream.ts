import type { Services } from '@/kernel/services'
import { within } from '@/core/util/promises'
import type { CaptureError } from '@/core/media-capture'

/** Milliseconds to wait for the camera's first frame. */
const firstFrameTimeout = 10000

/** Opens the camera and microphone. A camera counts as open once it delivers a picture. */
export async function openStream(
  { $qxLang: language }: Pick<Services, '$qxLang'>,
  constraints: MediaStreamConstraints,
): Promise<MediaStream> {
  const stream = await navigator.mediaDevices.getUserMedia(constraints)
  if (!constraints.video || (await deliversPicture(stream))) return stream
  stopStream(stream)
  const failure: CaptureError = { code: -1, message: language.instant('qx.core.capturenocamera') }
  throw failure
}

export function stopStream(stream: MediaStream) {
  for (const track of stream.getTracks()) track.stop()
}

async function deliversPicture(stream: MediaStream): Promise<boolean> {
  const video = document.createElement('video')
  video.srcObject = stream
  const loaded = new Promise((resolve) => (video.onloadedmetadata = resolve))
  const event = await within(firstFrameTimeout, loaded)
  video.srcObject = null
  return !!event
}
