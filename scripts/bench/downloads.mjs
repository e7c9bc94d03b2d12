/*
 * Measures a 200 MB download through the desktop program, both its time relative to a bare fetch
 * and the growth of the page's heap, and returns the two figures with their limits for the caller
 * to judge. The practice site runs as a child process, while the desktop program starts inside
 * this one, with its home moved to a temporary folder. The page hands out a download function that
 * is called through a handle. Cleanup goes from the inside out: program, site, folder.
 */
import { spawn } from 'node:child_process'
import { createWriteStream } from 'node:fs'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { register } from 'tsx/esm/api'
import { build } from 'vite'
import { findBrowser } from '../browser.mjs'
import { root } from '../setup.mjs'

const turns = 7
const megabyte = 1024 * 1024
const siteUrl = 'http://127.0.0.1:8199/oakfield'

/**
 * Exported so that the runner can match it against the words of the command line before it starts
 * any of this.
 */
export const downloadsName = 'a 200 MB download on the desktop'

/** Downloads the practice site's largest file in the real desktop program and without it. */
export async function measureDownloads() {
  const folder = await mkdtemp(join(tmpdir(), 'qx-bench-'))
  const site = startPracticeSite()
  try {
    const { page, close } = await openDesktop(folder)
    try {
      const { token, address } = await findLargestFile()
      const download = await page.evaluateHandle(
        ([siteUrl, token, address]) => window.prepareDownload(siteUrl, token, address),
        [siteUrl, token, address],
      )
      const ours = () => download.evaluate((download) => download())
      const bare = async () => {
        const { body } = await fetch(`${address}?token=${token}`)
        await pipeline(body, createWriteStream(join(folder, 'bare')))
      }
      // One untimed turn each, so that first-time costs count neither in the growth nor in the
      // ratios.
      await ours()
      await bare()
      const growth = await measureGrowth(page, ours)
      return [
        {
          name: downloadsName,
          value: await compare(ours, bare),
          // No less than 0.7 times the speed.
          limit: 1 / 0.7,
          unit: 'times as long as a bare one',
        },
        {
          name: 'what the page holds meanwhile',
          value: growth / megabyte,
          limit: 50,
          unit: 'MB more',
        },
      ]
    } finally {
      await close()
    }
  } finally {
    // By now the program is closed, so neither it nor the site is meant to be using the folder
    // that goes next.
    site.kill()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** In a process of its own, as a site is: it must not take the time of those who download. */
function startPracticeSite() {
  return spawn(process.execPath, ['--import', 'tsx', 'practice-site/main.ts'], {
    cwd: root,
    env: { ...process.env, PRACTICE_PORT: new URL(siteUrl).port },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
}

async function findLargestFile() {
  const ask = async (path, body) => {
    const request = () => fetch(siteUrl + path, { method: 'POST', body })
    for (;;) {
      // A failed connection turns into a wait that resolves with undefined, which sends the loop
      // round again. There is no limit on the attempts, so a site that never starts keeps this
      // waiting.
      const answer = await request().catch(() => wait(100))
      if (answer) return answer.json()
    }
  }
  const { files } = await ask('/control/state')
  const { area, path, name } = files.find(({ name }) => name.includes('200 MB'))
  const service = 'kelvra_mobile_app'
  const person = new URLSearchParams({ username: 'student', password: 'practice', service })
  const { token } = await ask('/login/token.php', person)
  return { token, address: `${siteUrl}/webservice/pluginfile.php${area}${path}${encodeURI(name)}` }
}

/** The program as a new user has it, with a page that offers the download to this one. */
async function openDesktop(folder) {
  await mkdir(join(folder, 'Documents'))
  // Set on this process because the program runs in it. The XDG variables have to go, since they
  // take precedence over the folders derived from HOME.
  for (const name of ['HOME', 'USERPROFILE', 'LOCALAPPDATA']) process.env[name] = folder
  for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME']) delete process.env[name]
  const pageFolder = join(folder, 'page')
  await build({
    root: fileURLToPath(new URL('desktop', import.meta.url)),
    configFile: join(root, 'vite.config.ts'),
    publicDir: join(root, 'public'),
    logLevel: 'error',
    build: { outDir: pageFolder },
  })

  let context
  const launch = chromium.launchPersistentContext
  // Keeps the browser context that the program launches, since the page is taken from it below.
  // The replacement must be in place before `startProgram` runs.
  chromium.launchPersistentContext = async (...options) =>
    (context = await launch.apply(chromium, options))
  // Lets Node.js import TypeScript, so it must come before the import of `main.ts`, which is
  // dynamic for that reason.
  register()
  const { startProgram } = await import('../../desktop/main.ts')
  const program = await startProgram({
    pageFolder,
    browser: findBrowser(),
    isHeadless: true,
    args: [],
    command: ['kelvra'],
    icon: '',
  })
  const [page] = context.pages()
  await page.waitForFunction('window.prepareDownload')
  const close = async () => {
    await program.close()
    await program.closed
  }
  return { page, close }
}

/** The most that the page holds at any moment of some work, beyond what it held before. */
async function measureGrowth(page, work) {
  const session = await page.context().newCDPSession(page)
  const used = async () => {
    const heap = await session.send('Runtime.getHeapUsage')
    // A figure that the browser does not report counts as zero; otherwise the sum would be NaN.
    return heap.usedSize + (heap.embedderHeapUsedSize ?? 0) + (heap.backingStorageSize ?? 0)
  }
  await session.send('HeapProfiler.collectGarbage')
  const before = await used()
  let most = before
  let isDone = false
  const end = work().finally(() => (isDone = true))
  while (!isDone) {
    most = Math.max(most, await used())
    await wait(10)
  }
  await end
  return most - before
}

/** How many times as long one way takes as another; the middle of several turns counts. */
async function compare(measured, bare) {
  const time = async (work) => {
    const started = performance.now()
    await work()
    return performance.now() - started
  }
  const ratios = []
  // Both ways run back to back in each turn, so a machine that slows down over time affects both
  // halves of a ratio. For example, 3 s against 2.5 s gives 1.2.
  for (let turn = 0; turn < turns; turn++) ratios.push((await time(measured)) / (await time(bare)))
  // With 7 turns, `turns >> 1` is 3, the fourth of the sorted ratios, so a single outlier hardly
  // matters.
  return ratios.sort((a, b) => a - b)[turns >> 1]
}
