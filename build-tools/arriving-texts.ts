import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Plugin } from 'vite'
import { matchLanguage } from '../src/core/util/language-tags.ts'
import { listLanguages, readTranslations, type Texts } from './texts.ts'

/** What `index.html` says before a language file can be there. */
const shown = ['loading', 'errorloadingapplication', 'tryagain']

/** Puts the texts of the start page into it, by language. */
export function arrivingTexts(root: string): Plugin {
  return {
    name: 'arriving-texts',
    async transformIndexHtml(_, { path }) {
      if (path !== '/index.html') return
      const children = JSON.stringify(await readArrivingTexts(root)).replaceAll('<', '\\u003c')
      const attrs = { id: 'arriving-texts', type: 'application/json' }
      return [{ tag: 'script', attrs, children, injectTo: 'body-prepend' }]
    },
  }
}

/** By language, and by what devices call it without its region or script, such as "zh". */
export async function readArrivingTexts(root: string): Promise<Record<string, Texts>> {
  const folder = join(root, 'lang')
  const english = await readTranslations(folder, 'en')
  const languages = listLanguages(await readFile(join(root, 'config.json'), 'utf8'))
  const codes = languages.flatMap((language) => [language, language.split('-')[0]])
  const texts: Record<string, Texts> = {}
  for (const code of new Set(codes)) {
    const own = await readTranslations(folder, matchLanguage(code, languages) ?? 'en')
    const all = { ...english, ...own }
    texts[code] = Object.fromEntries(shown.map((name) => [name, all[`qx.core.${name}`]]))
  }
  return texts
}
