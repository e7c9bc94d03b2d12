import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { exitWithError, root, run } from './setup.mjs'

/** The inputs of the build. */
const sources = [
  'src',
  'lang',
  'public',
  'build-tools',
  'config.json',
  'index.html',
  'package-lock.json',
  'vite.config.ts',
]

/** The build's output folder. */
export const pageFolder = join(root, 'dist')

/** Builds the page if any input is newer than the last build. */
export function ensureBuild() {
  if (
    newest(sources.map((name) => join(root, name))) < modifiedTime(join(pageFolder, 'index.html'))
  )
    return
  console.log('Building the application ...')
  // Vitest sets NODE_ENV to "test", but `npm start` uses the same build.
  const env = { ...process.env, NODE_ENV: 'production' }
  if (!run('npx', ['vite', 'build', '--logLevel', 'error'], { env })) {
    exitWithError('The application could not be built; the lines above tell why.')
  }
}

/** The latest mtime in these trees; deleting a file changes its folder's. */
function newest(paths) {
  return Math.max(0, ...paths.map((path) => Math.max(modifiedTime(path), newest(children(path)))))
}

function children(path) {
  if (!statSync(path).isDirectory()) return []
  return readdirSync(path).map((name) => join(path, name))
}

function modifiedTime(path) {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
