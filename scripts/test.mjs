import { spawn } from 'node:child_process'
import { constants, setPriority } from 'node:os'
import { ensureBrowser, ensurePackages, exitWithError, root } from './setup.mjs'

ensurePackages()
if (!ensureBrowser()) {
  exitWithError(
    'The tests need Chromium, Chrome or Edge. Install one, or name it in KELVRA_BROWSER.',
  )
}

/** Runs an npm script and prints its buffered output when it ends. */
function check(name, priority) {
  const started = Date.now()
  return new Promise((resolve) => {
    const isWindows = process.platform === 'win32'
    const child = spawn('npm', ['run', '--silent', name], { cwd: root, shell: isWindows })
    if (priority) setPriority(child.pid, priority)
    let output = ''
    child.stdout.on('data', (data) => (output += data))
    child.stderr.on('data', (data) => (output += data))
    child.on('close', (code) => {
      const seconds = ((Date.now() - started) / 1000).toFixed(0)
      console.log(`\n=== ${name}: ${code === 0 ? 'good' : 'FAILED'} (${seconds} s)\n${output}`)
      resolve(code === 0)
    })
  })
}

// First, because some unit tests open the built application, and two builds cannot run at once.
const build = await check('build')
// The browser checks have time limits, so they run in turn. The others only get idle CPU time.
const background = Promise.all(
  ['typecheck', 'lint'].map((name) => check(name, constants.priority.PRIORITY_LOW)),
)
const results = [build, await check('unit'), await check('tour:check'), ...(await background)]
process.exit(results.every(Boolean) ? 0 : 1)
