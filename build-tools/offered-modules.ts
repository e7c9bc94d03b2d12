import type { Plugin } from 'vite'

/**
 * Exposes modules of the bundle to remote add-ons through an import map. `modules` maps each import
 * name to its source file.
 */
export function offeredModules(root: string, modules: Record<string, string>): Plugin {
  const names = Object.keys(modules)
  let isBuild = false

  return {
    name: 'offered-modules',
    configResolved(config) {
      isBuild = config.command === 'build'
    },
    buildStart() {
      if (!isBuild) return
      for (const name of names) {
        const id = root + modules[name]
        this.emitFile({ type: 'chunk', id, name, preserveSignature: 'strict' })
      }
    },
    transformIndexHtml: {
      order: 'post',
      handler(_html, { bundle }) {
        const chunks = Object.values(bundle ?? {}).filter((output) => output.type === 'chunk')
        const addressOf = (name: string) => {
          const chunk = chunks.find(({ facadeModuleId }) => facadeModuleId === root + modules[name])
          return chunk ? `./${chunk.fileName}` : `/${modules[name]}`
        }
        const imports = Object.fromEntries(names.map((name) => [name, addressOf(name)]))
        return [
          {
            tag: 'script',
            attrs: { type: 'importmap' },
            children: JSON.stringify({ imports }),
            injectTo: 'head-prepend',
          },
        ]
      },
    },
  }
}
