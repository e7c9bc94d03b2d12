import { watch } from 'vue'
import { useServices } from '@/kernel/vue'
import { siteTime } from '@/core/sites/time'
import { useAttention } from '../attention'

/**
 * For what a site keeps closed without saying until when: calls `ask` when the user returns to the screen,
 * and while they look at it, with each minute of the site if it may open by itself.
 */
export function whileClosed(isClosed: () => boolean, ask: () => unknown, opensByTime = isClosed) {
  const qx = useServices()
  const isSeen = useAttention(() => isClosed() && ask())
  watch(
    () => Math.floor(siteTime(qx) / 60),
    () => isSeen() && opensByTime() && ask(),
  )
}
