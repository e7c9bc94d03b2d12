import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ensureBuild, pageFolder } from './build.mjs'
import { ensureBrowser, ensurePackages, exitWithError, root } from './setup.mjs'

/** Fixed, because the browser's storage belongs to the origin. */
const pagePort = Number(process.env.KELVRA_PORT) || 8101

const practiceUrl = `http://127.0.0.1:${Number(process.env.PRACTICE_PORT) || 8100}/oakfield`

let stop = () => process.exit()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => stop())

ensurePackages()
// The modules imported from here on are TypeScript.
const { register } = await import('tsx/esm/api')
register()
const { callRunningProgram, startProgram } = await import('../desktop/main.ts')

// Before the build, which would delete chunks that an open window still needs.
if (hasDisplay() && (await callRunningProgram(pageFolder, process.argv.slice(2))))
  exitAsSecondInstance()
ensureBuild()

const configOverrides = { demo_sites: await demoSites() }
startPracticeSite()
const program = await openWindow()
if (program) {
  stop = program.close
  await program.closed
  process.exit()
}
await serveForBrowsers()

/** Returns nothing when no window can be opened. */
async function openWindow() {
  if (!hasDisplay()) return undefined
  const browser = ensureBrowser()
  if (!browser) {
    console.log('For a window of its own the application needs Chromium, Chrome or Edge.')
    return undefined
  }
  try {
    const program = await startProgram({
      pageFolder,
      configOverrides,
      browser,
      isHeadless: false,
      args: process.argv.slice(2),
      command: [process.execPath, fileURLToPath(import.meta.url)],
      icon: join(root, 'src/theme/logo.svg'),
    })
    if (program) return program
  } catch (error) {
    const [reason] = error.message.split('\n')
    console.error(`The browser cannot open a window here. (${reason})`)
    return undefined
  }
  exitAsSecondInstance()
}

function exitAsSecondInstance() {
  console.log('The application is open already; its window comes to the front.')
  process.exit()
}

function hasDisplay() {
  return process.platform !== 'linux' || !!(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

/** The practice accounts exist for this run only; the build's own `config.json` has none. */
async function demoSites() {
  const { password } = await import('../practice-site/content/people.ts')
  const account = (username) => ({ url: practiceUrl, username, password })
  return { student: account('student'), teacher: account('teacher') }
}

function startPracticeSite() {
  const args = ['--import', 'tsx', 'practice-site/main.ts']
  const site = spawn(process.execPath, args, { cwd: root, stdio: 'inherit' })
  process.on('exit', () => site.kill())
}

async function serveForBrowsers() {
  const { servePage } = await import('../desktop/server/page-server.ts')
  await servePage(pageFolder, pagePort, configOverrides).catch(({ code, message }) => {
    const isBusy = code === 'EADDRINUSE'
    exitWithError(isBusy ? `Port ${pagePort} is taken. KELVRA_PORT chooses another.` : message)
  })
  // Below a name of its own, SCORM packages are same-site. Below bare localhost they are cross-site,
  // and a browser that blocks third-party cookies refuses their service worker.
  console.log(`Open http://kelvra.localhost:${pagePort} in Chromium, Chrome or Edge.`)
}
