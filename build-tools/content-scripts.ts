import { build, type Plugin, type Rolldown } from 'vite'
import { findPackage } from './notices.ts'

/**
 * Bundles the scripts that run on the origin of a downloaded package. Each is one self-contained file,
 * because that origin cannot load the application's chunks. `scripts` maps addresses to source files.
 */
export function contentScripts(root: string, scripts: Record<string, string>): Plugin {
  async function bundle(address: string): Promise<string> {
    const lib = { entry: root + scripts[address], formats: ['iife' as const], name: 'content' }
    const options = { write: false, target: 'chrome120', lib }
    const built = await build({ root, configFile: false, logLevel: 'error', build: options })
    const { code, moduleIds } = (built as Rolldown.RolldownOutput[])[0].output[0]
    const foreign = moduleIds.find(findPackage)
    if (foreign) throw new Error(`The licence of ${foreign} would be missing from the notices.`)
    return code
  }

  return {
    name: 'content-scripts',
    configureServer(server) {
      server.middlewares.use((request, answer, next) => {
        const address = (request.url ?? '').split('?')[0].slice(1)
        if (!Object.hasOwn(scripts, address)) return next()
        bundle(address).then((code) => {
          answer.setHeader('Content-Type', 'text/javascript')
          answer.end(code)
        }, next)
      })
    },
    async generateBundle() {
      for (const fileName of Object.keys(scripts)) {
        this.emitFile({ type: 'asset', fileName, source: await bundle(fileName) })
      }
    },
  }
}
