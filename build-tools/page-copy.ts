import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import type { Plugin } from 'vite'

export const workerFile = 'page-copy.js'

/** Puts a worker into a build that keeps a copy of everything else in it. */
export function pageCopy(root: string): Plugin {
  return {
    name: 'page-copy',
    apply: 'build',
    async writeBundle({ dir = '' }) {
      const entries = await readdir(dir, { recursive: true, withFileTypes: true })
      const files = entries
        .filter((entry) => entry.isFile() && entry.name !== workerFile)
        .map(({ parentPath, name }) => relative(dir, join(parentPath, name)).replaceAll(sep, '/'))
        // The page itself is asked for by the folder's address.
        .map((file) => (file === 'index.html' ? './' : file))
      const worker = await readFile(join(root, 'build-tools', workerFile), 'utf8')
      await writeFile(join(dir, workerFile), `const files = ${JSON.stringify(files)}\n${worker}`)
    },
  }
}
