/*
 * Runs the profile and details screens in a real browser against a practice site. Before each test
 * the application is booted afresh, and afterwards its sites are forgotten. A test first prepares
 * handlers, settings or faults, then calls `openProfile`, which signs in and navigates, and
 * finally checks what the page shows. Answers arrive at their own pace, so most checks wait or
 * poll instead of looking once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { qxCoreEventOnline, qxCoreEventSiteBack } from '@/core/events'
import { openSignedIn } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'
import { qxUserAboutState, qxUserProfileState } from './constants'
import type { ProfileHandler, ProfileHandlerType } from './delegate'

let qx: Services

beforeEach(async () => {
  await page.viewport(400, 900)
  qx = bootForTest()
})
afterEach(() => forgetSites(qx))

async function openProfile(userid: number, courseid = 0) {
  await openSignedIn(qx)
  await qx.$qxNavigation.go(qxUserProfileState, { userid, courseid })
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Takes the last match, because the same text can stand in the document more than once.
 */
const text = (shown: string) => expect.element(page.getByText(shown).last())

/**
 * Registers an entry under the key `test:` plus its title. The class `added` lets a test pick out
 * these entries from the built-in ones, and a title that starts with "Hidden" sets the `hidden`
 * flag. `more` is spread last, so it can replace the default answer.
 */
function addAction(
  title: string,
  type: ProfileHandlerType,
  priority: number,
  more: Partial<ProfileHandler> = {},
) {
  const handler: ProfileHandler = {
    type,
    isEnabledForUser: () => true,
    getController: () => (entry) => {
      Object.assign(entry, { title, class: 'added', hidden: title.startsWith('Hidden') })
    },
    ...more,
  }
  qx.$qxUserDelegate.registerProfileHandler(`test:${title}`, handler, priority)
}

test('actions stand in three groups by priority, whenever their answers arrive', async () => {
  // Answers a frame later, so "Add contact" (800) is known after "Block" (600) and must still
  // stand before it.
  const late = () => new Promise((resolve) => requestAnimationFrame(() => resolve(true)))
  addAction('Block', 'action', 600)
  addAction('Add contact', 'action', 800, { isEnabledForUser: late })
  addAction('Badges', 'newpage', 50)
  addAction('Plans', 'newpage', 900, {
    // Needs the navigation options of course 2, so "Plans" appears only if the delegate has passed
    // them on.
    isEnabledForUser: (_user, _course, options) => options?.grades,
  })
  addAction('Hidden row', 'newpage', 60)
  addAction('Hidden button', 'communication', 1000)
  // One rejecting handler must cost no more than its own entry.
  addAction('Failing', 'newpage', 70, { isEnabledForUser: () => Promise.reject() })
  addAction('Off', 'newpage', 80)
  await practiceSite.change({
    settings: { config: { tool_mobile_disabledfeatures: '$qxUserDelegate_test:Off' } },
  })
  await openProfile(4, 2)

  await text('Roles: Teacher').toBeVisible()
  const titles = () =>
    [...document.querySelectorAll('.added')].map(({ textContent }) => textContent.trim())
  // The communication button comes first, then the rows (900, 50), then the action buttons (800,
  // 600). "Hidden button" stays because `hidden` does not apply to communication buttons, while
  // "Hidden row" (60) is gone.
  await expect.poll(titles).toEqual(['Hidden button', 'Plans', 'Badges', 'Add contact', 'Block'])
  // Replaced so that the click does not really open a mail address.
  const openInBrowser = vi.spyOn(qx.$qxUtil, 'openInBrowser').mockReturnValue()
  await button('Email').click()
  expect(openInBrowser).toHaveBeenCalledWith('mailto:teacher@oakfield.example')
})

test('a profile offers what it can while the courses of the user cannot be read', async () => {
  // Without the courses there are no course options, but the mail button does not depend on them.
  await practiceSite.fault({ on: 'core_enrol_get_users_courses', status: 503 })
  await openProfile(4, 2)
  await expect.element(button('Email')).toBeVisible()
})

test('a profile opens although the site does not answer that it was seen', async () => {
  const viewFunction = 'core_user_view_user_profile'
  await practiceSite.fault({ on: viewFunction, status: 429, retryAfter: 8, times: 1 })
  await openProfile(4)
  await expect.element(button('Details')).toBeVisible()
  // Shows that the view was really sent, as the test would prove nothing if no request had met the
  // fault.
  await expect.poll(() => practiceSite.requests(viewFunction)).toHaveLength(1)
})

test('refreshing the details also updates the profile beneath them', async () => {
  await openProfile(4)
  await button('Details').click()
  await text('12 College Lane, Oakfield, United Kingdom').toBeVisible()
  await practiceSite.change({ users: { 4: { city: 'Leeds' } } })
  // The profile beneath has a Refresh button as well, so the last one is that of the details.
  await button('Refresh').last().click()
  await text('12 College Lane, Leeds, United Kingdom').toBeVisible()
  await button('Back').last().click()
  // `exact` matters: the details show "12 College Lane, Leeds, United Kingdom", which contains
  // this text too.
  await expect.element(page.getByText('Leeds, United Kingdom', { exact: true })).toBeVisible()
})

test.each([
  ['details', qxUserAboutState, 4, 'teacher@oakfield.example'],
  ['a profile', qxUserProfileState, 9, 'Helen Marsh'],
])(
  'offline, %s that the device lacks: said so, and shown later',
  async (_, state, userid, shown) => {
    await openSignedIn(qx)
    // A name from a list is not a full profile, so user 4 still counts as lacking on the device.
    await qx.$qxUser.storeUser(4, 'Known from a list')
    // The browser has to report being offline for the network message to be chosen, and the cut
    // makes the requests fail.
    const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    await practiceSite.fault({ cut: true })
    await qx.$qxNavigation.go(state, { userid })
    await text('There was a problem connecting to the site.').toBeVisible()
    await expect.element(page.getByText('not available to you')).not.toBeInTheDocument()
    // The connection is restored before the events are triggered; a reload that they start would
    // otherwise fail again.
    isOnline.mockRestore()
    await practiceSite.clearFaults()
    qx.$qxEvents.trigger(qxCoreEventOnline)
    qx.$qxEvents.trigger(qxCoreEventSiteBack, qx.$qxSite.getId()!)
    await text(shown).toBeVisible()
  },
)

test('a user whom the site has deleted is shown as such, and forgotten', async () => {
  await openProfile(5, 2)
  await text('Roles: Student').toBeVisible()
  // If the site refused this view already, the first profile would tell of it, and not the second.
  const views = async () =>
    (await practiceSite.requests('core_user_view_user_profile')).filter(
      // The view of an earlier test's profile may arrive late.
      ({ parameters }) => (parameters as { userid: string }).userid === '5',
    )
  await expect.poll(views).toHaveLength(1)
  await practiceSite.change({ users: { 5: { isDeleted: true } } })
  await qx.$qxNavigation.go(qxUserProfileState, { userid: 5 })
  await text('This user account has been deleted').toBeVisible()
  // Reading a forgotten user rejects, which becomes "gone". It is polled since the removal may
  // finish after the message shows.
  await expect.poll(() => qx.$qxUser.getUserFromLocal(5).catch(() => 'gone')).toBe('gone')
})

test('an unknown user is not available, without an error dialog', async () => {
  await openProfile(999)
  await text('The details of this user are not available to you.').toBeVisible()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

// The columns are the course, the disabled features and the expected number of buttons. User 3 is
// the one signed in.
test.each([
  ['on their own profile', 0, '', 1],
  ['within a course', 2, '', 0],
  ['where the site forbids it', 0, '$qxUserDelegate_picture', 0],
])('whether users can change their picture %s', async (_, courseid, disabled, buttons) => {
  await practiceSite.change({ settings: { config: { tool_mobile_disabledfeatures: disabled } } })
  await openProfile(3, courseid)
  // Wait for the profile first: the count below looks just once, and 0 would also be right for an
  // empty page.
  await expect.element(button('Details')).toBeVisible()
  expect(button('New picture').elements()).toHaveLength(buttons)
})

test('a link to a profile page opens it in its course', async () => {
  await openProfile(3)
  const follow = (path: string) => qx.$qxContentLinksHelper.handleLink(practiceSite.url + path)
  expect(await follow('/grade/report/user/view.php?id=4')).toBe(false)
  expect(await follow('/user/view.php?id=4&course=2')).toBe(true)
  // The roles show that the link's course was carried over along with the user.
  await text('Roles: Teacher').toBeVisible()
})
