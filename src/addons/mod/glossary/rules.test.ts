/*
 * Checks the glossary's rules that need neither a site nor a screen: the lists on offer, cache
 * keys, the place of a new entry, dividers, folder names and saved options. Entries are cast from
 * objects that have just the fields a rule looks at, so a rule that starts to use another field
 * needs it added here.
 */
import { expect, test } from 'vitest'
import { toSections, type BrowseMode } from './browse'
import { listCacheKey, offeredModes, searchList, standardLists, withEntryInOrder } from './lists'
import { getEntryFolder } from './sync/offline'
import { toOptions, toSettings } from './options'
import type { Entry } from './wire'

test("modes are offered in the site's order, two for the date, none for an unknown name", () => {
  // No standard list has the view mode `search`, so it yields nothing, just like the unknown
  // `rating`. Two lists share `date` and come in the order of their declaration.
  const modes = offeredModes(['author', 'search', 'date', 'rating'])
  expect(modes).toEqual(['author_all', 'newest_first', 'recently_updated'])
})

test('a cache key has the arguments of its list, and the query last', () => {
  // After the glossary's id, 9, come the values of `params` as declared, beginning with
  // `fullsearch`, 1. Reordering them in `searchList` would change the key.
  expect(listCacheKey(9, searchList('gas'))).toBe(
    'qxaModGlossary:entriesBySearch:9:1:CONCEPT:ASC:gas',
  )
  expect(listCacheKey(9, standardLists.author_all)).toBe(
    'qxaModGlossary:entriesByAuthor:9:ALL:LASTNAME:ASC',
  )
})

// No concept sorts after Elm in the last two cases. The page of two is short, so Elm goes to its
// end, at index 2; the page of 25 is full, so Elm is left to a later page.
test.each([
  ['on the last page', ['Ash', 'Oak'], 'Ash Elm Oak'],
  ['at its end', ['Ash', 'Birch'], 'Ash Birch Elm'],
  ['on no page that is full and ends before it', Array(25).fill('Ash'), 'Ash'],
])('a new entry has its place in the alphabet: %s', (_, concepts, expected) => {
  const toEntry = (concept: string) => ({ concept }) as Entry
  const page = { count: concepts.length, entries: concepts.map(toEntry) }
  const { entries } = withEntryInOrder(toEntry('Elm'))(page)
  // The set folds the 25 equal concepts into one.
  expect([...new Set(entries.map(({ concept }) => concept))].join(' ')).toBe(expected)
})

// The banana takes two UTF-16 units, so its divider proves that a whole character is taken. The
// two authors have the same name but different ids, and must stay apart.
test.each<[BrowseMode, string[]]>([
  ['letter_all', ['A: apple, Avocado', '🍌: 🍌 split']],
  ['cat_all', ['Fruit: apple', 'Other: Avocado, 🍌 split']],
  ['author_all', ['Sam Lee: apple, Avocado', 'Sam Lee: 🍌 split']],
  ['newest_first', [': apple, Avocado, 🍌 split']],
])('the dividers of %s', (mode, expected) => {
  const entries = [
    { concept: 'apple', categoryname: 'Fruit', userid: 1, userfullname: 'Sam Lee' },
    { concept: 'Avocado', categoryname: 'Other', userid: 1, userfullname: 'Sam Lee' },
    { concept: '🍌 split', categoryname: 'Other', userid: 2, userfullname: 'Sam Lee' },
  ] as Entry[]
  const sections = toSections(entries, mode).map(
    ({ divider = '', entries }) => `${divider}: ${entries.map((e) => e.concept).join(', ')}`,
  )
  expect(sections).toEqual(expected)
})

test.each(['../../up', 'a/b\\c', 'con: "x"?', 'Atom', '細'.repeat(300)])(
  'concept %# is one short folder name that any disk takes',
  (concept) => {
    const folder = getEntryFolder({ glossaryid: 1, concept, timecreated: 5 })
    // The part made from the concept may have only small letters and underscores, from 1 to 200 of
    // them, even for 300 Chinese characters.
    expect(folder).toMatch(/^offlineglossary\/1\/newentry_[a-z_]{1,200}_5$/)
  },
)

// `casesensitive` is given each time but is saved only where linking is both offered and chosen.
test.each([
  [false, 1, {}],
  [true, 0, { usedynalink: 0 }],
  [true, 1, { usedynalink: 1, casesensitive: 1, fullmatch: 0 }],
])('linking offered: %s, chosen: %s', (autolinking, usedynalink, linking) => {
  const settings = toSettings({ usedynalink, casesensitive: 1 })
  const expected = { aliases: '', categories: '2', ...linking }
  expect(toOptions(settings, '2', autolinking)).toEqual(expected)
})
