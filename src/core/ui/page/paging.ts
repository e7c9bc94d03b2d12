import { computed, shallowRef, watch } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'

export interface Page<Item> {
  items: Item[]
  canLoadMore: boolean
}

/**
 * Appends further pages to the first one, which is part of a screen's data. When that is loaded again,
 * the list stays as long as the user has made it, and its further pages are read again too.
 *
 *   const { items, canLoadMore, loadMore } = usePaging(() => data.value?.page, readPage, idOf)
 *   <QxLoadMore v-if="canLoadMore" :action="loadMore" />
 */
export function usePaging<Item, Cursor>(
  firstPage: () => (Page<Item> & Cursor) | undefined,
  /** `page` counts from 0. What `previous` has beside its items can tell where the next page begins. */
  read: (page: number, previous: Page<Item> & Cursor) => Promise<Page<Item> & Cursor>,
  keyOf: (item: Item) => unknown,
  {
    /** What the list shows, such as a group. When that changes, the list starts with its first page. */
    subject = (): unknown => undefined,
  } = {},
) {
  const pages = shallowRef<(Page<Item> & Cursor)[]>([])
  const latest = new Latest()
  let shownSubject: unknown

  watch(
    firstPage,
    (first) => {
      const isSameList = subject() === shownSubject
      shownSubject = subject()
      pages.value = first ? [first, ...(isSameList ? pages.value.slice(1) : [])] : []
      void readAgain(latest.begin())
    },
    { immediate: true, flush: 'sync' },
  )

  async function readAgain(isLatest: () => boolean) {
    for (let index = 1; index < pages.value.length; index++) {
      const reading = read(index, pages.value[index - 1])
      const fresh = await reading.catch(ignore('read a page again'))
      if (!isLatest()) return
      if (fresh) pages.value = pages.value.with(index, fresh)
      if (fresh && !fresh.canLoadMore) pages.value = pages.value.slice(0, index + 1)
    }
  }

  /** Reads the next page. After a failure, which `QxLoadMore` shows, the button stays for another try. */
  async function loadMore(): Promise<void> {
    const [first] = pages.value
    const listed = shownSubject
    const index = pages.value.length
    const page = await read(index, pages.value[index - 1])
    if (pages.value[0] === first && pages.value.length === index) {
      pages.value = [...pages.value, page]
    } else if (shownSubject === listed && pages.value.at(-1)?.canLoadMore) {
      // The same list was loaded again meanwhile, and may have moved items from one page to another.
      await loadMore()
    }
  }

  return {
    /** Each item once: one that is added on the site pushes others onto the next page, which repeats them. */
    items: computed(() => {
      const all = pages.value.flatMap(({ items }) => items)
      const distinct = new Map<unknown, Item>()
      // Keeps the item of the earlier page, which is newer while the others are read again.
      for (const item of all) if (!distinct.has(keyOf(item))) distinct.set(keyOf(item), item)
      return [...distinct.values()]
    }),
    canLoadMore: computed(() => !!pages.value.at(-1)?.canLoadMore),
    loadMore,
  }
}
