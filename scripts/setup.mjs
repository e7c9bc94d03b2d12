import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createHash } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { findBrowser } from './browser.mjs'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Ends the program with a sentence that says what is missing. */
export function giveUp(why) {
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

/** The first release of each version that has what the packages need; newer versions all do. */
const leastNode = { 20: 19, 22: 12 }

function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major > 22 || minor >= leastNode[major]) return
  giveUp(`Node.js 20.19, 22.12 or newer is needed; this is ${process.version}.`)
}

/** Installs the packages that the lock file names, unless they are there already. */
export function ensurePackages() {
  checkNode()
  const lock = createHash('sha256')
    .update(readFileSync(`${root}package-lock.json`))
    .digest('hex')
  const mark = `${root}node_modules/.installed`
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return
  console.log('Installing packages ...')
  // An environment for production would leave out what builds the page.
  if (!run('npm', ['ci', '--include', 'dev', '--loglevel', 'error'])) {
    giveUp('The packages could not be installed. Is the package registry reachable?')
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
