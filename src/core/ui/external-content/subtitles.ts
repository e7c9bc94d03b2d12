import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'

/**
 * Has the subtitles of a video stand where a phone's player does not cut them off. Other players move
 * them out of the way of their controls, but only as long as nobody else places them.
 */
export function placeSubtitles({ $qxApp: app }: Services, { textTracks }: HTMLVideoElement) {
  if (!app.isDevice()) return
  const line = app.isTablet() || isPlatform('android') ? 90 : 80
  const watch = (track: TextTrack) =>
    track.addEventListener('cuechange', () => placeCues(track, line), { once: true })
  for (const track of textTracks) watch(track)
  textTracks.addEventListener('addtrack', ({ track }) => track && watch(track))
}

/** `line` is a percentage of the picture's height. */
function placeCues({ cues }: TextTrack, line: number) {
  for (const cue of cues ?? []) Object.assign(cue, { snapToLines: false, line, size: 100 })
}
