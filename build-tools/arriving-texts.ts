import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Plugin } from 'vite'
import { listLanguages, readTranslations } from './texts.ts'

/** What `index.html` says before a language file can be there. */
const shown = ['loading', 'errorloadingapplication', 'tryagain']

/** Puts the texts of the start page into it, by language. */
export function arrivingTexts(root: string): Plugin {
  return {
    name: 'arriving-texts',
    async transformIndexHtml(_, { path }) {
      if (path !== '/index.html') return
      const english = await readTranslations(join(root, 'lang'), 'en')
      const texts: Record<string, Record<string, string>> = {}
      for (const language of listLanguages(await readFile(join(root, 'config.json'), 'utf8'))) {
        const own = { ...english, ...(await readTranslations(join(root, 'lang'), language)) }
        texts[language] = Object.fromEntries(shown.map((name) => [name, own[`qx.core.${name}`]]))
      }
      const children = JSON.stringify(texts).replaceAll('<', '\\u003c')
      const attrs = { id: 'arriving-texts', type: 'application/json' }
      return [{ tag: 'script', attrs, children, injectTo: 'body-prepend' }]
    },
  }
}
