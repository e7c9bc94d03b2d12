import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Plugin } from 'vite'

const configFile = 'config.json'
const languageAddress = /^\/?build\/lang\/([\w-]+)\.json$/

/**
 * Serves, and puts into a build, the files that the page reads at start: the build configuration and
 * one file a language, joined from the modules' own.
 */
export function appFiles(root: string): Plugin {
  const languageFolder = join(root, 'lang')

  return {
    name: 'app-files',
    configureServer(server) {
      server.middlewares.use(async (request, answer, next) => {
        const address = (request.url ?? '').split('?')[0]
        const language = address.match(languageAddress)?.[1]
        if (!language) return next()
        const texts = await joinTexts(join(languageFolder, language))
        answer.statusCode = texts ? 200 : 404
        answer.setHeader('Content-Type', 'application/json')
        answer.end(texts ?? '{}')
      })
    },
    async generateBundle() {
      this.emitFile({
        type: 'asset',
        fileName: configFile,
        source: await readFile(join(root, configFile)),
      })
      for (const language of await readdir(languageFolder)) {
        const source = await joinTexts(join(languageFolder, language))
        if (source)
          this.emitFile({ type: 'asset', fileName: `build/lang/${language}.json`, source })
      }
    },
  }
}

async function joinTexts(folder: string): Promise<string | undefined> {
  const files = await readdir(folder).catch(() => undefined)
  if (!files) return undefined
  const parts = await Promise.all(
    files.sort().map(async (file) => JSON.parse(await readFile(join(folder, file), 'utf8'))),
  )
  return JSON.stringify(Object.assign({}, ...parts))
}
