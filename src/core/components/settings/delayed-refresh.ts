import { onUnmounted } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'

/** Milliseconds after the last change at which the cached answer is read again. */
const refreshDelay = 5000

export interface CachedAnswer {
  invalidate(siteId?: string): Promise<unknown>
  read(siteId?: string): Promise<unknown>
}

/**
 * Returns a debounced function that refreshes the cached answer behind a settings screen, so that
 * it shows the saved values next time. Leaving the screen runs a pending refresh at once.
 */
export function useDelayedRefresh(cache: CachedAnswer): () => void {
  const { $qxClock: clock, $qxSite: site } = useServices()
  const siteId = site.getId()
  let cancel: (() => void) | undefined
  let isUnmounted = false

  async function refresh() {
    cancel?.()
    cancel = undefined
    await cache.invalidate(siteId).catch(ignore('invalidate the preferences'))
    await cache.read(siteId).catch(ignore('read the preferences'))
  }

  onUnmounted(() => {
    isUnmounted = true
    if (cancel) void refresh()
  })

  return () => {
    cancel?.()
    cancel = clock.after(isUnmounted ? 0 : refreshDelay, refresh)
  }
}
