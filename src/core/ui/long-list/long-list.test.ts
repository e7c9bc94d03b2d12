/*
 * Mounts a tree of rows through the list component in a real browser and compares the ids in the
 * page with the tree's document order at several moments. `makeRows` builds the tree, `flatten`
 * gives the expected order, and `show` renders it, with each row's children as a further list
 * inside its slot. Replacing `rows.value` renders the same list again with other items.
 */
import { h, nextTick, shallowRef, type VNode } from 'vue'
import { expect, test, vi } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxLongList from './QxLongList.vue'
import { isRenderingRows } from './row-queue'

interface Row {
  id: string
  children?: Row[]
}

/**
 * Takes one count per level: `makeRows('a', 2, 40)` gives 2 rows with 40 children each. When the
 * counts run out, `count` is undefined and the empty array ends the recursion.
 */
const makeRows = (prefix: string, ...[count, ...deeper]: number[]): Row[] =>
  Array.from({ length: count ?? 0 }, (_, index) => {
    const id = `${prefix}.${index}`
    return { id, children: makeRows(id, ...deeper) }
  })
const flatten = (rows: Row[] = []): string[] =>
  rows.flatMap(({ id, children }) => [id, ...flatten(children)])

function show(initial: Row[]) {
  const rows = shallowRef(initial)
  const onRendered = vi.fn()
  const list = (items?: Row[], props = {}): VNode =>
    h(
      QxLongList<Row>,
      { items, ...props },
      { default: ({ item }: { item: Row }) => [h('p', item.id), list(item.children)] },
    )
  const host = mountForTest(bootForTest(), () => list(rows.value, { onRendered }))
  const ids = () => [...host.children].map((row) => row.textContent)
  return { rows, host, ids, onRendered }
}

test('nested rows appear in document order: a screenful at once, then a few per frame', async () => {
  const tree = makeRows('a', 3, 8, 4)
  const all = flatten(tree)
  const { host, ids, onRendered } = show(tree)
  const snapshots = [ids()]
  new MutationObserver(() => snapshots.push(ids())).observe(host, { childList: true })
  // The first 24 rows, the default `screenful` of `RowQueue`, are there as soon as the mount
  // returns.
  expect(snapshots[0]).toHaveLength(24)
  await new Promise(requestAnimationFrame)
  // The tree has 3 + 24 + 96 = 123 rows, so at most 61 may be there by now.
  expect(ids().length).toBeLessThan(all.length / 2)

  await vi.waitFor(() => expect(onRendered).toHaveBeenCalled())
  expect(ids()).toEqual(all)
  for (const snapshot of snapshots) expect(snapshot).toEqual(all.slice(0, snapshot.length))
})

test('a refreshed list keeps its rows, and a different one is spread over frames again', async () => {
  const { rows, host, ids, onRendered } = show(makeRows('a', 2, 40))
  await vi.waitFor(() => expect(onRendered).toHaveBeenCalled())
  const elements = [...host.children]

  rows.value = [{ id: 'new' }, ...makeRows('a', 2, 40)]
  await nextTick()
  expect(ids()).toEqual(flatten(rows.value))
  expect(elements.every((element) => element.isConnected)).toBe(true)

  rows.value = makeRows('b', 100)
  await nextTick()
  expect(ids().length).toBeLessThan(30)
  // The list is replaced again while most of its rows still wait to be rendered.
  rows.value = makeRows('c', 60)
  await vi.waitFor(() => expect(ids()).toEqual(flatten(rows.value)))
  // Rows cancelled by the second replacement must not leave their queue marked as busy.
  await vi.waitFor(() => expect(isRenderingRows()).toBe(false))
})
