/*
 * Tests the style sheets of sites in a booted application against a practice site. Most of the
 * tests sign in, then wait for the account's style element or its cached file to have the expected
 * content. Accounts and cached files outlast one boot, so a second `start` within a test acts as a
 * restart. Style elements outlast it as well, which is why tests remove them before they start
 * again. Changes to the shared practice site are undone when a test finishes.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { remoteAddons } from '@/core/remote-addons'
import {
  qxCoreLoginSiteCheckedEvent,
  qxCoreLoginSiteUncheckedEvent,
} from '@/core/components/login/events'
import { deleteDownloads } from '@/core/components/settings/space'
import { qxCoreEventLogin } from '@/core/events'
import { extractUrlsFromCSS } from '@/core/util/html'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { modules } from '@/modules'

/** Boots the application, and removes its style elements when the test ends. */
function start(): Services {
  const qx = bootForTest({ modules: modules.filter((module) => module !== remoteAddons) })
  // The session is stored, so without the logout the next boot could restore this account.
  onTestFinished(async () => {
    await qx.$qxSitesManager.logout()
    for (const element of document.querySelectorAll('style[id^=mobilecssurl]')) element.remove()
  })
  return qx
}

const stylesOf = (key: string) =>
  document.querySelector<HTMLStyleElement>(`style[id="mobilecssurl-${key}"]`)

/**
 * A missing element gives undefined here, so it counts as off.
 */
const isOn = (key: string) => stylesOf(key)?.disabled === false

/**
 * Reads the file in the cache, not the style element. Tests wait for it with `vi.waitFor`, which
 * tries again while the reading or the expectation fails.
 */
async function cachedSheet(qx: Services, siteId: string): Promise<string> {
  const url = `${practiceSite.url}/theme/mobile.css`
  return qx.$qxFS.readFile(await qx.$qxFilepool.getFilePathByUrl(siteId, url))
}

test("the current site's styles apply before the session is restored, even offline", async () => {
  const qx = start()
  await qx.$qxApp.ready()
  const other = (await signIn(qx, 'teacher')).getId()
  await qx.$qxSitesManager.logout()
  const siteId = (await signIn(qx)).getId()
  await vi.waitFor(async () => expect(await cachedSheet(qx, siteId)).toContain('url("filesystem:'))
  expect([isOn(siteId), isOn(other)]).toEqual([true, false])
  // With the elements gone, whatever appears later was put there by a new start.
  for (const id of [siteId, other]) stylesOf(id)?.remove()

  await practiceSite.fault({ on: '', cut: true })
  onTestFinished(() => practiceSite.clearFaults())
  const stylesAtLogin = async () => {
    stylesOf(siteId)?.remove()
    const next = start()
    vi.spyOn(next.$qxApp, 'isOnline').mockReturnValue(false)
    // The text is read as soon as the login is announced. Styles that were loaded only in response
    // to the login would come too late to be seen.
    await new Promise<void>((resolve) => next.$qxEvents.on(qxCoreEventLogin, resolve))
    return stylesOf(siteId)?.textContent
  }
  // The start waits two seconds for the styles, which a busy machine exceeds now and then.
  await expect.poll(stylesAtLogin).toContain('url("filesystem:')
  expect(isOn(siteId)).toBe(true)
  // The other account's styles are loaded as well, but stay disabled because it is not the current
  // one.
  await vi.waitFor(() => expect(stylesOf(other)?.textContent).toContain('primary'))
  expect(isOn(other)).toBe(false)
})

test('stale styles are used when the site is unreachable', async () => {
  const first = start()
  await first.$qxApp.ready()
  const siteId = (await signIn(first)).getId()
  await vi.waitFor(async () => expect(await cachedSheet(first, siteId)).toContain('primary'))
  // Invalid files are due for another download, which fails below, so the styles can come only
  // from the stale copy.
  await first.$qxFilepool.invalidateAllFiles(siteId)
  stylesOf(siteId)?.remove()

  await practiceSite.fault({ on: '', cut: true })
  onTestFinished(() => practiceSite.clearFaults())
  await start().$qxApp.ready()
  await vi.waitFor(() => expect(stylesOf(siteId)?.textContent).toContain('primary'))
})

test('a site that forbids downloads has its styles, too', async () => {
  await practiceSite.change({ settings: { canDownload: false } })
  const qx = start()
  // Other tests have the same account, whose stored information would forbid downloads there, too.
  onTestFinished(() => forgetSites(qx))
  await qx.$qxApp.ready()
  const siteId = (await signIn(qx)).getId()
  await vi.waitFor(() => expect(stylesOf(siteId)?.textContent).toContain('primary'))
})

test("another account's silent site does not hold up the start", async () => {
  const silent = await openPracticeSite()
  // The request is held without an answer, so whatever waits for this sheet does not go on.
  await silent.fault({ on: 'mobile.css', hold: true })
  onTestFinished(() => silent.clearFaults())
  const first = start()
  await first.$qxApp.ready()
  const siteId = (await signIn(first, 'student', silent)).getId()
  // Once logged out, the account is not current, and its styles are left to the process for all
  // sites, whose promise the start does not wait for.
  await first.$qxSitesManager.logout()
  stylesOf(siteId)?.remove()

  await start().$qxApp.ready()
  // The element is there although its sheet has not arrived, which shows that loading was tried.
  await vi.waitFor(() => expect(stylesOf(siteId)).not.toBeNull())
})

test("the styles keep their images when the site's downloads are deleted", async () => {
  const qx = start()
  await qx.$qxApp.ready()
  const siteId = (await signIn(qx)).getId()
  await vi.waitFor(async () => expect(await cachedSheet(qx, siteId)).toContain('url("filesystem:'))
  await qx.$qxaRemoteStyles.load(siteId)

  await deleteDownloads(qx, siteId)
  await vi.waitFor(async () => {
    const [picture] = extractUrlsFromCSS(stylesOf(siteId)!.textContent)
    // Decoding rejects if the image cannot be loaded, so this passes only when the address in the
    // styles leads to a real picture.
    await Object.assign(new Image(), { src: picture }).decode()
  })
})

test('the cached sheet references local files, and is never parsed as HTML', async () => {
  // Parsed as HTML, this would end the style element early and add an image to the page. As text,
  // it stays within the sheet.
  const markup = '</style><img src="x" alt="">'
  const addresses = ['logo.svg', "'logo.svg?v=2#a'", '#b', 'data:,c', 'missing.svg']
  const rules = addresses.map((address) => `a { cursor: url(${address}) }`)
  const { mobileStyles } = (await practiceSite.state()).settings
  const change = (mobileStyles: string) => practiceSite.change({ settings: { mobileStyles } })
  await change(`/* ${markup} */ ${rules.join('')}`)
  onTestFinished(() => change(mobileStyles))

  const qx = start()
  await qx.$qxApp.ready()
  const siteId = (await signIn(qx, 'leila')).getId()
  await vi.waitFor(async () => expect(await cachedSheet(qx, siteId)).toContain('filesystem:'))
  const named = (await cachedSheet(qx, siteId)).matchAll(/url\("?(.*?)"?\)/g)
  // Files that could be fetched become local, and a fragment such as "#a" is kept. "#b" and the
  // data address stay as they are. The missing file gets its full address, since a relative one
  // would no longer be resolved against the sheet's folder.
  expect([...named].map(([, address]) => address)).toEqual([
    expect.stringMatching(/^filesystem:.*logo_\w+\.svg\?\d+$/),
    expect.stringMatching(/^filesystem:.*logo_\w+\.svg\?\d+#a$/),
    '#b',
    'data:,c',
    `${practiceSite.url}/theme/missing.svg`,
  ])
  expect(stylesOf(siteId)?.textContent).toContain(markup)
})

test('a site that changes its sheet loses the old copy', async () => {
  const qx = start()
  await qx.$qxApp.ready()
  const site = await signIn(qx)
  const siteId = site.getId()
  const urls = async () =>
    (await qx.$qxFilepool.getFilesByComponent(siteId, 'qxaRemoteStyles', 1)).map(({ url }) => url)
  await vi.waitFor(async () =>
    expect(await urls()).toEqual([`${practiceSite.url}/theme/mobile.css`]),
  )
  // The start may still be loading the old sheet, and would list it again.
  await vi.waitFor(() => expect(stylesOf(siteId)?.textContent).toBeTruthy())
  const mobilecssurl = `${practiceSite.url}/theme/site.css`
  // Only the stored information about the site changes, which is enough for the next load to use
  // another address.
  site.setInfo({ ...site.getInfo()!, mobilecssurl })
  await qx.$qxaRemoteStyles.load()
  expect(await urls()).toEqual([mobilecssurl])

  const shown = stylesOf(siteId)!.textContent
  site.setInfo({ ...site.getInfo()!, mobilecssurl: '' })
  // Without an address the load rejects with no reason. The old file still leaves the cache, but
  // the styles on screen stay.
  await expect(qx.$qxaRemoteStyles.load()).rejects.toBeUndefined()
  await vi.waitFor(async () => expect(await urls()).toEqual([]))
  expect(stylesOf(siteId)!.textContent).toBe(shown)
})

test("the login screen uses the site's styles until the account's have loaded", async () => {
  const qx = start()
  await qx.$qxApp.ready()
  const { $qxEvents: events } = qx
  const config = await qx.$qxSitesManager.getSitePublicConfig(practiceSite.url)
  // Reads the property as the page applies it, so it is empty when no enabled sheet sets it.
  const colour = () =>
    getComputedStyle(document.documentElement).getPropertyValue('--qx-primary-color')

  events.trigger(qxCoreLoginSiteCheckedEvent, { config })
  await vi.waitFor(() => expect(colour()).toBe('#14665a'))
  events.trigger(qxCoreLoginSiteUncheckedEvent, { config })
  expect(colour()).toBe('')

  // The delay makes the login screen close while its sheet is still on the way.
  await practiceSite.fault({ on: 'mobile.css', delay: 300 })
  onTestFinished(() => practiceSite.clearFaults())
  const load = vi.spyOn(qx.$qxaRemoteStyles, 'loadTmpStyles')
  events.trigger(qxCoreLoginSiteCheckedEvent, { config })
  events.trigger(qxCoreLoginSiteUncheckedEvent, { config })
  // Waits for the load itself to end, so the empty colour shows that a late sheet is not applied,
  // and not merely that it has yet to come.
  await load.mock.results[0].value
  expect(colour()).toBe('')

  events.trigger(qxCoreLoginSiteCheckedEvent, { config })
  await vi.waitFor(() => expect(colour()).toBe('#14665a'))
  const practice = await openPracticeSite()
  // Holding the account's sheet stretches the time in which the temporary styles have to stay.
  await practice.fault({ on: 'mobile.css', hold: true })
  const siteId = (await signIn(qx, 'student', practice)).getId()
  events.trigger(qxCoreLoginSiteUncheckedEvent, { siteid: siteId, config })
  // The account's element exists but is empty, so removing the temporary styles now would leave
  // the page without any.
  expect([isOn('tmpsite'), stylesOf(siteId)?.textContent]).toEqual([true, ''])
  await practice.clearFaults()
  await vi.waitFor(() => expect(stylesOf('tmpsite')).toBeNull())
  // The temporary element is gone, so the colour now comes from the account's own styles.
  expect(colour()).toBe('#14665a')
})
