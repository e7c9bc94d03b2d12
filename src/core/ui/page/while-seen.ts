import { watch } from 'vue'
import { useServices } from '@/kernel/vue'
import { siteTime } from '@/core/sites/time'
import { useAttention } from '../attention'

/**
 * For what can change at the site without a sign of it, such as an activity that is closed: calls `ask` when the
 * user returns to the screen, and while they look at it with each minute of the site, if it is due.
 */
export function whileSeen(isDue: () => boolean, ask: () => unknown, isDueByTime = isDue) {
  const qx = useServices()
  const isSeen = useAttention(() => isDue() && ask())
  watch(
    () => Math.floor(siteTime(qx) / 60),
    () => isSeen() && isDueByTime() && ask(),
  )
}
