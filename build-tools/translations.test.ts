/*
 * Checks the language folders against English and checks the names, separators and scripts that
 * readers get. One group reads the JSON files in `lang` directly and compares keys, placeholders
 * and tags file by file. The others go through `readTexts`, `readArrivingTexts` and
 * `toSerbianLatin`, so they also cover texts that are inherited, adapted or computed.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { readArrivingTexts } from './arriving-texts.ts'
import { toSerbianLatin } from './serbian.ts'
import { readTexts } from './texts.ts'

const languages = new URL('../lang/', import.meta.url)

const read = (language: string, file: string): Record<string, string> =>
  JSON.parse(readFileSync(new URL(`${language}/${file}`, languages), 'utf8'))

/** What a translation may not change. */
const markup = (text: string) => ({
  placeholders: [...new Set(text.match(/\{\{.*?\}\}/g))].sort(),
  tags: text.match(/<.*?>/g)?.sort(),
})

/**
 * English is the yardstick, so it isn't compared with itself.
 */
const translated = readdirSync(languages).filter((language) => language !== 'en')

test.each(translated)('the texts of %s fit the English ones', (language) => {
  for (const file of readdirSync(new URL(language, languages))) {
    const original = read('en', file)
    const texts = read(language, file)
    // A translation may lack keys, but one that English doesn't have fails. That also keeps
    // `original[key]` defined in the loop below.
    expect(Object.keys(original), file).toEqual(expect.arrayContaining(Object.keys(texts)))
    for (const [key, text] of Object.entries(texts)) {
      expect(markup(text), key).toEqual(markup(original[key]))
    }
  }
})

test.each([
  ['de', 'DE', 'Deutschland', ','],
  ['de-du', 'DE', 'Deutschland', ','],
  ['es-mx', 'DE', 'Alemania', '.'],
  ['sr-cr', 'RS', 'Србија', ','],
  ['sr-lt', 'RS', 'Srbija', ','],
  ['zh-tw', 'CN', '中國', '.'],
])(
  '%s has its own names of countries and decimal separator',
  async (language, code, name, sign) => {
    // The later spread wins, so a language without a separator of its own shows the English one.
    const texts = {
      ...read('en', 'formats.json'),
      ...(await readTexts(fileURLToPath(languages), language)),
    }
    expect([texts[`qx.core.country-${code}`], texts['qx.core.decsep']]).toEqual([name, sign])
  },
)

test('the start page speaks the language of a device that names no region', async () => {
  const texts = await readArrivingTexts(fileURLToPath(new URL('..', import.meta.url)))
  expect([texts.zh, texts.sr]).toEqual([texts['zh-cn'], texts['sr-cr']])
})

test.each([
  ['Љубав, Његош и Џеп: ђак ћути', 'Ljubav, Njegoš i Džep: đak ćuti'],
  ['ЉУБАВ КОЊ Љ', 'LJUBAV KONJ Lj'],
  ['Преузми <b>{{$a.name}}</b>&nbsp;(SCORM)', 'Preuzmi <b>{{$a.name}}</b>&nbsp;(SCORM)'],
])('"%s" reads "%s" in Latin letters', (cyrillic, latin) => {
  expect(toSerbianLatin(cyrillic)).toBe(latin)
})
