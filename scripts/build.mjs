import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { giveUp, root, run } from './setup.mjs'

/** What the built page is made of. */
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

/** Where the built page lies. */
export const pageFolder = join(root, 'dist')

/** Builds the page when something changed since the last time. */
export function ensureBuild() {
  if (newest(sources.map((name) => join(root, name))) < lastChange(join(pageFolder, 'index.html')))
    return
  console.log('Building the application ...')
  // Tests run in an environment of their own, but what they build is kept for everybody.
  const env = { ...process.env, NODE_ENV: 'production' }
  if (!run('npx', ['vite', 'build', '--logLevel', 'error'], { env })) {
    giveUp('The application could not be built; the lines above tell why.')
  }
}

/** When any of these files or folders was changed last; a deleted file changes its folder. */
function newest(paths) {
  return Math.max(0, ...paths.map((path) => Math.max(lastChange(path), newest(children(path)))))
}

function children(path) {
  if (!statSync(path).isDirectory()) return []
  return readdirSync(path).map((name) => join(path, name))
}

function lastChange(path) {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
