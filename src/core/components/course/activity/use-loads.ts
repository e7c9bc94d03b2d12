import { computed } from 'vue'
import type { Subject } from '@/core/sites/types'
import { useScreenData } from '@/core/ui/page/screen-data'
import type { Reading } from './service'

/** What a load does before it reads, and how it reads. */
export interface Load extends Pick<Reading, 'cache'> {
  invalidate?: boolean
  sync?: boolean
  showsSyncFailure?: boolean
}

/**
 * `useScreenData` for a screen that synchronises: each load says whether it does. `useActivity` builds
 * on it; other screens use it with `useScreenSync`. `first` may replace the load at opening.
 */
export function useLoads<D>(
  fetch: (how: Load) => Promise<D>,
  failure: string,
  shows: readonly Subject[],
  first = () => fetch({ sync: true }),
) {
  const screen = useScreenData(first, { failure, shows, update })
  const load = (how: Load = {}): Promise<boolean> => screen.loadWith(() => fetch(how))
  // Hoisted, since `useScreenData` takes it before `load` exists.
  function update() {
    return load({ cache: 'at-once' })
  }
  const reload = (how: Load = {}) => screen.reloadWith(() => fetch(how))
  const refresh = () => load({ invalidate: true, sync: true })
  const tryAgain = () => reload({ invalidate: true, sync: true })

  return {
    data: screen.data,
    isLoaded: screen.isLoaded,
    isLoading: screen.isLoading,
    /** For `QxPage`. */
    refresh: computed(() => screen.refresh.value && refresh),
    /** For `QxLoading`. */
    retry: computed(() => screen.retry.value && tryAgain),
    /** Loads again while the content stays visible. */
    load,
    /** Like `load`, after a save: what was sent shows at once, and the site's answer corrects it. */
    update,
    /** Loads again behind the spinner, such as for another group. */
    reload,
  }
}
