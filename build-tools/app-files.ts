/*
 * Answers development requests for the merged texts from the language folder, and writes the same
 * JSON into a build. Both ways end in `readTexts`; a request reads the texts anew, while a build
 * takes its languages from the configuration.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Plugin } from 'vite'
import { listLanguages, readTexts } from './texts.ts'

const configFile = 'config.json'
/**
 * The code in the address may hold only word characters and hyphens: `/build/lang/pt-br.json`
 * gives `pt-br`, while a further slash prevents a match.
 */
const languageAddress = /^\/?build\/lang\/([\w-]+)\.json$/

/**
 * Serves in development, and emits in a build, the files that the page loads at start: the
 * configuration and one merged file for each language.
 */
export function appFiles(root: string): Plugin {
  const languageFolder = join(root, 'lang')

  return {
    name: 'app-files',
    configureServer(server) {
      server.middlewares.use((request, answer, next) => {
        // The pattern ends with `.json`, so a query left in place would prevent the match.
        const address = (request.url ?? '').split('?')[0]
        const language = address.match(languageAddress)?.[1]
        if (!language) return next()
        readTexts(languageFolder, language).then((texts) => {
          answer.setHeader('Content-Type', 'application/json')
          answer.end(JSON.stringify(texts))
        }, next)
      })
    },
    async generateBundle() {
      const configuration = await readFile(join(root, configFile), 'utf8')
      this.emitFile({ type: 'asset', fileName: configFile, source: configuration })
      for (const language of listLanguages(configuration)) {
        const source = JSON.stringify(await readTexts(languageFolder, language))
        this.emitFile({ type: 'asset', fileName: `build/lang/${language}.json`, source })
      }
    },
  }
}
