import { chromium, type BrowserContext } from 'playwright-core'
import { pageOrigin, resolverRules } from '../server/addresses.ts'
import { setPreferences } from './chromium-preferences.ts'
import { removeTraces } from './chromium-traces.ts'

export interface LaunchOptions {
  /** The browser's program. */
  browser: string
  profileFolder: string
  /** Where the main process listens. */
  port: number
  isHeadless: boolean
}

/** Starts the browser with nothing but the application's window. */
export async function launchChromium(options: LaunchOptions): Promise<BrowserContext> {
  const { browser, profileFolder, port, isHeadless } = options
  await setPreferences(profileFolder)
  // The last run may have ended without clearing up.
  await removeTraces(profileFolder)
  return chromium.launchPersistentContext(profileFolder, {
    executablePath: browser,
    headless: isHeadless,
    // The browser has none for root, and containers, where tests run without a display, allow none.
    chromiumSandbox: process.getuid?.() !== 0 && !isHeadless,
    viewport: null,
    colorScheme: null,
    reducedMotion: null,
    forcedColors: null,
    contrast: null,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    ignoreDefaultArgs: ['--enable-automation'],
    args: [
      `--app=${pageOrigin}/`,
      `--host-resolver-rules=${resolverRules(port)}`,
      '--start-maximized',
      // Addresses of files hold the user's token, which would lie on the disk with what they gave.
      '--disk-cache-size=1',
      // Keeps warnings about the flags above away, and offers to restore earlier pages.
      '--test-type',
      '--hide-crash-restore-bubble',
      // People use these windows, so sites need not take them for robots.
      '--disable-blink-features=AutomationControlled',
    ],
  })
}
