/*
 * Pins down the wiki's pure rules with tables of small inputs, from block ids to edit links. The
 * subwiki cases are short rows that `entriesOf` runs through the real `toEntries` with one shared
 * context, so their expectations depend on its sorting and naming as well as on the function under
 * test.
 */
import { expect, test } from 'vitest'
import { subwikiBlockId } from './ids'
import { constructMap, replaceEditLinks } from './pages'
import { chooseDefault, toEntries, toSections } from './subwiki-list'
import { isSamePage } from './sync/sync'

const me = 7
/**
 * Group 6 has no name here, so the row `[4, 6, 9]` gets an empty group label. User 0 has none
 * either, which makes a group's own row fall back to the name of the group.
 */
const context = {
  groups: [3, 5, 8].map((id) => ({ id, name: `Group ${id}` })),
  names: new Map([me, 9].map((id) => [id, `User ${id}`])),
  translate: (key: string) => key.split('.').at(-1) ?? '',
}

/**
 * An id of -1 marks a subwiki that is not created yet; 0 means no group or no user. Leaving out
 * `canedit` is not the same as false: in the case of groups, such a row comes under no heading.
 */
type Row = [id: number, groupid: number, userid: number, canedit?: boolean]

function entriesOf(rows: Row[]) {
  const subwikis = rows.map(([id, groupid, userid, canedit]) => ({ id, groupid, userid, canedit }))
  return toEntries(
    subwikis.map((each) => ({ ...each, wikiid: 1 })),
    context,
  )
}

test.each([
  [{ subwikiid: '5', wikiid: 3, userid: 7, groupid: 2 }, 5],
  [{ subwikiid: -1, wikiid: 3, userid: '7' }, '3:7:0'],
  [{ subwikiid: 0, wikiid: 0 }, false],
])('the block id of %o is %s', (ids, expected) => {
  expect(subwikiBlockId(ids)).toBe(expected)
})

// Empty attributes and the encoding of a URL may differ between the two sides, but not the file
// name.
test.each([
  ['<p class="">Mine <img alt="" src="a%20b.png"></p>', true],
  ['<p>Mine <img src="c.png"></p>', false],
])('whether %s is a page that was sent with a picture: %s', (onSite, expected) => {
  expect(isSamePage(onSite, '<p>Mine <img src="a b.png"></p>')).toBe(expected)
})

// prettier-ignore
test.each<[string, Row[], string]>([
  ['an existing group before one to be created', [[-1, 3, 0, true], [2, 5, 0, true], [4, 8, 0, false]], 'Group 5'],
  ['the first group to be created', [[-1, 0, 0, true], [-1, 5, 0, true], [-1, 3, 0, true]], 'Group 3'],
  ["one's own, although it is not created", [[2, 0, 9, true], [-1, 0, me, true]], 'User 7'],
  ["another's that may be edited", [[1, 0, me, false], [2, 0, 9, true]], 'User 9'],
  ['the first, when none may be edited', [[2, 5, 0, false], [1, 3, 0, false]], 'Group 3'],
])('the default subwiki is %s', (_case, rows, expected) => {
  expect(chooseDefault(entriesOf(rows), me)?.name).toBe(expected)
})

// prettier-ignore
test.each<[string, Row[], string[]]>([
  ['groups', [[4, 8, 0, false], [2, 5, 0, true], [1, 0, 0], [6, 0, 0], [3, 3, 0, true]],
    [': allparticipants', 'mygroups: Group 3,Group 5', 'othergroups: Group 8']],
  ['users in groups', [[1, 5, me], [2, 0, 9], [3, 5, 9], [4, 6, 9]],
    ['notingroup: User 9', 'Group 5: User 7,User 9', ': User 9']],
  ['users', [[1, 0, 9], [2, 0, me]], [': User 9,User 7']],
])('the picker sections of %s', (_case, rows, expected) => {
  const sections = toSections(entriesOf(rows), context.translate)
  expect(
    sections.map(({ label, subwikis }) => `${label}: ${subwikis.map(({ name }) => name)}`),
  ).toEqual(expected)
})

// A group is a run of neighbours in sorted order, not one per letter: Ábaco sorts between Aaron
// and Apple, so A comes twice.
test.each([
  ['banana,avocado,Apple', 'A Apple,avocado|B banana'],
  ['Apple,Ábaco,Aaron', 'A Aaron|Á Ábaco|A Apple'],
])('the map of %s', (titles, expected) => {
  const groups = constructMap(titles.split(',').map((title) => ({ title })))
  const lines = groups.map(({ label, pages }) => `${label} ${pages.map(({ title }) => title)}`)
  expect(lines.join('|')).toBe(expected)
})

// The absolute link and the quoted code must come out unchanged.
test('only relative edit links become absolute', () => {
  const others = '<a href="https://a.example/edit.php">b</a><code>href="edit.php</code>'
  expect(replaceEditLinks(`<a class="c" href="edit.php?pageid=1">a</a>${others}`, '//site')).toBe(
    `<a class="c" href="//site/mod/wiki/edit.php?pageid=1">a</a>${others}`,
  )
})
