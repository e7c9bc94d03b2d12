/*
 * Publishes two versions of a page into one served folder and follows them in Chromium through the
 * real service worker. The first window stays open during the second release, so the new worker
 * has to wait. Once the windows are closed, it may activate and clear the cache.
 */
import { readFile, rm, writeFile, mkdir } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { servePage } from '../desktop/server/page-server.ts'
import { temporaryFolder } from '../desktop/testing/temporary-folder.ts'
import { findBrowser } from '../scripts/browser.mjs'

test('a window keeps the files of its version until it closes', async () => {
  const folder = await temporaryFolder()
  const worker = await readFile(new URL('page-copy.js', import.meta.url), 'utf8')
  // Removing the old assets leaves the cache as the only source of `first.js`. The new file list
  // also changes the worker's text, by which the browser recognises a new version.
  const publish = async (version: string) => {
    await rm(`${folder}assets`, { recursive: true, force: true })
    await mkdir(`${folder}assets`)
    await writeFile(`${folder}assets/${version}.js`, version)
    await writeFile(`${folder}index.html`, `<title>${version}</title>`)
    const files = JSON.stringify(['index.html', `assets/${version}.js`])
    await writeFile(`${folder}page-copy.js`, `const files = ${files}\n${worker}`)
  }
  await publish('first')
  const server = await servePage(folder, 0)
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(async () => {
    await browser.close()
    server.close()
  })
  const context = await browser.newContext()
  const open = async () => {
    const page = await context.newPage()
    await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/index.html`)
    // `update` makes the browser compare the worker's script with the served one even when it is
    // already registered.
    await page.evaluate(
      `navigator.serviceWorker.register('page-copy.js').then((found) => found.update())`,
    )
    return page
  }
  const old = await open()
  const cached = () =>
    old.evaluate(`caches.open('page').then((cache) => cache.keys())
      .then((keys) => keys.map(({ url }) => url.split('/').at(-1)))`)
  // A controller appears only after precaching and `clients.claim()`, so `first.js` is cached
  // before the next release deletes it.
  await expect.poll(() => old.evaluate('!!navigator.serviceWorker.controller')).toBe(true)

  await publish('second')
  const next = await open()
  expect(await next.title()).toBe('second')
  // The second worker has now cached its files beside the old ones, but cannot activate while
  // windows use the first.
  await expect.poll(cached).toContain('second.js')
  for (const name of ['first', 'second']) {
    expect(await old.evaluate(`fetch('assets/${name}.js').then((file) => file.text())`)).toBe(name)
  }

  await old.close()
  await next.close()
  // A window that opens before the browser has let go of the closed ones still gets the old version.
  const files = async () => {
    const last = await open()
    const count = await last.evaluate(
      `caches.open('page').then((cache) => cache.keys()).then(({ length }) => length)`,
    )
    // A window left open could keep the old worker active, and the count would never fall.
    await last.close()
    return count
  }
  // The count falls from three, `index.html` and both scripts, to two when `removeOutdated`
  // deletes `first.js`.
  await expect.poll(files, { interval: 500 }).toBe(2)
})
