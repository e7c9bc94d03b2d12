import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'

/**
 * Positions cues where a phone's player does not clip them. Desktop players move cues clear of their
 * controls, but only those without a position.
 */
export function placeSubtitles({ $qxApp: app }: Services, { textTracks }: HTMLVideoElement) {
  if (!app.isDevice()) return
  const line = app.isTablet() || isPlatform('android') ? 90 : 80
  const watch = (track: TextTrack) =>
    track.addEventListener('cuechange', () => placeCues(track, line), { once: true })
  for (const track of textTracks) watch(track)
  textTracks.addEventListener('addtrack', ({ track }) => track && watch(track))
}

/** `line` is a percentage of the video's height. */
function placeCues({ cues }: TextTrack, line: number) {
  for (const cue of cues ?? []) Object.assign(cue, { snapToLines: false, line, size: 100 })
}
