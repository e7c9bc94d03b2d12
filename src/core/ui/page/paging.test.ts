/*
 * Runs usePaging against a list of names that a test can swap between two loads. In openList, load
 * puts page 0 into first, loadMore reads the next index, and group is the subject that tells one
 * list from another. Pages are sliced at the moment of the call, so one can be out of date when it
 * arrives.
 */
import { nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import { usePaging, type Page } from './paging'

/** A list of names on a site, two on a page. */
function openList(site: { names: string[] }) {
  const readPage = async (page: number): Promise<Page<string>> => ({
    items: site.names.slice(page * 2, page * 2 + 2),
    canLoadMore: site.names.length > page * 2 + 2,
  })
  const first = ref<Page<string>>()
  const group = ref(1)
  const paging = usePaging(
    () => first.value,
    readPage,
    (name) => name,
    { subject: () => group.value },
  )
  const load = async () => void (first.value = await readPage(0))
  return { ...paging, load, group }
}

test('a list that is loaded again stays as long as it was, and shows what is new on every page', async () => {
  const site = { names: ['a', 'b', 'c', 'd', 'e', 'f', 'g'] }
  const { items, loadMore, canLoadMore, load } = openList(site)
  await load()
  await loadMore()
  await loadMore()
  expect(items.value).toEqual(['a', 'b', 'c', 'd', 'e', 'f'])

  // Page 0 becomes new, a while the old c, d and e, f stay, so b is missing until page 1 is read
  // again as b, d.
  site.names = ['new', 'a', 'b', 'd', 'e', 'f', 'g']
  await load()
  expect(items.value).toEqual(['new', 'a', 'c', 'd', 'e', 'f'])
  await expect.poll(() => items.value).toEqual(['new', 'a', 'b', 'd', 'e', 'f'])
  expect(canLoadMore.value).toBe(true)

  // Page 1 is now just c, and 3 > 4 is false, so the third page is cut off instead of read.
  site.names = ['a', 'b', 'c']
  await load()
  await expect.poll(() => items.value).toEqual(['a', 'b', 'c'])
  expect(canLoadMore.value).toBe(false)
})

test('a page that is read while the list is loaded again comes all the same', async () => {
  const site = { names: ['a', 'b', 'c', 'd', 'e'] }
  const { items, loadMore, load } = openList(site)
  await load()
  // This call takes c, d from the old names. Beside new, a that would lose b, so the page has to
  // be read again as b, c.
  const more = loadMore()
  site.names = ['new', 'a', 'b', 'c', 'd', 'e']
  await load()
  await more
  expect(items.value).toEqual(['new', 'a', 'b', 'c'])
})

test('another list starts with its first page, and takes no late page of the old one', async () => {
  const site = { names: ['a', 'b', 'c', 'd', 'e'] }
  const { items, loadMore, load, group } = openList(site)
  await load()
  await loadMore()
  const late = loadMore()
  // The subject is compared only when the first page changes, so the group has to change before
  // the load.
  group.value = 2
  site.names = ['x', 'y', 'z']
  await load()
  await late
  await nextTick()
  expect(items.value).toEqual(['x', 'y'])
})
