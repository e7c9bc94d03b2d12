/*
 * Keeps the text, results and progress of one search, and lets only the newest of overlapping runs
 * change them.
 */
import { onUnmounted, ref, shallowRef } from 'vue'
import { Latest } from '@/kernel/latest'
import { useServices } from '@/kernel/vue'

/** A search whose results replace a tab's list until it is cleared. A failure changes nothing. */
export function useSearch<Result>(find: (text: string) => Promise<Result[]>, failure: string) {
  const { $qxApp: app, $qxUtil: util } = useServices()
  const text = ref('')
  const results = shallowRef<Result[]>()
  const isSearching = ref(false)
  const latest = new Latest()
  let searched = ''
  onUnmounted(() => latest.cancel())

  async function run(query: string) {
    const isLatest = latest.begin()
    try {
      const found = await find(query)
      // Stored together, so `repeatSearch` asks again for the results on screen and not for a
      // later query that failed.
      if (isLatest()) [results.value, searched] = [found, query]
    } catch (error) {
      if (isLatest()) util.showErrorModalDefault(error, failure)
    }
    // An overtaken run leaves the flag to the run or the clearing that replaced it.
    if (isLatest()) isSearching.value = false
  }

  function search(query: string): Promise<void> {
    app.closeKeyboard()
    isSearching.value = true
    return run(query)
  }

  function clearSearch() {
    // Without this, an answer still on its way would fill the list again.
    latest.cancel()
    text.value = ''
    results.value = undefined
    isSearching.value = false
  }

  return { text, results, isSearching, search, clearSearch, repeatSearch: () => run(searched) }
}
