/*
 * Builds the app, serves it beside a practice site and drives it in a real browser. It logs in,
 * uses the pond add-on and changes the site, counting page loads on the way.
 */
import type { AddressInfo } from 'node:net'
import { chromium } from 'playwright-core'
import { build } from 'vite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { servePage } from '../desktop/server/page-server.ts'
import { temporaryFolder } from '../desktop/testing/temporary-folder.ts'
import { findBrowser } from '../scripts/browser.mjs'
import { startPracticeSite } from './http/server.ts'

test('the production build loads the add-on at login, and reloads once at logout', async () => {
  const folder = await temporaryFolder()
  await build({ logLevel: 'error', build: { outDir: folder } })
  // Port 0 lets the system pick a free port, which is read back from `server.address()` below.
  const [site, server, browser] = await Promise.all([
    startPracticeSite(),
    servePage(folder, 0),
    chromium.launch({ executablePath: findBrowser() }),
  ])
  onTestFinished(async () => {
    await browser.close()
    server.close()
    await site.close()
  })

  const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
  await page.goto(`http://localhost:${(server.address() as AddressInfo).port}`)
  // Listening starts after the first `goto`, so the app's own first load isn't counted.
  const onLoad = vi.fn()
  page.on('load', onLoad)
  await page.getByRole('textbox').fill(site.url)
  await page.keyboard.press('Enter')
  await page.getByLabel('Username').fill('student')
  await page.getByLabel('Password', { exact: true }).fill('practice')
  await page.keyboard.press('Enter')

  await page.getByRole('button', { name: 'Pond watch' }).click()
  await page.getByRole('button', { name: 'One more: Frog' }).click()
  expect(await page.getByRole('listitem').first().innerText()).toMatch(/Frog\s+1/)
  // The add-on has worked by now, so it was loaded into the running page.
  expect(onLoad).not.toHaveBeenCalled()

  // Waiting starts before the click; otherwise a quick reload could be over before anybody
  // listens.
  const loaded = page.waitForEvent('load')
  await page.getByRole('button', { name: 'Change site' }).click()
  await loaded
  await page.getByRole('heading', { name: 'Sites' }).waitFor()
  await page.getByRole('button', { name: 'Add a site' }).click()
  await page.getByLabel('Site address').waitFor()
  expect(onLoad).toHaveBeenCalledOnce()
})
