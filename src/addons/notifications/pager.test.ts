/*
 * Tests the pager on an inbox in memory, where marking moves items from the unread list to the
 * read one. Results are compared by an item's place, which stays the same, and not by its id.
 * Spies on both list functions show the offsets asked for and can be made to fail.
 */
import { expect, test, vi } from 'vitest'
import { NotificationPager, type PageSource } from './pager'

const ids = (count: number) => Array.from({ length: count }, (_, index) => index + 1)

interface Item {
  /** Its place, newest first. */
  at: number
  /** May change when the item is marked as read, and then equal the id of an unread one. */
  id: number
}

/** Newest first: the unread ones, and then the read ones. */
function inbox(unread: number, read: number, canMark: (at: number) => boolean = () => true) {
  const items = ids(unread + read).map((at) => ({ at, isRead: at > unread }))
  // Filters at each call, so an offset applies to the list as it is then: once 20 of 45 are
  // marked, offset 0 of the unread list is item 21. A read item's id is its place plus 7, so item
  // 1 gets the id of unread item 8, and comparing ids would confuse the two.
  const list = (isRead: boolean) =>
    vi.fn<PageSource<Item>['getUnread']>(async (offset, limit) =>
      items
        .filter((item) => item.isRead === isRead)
        .slice(offset, offset + limit)
        .map(({ at }) => ({ at, id: isRead ? at + 7 : at })),
    )
  const source = {
    keyOf: ({ at }: Item) => at,
    getUnread: list(false),
    getRead: list(true),
    async markRead(page: Item[]) {
      await new Promise((resolve) => setTimeout(resolve))
      const marked = page.filter(({ at }) => canMark(at))
      for (const { at } of marked) items[at - 1].isRead = true
      return marked.length
    },
  }
  return { source, pager: new NotificationPager(source) }
}

async function readAll(pager: NotificationPager<Item>) {
  const all = await pager.next()
  while (pager.canLoadMore) all.push(...(await pager.next()))
  return all.map(({ at }) => at)
}

test.each([
  [0, 0],
  [0, 40],
  [5, 30],
  [20, 0],
  [40, 3],
  [45, 10],
  [105, 50],
])('%i unread and %i read come once each and in order', async (unread, read) => {
  // Marks all, none, or all but places 3, 6, 9 and so on, so the unread list shrinks fully, not at
  // all or in part.
  for (const canMark of [() => true, () => false, (id: number) => id % 3 > 0]) {
    expect(await readAll(inbox(unread, read, canMark).pager)).toEqual(ids(unread + read))
  }
})

test('a short unread page is filled up with read ones, and both offsets move on', async () => {
  const { source, pager } = inbox(5, 30)
  // Takes 5 unread and 15 read ones, which are the offsets expected next.
  expect(await pager.next()).toHaveLength(20)
  await pager.next()
  expect(source.getUnread).toHaveBeenLastCalledWith(5, 20, true)
  expect(source.getRead).toHaveBeenLastCalledWith(15, 20)
})

test('a site that confirms the marks without applying them does not page for ever', async () => {
  const { source, pager } = inbox(45, 0)
  // Reports success while all 45 stay in the unread list, so the count alone cannot tell the pager
  // that it is getting on.
  source.markRead = async (page) => page.length
  expect(await readAll(pager)).toEqual(ids(45))
})

test('a failed read list fails the page only when that has no unread ones, and is read again', async () => {
  const { source, pager } = inbox(5, 30)
  // The first failure is covered by 5 unread ones; the second meets an empty page and must
  // surface. All 30 read ones still come afterwards, so neither failure may move the offset.
  source.getRead.mockRejectedValueOnce('Broken').mockRejectedValueOnce('Broken')
  expect(await pager.next()).toHaveLength(5)
  await expect(pager.next()).rejects.toBe('Broken')
  expect(await readAll(pager)).toHaveLength(30)
})

test('an old answer, which lists what has been marked since, hides no unread ones', async () => {
  const { source, pager } = inbox(28, 5)
  const first = await pager.next()
  const { getUnread } = source
  // Acts like a cache that still holds the first page, and fails when a new answer is required.
  // Taken as current, the old page would bring nothing new and hide the 8 unread ones left of 28.
  // With the 5 read ones, they make the 13 below.
  source.getUnread = vi.fn(async (offset, limit, mustBeNew) =>
    mustBeNew ? Promise.reject('Broken') : first.slice(offset, offset + limit),
  )
  await expect(pager.next()).rejects.toBe('Broken')
  source.getUnread = getUnread
  expect(await readAll(pager)).toHaveLength(13)
})
