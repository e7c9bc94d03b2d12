import { chromium } from 'playwright-core'
import { createServer } from 'vite'
import { findBrowser } from '../browser.mjs'
import { root } from '../setup.mjs'
import { downloadsName, measureDownloads } from './downloads.mjs'

/*
 * Runs the benchmarks of `src/testing/bench` in the browser, then those of the desktop program, and
 * prints what each comes to beside its limit. Words on the command line pick those whose names hold one
 * of them.
 */

const words = process.argv.slice(2)
const isWanted = (name) => !words.length || words.some((word) => name.includes(word))

function print({ name, value, limit, unit }) {
  const isGood = value <= limit
  if (!isGood) process.exitCode = 1
  const [shown, most] = [value, limit].map((number) => Number(number.toFixed(2)))
  console.log(`${isGood ? 'good' : 'SLOW'}  ${name}: ${shown} ${unit} (at most ${most})`)
}

const server = await createServer({
  root,
  logLevel: 'error',
  // Nothing may load the page anew in the middle of a measurement.
  server: { port: 0, hmr: false, ws: false, watch: null },
})
await server.listen()
const browser = await chromium.launch({ executablePath: findBrowser() })
try {
  const page = await browser.newPage()
  page.on('pageerror', (error) => console.error(error))
  await page.goto(`${server.resolvedUrls.local[0]}scripts/bench/index.html`)
  await page.waitForFunction('window.benchmarks')
  const names = await page.evaluate('benchmarks.map(({ name }) => name)')
  for (const [position, name] of names.entries()) {
    if (!isWanted(name)) continue
    const measured = await page.evaluate(async (position) => {
      const { measure, limit, unit } = window.benchmarks[position]
      return { value: await measure(), limit, unit }
    }, position)
    print({ name, ...measured })
  }
} finally {
  await browser.close()
  await server.close()
}

if (isWanted(downloadsName)) for (const result of await measureDownloads()) print(result)
