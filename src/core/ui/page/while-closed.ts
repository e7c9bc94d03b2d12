import { watch } from 'vue'
import { useServices } from '@/kernel/vue'
import { siteTime } from '@/core/sites/time'
import { useAttention } from '../attention'

/**
 * For what a site keeps closed without saying until when: calls `ask` with each minute of the site while
 * the user looks at the screen, and when they return to it.
 */
export function whileClosed(isClosed: () => boolean, ask: () => unknown) {
  const qx = useServices()
  const askIfClosed = () => isClosed() && ask()
  const isSeen = useAttention(askIfClosed)
  watch(
    () => Math.floor(siteTime(qx) / 60),
    () => isSeen() && askIfClosed(),
  )
}
