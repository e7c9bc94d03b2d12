import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import type { Plugin } from 'vite'

export const workerFile = 'page-copy.js'

/** Adds the service worker to a build, with the list of files to precache. */
export function pageCopy(root: string): Plugin {
  return {
    name: 'page-copy',
    apply: 'build',
    async writeBundle({ dir = '' }) {
      const entries = await readdir(dir, { recursive: true, withFileTypes: true })
      const files = entries
        .filter((entry) => entry.isFile() && entry.name !== workerFile)
        .map(({ parentPath, name }) => relative(dir, join(parentPath, name)).replaceAll(sep, '/'))
        // index.html is requested by the folder's URL.
        .map((file) => (file === 'index.html' ? './' : file))
      const worker = await readFile(join(root, 'build-tools', workerFile), 'utf8')
      await writeFile(join(dir, workerFile), `const files = ${JSON.stringify(files)}\n${worker}`)
    },
  }
}
