/*
 * Checks how the lines of a site's setting become menu items in a given language, and which icons
 * their names lead to.
 */
import { expect, test } from 'vitest'
import { findIcon } from '@/core/ui/named-icons'
import { readCustomItems } from './custom-items'

const lines = [
  'A|https://x.org/a|app|EN',
  'no type|https://x.org/b',
  ' Map | https://x.org/map | embedded || ion-map',
  'B|https://x.org/a|app|fr|ion-pizza',
  'Karte|https://x.org/map|embedded|de',
  '|https://x.org/c|app',
].join('\r\n')

// In German the first item has neither a "de" label nor one for all languages, so it falls back to
// the default language "en" and shows A.
test.each([
  ['en', ['A ion-link', 'Map ion-map']],
  ['fr', ['B ion-pizza', 'Map ion-map']],
  ['de', ['A ion-link', 'Karte ion-qr-scanner']],
  ['de-du', ['A ion-link', 'Karte ion-qr-scanner']],
])('items of a site in the language "%s"', (language, shown) => {
  const items = readCustomItems(lines, language)
  expect(items.map(({ label, icon }) => `${label} ${icon}`)).toEqual(shown)
  expect(items.map(({ url, type }) => [url, type])).toEqual([
    ['https://x.org/a', 'app'],
    ['https://x.org/map', 'embedded'],
  ])
})

test('without the setting there are no items', () => {
  expect(readCustomItems(undefined, 'en')).toEqual([])
  expect(readCustomItems('', 'en')).toEqual([])
})

test.each([
  ['ion-ios-book-outline', 'ion-book'],
  ['ion-person-stalker', 'ion-people'],
  ['ion-music-note', 'ion-musical-note'],
  ['ion-stats-bars', 'ion-stats-chart'],
  ['ion-key-2', 'ion-key'],
])('%s is drawn as %s', (name, today) => {
  expect(findIcon(name)).toBe(findIcon(today))
  // Two names that both fell back to the link would pass the comparison above, so this makes sure
  // that a drawing was found.
  expect(findIcon(name)).not.toBe(findIcon('ion-link'))
})

test('an item with an unknown icon looks like a link', () => {
  expect(findIcon('fa-unheard-of')).toBe(findIcon('ion-link'))
})
