import { chromium } from 'playwright-core'
import { execSync, spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { findBrowser } from '../scripts/browser.mjs'
const log = (...a: unknown[]) => console.log(Math.round(performance.now()), ...a)
const headless = !process.env.DISPLAY
if (!headless) {
  const wm = spawn('openbox', { stdio: 'ignore' })
  process.on('exit', () => wm.kill())
  await sleep(400)
}
process.env.HOME = '/tmp/dx/h'
execSync('rm -rf /tmp/dx/h; mkdir -p /tmp/dx/h/Documents')
const launchOriginal = chromium.launchPersistentContext.bind(chromium)
let context: any
chromium.launchPersistentContext = async (...a: any) => {
  context = await (launchOriginal as any)(...a)
  context.on('console', (m: any) => log('CON', m.type(), m.text()))
  context.on('weberror', (m: any) => log('ERR', m.error()))
  context.on('requestfailed', (r: any) => log('FAILED', r.url(), r.failure()))
  return context
}
const { startProgram } = await import('./main.ts')
const options = {
  pageFolder: process.env.PF ?? '/tmp/dx/dist',
  browser: findBrowser()!,
  isHeadless: headless,
  args: [],
  command: ['node', 'x'],
}
const shot = (n: string) =>
  headless ||
  execSync(
    `ffmpeg -loglevel error -y -f x11grab -video_size 1280x800 -i ${process.env.DISPLAY} -frames:v 1 /tmp/dx/${n}.png`,
  )
log('start')
const program = (await startProgram(options))!
log('started')
await sleep(1500)
const page = context.pages()[0]
log(
  page.url(),
  await page.title(),
  await page.evaluate(
    '[history.length, JSON.stringify(window.qxHost), Notification.permission, innerWidth, innerHeight]',
  ),
)
shot('p1')
;(globalThis as any).ctx = {
  program,
  page,
  context,
  sleep,
  log,
  shot,
  startProgram,
  options,
  execSync,
}
if (process.argv[2]) await import(process.argv[2])
log('closing')
await program.close()
await program.closed
log('closed')
process.exit()
