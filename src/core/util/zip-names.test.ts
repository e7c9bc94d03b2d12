import { expect, test } from 'vitest'
import { decodeZipName } from './zip-names'

/** How fflate reads a name whose entry does not say that it is in UTF-8. */
const unmarked = (name: string) => String.fromCharCode(...new TextEncoder().encode(name))

test.each([
  ['UTF-8 that is not marked so', unmarked('資料/mañana.json'), '資料/mañana.json'],
  ['UTF-8 that is marked so', '資料/mañana.json', '資料/mañana.json'],
  ['Latin-1', 'ma\xf1ana.json', 'mañana.json'],
  ['code page 850', 'ma\xa4ana.json', 'mañana.json'],
  ['code page 850 that has letters of Latin-1', 'Li\x87\xc6o.json', 'Lição.json'],
])('the name of a ZIP entry in %s', (_, read, name) => {
  expect(decodeZipName(read)).toBe(name)
})
