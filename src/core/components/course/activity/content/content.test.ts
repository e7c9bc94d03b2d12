/*
 * Tests how a reference in markup finds its file, and how a module's structure becomes a flat list
 * that the arrows can walk.
 */
import { expect, test } from 'vitest'
import { findNeighbours } from '@/core/ui/navigation/toc'
import { relativePathOf, resolveReference } from './files'
import { readStructure } from './structure'

const file = (filepath: string, filename: string) => ({ type: 'file', filepath, filename })

test.each([
  ['a.html', 'a.html', ''],
  ['/a.html?page=2#end', 'a.html', '?page=2#end'],
  ['#2/100% sure?.html', '#2/100% sure?.html', ''],
  ['%232/100%25%20sure%3F.html#top', '#2/100% sure?.html', '#top'],
  ['../a.html', undefined, undefined],
  ['', undefined, undefined],
])('the reference "%s" names %s', (reference, path, rest) => {
  // The second file's name contains "#", "?" and "%". Written literally, it matches whole and
  // leaves no rest; in its encoded form, "#top" is cut off before the path is decoded.
  const found = resolveReference([file('/', 'a.html'), file('/#2/', '100% sure?.html')], reference)
  expect([found && relativePathOf(found.file), found?.rest]).toEqual([path, rest])
})

test('a table of contents has two levels, and the arrows skip its headings', () => {
  const item = (title: string, href: string, ...subitems: object[]) => ({ title, href, subitems })
  const content = JSON.stringify([
    item('A', '', item('B', 'b', item('too deep', 'x'))),
    item('C', '', item('D', 'd')),
  ])
  const items = readStructure([{ type: 'content', filename: 'structure', content }])
  expect(items.map(({ title }) => title)).toEqual(['A', 'B', 'C', 'D'])
  // Headings have an empty `href` and are passed over: the arrow from B (1) leads to D (3), past C
  // (2). Index 4 is beyond the list, so it has no neighbours.
  const around = (index: number) => findNeighbours(items, items[index], ({ href }) => href)
  expect([around(1), around(3), around(4)]).toEqual([
    { next: items[3] },
    { previous: items[1] },
    {},
  ])
})
