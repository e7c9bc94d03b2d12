import { computed, onUnmounted, ref } from 'vue'
import { useServices } from '@/kernel/vue'

interface Options {
  /** Has the next reading ask the site itself. That it fails keeps nobody from reading. */
  invalidate?: () => Promise<unknown>
  /** The language key of what the user is told of a failure that has no text of its own. */
  failure?: string
}

/**
 * What a screen reads when it opens, and anew when the user pulls it down:
 *
 *   const { data: badges, isLoaded, refresh, retry } = useScreenData(
 *     () => $qxaBadges.getUserBadges(id),
 *     {
 *       invalidate: () => $qxaBadges.invalidateUserBadges(id),
 *       failure: 'qxa.badges.errorloading',
 *     },
 *   )
 *
 *   <QxSplitView :refresh="refresh" :load-when="isLoaded">
 *     <QxLoading :hide-until="isLoaded" :retry="retry">
 *
 * The user is told of a failure, and goes on seeing what was there before. Where nothing was, they can
 * try again.
 */
export function useScreenData<T>(read: () => Promise<T>, options: Options = {}) {
  const { $qxUtil: util } = useServices()
  const data = ref<T>()
  const isLoaded = ref(false)
  const isLoading = ref(false)
  const hasNothing = ref(false)
  let newest = 0

  async function load(): Promise<void> {
    const run = ++newest
    isLoading.value = true
    const outcome = await read().then(
      (found) => () => {
        data.value = found
        hasNothing.value = false
      },
      (error) => () => {
        hasNothing.value ||= !isLoaded.value
        util.showErrorModalDefault(error, options.failure ?? 'qx.core.errorloadingcontent')
      },
    )
    if (run !== newest) return
    outcome()
    isLoading.value = false
    isLoaded.value = true
  }

  async function refresh(): Promise<void> {
    await options.invalidate?.().catch(() => {})
    await load()
  }

  async function retry(): Promise<void> {
    isLoaded.value = false
    await load()
  }

  void load()
  // Nobody wants to hear of a screen that they have left.
  onUnmounted(() => newest++)

  return {
    data,
    /** The first reading is over, whatever came of it. */
    isLoaded,
    isLoading,
    /** Reads again what is known by now, such as after a change on the device. */
    load,
    /** Nothing before the first reading is over. */
    refresh: computed(() => (isLoaded.value ? refresh : undefined)),
    /** Reads again from the beginning, when nothing could be read so far. */
    retry: computed(() => (hasNothing.value ? retry : undefined)),
  }
}
