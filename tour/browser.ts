import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { findBrowser, testSwitches } from '../scripts/browser.mjs'
import { trackActivity } from './in-page.ts'

/** Milliseconds. Generous, because only a failing step ever waits this long. */
export const stepTimeout = 20_000

export const windowHeight = 800

export function launchBrowser(): Promise<Browser> {
  const loopbackOnly = 'MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost, EXCLUDE *.localhost'
  return chromium.launch({
    executablePath: findBrowser(),
    args: [...testSwitches, `--host-resolver-rules=${loopbackOnly}`, '--no-proxy-server'],
  })
}

/** A page in a browser context of its own. */
export async function openPage(browser: Browser, width: number): Promise<Page> {
  const context = await browser.newContext({
    viewport: { width, height: windowHeight },
    locale: 'en-GB',
    reducedMotion: 'reduce',
  })
  await preparePages(context)
  return context.newPage()
}

/** Sets a context up for a `Visitor`. */
export async function preparePages(context: BrowserContext): Promise<void> {
  context.setDefaultTimeout(stepTimeout)
  // tsx wraps named functions in esbuild's __name(), also in those that are sent to the page.
  await context.addInitScript('globalThis.__name = (target) => target')
  await context.addInitScript(trackActivity)
}
