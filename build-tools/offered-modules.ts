import type { Plugin } from 'vite'

/**
 * Lets scripts that are no part of the build import some of its modules by name, and share them with
 * the application: `modules` gives the source file of each name.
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
