import { md5 } from 'js-md5'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventLoggedOutElsewhere,
  qxCoreEventPasswordChangeForced,
  qxCoreEventSessionExpired,
  qxCoreEventUserNotFullySetup,
} from '@/core/events'
import type { SiteCheck } from '@/core/sites/accounts/manager'
import {
  qxCoreEventInAppBrowserExit,
  qxCoreEventInAppBrowserLoadStart,
} from '@/core/util-service/opening'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite, type PracticeSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxApp.ready()
})

afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

/** Starts an SSO login and delivers the site's callback for a user. */
async function signInByBrowser(
  username: string,
  site: PracticeSite = practiceSite,
  deliver = qx.$qxURLDelegate.notify.bind(qx.$qxURLDelegate),
) {
  const launched = new URL(qx.$qxLoginHelper.prepareForSSOLogin(site.url))
  const { token, privatetoken } = await site.signIn(username)
  const signature = md5(site.url + launched.searchParams.get('passport'))
  const answer = btoa([signature, token, privatetoken].join(':::'))
  deliver(`${launched.searchParams.get('urlscheme')}://token=${answer}/#/`)
  await qx.$qxApp.waitForSSOAuthentication()
  return token
}

const current = () => qx.$qxSitesManager.getCurrentSite()
const errors = () => qx.$qxOverlays.popups.map(({ content }) => content.body)

test('an SSO callback signs the user in, and a later one renews the token and closes its error', async () => {
  const token = await signInByBrowser('student')
  expect(current()?.getToken()).toBe(token)
  expect(qx.$qxNavigation.current?.name).toBe('site.myoverview')

  await practiceSite.expireTokens()
  const repeated = qx.$qxLang.instant('qx.core.lostconnection')
  const withText = `${repeated} “Ponds in winter”`
  for (const error of [repeated, withText]) qx.$qxUtil.showErrorModal(error)
  const renewed = await signInByBrowser('student')
  expect(renewed).not.toBe(token)
  expect(current()?.getToken()).toBe(renewed)
  await expect.poll(errors).toEqual([withText])
  expect(await qx.$qxSitesManager.getSitesIds()).toHaveLength(1)
})

test('the token is renewed also on a full disk', async () => {
  await signInByBrowser('student')
  const full = new DOMException('The disk is full.', 'QuotaExceededError')
  vi.spyOn(qx.$qxApp.getDB(), 'change').mockRejectedValue(full)
  const renewed = await signInByBrowser('student')
  expect(errors()).toEqual([])
  expect(current()?.getToken()).toBe(renewed)
})

test('the in-app browser may put "http://" before the callback', async () => {
  const token = await signInByBrowser('student', practiceSite, (url) =>
    qx.$qxEvents.trigger(qxCoreEventInAppBrowserLoadStart, { url: `http://${url}` }),
  )
  expect(current()?.getToken()).toBe(token)
})

test("the browser's session of one account shows no page to another", async () => {
  const { token } = await practiceSite.signIn('teacher')
  await qx.$qxSitesManager.storeNewSite(practiceSite.url, token)
  await signInByBrowser('student')
  const open = vi.spyOn(qx.$qxUtil, 'openInApp').mockReturnValue(undefined)
  const page = `${practiceSite.url}/my/`
  await current()?.openInAppWithAutoLogin(page)
  const id = qx.$qxSitesManager.createSiteID(practiceSite.url, 'teacher')
  await (await qx.$qxSitesManager.getSite(id)).openInAppWithAutoLogin(page)
  expect(open.mock.calls.map(([, options]) => options?.clearsessioncache)).toEqual([
    undefined,
    'yes',
  ])
})

test.each([
  ['sign in', () => qx.$qxEvents.trigger(qxCoreEventSessionExpired, { siteid: '' })],
  [
    'change the password',
    () => qx.$qxEvents.trigger(qxCoreEventPasswordChangeForced, current()!.getId()!),
  ],
  [
    'complete the profile',
    () => qx.$qxEvents.trigger(qxCoreEventUserNotFullySetup, current()!.getId()!),
  ],
])(
  'a browser that was closed before the user could %s does not open again unasked',
  async (_, ask) => {
    await signInByBrowser('student')
    const check = { siteurl: practiceSite.url, code: 3, service: '' }
    vi.spyOn(qx.$qxSitesManager, 'checkSite').mockResolvedValue(check as SiteCheck)
    const open = vi.spyOn(qx.$qxUtil, 'openInApp').mockReturnValue(undefined)
    ask()
    await vi.waitFor(() => expect(open).toHaveBeenCalledOnce())
    // Lets `AccountEvents` note that the browser is open.
    await nextTick()
    qx.$qxEvents.trigger(qxCoreEventInAppBrowserExit)
    ask()
    await vi.waitFor(() => expect(qx.$qxOverlays.popups).toHaveLength(1))
    expect(open).toHaveBeenCalledOnce()
  },
)

test('whoever comes back from changing the password goes on, and sees no old error', async () => {
  await signInByBrowser('student')
  const { $qxEvents: events, $qxLoginHelper: login, $qxUtil: util } = qx
  const open = vi.spyOn(util, 'openInApp').mockReturnValue(undefined)
  events.trigger(qxCoreEventPasswordChangeForced, current()!.getId())
  await vi.waitFor(() => expect(open).toHaveBeenCalledOnce())
  await nextTick()
  util.showErrorModal('qx.core.nopasswordchangeforced', true)
  const goOn = vi.spyOn(login, 'goToSiteInitialPage')
  events.trigger(qxCoreEventInAppBrowserExit)
  expect(goOn).toHaveBeenCalledOnce()
  await expect.poll(errors).toEqual([])
})

test('a logout in another window also ends the overlay of what was under way', async () => {
  await signInByBrowser('student')
  qx.$qxUtil.showModalLoading()
  qx.$qxEvents.trigger(qxCoreEventLoggedOutElsewhere, current()!)
  expect(qx.$qxOverlays.loading.value).toBeUndefined()
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toMatch('qx_login'))
})

test.each([false, true])(
  'whoever else signs in gets their own account, unless input is unsaved: %s',
  async (hasOpenWork) => {
    const token = await signInByBrowser('student')
    const account = current()
    vi.spyOn(qx.$qxLoginHelper, 'hasOpenWork').mockReturnValue(hasOpenWork)
    await signInByBrowser('teacher')
    expect(account?.getToken()).toBe(token)
    expect(errors()).toEqual(hasOpenWork ? [expect.stringMatching('updating the site')] : [])
    expect(await qx.$qxSitesManager.getSites()).toHaveLength(hasOpenWork ? 1 : 2)
    const screen = hasOpenWork ? 'site.myoverview' : 'redirect'
    await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe(screen))
  },
)

test('a link for somebody else on the same site leaves the current account before the login', async () => {
  await signInByBrowser('student')
  const check = { siteurl: practiceSite.url, code: 3, service: '' }
  vi.spyOn(qx.$qxSitesManager, 'checkSite').mockResolvedValue(check as SiteCheck)
  vi.spyOn(qx.$qxUtil, 'showConfirm').mockResolvedValue()
  const address = practiceSite.url.replace('://', '://teacher@')
  qx.$qxURLDelegate.notify(`variruzududa://link=${address}/course/view.php?id=2`)
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe('qx_login.credentials'))
  await signInByBrowser('teacher')
  expect(errors()).toEqual([])
  expect(current()?.getInfo()?.username).toBe('teacher')
})

test('a callback from another site switches to a new account', async () => {
  await signInByBrowser('student')
  const academy = await openPracticeSite('academy')
  await signInByBrowser('teacher', academy)
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe('redirect'))
  expect(await qx.$qxSitesManager.getSites()).toHaveLength(2)
})

test('an error in the program during a login reaches the console', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const errors = ['callback', 'password', 'address'].map((name) => new TypeError(name))
  vi.spyOn(qx.$qxLoginHelper, 'handleSSOLoginAuthentication').mockRejectedValue(errors[0])
  await signInByBrowser('student')
  qx.$qxLoginHelper.treatUserTokenError(practiceSite.url, errors[1])
  vi.spyOn(qx.$qxSitesFactory, 'makeSite').mockImplementation(() => {
    throw errors[2]
  })
  await expect(qx.$qxSitesManager.checkSite(practiceSite.url)).rejects.toMatch(/^Check that/)
  expect(logged.mock.calls.map(([, error]) => error)).toEqual(errors)
})

test('an unsolicited callback changes nothing', async () => {
  const { token } = await practiceSite.signIn()
  const answer = btoa(`${md5(practiceSite.url)}:::${token}`)
  qx.$qxURLDelegate.notify(`variruzududa://token=${answer}`)
  await qx.$qxApp.waitForSSOAuthentication()
  expect([current(), ...errors()]).toEqual([undefined])
})
