import { computed, ref, shallowReactive, watchEffect } from 'vue'
import { ignore } from '@/kernel/log'
import type { Visit } from '@/kernel/navigation/visit'

type Refresh = () => Promise<unknown>

/** The `refresh` of each page, by the id of its visit. */
const pageRefreshes = shallowReactive(new Map<string, Refresh>())
/** The context menu entries that refresh a page. */
const menuRefreshes = shallowReactive(new Set<{ visitId: string }>())

/** Suppresses a page's refresh button while its context menu has an entry for that. */
export function useMenuRefresh(visit: Visit, isOffered: () => boolean) {
  const entry = { visitId: visit.id }
  watchEffect((onCleanup) => {
    if (!isOffered()) return
    menuRefreshes.add(entry)
    onCleanup(() => menuRefreshes.delete(entry))
  })
}

/** Refreshes the item in the detail pane of a list, for a user who has refreshed the list. */
export async function refreshBeside({ beside }: Visit): Promise<void> {
  const refresh = beside && pageRefreshes.get(beside.id)
  await refresh?.().catch(ignore('refresh the item'))
}

/** The header's refresh button. The panes of a split view share a header, so one button serves both. */
export function useRefreshButton(visit: Visit, getRefresh: () => Refresh | undefined) {
  watchEffect((onCleanup) => {
    const refresh = getRefresh()
    if (!refresh) return
    pageRefreshes.set(visit.id, refresh)
    onCleanup(() => pageRefreshes.delete(visit.id))
  })

  const refreshes = computed(() => {
    const inMenu = [...menuRefreshes].map(({ visitId }) => visitId)
    const panes = visit.beside ? [visit, visit.beside] : [visit]
    return panes.flatMap(({ id }) => (inMenu.includes(id) ? [] : (pageRefreshes.get(id) ?? [])))
  })
  const isRefreshing = ref(false)

  async function refreshPanes() {
    isRefreshing.value = true
    await Promise.all(refreshes.value.map((refresh) => refresh().catch(ignore('refresh the page'))))
    isRefreshing.value = false
  }

  const isOffered = computed(() => isRefreshing.value || refreshes.value.length > 0)
  return { isOffered, isRefreshing, refreshPanes }
}
