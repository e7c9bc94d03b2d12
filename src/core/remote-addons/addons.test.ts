/*
 * Runs the add-on manager in a real browser against a practice site. Most tests offer small zipped
 * add-ons, boot the application, sign in and compare what ran, which the scripts record in an
 * array shared through `window`. Booting again within a test stands for a page reload, since the
 * real one is mocked. Faults set on the site make downloads fail, hang or arrive damaged.
 */
import { h } from 'vue'
import { IonIcon } from '@ionic/vue'
import { zipSync, strToU8 } from 'fflate'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import type { QuizRecord } from '@/addons/mod/quiz/wire'
import { qxCoreEventLogin, qxCoreEventRemoteAddonsLoaded, qxCoreEventSiteBack } from '@/core/events'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { openPracticeSite, type PracticeSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { modules } from '@/modules'
import { AddonManager } from '.'

const area = '/1/tool_mobile/addons'

/** A real reload would destroy the test page. */
const restart = vi.spyOn(AddonManager.prototype, 'restart').mockReturnValue()

/** The add-ons that have run, in their order. */
let ran: string[]
let site: PracticeSite

// Add-on scripts run as modules of their own and reach the array only as a global. Tests must
// therefore empty it in place: a new array would not be the one that the scripts fill.
beforeEach(async () => {
  ran = []
  Object.assign(window, { ran })
  site = await openPracticeSite()
  restart.mockClear()
})

/** Replaces the site's add-ons with these, each with its dependencies and script. */
async function offer(addons: Record<string, { needs?: string[]; script?: string }>) {
  const packages = Object.entries(addons).map(([name, { needs, script = '' }]) => {
    // The script comes before the export, so it runs during the import, while the name is recorded
    // only when the module is run. An add-on that fails during import thus never records its name.
    const text = `${script}
      export default { name: 'qx.addons.test_${name}', run: () => void ran.push('${name}') }`
    const archive = zipSync({ 'addon.js': strToU8(text) })
    const source = { base64: btoa(String.fromCharCode(...archive)) }
    return {
      area,
      path: '/',
      name: `test-${name}.zip`,
      source,
      timemodified: 0,
      dependencies: needs,
    }
  })
  // Files of other areas are kept, so only the add-ons change.
  const { files } = await site.state()
  await site.change({ files: [...files.filter((file) => file.area !== area), ...packages] })
}

/** Boots the application, and logs out when the test ends. */
function start(): Services {
  const qx = bootForTest({ modules })
  onTestFinished(() => qx.$qxSitesManager.logout())
  return qx
}

const addonsLoaded = (qx: Services) =>
  new Promise<void>((resolve) => {
    // The event comes only if at least one more add-on has started. Waiting for it on a site
    // without add-ons would never end.
    qx.$qxEvents.on(qxCoreEventRemoteAddonsLoaded, resolve)
  })

async function signInAndLoad(qx: Services, practice = site) {
  await qx.$qxApp.ready()
  // Listens before signing in, because the login event starts the installation.
  const loaded = addonsLoaded(qx)
  const account = await signIn(qx, 'student', practice)
  await loaded
  return account
}

/** Boots again with the stored session. Resolves to the add-ons that ran. */
async function startAgain(): Promise<string[]> {
  ran.length = 0
  await addonsLoaded(start())
  // Sorted, because add-ons without dependencies load in the order in which their downloads
  // finish.
  return ran.toSorted()
}

// Offers nothing itself, so it uses the add-on that the practice site comes with.
test('an add-on of the site brings its menu entry, screen, texts, styles, download and quiz rule', async () => {
  const qx = start()
  const siteId = (await signInAndLoad(qx)).getId()
  await vi.waitFor(() => expect(qx.$qxSideMenuDelegate.has('oakfield_pondwatch')).toBe(true))

  const { default: screen } =
    await qx.$qxNavigation.states.get('site.oakfield-pondwatch')!.screen!()
  const host = mountForTest(qx, screen)
  await vi.waitFor(() => expect(host.textContent).toContain('Whom do you see'))
  const button = host.querySelector<HTMLElement>('[aria-label*="One more: Newt"]')!
  button.click()
  await vi.waitFor(() => expect(button.closest('li')!.textContent).toBe('Newt1+1'))

  const picture = host.querySelector('img')!
  // Rejects if the picture cannot be loaded, so this also checks its address.
  await picture.decode()
  // List items are not flex containers by default, so this value must come from a style sheet. The
  // sheet is linked without waiting for it to load, hence the polling.
  await vi.waitFor(() => expect(getComputedStyle(button.closest('li')!).display).toBe('flex'))

  await page.getByRole('button', { name: 'Info' }).click()
  await page.getByText(/^Last modified/).click()
  const status = () => qx.$qxFilepool.getPackageCurrentStatus(siteId, 'qxaModPage', 112)
  await expect.poll(status).toBe('downloaded')

  const { $qxaModQuizAccessRulesDelegate: rules } = qx
  const data = {}
  await rules.getFixedPreflightData(['quizaccess_pondwatch'], {} as QuizRecord, undefined, data)
  expect(data).toEqual({ pondcount: 1 })
})

test('an add-on imports constants, or looks them up by name', async () => {
  // The import runs this line first, so the event's name precedes "curious" in the result.
  const script = `import { qxCoreEventLogin } from 'kelvra-client'
    ran.push(qxCoreEventLogin)`
  await offer({ curious: { script } })
  const qx = start()
  await signInAndLoad(qx)
  expect(ran).toEqual([qxCoreEventLogin, 'curious'])
  expect(qx.$qxAddonManager.get('qxCoreEventLogin')).toBe(qxCoreEventLogin)
  expect(qx.$qxAddonManager.get('qxaCalendarDefaultNotifTime')).toBe(60)
})

// The first icon is found by its "ion-" prefix. The second has no such prefix and is found only
// because the add-on put it in the shared map.
test.each([
  ['names by class', 'ion-ribbon-b', 'ionicon'],
  ['has registered itself', 'pond', 'pond'],
])('an icon that an add-on %s is drawn', async (_, icon, drawing) => {
  // As `addIcons` of Ionicons does it.
  const script = `const { map } = window.Ionicons
    const pond = 'data:image/svg+xml;utf8,<svg xmlns="http://www.w3.org/2000/svg" class="pond"/>'
    if (!map.get('pond')) map.set('pond', pond)`
  await offer({ pond: { script } })
  const qx = start()
  await signInAndLoad(qx)
  const host = mountForTest(qx, () => h(IonIcon, { icon }))
  const drawn = () => host.querySelector('ion-icon')!.shadowRoot!.querySelector('svg')
  await vi.waitFor(() => expect(drawn()).toHaveClass(drawing))
})

test('an add-on loads after its dependencies, or not at all', async () => {
  // "first" names itself, which is ignored, and "remotestyles" counts as built in, so "last" only
  // waits for "first". "circle" leads to "round" and back to "circle", so both are given up, and
  // "beside" with them. "lonely" needs something that is neither offered nor built in. "broken"
  // throws during its import, which rejects the promise that "unlucky" waits for.
  await offer({
    last: { needs: ['first', 'remotestyles'] },
    first: { needs: ['first'] },
    circle: { needs: ['round'] },
    round: { needs: ['circle'] },
    beside: { needs: ['circle'] },
    lonely: { needs: ['mod_nowhere'] },
    broken: { script: 'throw new Error("no")' },
    unlucky: { needs: ['broken'] },
  })
  const qx = start()
  await signInAndLoad(qx)
  expect(ran).toEqual(['first', 'last'])
  // "broken" was counted when it started, but a failed import takes it out again.
  expect(qx.$qxAddonManager.hasRemoteAddonsLoaded()).toBe(2)
})

test('a damaged package is not used, and is downloaded again at the next login', async () => {
  await offer({ good: {}, bad: {} })
  // Only the first download is damaged, so the next start can succeed.
  await site.fault({ on: 'test-bad.zip', damaged: true, times: 1 })
  const qx = start()
  const siteId = (await signInAndLoad(qx)).getId()
  expect(ran).toEqual(['good'])
  const folders = await qx.$qxFS.getDirectoryContents(`sites/${siteId}/filepool/remoteaddons`)
  expect(folders.map(({ name }) => name)).toEqual(['test_good'])

  expect(await startAgain()).toEqual(['bad', 'good'])
  // One request over both starts: the intact package was not fetched again.
  expect(await site.requests('test-good.zip')).toHaveLength(1)
})

test('a package that keeps failing is tried again without setting up the others anew', async () => {
  await offer({ good: {}, bad: {} })
  // Without `times`, the fault lasts until it is cleared.
  await site.fault({ on: 'test-bad.zip', status: 503 })
  const qx = start()
  const siteId = (await signInAndLoad(qx)).getId()
  const loaded = vi.fn()
  qx.$qxEvents.on(qxCoreEventRemoteAddonsLoaded, loaded)
  const tries = (await site.requests('test-bad.zip')).length
  qx.$qxEvents.trigger(qxCoreEventSiteBack, siteId)
  await vi.waitFor(async () =>
    expect((await site.requests('test-bad.zip')).length).toBeGreaterThan(tries),
  )
  // "good" is loaded again from its remembered promise, so the count does not rise and no event is
  // sent.
  expect(loaded).not.toHaveBeenCalled()

  // The flag is reset once the list arrives and set again when the package fails. The site's
  // return starts an installation only while it is set, so triggering the event earlier could have
  // no effect.
  await vi.waitFor(() => expect(qx.$qxAddonManager.isUnreached).toBe(true))
  await site.clearFaults()
  qx.$qxEvents.trigger(qxCoreEventSiteBack, siteId)
  await vi.waitFor(() => expect(loaded).toHaveBeenCalledOnce())
  expect(ran).toEqual(['good', 'bad'])
})

test('a package with the wrong hash is not used', async () => {
  await offer({ good: {} })
  const qx = start()
  await signInAndLoad(qx)
  const { $qxAddonManager: manager } = qx
  const [addon] = (await manager.downloadRemoteAddons()).values()
  const other = { ...addon, filehash: addon.filehash.replace(/./g, '0') }
  // The manager logs the cause and rejects without a value.
  await expect(manager.downloadRemoteAddon(other)).rejects.toBeUndefined()
})

test('an update that failed is tried again', async () => {
  await offer({ good: {}, changing: {} })
  await signInAndLoad(start())
  await offer({ good: {}, changing: { script: 'ran.push("new")' } })
  await site.fault({ on: 'test-changing.zip', cut: true, times: 1 })
  // The older copy is not used in its place: an add-on whose update failed is left out for this
  // start.
  expect(await startAgain()).toEqual(['good'])
  expect(await startAgain()).toEqual(['changing', 'good', 'new'])
})

test('two windows that update the add-ons at once both load them', async () => {
  const names = ['a', 'b', 'c', 'd', 'e', 'f']
  const addons = (script: string) => Object.fromEntries(names.map((name) => [name, { script }]))
  await offer(addons(''))
  await signInAndLoad(start())
  await offer(addons('ran.push("new")'))
  ran.length = 0
  // Both applications share the page and its stored files, but each has its own record of loaded
  // add-ons. Six scripts run in both, which makes twelve entries.
  await Promise.all([start(), start()].map(addonsLoaded))
  expect(ran.filter((name) => name === 'new')).toHaveLength(2 * names.length)
})

test('a package whose folder is missing is downloaded again at the login after next', async () => {
  await offer({ good: {}, lost: {} })
  const qx = start()
  const siteId = (await signInAndLoad(qx)).getId()
  await qx.$qxFS.removeDir(`sites/${siteId}/filepool/remoteaddons/test_lost`)
  // This start finds the folder missing, leaves the add-on out and marks it as not downloaded.
  // That mark makes the following start fetch it.
  expect(await startAgain()).toEqual(['good'])
  expect(await startAgain()).toEqual(['good', 'lost'])
})

test('a site that leaves out the list has no add-ons', async () => {
  const qx = start()
  await signInAndLoad(qx)
  // The answer has no `plugins` field, which is read as an empty list and not as a failure.
  await site.fault({ on: 'plugins_supporting_mobile', status: 200, body: { warnings: [] } })
  expect(await qx.$qxAddonManager.downloadRemoteAddons()).toEqual(new Map())
})

test('add-ons with unsafe names, and disabled ones, are skipped', async () => {
  const qx = start()
  await offer({ good: {}, unwanted: {}, 'bad name': {} })
  // The feature's name is "remoteAddOn_" followed by the add-on's name, here "test_unwanted".
  const config = { tool_mobile_disabledfeatures: 'remoteAddOn_test_unwanted' }
  await site.change({ settings: { config } })
  await signInAndLoad(qx)
  expect(ran).toEqual(['good'])
  // Joined into a path, these names would lead out of the add-ons' folder, so the update has to
  // refuse them.
  const evil = { component: '..', addon: '/../../x', fileurl: `${site.url}/x.zip`, filehash: '' }
  await expect(qx.$qxAddonManager.downloadRemoteAddon(evil)).rejects.toBeUndefined()
})

test('logging out reloads the page once an add-on has started', async () => {
  await offer({})
  const qx = start()
  await qx.$qxApp.ready()
  // Not `signInAndLoad`, which would wait for an event that does not come without add-ons.
  await signIn(qx, 'student', site)
  await qx.$qxSitesManager.logout()
  expect(restart).not.toHaveBeenCalled()

  await offer({
    slow: { script: 'await new Promise((go) => { ran.push("started"); window.go = go })' },
  })
  await signIn(qx, 'student', site)
  await vi.waitFor(() => expect(ran).toEqual(['started']))
  await qx.$qxSitesManager.logout()
  expect(restart).toHaveBeenCalledOnce()
})

test('logging out also reloads the page after an add-on that failed halfway', async () => {
  // The import succeeds but replaces `push`, so the module's `run` throws. By then its
  // registrations may be in place, so the add-on stays counted.
  await offer({ half: { script: 'ran.push = () => { ran[0] = "failed"; throw new Error("no") }' } })
  const qx = start()
  await qx.$qxApp.ready()
  await signIn(qx, 'student', site)
  await vi.waitFor(() => expect(ran[0]).toBe('failed'))
  await qx.$qxSitesManager.logout()
  expect(restart).toHaveBeenCalledOnce()
})

test('an add-on does not run once its user has left', async () => {
  await offer({ good: {} })
  const first = start()
  const siteId = (await signInAndLoad(first)).getId()
  await first.$qxSitesManager.logout()
  ran.length = 0

  const { $qxApp: app, $qxAddonManager: manager } = start()
  await app.ready()
  const addons = await manager.downloadRemoteAddons(siteId)
  expect(addons.size).toBe(1)
  // Nobody is signed in to this application, so the check just before the script runs rejects the
  // load.
  await expect(manager.loadRemoteAddons(addons, siteId)).rejects.toBeUndefined()
  expect(ran).toEqual([])
})

test('a late download does not load into another site', async () => {
  await offer({ late: {} })
  await site.fault({ on: 'test-late.zip', hold: true })
  const qx = start()
  await qx.$qxApp.ready()
  const account = await signIn(qx, 'student', site)
  const { $qxAddonManager: manager } = qx
  const coming = manager.downloadRemoteAddons(account.getId())
  await vi.waitFor(async () => expect(await site.requests('test-late.zip')).toHaveLength(1))
  // Leaves while the package is still held back. Nothing has started yet, so this logout needs no
  // reload.
  await qx.$qxSitesManager.logout()
  await signInAndLoad(qx, await openPracticeSite())
  await site.clearFaults()
  // The download ends only now, after the account has changed, and yields no add-on to load.
  expect((await coming).size).toBe(0)
  expect(ran).toEqual([])
  expect(restart).not.toHaveBeenCalled()
})
