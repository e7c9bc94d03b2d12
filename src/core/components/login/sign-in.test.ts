/*
 * Tests the whole way into the application in a real browser against a practice site: adding a
 * site, signing in, renewing an expired sign-in, following links, signing up and accepting the
 * policy. `beforeEach` boots fresh services into the shared `qx`, and the tests use both the page,
 * as a user would, and those services. `signIn` types its way from the site address to the
 * password, and `openScreen` waits for the screen that should follow. Settings and faults of the
 * practice site must be set before the step that they are to affect. `afterEach` removes the spies
 * and the stored accounts.
 */
import { defineComponent, h } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ignore } from '@/kernel/log'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { qxCoreEventSessionExpired } from '@/core/events'
import { qxCoreEventInAppBrowserExit } from '@/core/util-service/opening'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'

/**
 * Tests must read this anew after calling `start` again, because that call replaces the services.
 */
let qx: Services

/**
 * Boots the services and opens the application. The essay screen and its link handler are
 * registered in between, so that they are known when the application first navigates. A second
 * call within a test acts as a restart, since the stored accounts are still there.
 */
async function start() {
  qx = bootForTest()
  // `essay` is declared further down, which works because this function reads it only when the
  // screen is opened.
  qx.$qxNavigation.states.add({ name: 'site.essay', path: '/essay', screen: async () => essay })
  const { $qxContentLinkHandlerFactory: factory, $qxContentLinksHelper: links } = qx
  const essays = factory.createChild('/essay', '', true, {
    getActions: () => [{ action: (siteId) => links.goInSite('site.essay', {}, siteId) }],
  })
  // Makes links with the path `/essay` open the essay screen in the account whose id the action
  // receives.
  qx.$qxContentLinksDelegate.registerLinkHandler('essays', essays)
  await openApplication(qx)
}

/**
 * The text is not bound to any state and lives only in the DOM element. A test that finds it again
 * has therefore proved that the screen was kept and not built anew.
 */
const essay = { default: defineComponent(() => () => h('textarea', { 'aria-label': 'Essay' })) }

const heading = (name: string) => expect.element(page.getByRole('heading', { name, exact: true }))

/**
 * Uses no clicks, so it also relies on each screen putting the focus into its first field. It does
 * not wait for the result of the sign-in, because that differs: a dashboard, a policy, an error or
 * a page to change the password.
 */
async function signIn(username: string) {
  await heading('Connect to Kelvra').toBeVisible()
  await userEvent.keyboard(`${practiceSite.url}{Enter}`)
  await heading('Log in').toBeVisible()
  await userEvent.keyboard(`${username}{Tab}practice{Enter}`)
}

/** Waits until a screen is open and the one before it has gone. */
async function openScreen(name: string) {
  // The name alone comes too early. During the transition Vue keeps the old screen in the document
  // under this class, and a lookup by label or text could still hit it.
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe(name))
  await vi.waitFor(() => expect(document.querySelector('.qx-view-leave-active')).toBeNull())
}

beforeEach(start)

// Spies go first, so that the accounts are removed with the real methods and not with one that a
// test made fail.
afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

test('a new user signs in by keyboard, and is back after a restart without a connection', async () => {
  await signIn('student')
  await heading('Dashboard').toBeVisible()

  // Both the flag of the browser and the connection to the site are cut, so the dashboard can only
  // come from stored data.
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  await practiceSite.fault({ cut: true })
  await start()
  await heading('Dashboard').toBeVisible()
})

test('the check of an unresponsive site can be cancelled', async () => {
  await heading('Connect to Kelvra').toBeVisible()
  // Only one request is held up. Without `times: 1` the second attempt below would hang as well.
  await practiceSite.fault({ delay: 10_000, times: 1 })
  await userEvent.keyboard(`${practiceSite.url}/my/{Enter}`)
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // The focus must be back in the field, with the address still in it, because the next Enter
  // repeats the check from there.
  await expect.element(page.getByLabelText('Site address')).toHaveFocus()
  // The address of a page, such as /my/, is enough to find the site.
  await userEvent.keyboard('{Enter}')
  await heading('Log in').toBeVisible()
})

test('a busy site is said to be busy, and its address not to be wrong', async () => {
  await heading('Connect to Kelvra').toBeVisible()
  await practiceSite.fault({ status: 503 })
  await userEvent.keyboard(`${practiceSite.url}{Enter}`)
  const message = page.getByRole('alertdialog')
  // This check waits for the finished message, so the next one judges its real text.
  await expect.element(message).toHaveTextContent(/does not answer/)
  await expect.element(message).not.toHaveTextContent(/address/)
})

test('a site that is too busy to tell about the new user is said to be busy', async () => {
  // Just this one function fails. The check of the address and the password still succeed, and the
  // error arises after them.
  await practiceSite.fault({ on: 'core_site_get_info', status: 503 })
  await signIn('student')
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(/does not answer/)
})

test('a temporary password is cleared, so that the user can type the new one', async () => {
  // Replaced so that no page opens; the test needs only the address that was passed.
  const opening = vi.spyOn(qx.$qxUtil, 'openInApp').mockReturnValue(undefined)
  await signIn('jonas')
  // Each attempt closes the notice if there is one and then looks for the call. Until the page for
  // the password has been asked for, the expectation throws and `waitFor` tries again.
  await vi.waitFor(() => {
    // Not by a click, which can come too late: the notice also closes by itself.
    qx.$qxOverlays.popups[0]?.close('')
    expect(opening.mock.lastCall?.[0]).toMatch(/change_password/)
  })
  await expect.element(page.getByLabelText('Password')).toHaveValue('')
  // Clearing the field from code must not count as leaving it empty, which would show this error
  // before the user has typed.
  await expect.element(page.getByText('Password required')).not.toBeInTheDocument()
})

test('concurrent calls with an expired token prompt once, and the screen is kept', async () => {
  await signIn('student')
  await heading('Dashboard').toBeVisible()
  await qx.$qxNavigation.go('site.essay')
  await page.getByLabelText('Essay').fill('Ponds in winter')

  await practiceSite.expireTokens()
  // Six calls, for the course ids 0 to 5, fail together. Each hands its error to `showErrorModal`,
  // as a screen would, and so none of them rejects `Promise.all`.
  const calls = Array.from({ length: 6 }, (_, courseid) =>
    qx.$qxSite
      .write('core_course_get_contents', { courseid })
      .catch((error: unknown) => qx.$qxUtil.showErrorModal(error)),
  )
  await Promise.all(calls)
  await openScreen('qx_login.reconnect')
  // Six errors were passed on to be shown, yet no dialog may cover the screen that already asks
  // for the password.
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await expect.element(page.getByLabelText('Password')).toHaveFocus()
  // The sign-in screen appears once in the list, and the essay stays below it and was not
  // replaced.
  expect(qx.$qxNavigation.visits.map(({ name }) => name)).toEqual([
    'site.myoverview',
    'site.essay',
    'qx_login.reconnect',
  ])

  // The wrong password differs from the right one by a single letter, `s` for `c`. The second try
  // types without emptying the field, so it succeeds only if the refused text does not remain in
  // front of it.
  await userEvent.keyboard('practise{Enter}')
  await page.getByRole('button', { name: 'OK' }).click()
  await page.getByLabelText('Password').click()
  await userEvent.keyboard('practice{Enter}')
  await expect.element(page.getByLabelText('Essay')).toHaveValue('Ponds in winter')
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe('site.essay'))
  // Shows that the services use the new token, not merely that the screen has closed.
  await expect(qx.$qxSite.write('core_course_get_contents', { courseid: 2 })).resolves.toBeTruthy()
})

test('after a logout in another window only the user gets back to the open work', async () => {
  // With `1` a logout ends the sign-in of the account, whereas with `0` the account stays open.
  await practiceSite.change({ settings: { config: { tool_mobile_forcelogout: '1' } } })
  await signIn('student')
  await heading('Dashboard').toBeVisible()
  await qx.$qxNavigation.go('site.essay')
  await page.getByLabelText('Essay').fill('Ponds in winter')
  // This guard refuses each attempt to leave the essay, so other screens can only be opened above
  // it.
  qx.$qxNavigation.current!.hold(() => Promise.reject())
  // The click on plain text takes the focus out of the password field before the key is pressed.
  const pressEscape = async () => {
    await page.getByRole('heading', { name: 'Maya Lindqvist' }).click()
    await userEvent.keyboard('{Escape}')
  }
  // So far only the event has been sent and the account is not logged out, so Escape may lead back
  // to the essay.
  qx.$qxEvents.trigger(qxCoreEventSessionExpired, { siteid: qx.$qxSite.getId()! })
  await openScreen('qx_login.reconnect')
  await pressEscape()
  await openScreen('site.essay')

  // Read before the logout, because the sign-in in the other window reuses the same pair.
  const [token, privateToken] = [qx.$qxSite.getToken()!, qx.$qxSite.getPrivateToken()]
  // The second set of services runs in the same page and stands for another window on the same
  // stored accounts.
  const other = bootForTest({ isSecondWindow: true })
  await other.$qxApp.ready()
  await other.$qxSitesManager.logout()
  await openScreen('qx_login.reconnect')
  await pressEscape()
  // The listener is added before going back, since the event arrives later and is fired once.
  // Waiting for it and then for `settled` keeps the check below from passing before the navigation
  // has even begun.
  const popped = new Promise((resolve) => addEventListener('popstate', resolve, { once: true }))
  history.back()
  await popped
  await qx.$qxNavigation.settled()
  expect(qx.$qxNavigation.current?.name).toBe('qx_login.reconnect')

  // A sign-in in another window must be noticed here even if the site gives the same token again.
  await other.$qxSitesManager.newSite(practiceSite.url, token, privateToken)
  await openScreen('site.essay')
  await expect.element(page.getByLabelText('Essay')).toHaveValue('Ponds in winter')
})

test('a crafted reconnect link cannot send the password to another site', async () => {
  await signIn('student')
  await heading('Dashboard').toBeVisible()
  const other = await openPracticeSite()
  // While a step of its own is under way, the application takes the one to the link for that.
  await qx.$qxNavigation.settled()
  // The link joins the name of the user who is signed in with the address of a different site.
  location.hash = `#/qx_login/reconnect?username=student&siteurl=${encodeURIComponent(other.url)}`
  await openScreen('qx_login.reconnect')
  await page.getByLabelText('Password').fill('practice')
  await userEvent.keyboard('{Enter}')
  // The password was used for the account that is already open, so its dashboard follows.
  await openScreen('site.myoverview')
  // An empty list means that the other site received no request at all, not even one to check its
  // address.
  expect(await other.requests()).toEqual([])
})

test('a password manager signs in another user on the screen for an account', async () => {
  await signIn('student')
  await heading('Dashboard').toBeVisible()
  await practiceSite.expireTokens()
  await qx.$qxSite
    .write('core_course_get_contents', { courseid: 2 })
    .catch(ignore('call with an expired token'))
  await openScreen('qx_login.reconnect')
  await expect.element(page.getByText('student', { exact: true })).toBeVisible()
  await expect.element(page.getByRole('textbox', { name: 'Username' })).not.toBeInTheDocument()
  // The field is in the document but is not exposed as a textbox, as the check above shows, so it
  // has to be found by its attribute.
  const field = document.querySelector<HTMLInputElement>('input[autocomplete=username]')!
  field.value = 'teacher'
  // Setting `value` from a script fires no event, so the screen would not learn of the new name
  // without this one.
  field.dispatchEvent(new Event('input', { bubbles: true }))
  await page.getByLabelText('Password').fill('practice')
  await userEvent.keyboard('{Enter}')
  await openScreen('site.myoverview')
  expect(qx.$qxSite.getInfo()?.fullname).toBe('Amara Osei')
  // The second user gets an account of her own, and that of the first is kept.
  expect(await qx.$qxSitesManager.getSites()).toHaveLength(2)
})

test('a user whom the site has made anew can sign in again', async () => {
  await signIn('student')
  await heading('Dashboard').toBeVisible()
  const infos = qx.$qxSite.getInfo()!
  // The stored id becomes 999 while the site goes on using the real one, as if the user had been
  // deleted and created again. The spread makes a copy, so `infos.userid` keeps the real id for
  // the last check.
  qx.$qxSite.setInfo({ ...infos, userid: 999 })
  await practiceSite.expireTokens()
  await qx.$qxSite
    .write('core_course_get_contents', { courseid: 2 })
    .catch(ignore('call with an expired token'))
  await openScreen('qx_login.reconnect')
  await expect.element(page.getByLabelText('Password')).toHaveFocus()
  await userEvent.keyboard('practice{Enter}')
  await openScreen('site.myoverview')
  expect(qx.$qxSite.getUserId()).toBe(infos.userid)
})

test('accounts that cannot be read are reported, and no new site is asked for', async () => {
  // The first start has to be over before the reads are made to fail, or it would run into the
  // failure itself.
  await openScreen('qx_login.site')
  const { $qxNavigation: navigation, $qxSitesManager: sites } = qx
  const reads = [vi.spyOn(sites, 'getSites'), vi.spyOn(sites, 'getSitesIds')]
  // Rejecting with `undefined` gives no error text to show, so the message must come from the
  // application.
  for (const read of reads) read.mockRejectedValue(undefined)
  await navigation.go('qx_login.init', {}, { root: true })
  await expect.element(page.getByText('Your accounts cannot be read')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  // The reads still fail at the Enter above. They work again only from here, so it is the button
  // that brings success.
  for (const read of reads) read.mockRestore()
  await page.getByRole('button', { name: 'Try again' }).click()
  await openScreen('qx_login.site')
})

test('with two accounts on a site, a link asks which to use, and deleting one keeps the other', async () => {
  await signIn('student')
  await openScreen('site.myoverview')
  await qx.$qxLoginHelper.logoutToSites()
  // `signIn` expects the screen for the site address, which this button opens from the list of
  // accounts.
  await page.getByRole('button', { name: 'Add a site' }).click()
  await signIn('teacher')
  await openScreen('site.myoverview')
  await qx.$qxLoginHelper.logoutToSites()

  const link = encodeURIComponent(`${practiceSite.url}/essay`)
  // The address alone fits both accounts, so the application cannot choose one by itself.
  qx.$qxURLDelegate.notify(`variruzududa://link=${link}`)
  await openScreen('qx_contentlinks.choosesite')
  await page.getByRole('button', { name: 'Maya Lindqvist' }).click()
  await openScreen('site.essay')
  expect(qx.$qxSite.getInfo()?.username).toBe('student')

  await qx.$qxLoginHelper.logoutToSites()
  await page.getByRole('button', { name: 'Edit' }).click()
  await page.getByRole('button', { name: 'Delete: Maya Lindqvist' }).click()
  // Names match by part unless told otherwise, and `Delete` is also a part of the label of each
  // button in the list.
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.element(page.getByText('Maya Lindqvist')).not.toBeInTheDocument()
  // The remaining account opens without asking for a password, so deleting the other did not touch
  // its sign-in.
  await page.getByRole('button', { name: 'Amara Osei' }).click()
  await heading('Dashboard').toBeVisible()
  expect(qx.$qxSite.getInfo()?.username).toBe('teacher')
})

test('opening a logged-out account on a silent site can be cancelled', async () => {
  await practiceSite.change({ settings: { config: { tool_mobile_forcelogout: '1' } } })
  await signIn('student')
  await openScreen('site.myoverview')
  await qx.$qxLoginHelper.logoutToSites()
  // Set after the first sign-in, so that the delay hits the opening of the account and, being
  // limited to one request, not the second try.
  await practiceSite.fault({ on: 'token.php', delay: 10_000, times: 1 })
  const account = page.getByRole('button', { name: 'Maya Lindqvist' })
  // Keeps the visit and not its name, because the same list is opened again and the name would be
  // equal before and after.
  const { current } = qx.$qxNavigation
  await account.click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Cancelling opens the list of accounts anew.
  await vi.waitFor(() => expect(qx.$qxNavigation.current).not.toBe(current))
  // A locator searches anew at each use, so `account` also finds the button in the new list.
  await account.click()
  await openScreen('qx_login.reconnect')
})

test('a link to an account that is logged out leads to its sign-in first', async () => {
  await practiceSite.change({ settings: { config: { tool_mobile_forcelogout: '1' } } })
  await signIn('student')
  await openScreen('site.myoverview')
  await qx.$qxLoginHelper.logoutToSites()
  await practiceSite.expireTokens()
  for (const path of [
    '/essay',
    '/course/view.php?id=2',
    '/user/index.php?id=2',
    '/mod/forum/view.php?id=131',
  ]) {
    // From the second link on, the sign-in screen is open already and `openScreen` would return at
    // once. Comparing the visits proves that this link has opened it again.
    const { current } = qx.$qxNavigation
    qx.$qxURLDelegate.notify(`variruzududa://link=${practiceSite.url}${path}`)
    await vi.waitFor(() => expect(qx.$qxNavigation.current).not.toBe(current))
    await openScreen('qx_login.reconnect')
  }
  await userEvent.keyboard('practice{Enter}')
  // Four links were followed, but the sign-in leads to the target of the last one, the forum.
  await openScreen('site.mod_forum')
})

test('a link opens after the sign-in of somebody who types the user name in capitals', async () => {
  await openScreen('qx_login.site')
  const urltoopen = `${practiceSite.url}/essay`
  await qx.$qxNavigation.go('qx_login.credentials', { siteurl: practiceSite.url, urltoopen })
  // The site knows this user as `student`. The link must still be followed although the typed name
  // differs from that.
  await page.getByLabelText('Username').fill('STUDENT')
  await page.getByLabelText('Password').fill('practice')
  await userEvent.keyboard('{Enter}')
  await openScreen('site.essay')
})

test('a sign-in for a link that cannot be opened ends on the first screen', async () => {
  const { $qxNavigation: navigation } = qx
  await vi.waitFor(() => expect(navigation.current?.name).toBe('qx_login.site'))
  // No forum has this id, so the sign-in itself succeeds and only the link fails.
  const urltoopen = `${practiceSite.url}/mod/forum/view.php?id=99999`
  await navigation.go('qx_login.credentials', { siteurl: practiceSite.url, urltoopen })
  await page.getByLabelText('Username').fill('student')
  await page.getByLabelText('Password').fill('practice')
  await userEvent.keyboard('{Enter}')
  await openScreen('site.myoverview')
  // The error has to be shown as well, or the user would not learn why the linked page did not
  // open.
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
})

test('the question before an account is deleted mentions work that has not been sent', async () => {
  const { $qxSitesManager: sites } = qx
  // Adds an account with a token straight from the practice site, without going through the
  // screens, and returns its id for storing work under it.
  const store = async (username: string) => {
    const { token } = await practiceSite.signIn(username)
    return sites.storeNewSite(practiceSite.url, token)
  }
  // This account gets no unsent work and serves as the counterexample. The other three each get a
  // different kind: a message, a refused forum entry and a shared file.
  await store('teacher')
  await qx.$qxaMessagesOffline.saveMessage(4, 'See you at the pond', await store('student'))
  const refused = { component: 'qxaModForum', id: 5 }
  await qx.$qxSyncWarnings.add(refused, await store('oliver'), 'The forum is closed: My essay')
  const folder = qx.$qxSharedFiles.getSiteSharedFilesDirPath(await store('priya'))
  await qx.$qxFS.writeFile(`${folder}/essay.odt`, 'The essay')

  await qx.$qxNavigation.go('qx_login.sites', {}, { root: true })
  await page.getByRole('button', { name: 'Edit' }).click()
  const warning = page.getByRole('alertdialog').getByText('has not been sent')
  for (const [name, isWarned] of [
    ['Maya Lindqvist', true],
    ['Oliver Grant', true],
    ['Priya Nair', true],
    ['Amara Osei', false],
  ] as const) {
    await page.getByRole('button', { name: `Delete: ${name}` }).click()
    await expect.element(page.getByText('Are you sure you want to delete')).toBeVisible()
    // `elements()` does not wait, so the question must be visible first. `Number` turns the
    // expected answer into a count, with 1 for a warning and 0 for none.
    expect(warning.elements()).toHaveLength(Number(isWarned))
    await page.getByRole('button', { name: 'Cancel' }).click()
  }

  // If the check itself fails, unsent work cannot be ruled out, so even the account that had no
  // warning a moment ago must get one.
  vi.spyOn(qx.$qxaMessagesOffline.store, 'has').mockRejectedValue('Disk error')
  await page.getByRole('button', { name: 'Delete: Amara Osei' }).click()
  await expect.element(warning).toBeVisible()
})

test.each([
  ['a log-out reminds of a website that was opened in the browser', '1'],
  ['a change of the site does not, since the account stays open', '0'],
])('%s', async (_, forced) => {
  const config = { tool_mobile_forcelogout: forced }
  await practiceSite.change({ settings: { config } })
  await signIn('student')
  await openScreen('site.myoverview')
  // Must be in place before the site is opened, so that no browser window appears and the calls
  // are recorded.
  const open = vi.spyOn(qx.$qxUtil, 'openInBrowser').mockReturnValue()
  await qx.$qxSite.openInBrowserWithAutoLogin(practiceSite.url)
  await qx.$qxLoginHelper.logoutToSites()
  // The list must be there before the notices are counted, because the count does not wait for
  // anything.
  await expect.element(page.getByText('Maya Lindqvist')).toBeVisible()
  const notice = page.getByText('may still be logged in')
  // The setting doubles as the expected count: `1` gives one notice and `0` none.
  expect(notice.elements()).toHaveLength(Number(forced))
  // Without a notice there is no button to try, so the second case ends here.
  if (!notice.query()) return

  await page.getByRole('button', { name: 'Open in browser' }).click()
  expect(open).toHaveBeenLastCalledWith(practiceSite.url)
  await expect.element(notice).not.toBeInTheDocument()
})

test.each([
  ['a stored account', true, 'site.essay'],
  ['a site without an account', false, 'qx_login.credentials'],
])('a link to %s runs the leave guard first', async (_target, isStored, screen) => {
  // With a stored account, the application would begin with the list of accounts.
  await openScreen('qx_login.site')
  const other = await openPracticeSite()
  if (isStored) await qx.$qxSitesManager.storeNewSite(other.url, (await other.signIn()).token)
  await signIn('student')
  await openScreen('site.myoverview')
  await qx.$qxNavigation.go('site.essay')
  await page.getByLabelText('Essay').fill('Ponds in winter')
  // Notes which site is current each time the guard asks, to show that the question comes before
  // the change of site.
  const askedIn: unknown[] = []
  qx.$qxNavigation.current!.hold(() => {
    askedIn.push(qx.$qxSite.getURL())
    return qx.$qxUtil.showConfirm('Lose the essay?')
  })
  // Two questions follow each other. The first belongs to the link and is accepted; the second
  // comes from the guard, and `answer` decides whether the essay may be left.
  const followLink = async (answer: string) => {
    qx.$qxContentLinksHelper.handleCustomUrl(`variruzududa://link=${other.url}/essay`)
    await page.getByRole('button', { name: 'OK' }).click()
    await expect.element(page.getByText('Lose the essay?')).toBeVisible()
    await page.getByRole('button', { name: answer }).click()
  }

  await followLink('Cancel')
  await expect.element(page.getByLabelText('Essay')).toHaveValue('Ponds in winter')
  await followLink('OK')
  // With a stored account the other site becomes the current one. Without one nobody is signed in
  // yet, so there is no address.
  await vi.waitFor(() => expect(qx.$qxSite.getURL()).toBe(isStored ? other.url : undefined))
  await openScreen(screen)
  // One entry for each of the two attempts, both with the first site, so the guard ran once each
  // time and before anything was switched.
  expect(askedIn).toEqual([practiceSite.url, practiceSite.url])
})

test('a refused sign-up keeps the input, and a valid one asks to confirm the email', async () => {
  await heading('Connect to Kelvra').toBeVisible()
  await userEvent.keyboard(`${practiceSite.url}{Enter}`)
  await page.getByRole('button', { name: 'Create new account' }).click()
  // The button is looked up at each call, so `send` keeps working after the form has been drawn
  // again.
  const send = () => page.getByRole('button', { name: /^Create my/ }).click()
  const field = (name: string) => page.getByRole('textbox', { name })
  await expect.element(field('Username')).toHaveFocus()
  // Only the user name is filled in, so the form has to name the missing fields.
  await userEvent.keyboard('student')
  await send()
  await expect.element(page.getByText('Missing surname')).toBeVisible()

  const answers = {
    Password: 'long enough',
    'Email address': 'nora@oakfield.example',
    'Email (again)': 'Nora@oakfield.example',
    'First name': 'Nora',
    Surname: 'Lund',
  }
  // The two addresses differ only in the capital N, and that is enough for them not to match.
  for (const [name, answer] of Object.entries(answers)) await field(name).fill(answer)
  await page.getByRole('combobox', { name: 'House' }).selectOptions('Rowan')
  await page.getByRole('checkbox', { name: 'I understand and agree' }).click()
  await send()
  await expect.element(page.getByText('Emails do not match')).toBeVisible()
  await field('Email (again)').fill('nora@oakfield.example')
  await send()
  // All other faults are mended by now, so the one left is the name `student`, which is taken.
  await expect.element(page.getByText('This username already exists')).toBeVisible()

  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  // Spaces and capitals are dropped on the way: ` Nora ` is stored as `nora`, as the last check
  // shows.
  await field('Username').fill(' Nora ')
  await send()
  await heading('Success').toBeVisible()
  // Signing up does not sign in, since the email has to be confirmed first.
  await openScreen('qx_login.credentials')
  expect((await practiceSite.state()).users.at(-1)).toMatchObject({
    username: 'nora',
    customfields: { house: 'Rowan' },
  })
})

test('a user is asked to accept the policy, also twice if the answer is lost, and then waiting work goes', async () => {
  await signIn('leila')
  await openScreen('qx_login.sitepolicy')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  // The site records the agreement but its answer gets lost, so the second click agrees to
  // something already agreed to. That must count as success.
  await practiceSite.fault({ on: 'core_user_agree_site_policy', lose: true, times: 1 })
  const accept = page.getByRole('button', { name: 'I understand and agree' })
  await accept.click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click()
  // The spy starts after the failed attempt, so only a call caused by the second click counts.
  const catchUpSoon = vi.spyOn(qx.$qxCronDelegate, 'catchUpSoon')
  await accept.click()
  await openScreen('site.myoverview')
  expect(catchUpSoon).toHaveBeenCalled()
  await expect(qx.$qxSite.read('core_course_get_contents', { courseid: 2 })).resolves.toBeTruthy()
})

test.each([
  ['closes', () => qx.$qxEvents.trigger(qxCoreEventInAppBrowserExit)],
  ['leaves open', () => page.getByRole('button', { name: 'Try again' }).click()],
])(
  'where the site does not tell where its policy is, the user agrees on a page that she then %s',
  async (_, goOn) => {
    // Without these settings the application does not learn the address of the policy and has to
    // open the site's own page for it.
    await practiceSite.fault({ on: 'auth_email_get_signup_settings', status: 404 })
    const opening = vi.spyOn(qx.$qxUtil, 'openInApp').mockReturnValue(undefined)
    await signIn('leila')
    await vi.waitFor(() => expect(opening.mock.lastCall?.[0]).toMatch(/policy\.php/))
    // Stands for the agreement on that page, which never really opens because `openInApp` is
    // replaced.
    await practiceSite.change({ users: { 11: { hasAgreed: true } } })
    // The application learns of the agreement in one of two ways: by the event that the page was
    // closed, or by the button while it is still open.
    await goOn()
    await openScreen('site.myoverview')
    const contents = qx.$qxSite.read('core_course_get_contents', { courseid: 2 })
    await expect(contents).resolves.toBeTruthy()
  },
)

test('a screen with unsaved work stays open below the policy', async () => {
  await signIn('student')
  await heading('Dashboard').toBeVisible()
  await qx.$qxNavigation.go('site.essay')
  await page.getByLabelText('Essay').fill('Ponds in winter')
  // The essay cannot be left, so the policy must open above it instead of replacing it.
  qx.$qxNavigation.current!.hold(() => Promise.reject())
  // The agreement is withdrawn during the session, so the next call is what brings up the policy.
  await practiceSite.change({ users: { 3: { hasAgreed: false } } })
  await qx.$qxSite
    .write('core_course_get_contents', { courseid: 2 })
    .catch(ignore('call before accepting the policy'))
  await page.getByRole('button', { name: 'I understand and agree' }).click()
  await openScreen('site.essay')
  // The text survives only in the kept element, so finding it shows that the essay was covered and
  // not closed.
  await expect.element(page.getByLabelText('Essay')).toHaveValue('Ponds in winter')
})
