import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { findBrowser, testSwitches } from '../scripts/browser.mjs'
import { waitLimit } from '../src/testing/limits.ts'
import { trackActivity } from './in-page.ts'

export const windowHeight = 800

const loopbackOnly = 'MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost, EXCLUDE *.localhost'
const launchOptions = {
  executablePath: findBrowser(),
  args: [...testSwitches, `--host-resolver-rules=${loopbackOnly}`, '--no-proxy-server'],
}
const contextOptions = { locale: 'en-GB', reducedMotion: 'reduce' } as const

export function launchBrowser(): Promise<Browser> {
  return chromium.launch(launchOptions)
}

/** A page in a browser context of its own, which keeps its data in memory. */
export async function openPage(browser: Browser, width: number): Promise<Page> {
  const viewport = { width, height: windowHeight }
  return openPrepared(await browser.newContext({ ...contextOptions, viewport }))
}

/** A page in a browser of its own, which keeps its data on the disk, as it does for users. */
export async function openPageOnDisk(folder: string, width: number): Promise<Page> {
  const viewport = { width, height: windowHeight }
  const options = { ...launchOptions, ...contextOptions, viewport }
  return openPrepared(await chromium.launchPersistentContext(folder, options))
}

async function openPrepared(context: BrowserContext): Promise<Page> {
  await preparePages(context)
  return context.newPage()
}

/** Sets a context up for a `Visitor`. */
export async function preparePages(context: BrowserContext): Promise<void> {
  context.setDefaultTimeout(waitLimit)
  // tsx wraps named functions in esbuild's __name(), also in those that are sent to the page.
  await context.addInitScript('globalThis.__name = (target) => target')
  await context.addInitScript(trackActivity)
}
