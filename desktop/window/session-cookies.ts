import type { BrowserContext, Page } from 'playwright-core'
import { readHost } from '../server/addresses.ts'

/**
 * Signs the user out of every site that the program's windows have shown; if `persistent`, also of those that
 * remember the user for longer than a session. The page and downloaded pages keep their cookies. Playwright's
 * `clearCookies` would remove all, and then add back the rest.
 */
export async function clearSiteCookies(
  context: BrowserContext,
  page: Page,
  { persistent = false } = {},
): Promise<void> {
  const session = await context.newCDPSession(page)
  const { cookies } = await session.send('Storage.getCookies')
  const isEnded = (cookie: (typeof cookies)[number]) => persistent || cookie.session
  const ended = cookies.filter((cookie) => isEnded(cookie) && !readHost(cookie.domain))
  await Promise.all(
    ended.map(({ name, domain, path, partitionKey }) =>
      session.send('Network.deleteCookies', { name, domain, path, partitionKey }),
    ),
  )
  await session.detach()
}
