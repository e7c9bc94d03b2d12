import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createHash } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { findBrowser } from './browser.mjs'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Exits with an explanation. */
export function exitWithError(why) {
  console.error(`\n${why}\n`)
  process.exit(1)
}

export function run(command, args, options = {}) {
  const isWindows = process.platform === 'win32'
  return (
    spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: isWindows, ...options })
      .status === 0
  )
}

/** The minimum minor version for each major version of Node.js; later major versions all work. */
const minNodeVersions = { 20: 19, 22: 12 }

function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major > 22 || minor >= minNodeVersions[major]) return
  exitWithError(`Node.js 20.19, 22.12 or newer is needed; this is ${process.version}.`)
}

/** Runs `npm ci` if the lock file has changed since the last install. */
export function ensurePackages() {
  checkNode()
  const lock = createHash('sha256')
    .update(readFileSync(`${root}package-lock.json`))
    .digest('hex')
  const mark = `${root}node_modules/.installed`
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return
  console.log('Installing packages ...')
  // With NODE_ENV=production npm would omit the build tools.
  if (!run('npm', ['ci', '--include', 'dev', '--loglevel', 'error'])) {
    exitWithError('The packages could not be installed. Is the package registry reachable?')
  }
  writeFileSync(mark, lock)
}

/** The machine's browser; on Debian it is installed when missing. */
export function ensureBrowser() {
  const found = findBrowser()
  if (found) return found
  const canInstall = process.getuid?.() === 0 && existsSync('/etc/debian_version')
  if (canInstall) {
    console.log('Installing Chromium ...')
    const apt = (...args) =>
      run('apt-get', ['-qq', ...args], {
        env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      })
    apt('update')
    apt('install', '-y', '--no-install-recommends', 'chromium', 'fonts-liberation')
  }
  return findBrowser()
}
