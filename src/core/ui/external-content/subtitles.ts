import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'

/** Has the subtitles of a video stand at one height, clear of the player's controls. */
export function placeSubtitles({ $qxApp: app }: Services, { textTracks }: HTMLVideoElement) {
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
