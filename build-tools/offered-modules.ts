import type { Plugin } from 'vite'

/**
 * Exposes modules of the bundle to remote add-ons through an import map. `modules` maps each import
 * name to its source file.
 */
export function offeredModules(root: string, modules: Record<string, string>): Plugin {
  const names = Object.keys(modules)
  /** The development server serves the sources themselves. */
  let addresses = names.map((name) => `/${modules[name]}`)
  let chunks: string[] = []

  return {
    name: 'offered-modules',
    buildStart() {
      if (this.environment.mode !== 'build') return
      chunks = names.map((name) => {
        const id = root + modules[name]
        return this.emitFile({ type: 'chunk', id, name, preserveSignature: 'strict' })
      })
    },
    generateBundle: {
      // Vite transforms the page in this phase.
      order: 'pre',
      handler() {
        addresses = chunks.map((chunk) => `./${this.getFileName(chunk)}`)
      },
    },
    transformIndexHtml: {
      order: 'post',
      handler() {
        const imports = Object.fromEntries(names.map((name, index) => [name, addresses[index]]))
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
