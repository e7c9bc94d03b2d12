import { onUnmounted, shallowRef, watch } from 'vue'
import type { CaptureRequest } from './request'

/** Takes a picture from a stream or records it, and holds the result until it is discarded. */
export function useCapture(
  stream: MediaStream,
  { mimetype, quality }: CaptureRequest,
  onFailure: (error: unknown) => void,
) {
  const isRecording = shallowRef(false)
  const media = shallowRef<Blob>()
  /** An object URL for previewing `media`. */
  const url = shallowRef<string>()
  let recorder: MediaRecorder | undefined

  watch(media, (blob, _, onCleanup) => {
    const created = (url.value = blob && URL.createObjectURL(blob))
    if (created) onCleanup(() => URL.revokeObjectURL(created))
  })
  onUnmounted(stop)

  function takePicture(video: HTMLVideoElement) {
    const canvas = document.createElement('canvas')
    canvas.width = video.videoWidth
    canvas.height = video.videoHeight
    canvas.getContext('2d')?.drawImage(video, 0, 0)
    canvas.toBlob((picture) => (media.value = picture ?? undefined), mimetype, quality)
  }

  function start() {
    const chunks: Blob[] = []
    try {
      recorder = new MediaRecorder(stream, { mimeType: mimetype })
      recorder.ondataavailable = ({ data }) => data.size && chunks.push(data)
      // Also fires when the device is unplugged; what was recorded until then is kept.
      recorder.onstop = () => {
        isRecording.value = false
        if (chunks.length) media.value = new Blob(chunks, { type: mimetype ?? chunks[0].type })
      }
      recorder.start()
      isRecording.value = true
    } catch (error) {
      onFailure(error)
    }
  }

  function stop() {
    recorder?.stop()
  }

  const discard = () => (media.value = undefined)

  return { isRecording, media, url, takePicture, start, stop, discard }
}
