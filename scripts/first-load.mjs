import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { chromium } from 'playwright-core'
import { preview } from 'vite'
import { findBrowser } from './browser.mjs'
import { root } from './setup.mjs'

/*
 * Opens the built page as a new user and checks how much script the first screen loads. Every
 * feature adds to that unless its screens and large packages come by `import()`.
 */

/** Kilobytes of gzipped script. */
const limit = 500

/** Packages that only their screens may load, each with a string of its own that survives minifying. */
const lazyPackages = [
  { file: 'jodit/esm/jodit.js', marker: 'jodit-workplace' },
  { file: 'chart.js/dist/chart.js', marker: 'Canvas is already in use' },
]

for (const { file, marker } of lazyPackages) {
  const source = readFileSync(join(root, 'node_modules', file), 'utf8')
  if (!source.includes(marker)) throw new Error(`${file} no longer contains "${marker}".`)
}

const executablePath = findBrowser()
if (!executablePath) {
  console.log('What the first screen loads can only be measured with Chromium, Chrome or Edge.')
  process.exit()
}

const server = await preview({ root, logLevel: 'error', preview: { port: 0 } })
const browser = await chromium.launch({ executablePath })
try {
  const page = await browser.newPage()
  const bodies = []
  page.on('response', (response) => {
    if (!response.headers()['content-type']?.includes('javascript')) return
    bodies.push(response.body())
  })
  await page.goto(server.resolvedUrls.local[0])
  await page.getByRole('textbox').first().waitFor()
  await page.waitForLoadState('networkidle')
  const scripts = await Promise.all(bodies)
  const sum = scripts.reduce((sum, script) => sum + gzipSync(script).length, 0)
  const size = Math.round(sum / 1000)
  console.log(`The first screen loads ${size} kB of compressed script (at most ${limit}).`)
  if (size > limit) process.exitCode = 1
  for (const { file, marker } of lazyPackages) {
    if (!scripts.some((script) => script.includes(marker))) continue
    console.error(`The first screen loads ${file}, which must come with import().`)
    process.exitCode = 1
  }
} finally {
  await browser.close()
  await server.close()
}
