import type { Plugin } from 'vite'

/**
 * Marks chunks with V8's compile hint: their functions are compiled in the background while the chunk
 * loads, instead of on the main thread at their first call. It pays where much runs at every start.
 */
export function eagerCompilation(chunkNames: string[]): Plugin {
  return {
    name: 'eager-compilation',
    // Not a banner: the hint has to come first, and Vite prepends its list of preloads later.
    generateBundle: {
      order: 'post',
      handler(_options, bundle) {
        for (const output of Object.values(bundle)) {
          if (output.type !== 'chunk' || !chunkNames.includes(output.name)) continue
          output.code = `//# allFunctionsCalledOnLoad\n${output.code}`
        }
      },
    },
  }
}
