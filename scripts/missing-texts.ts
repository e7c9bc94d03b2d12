import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { readTranslations } from '../build-tools/texts.ts'

/* Lists the texts that languages lack, with the English text that stands in. */

const root = new URL('..', import.meta.url)
const readJSON = async (file: string) => JSON.parse(await readFile(new URL(file, root), 'utf8'))

const folder = fileURLToPath(new URL('lang', root))
const { languages } = await readJSON('config.json')
const english = Object.entries(await readTranslations(folder, 'en'))
// A language holds a format only where its own differs from the English one.
const formats = await readJSON('lang/en/formats.json')

for (const language of Object.keys(languages)) {
  const texts = await readTranslations(folder, language)
  const missing = english.filter(([key]) => !(key in texts) && !(key in formats))
  if (missing.length) console.log(`\n${language} lacks ${missing.length}:`)
  for (const [key, text] of missing) console.log(`  ${key}: ${text}`)
}
