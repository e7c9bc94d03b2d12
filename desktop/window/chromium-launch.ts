import { chromium, type BrowserContext } from 'playwright-core'
import { pageOrigin, resolverRules } from '../server/addresses.ts'
import { setPreferences } from './chromium-preferences.ts'
import { removeTraces } from './chromium-traces.ts'

export interface LaunchOptions {
  /** The browser's executable. */
  browser: string
  profileFolder: string
  /** The port of the main process's server. */
  port: number
  isHeadless: boolean
}

/** Launches Chromium in application mode, without tabs or an address bar. */
export async function launchChromium(options: LaunchOptions): Promise<BrowserContext> {
  const { browser, profileFolder, port, isHeadless } = options
  await setPreferences(profileFolder)
  // The last run may have crashed before its clean-up.
  await removeTraces(profileFolder)
  return chromium.launchPersistentContext(profileFolder, {
    executablePath: browser,
    headless: isHeadless,
    // Chromium's sandbox works neither as root nor in the containers where tests run headless.
    chromiumSandbox: process.getuid?.() !== 0 && !isHeadless,
    // On Linux the window has the GTK theme's background until the page, which is light, is painted.
    env: { ...process.env, GTK_THEME: 'Adwaita:light' },
    viewport: null,
    colorScheme: null,
    reducedMotion: null,
    forcedColors: null,
    contrast: null,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    ignoreDefaultArgs: ['--disable-popup-blocking', '--enable-automation'],
    args: [
      `--app=${pageOrigin}/`,
      `--host-resolver-rules=${resolverRules(port)}`,
      '--start-maximized',
      // Disables the HTTP cache, which would store file URLs with the token on disk.
      '--disk-cache-size=1',
      // Hides the warning about unsupported flags, and the offer to restore pages after a crash.
      '--test-type',
      '--hide-crash-restore-bubble',
      // Clears navigator.webdriver, for which login pages would take the user for a bot.
      '--disable-blink-features=AutomationControlled',
    ],
  })
}
