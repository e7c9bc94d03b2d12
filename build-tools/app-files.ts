import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Plugin } from 'vite'

const configFile = 'config.json'
const languageAddress = /^\/?build\/lang\/([\w-]+)\.json$/

/**
 * Serves in development, and emits in a build, the files that the page loads at start: the
 * configuration and one merged file per language.
 */
export function appFiles(root: string): Plugin {
  const languageFolder = join(root, 'lang')

  return {
    name: 'app-files',
    configureServer(server) {
      server.middlewares.use((request, answer, next) => {
        const address = (request.url ?? '').split('?')[0]
        const language = address.match(languageAddress)?.[1]
        if (!language) return next()
        joinTexts(join(languageFolder, language)).then((texts) => {
          answer.setHeader('Content-Type', 'application/json')
          answer.end(texts)
        }, next)
      })
    },
    async generateBundle() {
      const configuration = await readFile(join(root, configFile), 'utf8')
      this.emitFile({ type: 'asset', fileName: configFile, source: configuration })
      // Untranslated languages get an empty file, to avoid a 404 at start.
      const offered = Object.keys(JSON.parse(configuration).languages)
      for (const language of new Set([...offered, ...(await readdir(languageFolder))])) {
        const source = await joinTexts(join(languageFolder, language))
        this.emitFile({ type: 'asset', fileName: `build/lang/${language}.json`, source })
      }
    },
  }
}

async function joinTexts(folder: string): Promise<string> {
  const files = await readdir(folder).catch(() => [])
  const parts = await Promise.all(
    files.sort().map(async (file) => JSON.parse(await readFile(join(folder, file), 'utf8'))),
  )
  return JSON.stringify(Object.assign({}, ...parts))
}
