import { within } from '@/core/util/promises'
import type { CaptureError } from '@/core/media-capture'

/** Milliseconds to wait for the camera's first frame. */
const firstFrameTimeout = 10000

const noPicture: CaptureError = { code: -1, message: 'Cannot connect to webcam.' }

/** Opens the camera and microphone. A camera counts as open once it delivers a picture. */
export async function openStream(constraints: MediaStreamConstraints): Promise<MediaStream> {
  const stream = await navigator.mediaDevices.getUserMedia(constraints)
  if (!constraints.video || (await deliversPicture(stream))) return stream
  stopStream(stream)
  throw noPicture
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
