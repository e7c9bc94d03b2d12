/*
 * Measures how fast the page's calls reach the host. It builds a bare page, starts the program
 * headless with a fresh home folder, and runs three kinds of calls in the page, 500 at a time. The
 * shortest of eight rounds is printed for each kind, in milliseconds.
 */
import { mkdtempSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build } from 'vite'
const home = mkdtempSync(join(tmpdir(), 'qxh-')) + '/'
mkdirSync(home + 'Documents'); process.env.HOME = home
for (const n of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME']) delete process.env[n]
/**
 * Imported dynamically, since static imports would be evaluated before `HOME` is set above.
 */
const { startProgram } = await import('/work/main/desktop/main.ts')
const bare = home + 'page'
const source = '/work/main/src/'
await build({ configFile: false, logLevel: 'error', resolve: { alias: { '@': source } }, build: { outDir: bare, lib: { entry: `${source}testing/host-page.ts`, formats: ['es'], fileName: () => 'page.js' } } })
import { writeFileSync } from 'node:fs'
writeFileSync(bare + '/index.html', '<!doctype html><link rel="icon" href="data:,"><script type="module" src="page.js"></script>')
let context: any
const launch = chromium.launchPersistentContext.bind(chromium)
// Keeps hold of the context that the program launches, whose first page is used below. The patch
// must be in place before `startProgram`.
chromium.launchPersistentContext = async (...i: any[]) => (context = await (launch as any)(...i))
const program = await startProgram({ pageFolder: bare, browser: '/usr/bin/chromium', isHeadless: true, args: [], command: ['x'], icon: '' } as any)
const page = context.pages()[0]
await page.waitForLoadState(); await page.waitForFunction('window.files')
/**
 * The text must be an expression that gives a promise, because `.catch` is appended to it.
 */
const run = (s: string) => page.evaluate(s.trim() + ".catch((e) => ({ failed: JSON.stringify(e), m: e.message, s: e.stack }))")
/**
 * In each round the writes come before the reads, which need those files.
 */
const times = `(async () => {
  await host.call('createFolder', { path: 'a' })
  const par = (f) => (n) => Promise.all(Array.from({ length: n }, (_, i) => f(i)))
  const best = {}
  for (let k = 0; k < 8; k++) for (const [name, f] of Object.entries({
    empty: () => host.call('freeSpace'), write: (i) => files.writeFile('a/p' + i, 'text'), read: (i) => files.readFile('a/p' + i) })) {
    const t = performance.now(); await par(f)(500); const ms = Math.round(performance.now() - t); best[name] = Math.min(best[name] ?? 1e9, ms) }
  return JSON.stringify(best) })()`
console.log(await run(times))
await program!.close(); await program!.closed; process.exit()
