/*
 * Boots the application three times, before, during and after a sign-in, and expects its first
 * screen each time and a silent console throughout.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'

async function start(firstScreen: string) {
  const qx = bootForTest()
  await openApplication(qx)
  // A string given to `toMatch` may occur anywhere in the name, so `site.` fits any screen of that
  // group.
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toMatch(firstScreen))
  return qx
}

test('starts without a warning or an error, whoever is signed in', async () => {
  const complaints = [vi.spyOn(console, 'warn'), vi.spyOn(console, 'error')]
  onTestFinished(() => void vi.restoreAllMocks())
  const { token } = await practiceSite.signIn('student')

  const first = await start('qx_login.site')
  await first.$qxSitesManager.newSite(practiceSite.url, token)
  // The next start reads the current site from storage, so wait until it is there.
  await vi.waitFor(() => first.$qxSitesManager.getStoredCurrentSiteId())
  const signedIn = await start('site.')
  await signedIn.$qxSitesManager.logout()
  await start('qx_login.sites')
  expect(complaints.flatMap(({ mock }) => mock.calls)).toEqual([])
})
