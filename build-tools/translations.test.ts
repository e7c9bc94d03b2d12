import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

const languages = new URL('../lang/', import.meta.url)

const read = (language: string, file: string): Record<string, string> =>
  JSON.parse(readFileSync(new URL(`${language}/${file}`, languages), 'utf8'))

const placeholders = (text: string) => [...new Set(text.match(/\{\{.*?\}\}/g))].sort()

const translations = readdirSync(languages)
  .filter((language) => language !== 'en')
  .flatMap((language) =>
    readdirSync(new URL(language, languages)).map((file) => ({ language, file })),
  )

test.each(translations)('$language/$file fits the English texts', ({ language, file }) => {
  const original = read('en', file)
  const translated = read(language, file)
  expect(Object.keys(original)).toEqual(expect.arrayContaining(Object.keys(translated)))
  for (const [key, text] of Object.entries(translated)) {
    expect(placeholders(text), key).toEqual(placeholders(original[key]))
  }
})
