import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ensureBuild, pageFolder } from './build.mjs'
import { ensureBrowser, ensurePackages, giveUp, root } from './setup.mjs'

/** The page's stored data belongs to its address, which therefore stays the same. */
const pagePort = Number(process.env.KELVRA_PORT) || 8101

let stop = () => process.exit()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => stop())

ensurePackages()
// From here on the program's own modules, which are TypeScript.
const { register } = await import('tsx/esm/api')
register()
const { callRunningProgram, startProgram } = await import('../desktop/main.ts')

// Before the build, which would take its files away from a window that is open.
if (hasDisplay() && (await callRunningProgram(pageFolder, process.argv.slice(2)))) giveWay()
ensureBuild()

const program = await openWindow()
startPracticeSite()
if (program) {
  stop = program.close
  await program.closed
  process.exit()
}
await serveForBrowsers()

/** Answers nothing where no window can be opened. */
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
  giveWay()
}

function giveWay() {
  console.log('The application is open already; its window comes to the front.')
  process.exit()
}

function hasDisplay() {
  return process.platform !== 'linux' || !!(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

function startPracticeSite() {
  const args = ['--import', 'tsx', 'practice-site/main.ts']
  const site = spawn(process.execPath, args, { cwd: root, stdio: 'inherit' })
  process.on('exit', () => site.kill())
}

async function serveForBrowsers() {
  const { servePage } = await import('../desktop/server/page-server.ts')
  await servePage(pageFolder, pagePort).catch(({ code, message }) => {
    const isBusy = code === 'EADDRINUSE'
    giveUp(isBusy ? `Port ${pagePort} is taken. KELVRA_PORT chooses another.` : message)
  })
  console.log(`Open http://localhost:${pagePort} in Chromium, Chrome or Edge.`)
}
