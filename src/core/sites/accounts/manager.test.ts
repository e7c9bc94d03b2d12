/*
 * Runs the sites manager against a practice site, to see what becomes of accounts over restarts,
 * slow or failing answers, full storage and several windows. `start` puts a fresh instance into
 * `qx`, which imitates a restart: what was in memory is lost, while the database and
 * `sessionStorage` remain. `signIn` uses the instance that is current, so the tests read `qx` anew
 * after each `start`. Faults of the practice site hold or delay answers, which fixes the order of
 * overlapping work.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { waitLimit } from '@/testing/limits'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'
import {
  qxCoreEventAccountEnded,
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventSiteAdded,
  qxCoreEventSiteDeleted,
} from '@/core/events'
import { qxCoreCurrentSiteStore } from './manager'
import { qxCoreSitesStore, type SiteRecord } from './stored-sites'

let qx: Services

/**
 * Does not stop the previous instance. Its pending requests can still finish and write to the same
 * database, so tests have to end or await them.
 */
async function start() {
  qx = bootForTest()
  await qx.$qxApp.ready()
}

async function signIn(username = 'student') {
  const { token, privatetoken } = await practiceSite.signIn(username)
  const id = await qx.$qxSitesManager.newSite(practiceSite.url, token, privatetoken)
  return { id, token, privatetoken }
}

beforeEach(start)

afterEach(() => forgetSites(qx))

test('an account comes back after a restart, and its tokens are stored encrypted', async () => {
  const { id, token, privatetoken } = await signIn()
  const record = await qx.$qxApp.getDB().get<SiteRecord>(qxCoreSitesStore, id)
  expect(record.token).toMatchObject({ text: expect.any(ArrayBuffer) })
  // Latin-1 turns each byte into one character, so a token stored unencrypted would show up in the
  // text. A secret stored as a plain string is kept as it is and would be found too.
  const bytes = [record.token, record.privatetoken].map((secret) =>
    typeof secret === 'object' ? new TextDecoder('latin1').decode(secret.text) : secret,
  )
  expect(bytes.join()).not.toContain(token)
  expect(bytes.join()).not.toContain(privatetoken)

  await start()
  const site = qx.$qxSitesManager.getCurrentSite()
  expect(site?.getInfo()?.username).toBe('student')
  expect([site?.getToken(), site?.getPrivateToken()]).toEqual([token, privatetoken])
})

test.each(['plain tokens', 'no private token'])(
  'a record of an older version, with %s, is read and protected when next written',
  async (old) => {
    const { id, token, privatetoken } = await signIn()
    const database = qx.$qxApp.getDB()
    // Rewrites the record into the older form: the token as a plain string, the private token
    // plain or absent.
    await database.change<SiteRecord>(qxCoreSitesStore, id, (record) => ({
      ...record,
      token,
      privatetoken: old === 'plain tokens' ? privatetoken : undefined,
    }))

    await start()
    const site = await qx.$qxSitesManager.getSite(id)
    expect([site.getToken(), site.isLoggedOut()]).toEqual([token, false])
    // Makes the manager write the record again, after which the token must no longer be the plain
    // string.
    await qx.$qxSitesManager.updateSiteInfo(id)
    const record = await qx.$qxApp.getDB().get<SiteRecord>(qxCoreSitesStore, id)
    expect(record.token).not.toBe(token)
  },
)

test('a site that hangs does not delay the start', async () => {
  const { id } = await signIn()
  // Ends with the test: late answers would have this instance refresh the same account in a later one.
  await practiceSite.fault({ hold: true })
  const beginning = performance.now()
  await start()
  expect(performance.now() - beginning).toBeLessThan(waitLimit)
  expect(qx.$qxSitesManager.getCurrentSite()?.getId()).toBe(id)
})

test('an account whose tokens cannot be read any more asks for a new sign-in', async () => {
  const { id } = await signIn()
  // Has the shape of an encrypted secret, but no encryption produced these bytes, so reading the
  // token fails although the record itself is intact.
  const lost = { iv: new Uint8Array(12), text: new ArrayBuffer(48) }
  await qx.$qxApp
    .getDB()
    .change<SiteRecord>(qxCoreSitesStore, id, (record) => ({ ...record, token: lost }))
  await start()
  expect((await qx.$qxSitesManager.getSite(id)).isLoggedOut()).toBe(true)
})

test('an account that was logged out on a full disk asks for its password after a restart', async () => {
  const { id } = await signIn()
  const full = new DOMException('The disk is full.', 'QuotaExceededError')
  // Makes `change` fail, so the logout cannot be noted in the account's record that way. It has to
  // survive the restart nevertheless.
  const storing = vi.spyOn(qx.$qxApp.getDB(), 'change').mockRejectedValue(full)
  await qx.$qxSitesManager.setSiteLoggedOut(id, true)
  storing.mockRestore()
  const isLoggedOut = async () => {
    await start()
    return (await qx.$qxSitesManager.getSite(id)).isLoggedOut()
  }
  expect(await isLoggedOut()).toBe(true)
  // The new sign-in must also clear whatever noted the logout, or the account would ask for its
  // password at the next start again.
  await signIn()
  expect(await isLoggedOut()).toBe(false)
})

test('a second sign-in replaces the token that the first one left in memory', async () => {
  const { id } = await signIn()
  await qx.$qxSitesManager.logout()
  // Loads the account into memory with its first token. Without this step the test would not
  // notice an old `Site` object being reused.
  await qx.$qxSitesManager.getSite(id)
  await practiceSite.expireTokens()
  const { token } = await signIn()
  await qx.$qxSitesManager.logout()
  expect((await qx.$qxSitesManager.getSite(id)).getToken()).toBe(token)
})

test('work that began before a second sign-in goes on with the new token', async () => {
  const { id } = await signIn()
  // This object is held across the second sign-in. Its first token expires meanwhile, so the call
  // at the end needs the new one.
  const held = await qx.$qxSitesManager.getSite(id)
  await qx.$qxSitesManager.logout()
  await practiceSite.expireTokens()
  await signIn()
  expect(await held.fetchSiteInfo()).toMatchObject({ username: 'student' })
})

test('a refresh that began before a second sign-in does not bring the first token back', async () => {
  const { id } = await signIn()
  const configCalls = () => practiceSite.requests('tool_mobile_get_config')
  // Holds one call only, that of the refresh. The later sign-in can therefore finish while the
  // refresh still waits.
  await practiceSite.fault({ on: 'tool_mobile_get_config', hold: true, times: 1 })
  const refresh = qx.$qxSitesManager.updateSiteInfo(id)
  // The first call came from `signIn`, the second is the refresh. Waiting for it ensures that the
  // refresh began before the tokens expire.
  await vi.waitFor(async () => expect(await configCalls()).toHaveLength(2))
  await practiceSite.expireTokens()
  const { token } = await signIn()
  await practiceSite.clearFaults()
  await refresh
  // The restart reads the token from storage, so an outdated token written by the refresh would
  // come to light.
  await start()
  expect(qx.$qxSitesManager.getCurrentSite()?.getToken()).toBe(token)
})

test('synchronisers that start side by side read the site information once', async () => {
  const { id } = await signIn()
  // With nobody signed in, the restart opens no account whose own refresh could add to the count.
  await qx.$qxSitesManager.logout()
  await start()
  const infoCalls = async () => (await practiceSite.requests('core_site_get_info')).length
  const before = await infoCalls()
  await Promise.all([1, 2, 3].map(() => qx.$qxSitesManager.refreshOnce(id)))
  // Comes after the other three have finished and still adds no request, so the result is shared
  // beyond the time the request runs.
  await qx.$qxSitesManager.refreshOnce(id)
  expect(await infoCalls()).toBe(before + 1)
})

test('a site that pretends to be another gets an account of its own', async () => {
  const { id } = await signIn()
  const pretender = await openPracticeSite()
  // Taken before the spy replaces the method; otherwise the mock would call itself without end.
  const call = qx.$qxWS.call.bind(qx.$qxWS)
  vi.spyOn(qx.$qxWS, 'call').mockImplementation(async (...request) => {
    const answer = await call<object>(...request)
    return 'siteurl' in answer ? { ...answer, siteurl: practiceSite.url } : answer
  })
  const { token } = await pretender.signIn('student')
  // The user name and the claimed address equal those of the first account. Only the address that
  // was really contacted tells the two apart.
  expect(await qx.$qxSitesManager.newSite(pretender.url, token)).not.toBe(id)
  expect((await qx.$qxSitesManager.getSite(id)).getURL()).toBe(practiceSite.url)
})

test.each([true, false])(
  'an account follows its site to https if that works: %s',
  async (works) => {
    const { id } = await signIn()
    const site = await qx.$qxSitesManager.getSite(id)
    const infos = await site.fetchSiteInfo()
    const secure = practiceSite.url.replace('http:', 'https:')
    vi.spyOn(site, 'fetchSiteInfo').mockResolvedValue({ ...infos, siteurl: secure })
    const probe = vi.spyOn(qx.$qxSitesManager, 'siteExists')
    // In the other case the spy passes the call on to the real `siteExists`, which finds no https
    // at the practice site, so the account keeps its URL.
    if (works) probe.mockResolvedValue()
    await qx.$qxSitesManager.updateSiteInfo(id)
    expect(site.getURL()).toBe(works ? secure : practiceSite.url)
  },
)

test('the application hears of a new account before it hears of its sign-in', async () => {
  const heard: string[] = []
  qx.$qxEvents.on(qxCoreEventSiteAdded, (id) => heard.push(`added ${id}`))
  qx.$qxEvents.on(qxCoreEventLogin, () => heard.push('login'))
  const { id } = await signIn()
  expect(heard).toEqual([`added ${id}`, 'login'])
})

/**
 * Fails only the record of who is signed in, with undefined as the reason; inserts into other
 * stores still go through.
 */
function refuseToStoreCurrentSite() {
  const database = qx.$qxApp.getDB()
  const insert = database.insert.bind(database)
  vi.spyOn(database, 'insert').mockImplementation((store, record) =>
    store === qxCoreCurrentSiteStore ? Promise.reject() : insert(store, record),
  )
}

test('the application hears of a restored account also when the storage is full', async () => {
  const { id } = await signIn()
  await qx.$qxSitesManager.logout()
  const heard = vi.fn()
  qx.$qxEvents.on(qxCoreEventLogin, heard)
  refuseToStoreCurrentSite()
  await qx.$qxSitesManager.loadSite(id)
  // The event may come after `loadSite` has resolved, so the test waits for it.
  await vi.waitFor(() => expect(heard).toHaveBeenCalledOnce())
})

test('the application starts without waiting for the site', async () => {
  await signIn()
  await practiceSite.fault({ on: '/local/mobile/check.php', hold: true })
  const beginning = performance.now()
  await start()
  expect(performance.now() - beginning).toBeLessThan(waitLimit)
  // Left waiting, the check would have this instance refresh the same account in a later test.
  await practiceSite.clearFaults()
  expect(qx.$qxSitesManager.getCurrentSite()?.getURL()).toBe(practiceSite.url)
})

test('a sign-in that cannot be stored fails and signs nobody in', async () => {
  // A new sign-in has to fail here, whereas the restored account above is opened in spite of the
  // same fault.
  refuseToStoreCurrentSite()
  await expect(signIn()).rejects.toBeUndefined()
  expect(qx.$qxSitesManager.getCurrentSite()).toBeUndefined()
})

test('a deleted account is gone whole, and a late refresh does not bring it back', async () => {
  const { id } = await signIn()
  const heard: string[] = []
  // The page may reload at logout, so the account has to be gone by then.
  const atLogout = new Promise((resolve) => {
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      heard.push('logout')
      resolve(qx.$qxSitesManager.getSitesIds())
    })
  })
  qx.$qxEvents.on(qxCoreEventSiteDeleted, (site) => heard.push(`deleted ${site.getId()}`))
  // Delays the answer, so the refresh is still under way when the account is deleted and would
  // write its result afterwards.
  await practiceSite.fault({ on: 'core_site_get_info', delay: 300 })
  const refresh = qx.$qxSitesManager.updateSiteInfo(id)

  await qx.$qxSitesManager.deleteSite(id)
  // Whether the refresh fails does not matter. The test only waits for its end, so that anything
  // it writes is there to be found.
  await refresh.catch(() => {})
  expect(heard).toEqual(['logout', `deleted ${id}`])
  expect(await atLogout).toEqual([])
  expect(await qx.$qxSitesManager.getSitesIds()).toEqual([])
  // A site's database has the account's id in its name, so any match is a leftover.
  const databases = (await indexedDB.databases()).map(({ name }) => name)
  expect(databases.filter((name) => name?.includes(id))).toEqual([])
})

/**
 * Boots a further instance over the same stored data but with its own memory, as another window
 * would have.
 */
async function openSecondWindow(): Promise<Services> {
  const other = bootForTest({ isSecondWindow: true })
  await other.$qxApp.ready()
  return other
}

test('a logout ends the account in every window, also in one that is refreshing it', async () => {
  await practiceSite.change({ settings: { config: { tool_mobile_forcelogout: '1' } } })
  const { id } = await signIn()
  const other = await openSecondWindow()
  const ended = vi.fn()
  other.$qxEvents.on(qxCoreEventAccountEnded, (site) => ended(site.getId()))
  await practiceSite.fault({ on: 'core_site_get_info', delay: 500, times: 1 })
  // Starts before the logout and gets its answer half a second late. It must not store the account
  // as signed in again.
  const refresh = other.$qxSitesManager.updateSiteInfo(id)
  await qx.$qxSitesManager.logout()
  await refresh
  await vi.waitFor(() => expect(ended).toHaveBeenCalledExactlyOnceWith(id))
  expect(other.$qxSitesManager.getCurrentSite()).toBeUndefined()
  expect(await qx.$qxApp.getDB().get(qxCoreSitesStore, id)).toMatchObject({ loggedout: 1 })
})

test('a new token reaches the work of other windows', async () => {
  const { id } = await signIn()
  // Belongs to the other window, so the token that `qx` stores below has to find its way across.
  const held = await (await openSecondWindow()).$qxSitesManager.getSite(id)
  await practiceSite.expireTokens()
  const { token, privatetoken } = await practiceSite.signIn('student')
  await qx.$qxSitesManager.updateSiteTokenBySiteId(id, token, privatetoken)
  await vi.waitFor(() => expect(held.getToken()).toBe(token))
})

test('a window keeps its account over a reload, and a new one opens the latest', async () => {
  const { id: latest } = await signIn('teacher')
  await qx.$qxSitesManager.logout()
  const { id } = await signIn()
  // Writes what another window would leave in the shared database on opening the teacher's
  // account.
  const openElsewhere = () =>
    qx.$qxApp.getDB().insert(qxCoreCurrentSiteStore, { id: 1, siteid: latest })
  await openElsewhere()
  await start()
  expect(qx.$qxSitesManager.getCurrentSite()?.getId()).toBe(id)
  await openElsewhere()
  // The window also remembers that it was logged out: after the restart nobody is signed in,
  // although the database names an account.
  await qx.$qxSitesManager.logout()
  await start()
  expect(qx.$qxSitesManager.getCurrentSite()).toBeUndefined()
  // Without its `sessionStorage` the next start resembles a new window, which falls back on the
  // account in the database.
  sessionStorage.clear()
  await start()
  expect(qx.$qxSitesManager.getCurrentSite()?.getId()).toBe(latest)
})

test('a slow sign-in stores its account, and leaves the one that is open by then', async () => {
  const { id } = await signIn('teacher')
  await qx.$qxSitesManager.logout()
  await practiceSite.fault({ on: 'core_site_get_info', hold: true, times: 1 })
  const { token } = await practiceSite.signIn('student')
  // Not awaited, since the site information is held. The teacher's account is opened in the
  // meantime and must stay the current one.
  const late = qx.$qxSitesManager.newSite(practiceSite.url, token)
  await qx.$qxSitesManager.loadSite(id)
  await practiceSite.clearFaults()
  const lateId = await late
  expect(await qx.$qxSitesManager.getSitesIds()).toEqual(expect.arrayContaining([id, lateId]))
  expect(qx.$qxSitesManager.getCurrentSite()?.getId()).toBe(id)
})

test('another window does not open the database of a deleted account again', async () => {
  const { id } = await signIn()
  const other = await openSecondWindow()
  const database = (await other.$qxSitesManager.getSite(id)).getDb()
  // Makes the other window really open the database, so that the deletion meets a connection in
  // use.
  await database.getAll('wscache')
  await qx.$qxSitesManager.deleteSite(id)
  // The old handle must reject; opening the database anew would create an empty one under the
  // deleted account's name.
  await expect(database.getAll('wscache')).rejects.toBeUndefined()
  await vi.waitFor(() => expect(other.$qxSitesManager.getSite(id)).rejects.toBeUndefined())
  const databases = (await indexedDB.databases()).map(({ name }) => name)
  expect(databases.filter((name) => name?.includes(id))).toEqual([])
  // The same user gets the same id again, and the other window must then be able to open a new,
  // empty database for it.
  await signIn()
  expect(
    await other.$qxSitesManager.getSite(id).then((site) => site.getDb().getAll('sync')),
  ).toEqual([])
})

test('an address is found however it was typed', async () => {
  // The scheme is missing, and the address has spaces around it and a slash at the end.
  const typed = practiceSite.url.replace('http://', ' ') + '/ '
  const check = await qx.$qxSitesManager.checkSite(typed)
  expect(check).toMatchObject({ siteurl: practiceSite.url, code: 1 })
  expect(check.config?.sitename).toBe('Oakfield College')
})

test.each([
  ['web services off', { hasWebServices: false }, /Web services must be enabled/],
  ['mobile services off', { hasMobileServices: false }, /Mobile Services are not enabled/],
])('a site with its %s says so', async (_, settings, text) => {
  await practiceSite.change({ settings })
  // The reason is translated at once, even before the texts have loaded.
  await qx.$qxLang.start()
  await expect(qx.$qxSitesManager.checkSite(practiceSite.url)).rejects.toMatch(text)
})

test('an address without a site tells what to check', async () => {
  await expect(qx.$qxSitesManager.checkSite('')).rejects.toBe('The site URL is invalid.')
  // Ports end at 65535, so this cannot be parsed as a URL. The two addresses below are well formed
  // and fail only when they are contacted.
  await expect(qx.$qxSitesManager.checkSite('a.org:99999')).rejects.toBe('The site URL is invalid.')
  await expect(qx.$qxSitesManager.checkSite(`${practiceSite.url}/nowhere`)).rejects.toMatch(
    /^Check that your site/,
  )
  await expect(qx.$qxSitesManager.checkSite('localhost:1')).rejects.toMatch(/cannot be reached/)
})

// Too many requests, an unavailable service and a cut connection are passing troubles, so the
// message must not send the user off to correct the address.
test.each([{ status: 429 }, { status: 503 }, { cut: true }])(
  'a site that meets a sign-in with %j is not taken for a wrong address',
  async (fault) => {
    await practiceSite.fault(fault)
    const { $qxSitesManager: sites } = qx
    await expect(sites.getUserToken(practiceSite.url, 'student', 'practice')).rejects.toMatch(
      /does not answer/,
    )
    if (fault.status) {
      await expect(sites.checkSite(practiceSite.url)).rejects.toMatch(/does not answer/)
    }
  },
)
