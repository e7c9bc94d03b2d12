import { gzipSync } from 'node:zlib'
import { chromium } from 'playwright-core'
import { preview } from 'vite'
import { findBrowser } from './browser.mjs'
import { root } from './setup.mjs'

/*
 * Opens the built page as a new user does, and prints what its first screen has the browser load. Every
 * feature adds to that unless its screens, and whatever else is large, come with `import()`.
 */

/** Kilobytes of compressed script. */
const limit = 500

const executablePath = findBrowser()
if (!executablePath) {
  console.log('What the first screen loads can only be measured with Chromium, Chrome or Edge.')
  process.exit()
}

const server = await preview({ root, logLevel: 'error', preview: { port: 0 } })
const browser = await chromium.launch({ executablePath })
try {
  const page = await browser.newPage()
  const sizes = []
  page.on('response', (response) => {
    if (!response.headers()['content-type']?.includes('javascript')) return
    sizes.push(response.body().then((body) => gzipSync(body).length))
  })
  await page.goto(server.resolvedUrls.local[0])
  await page.getByRole('textbox').first().waitFor()
  await page.waitForLoadState('networkidle')
  const sum = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
  const size = Math.round(sum / 1000)
  console.log(`The first screen loads ${size} kB of compressed script (at most ${limit}).`)
  if (size > limit) process.exitCode = 1
} finally {
  await browser.close()
  await server.close()
}
