/*
 * Swaps a `<video>` element for an iframe with YouTube's embedded player when its video.js
 * settings name YouTube first and its first source yields an id. A video that fails a check stays
 * untouched.
 */
import { ignore } from '@/kernel/log'
const embeddedPlayer = 'https://www.youtube.com/embed/'

interface PlayerSettings {
  techOrder?: string[]
  sources?: { src?: string }[]
}

/** Replaces a video.js player for YouTube with YouTube's own iframe. */
export function embedServiceVideo(video: HTMLVideoElement) {
  if (!video.classList.contains('video-js')) return
  const { techOrder, sources } = readSettings(video)
  const id = techOrder?.[0] === 'youtube' && getYoutubeId(sources?.[0]?.src)
  if (!id) return
  const frame = video.ownerDocument.createElement('iframe')
  frame.id = video.id
  frame.src = embeddedPlayer + encodeURIComponent(id)
  frame.width = '100%'
  frame.height = '300'
  frame.setAttribute('frameborder', '0')
  frame.allowFullscreen = true
  video.replaceWith(frame)
}

function readSettings({ dataset }: HTMLVideoElement): PlayerSettings {
  try {
    // The text `null` parses without an error, hence the last fallback.
    return JSON.parse(dataset.setup ?? dataset.setupLazy ?? '{}') ?? {}
  } catch (error) {
    ignore('read the settings of a video player')(error)
    return {}
  }
}

export function getYoutubeId(address: string | undefined): string | undefined {
  // For `watch?v=abcdefghijk&t=5`, the group stops at `&` and gives `abcdefghijk`, which has the
  // required 11 characters.
  const id = address?.match(/^.*(?:youtu\.be\/|v\/|\/u\/\w\/|embed\/|watch\?)\??v?=?([^#&?]*)/)?.[1]
  return id?.length === 11 ? id : undefined
}
