import { rolldown, type OutputChunk, type Plugin as RolldownPlugin } from 'rolldown'
import type { DevEnvironment } from 'vite'
import type { Plugin } from 'vitest/config'
import type { Vitest } from 'vitest/node'

/** For fewer test files, bundling takes longer than it saves. */
const minTestFiles = 8

/** The test page loads it too, and there must be only one. */
const viteClient = '/@vite/client'

const chunkPrefix = 'test-bundle-'

/**
 * Serves the tests everything that `entries` import as one file. Unbundled, every test file makes
 * some 1,300 requests. The bundle holds the dev server's own output, and a module still runs only
 * when it is imported: its URL answers with a stub that initialises it and re-exports it.
 */
export function testBundle(entries: string[]): Plugin {
  let vitest: Vitest
  let bundled: Promise<void> | undefined
  let files = new Map<string, Buffer>()
  const isWorthwhile = () => !vitest.config.watch && vitest.state.getPaths().length >= minTestFiles

  return {
    name: 'test-bundle',
    configureVitest(context) {
      vitest = context.vitest
    },
    configureServer(server) {
      async function prepare() {
        try {
          files = await bundle(server.environments.client, entries)
        } catch (error) {
          // Unbundled, a broken module fails only the tests that import it.
          vitest.logger.warn('The tests run unbundled.', error)
        }
      }
      server.middlewares.use(async ({ url = '' }, answer, next) => {
        // Every test file starts with a setup file from src/. Vitest's own scripts, which come
        // before it and have a time limit, do not wait.
        if (url.includes('/src/') && isWorthwhile()) await (bundled ??= prepare())
        const code = files.get(withoutVersion(url))
        if (!code) return next()
        answer.setHeader('Content-Type', 'text/javascript')
        answer.setHeader('Cache-Control', 'max-age=3600')
        answer.end(code)
      })
    },
  }
}

/** The code to serve, by URL. */
async function bundle(vite: DevEnvironment, entries: string[]): Promise<Map<string, Buffer>> {
  const build = await rolldown({
    input: entries,
    cwd: '/',
    external: [viteClient],
    makeAbsoluteExternalsRelative: false,
    preserveEntrySignatures: 'strict',
    treeshake: false,
    logLevel: 'silent',
    plugins: [loadFrom(vite)],
  })
  const { output } = await build.generate({
    dir: '/',
    codeSplitting: { groups: [{ name: 'all' }] },
    strictExecutionOrder: true,
    keepNames: true,
    sourcemap: 'hidden',
    sourcemapPathTransform: (path) => `${vite.config.root}/${path}`,
    entryFileNames: `${chunkPrefix}[name].js`,
    chunkFileNames: `${chunkPrefix}[name].js`,
  })
  await build.close()
  const files = new Map<string, Buffer>()
  for (const chunk of output.filter((file) => file.type === 'chunk')) {
    // A stub is served from its module's folder, so its imports must be absolute.
    const code = Buffer.from(chunk.code.replaceAll(`"./${chunkPrefix}`, `"/${chunkPrefix}`))
    files.set(`/${chunk.fileName}`, code)
    if (chunk.facadeModuleId) files.set(chunk.facadeModuleId, code)
    else await registerSourceMap(vite, chunk)
  }
  return files
}

/** Takes the modules from the dev server, with their URLs as ids, and makes each one an entry. */
function loadFrom(vite: DevEnvironment): RolldownPlugin {
  return {
    name: 'dev-server',
    resolveId: withoutVersion,
    async load(url) {
      const result = await vite.transformRequest(toModuleId(url))
      if (!result) throw new Error(`Cannot load ${url}.`)
      this.emitFile({ type: 'chunk', id: url, preserveSignature: 'strict' })
      const map = result.map?.mappings ? JSON.stringify(result.map) : undefined
      return { code: result.code, map, moduleType: 'js' }
    },
  }
}

/** Vitest maps stack traces with what it finds in the module graph. */
async function registerSourceMap(vite: DevEnvironment, { fileName, code, map }: OutputChunk) {
  const module = await vite.moduleGraph.ensureEntryFromUrl(`/${fileName}`)
  vite.moduleGraph.updateModuleTransformResult(module, { code, map })
}

/** Undoes what Vite adds to the URLs of virtual modules and of imported assets. */
function toModuleId(url: string): string {
  return url
    .replace('/@id/__x00__', '\0')
    .replace('?import&', '?')
    .replace(/\?import$/, '')
}

function withoutVersion(url: string): string {
  return url.replace(/\?v=\w+$/, '')
}
