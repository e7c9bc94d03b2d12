import { computed, shallowRef } from 'vue'

export interface Page<Item> {
  items: Item[]
  canLoadMore: boolean
}

/**
 * Appends further pages to the first one, which is part of a screen's data. A new first page starts
 * the list again, and drops the pages that are still on their way.
 *
 *   const { items, canLoadMore, loadMore } = usePaging(() => data.value?.page, readPage, idOf)
 *   <QxLoadMore v-if="canLoadMore" :action="loadMore" />
 */
export function usePaging<Item>(
  firstPage: () => Page<Item> | undefined,
  /** `page` counts from 0. */
  read: (page: number) => Promise<Page<Item>>,
  keyOf: (item: Item) => unknown,
  { retriesFailedPage = false } = {},
) {
  const loaded = shallowRef<Page<Item>[]>([])
  const pages = computed(() => {
    const first = firstPage()
    if (!first) return []
    return loaded.value[0] === first ? loaded.value : [first]
  })

  /** A failure is passed on for `QxLoadMore` to show. Without `retriesFailedPage` it ends the list. */
  async function loadMore() {
    const before = pages.value
    const append = (page: Page<Item>) => {
      if (pages.value === before) loaded.value = [...before, page]
    }
    await read(before.length).then(append, (failure) => {
      if (!retriesFailedPage) append({ items: [], canLoadMore: false })
      throw failure
    })
  }

  return {
    /** Each once: an item added on the site meanwhile pushes others onto the next page. */
    items: computed(() => {
      const all = pages.value.flatMap(({ items }) => items)
      return [...new Map(all.map((item) => [keyOf(item), item])).values()]
    }),
    canLoadMore: computed(() => !!pages.value.at(-1)?.canLoadMore),
    loadMore,
  }
}
