import { chromium } from 'playwright-core'
import { createServer } from 'vite'
import { findBrowser } from '../browser.mjs'
import { root } from '../setup.mjs'

/*
 * Runs the benchmarks of `src/testing/bench` in the browser and prints what each comes to beside its
 * limit. Words on the command line pick those whose names hold one of them.
 */

const words = process.argv.slice(2)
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
    if (words.length && !words.some((word) => name.includes(word))) continue
    const { value, limit, unit } = await page.evaluate(async (position) => {
      const { measure, limit, unit } = window.benchmarks[position]
      return { value: await measure(), limit, unit }
    }, position)
    const isGood = value <= limit
    if (!isGood) process.exitCode = 1
    const shown = Number.isInteger(value) ? value : value.toFixed(2)
    console.log(`${isGood ? 'good' : 'SLOW'}  ${name}: ${shown} ${unit} (at most ${limit})`)
  }
} finally {
  await browser.close()
  await server.close()
}
