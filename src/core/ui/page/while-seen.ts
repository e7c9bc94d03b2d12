import { watch } from 'vue'
import { useServices } from '@/kernel/vue'
import { siteTime } from '@/core/sites/time'
import { useAttention } from '../attention'

/**
 * Keeps something up to date that can change on the site unnoticed, such as an activity that is closed: if it
 * is due, calls `ask` when the user returns to the screen, and every minute while they look at it.
 */
export function whileSeen(isDue: () => boolean, ask: () => unknown, isDueByTime = isDue) {
  const qx = useServices()
  const isSeen = useAttention(() => isDue() && ask())
  watch(
    () => Math.floor(siteTime(qx) / 60),
    () => isSeen() && isDueByTime() && ask(),
  )
}
