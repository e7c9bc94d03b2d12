import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { findBrowser } from '../scripts/browser.mjs'
import { trackActivity } from './in-page.ts'

/** Milliseconds. Generous, because only a failing step ever waits this long. */
export const stepTimeout = 20_000

export const windowHeight = 800

const disabledFeatures = [
  // Else every context starts two more renderers: a fifth of the CPU time up to the first stop.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
  // This list replaces Playwright's own; these are the ones that its automation relies on.
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'MediaRouter',
  'PaintHolding',
  'Translate',
]

export function launchBrowser(): Promise<Browser> {
  const loopbackOnly = 'MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost, EXCLUDE *.localhost'
  return chromium.launch({
    executablePath: findBrowser(),
    args: [
      `--host-resolver-rules=${loopbackOnly}`,
      `--disable-features=${disabledFeatures.join()}`,
      '--no-proxy-server',
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    ],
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
