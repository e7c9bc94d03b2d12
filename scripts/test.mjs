import { spawn } from 'node:child_process'
import { constants, setPriority } from 'node:os'
import { ensureBrowser, ensurePackages, exitWithError, root } from './setup.mjs'

ensurePackages()
if (!ensureBrowser()) {
  exitWithError(
    'The tests need Chromium, Chrome or Edge. Install one, or name it in KELVRA_BROWSER.',
  )
}

/** The outputs of the failed checks. They are printed last, since records often keep only the end. */
const failures = []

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
      if (code === 0) {
        console.log(`\n=== ${name}: good (${seconds} s)\n${output}`)
      } else {
        console.log(`\n=== ${name}: FAILED (${seconds} s)`)
        failures.push(`\n=== ${name} failed\n${output}`)
      }
      resolve()
    })
  })
}

// First, because some unit tests open the built application, and two builds cannot run at once.
await check('build')
// The browser checks have time limits, so they run in turn. The others only get idle CPU time.
const background = Promise.all(
  ['typecheck', 'lint'].map((name) => check(name, constants.priority.PRIORITY_LOW)),
)
await check('unit')
await check('tour:check')
await background
if (failures.length) {
  console.log(failures.join('\n'))
  process.exitCode = 1
}
