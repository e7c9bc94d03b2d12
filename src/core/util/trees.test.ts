/*
 * Checks how `formatTree` nests a flat list, with `draw` turning the result into a short text to
 * compare.
 */
import { expect, test } from 'vitest'
import { formatTree, type TreeNode } from './trees'

interface Item {
  id: number
  parent: number | string
}

/** The ids of a tree, such as "1(2 3)". */
function draw(nodes: TreeNode<Item>[]): string {
  return nodes
    .map(({ id, children }) => id + (children.length ? `(${draw(children)})` : ''))
    .join(' ')
}

const chain = (length: number): Item[] =>
  Array.from({ length }, (_, index) => ({ id: index + 1, parent: index }))

test('nodes beyond the maximum depth are reparented', () => {
  const items = chain(7)
  // Node 5 is at the maximum depth, so 6 moves to 4. Node 7 then follows the changed parent of 6
  // and lands under 4 too.
  expect(draw(formatTree(items))).toBe('1(2(3(4(5 6 7))))')
  expect(items[6].parent).toBe(4)
})

test('only children that come after their parent belong to the tree', () => {
  // Node 3 precedes its parent and 5 has none, so both are left out.
  const items = [
    { id: 3, parent: 1 },
    { id: 1, parent: '0' },
    { id: 4, parent: 1 },
    { id: 5, parent: 9 },
  ]
  expect(draw(formatTree(items))).toBe('1(4)')
})
