import { onUnmounted } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'

/** Milliseconds after the last change at which the cached answer is read again. */
const refreshDelay = 5000

export interface CachedAnswer<T = unknown> {
  invalidate(siteId?: string): Promise<unknown>
  read(siteId?: string): Promise<T>
}

/**
 * Keeps the cached answer behind a settings screen up to date with what the user saves there. Leaving the
 * screen runs a pending refresh at once.
 */
export function useDelayedRefresh<T>(cache: CachedAnswer<T>) {
  const { $qxClock: clock, $qxSite: site } = useServices()
  const siteId = site.getId()
  let cancel: (() => void) | undefined
  let isUnmounted = false
  let saves = 0
  let saving: Promise<unknown> = Promise.resolve()

  async function read(): Promise<T> {
    const before = saves
    const answer = await cache.read(siteId)
    await saving
    if (saves === before) return answer
    await cache.invalidate(siteId).catch(ignore('invalidate the preferences'))
    return read()
  }

  function track<R>(save: Promise<R>): Promise<R> {
    saving = Promise.allSettled([saving, save]).then(() => saves++)
    return save
  }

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

  function refreshLater() {
    cancel?.()
    cancel = clock.after(isUnmounted ? 0 : refreshDelay, refresh)
  }

  return {
    /**
     * Reads the answer for the screen. If something was saved meanwhile, reads it again, as it may be older.
     */
    read,
    /** Lets `read` wait for a save that is under way. */
    track,
    /** Debounced; call it after a save, so that the screen shows the saved values next time. */
    refreshLater,
  }
}
