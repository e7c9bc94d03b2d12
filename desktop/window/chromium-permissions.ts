import type { BrowserContext } from 'playwright-core'
import { pageOrigin as origin } from '../server/addresses.ts'

/** Gives the page a desktop program's permissions, without prompts, and allows ordinary downloads. */
export async function grantPermissions(context: BrowserContext): Promise<void> {
  await context.grantPermissions(
    ['notifications', 'clipboard-read', 'clipboard-write', 'camera', 'microphone', 'geolocation'],
    { origin },
  )
  const browser = await context.browser()?.newBrowserCDPSession()
  await browser?.send('Browser.setDownloadBehavior', { behavior: 'default' })
}
