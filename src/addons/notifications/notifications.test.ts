/*
 * Runs the notifications in a browser against a practice site: the list, the badge, the periodic
 * task, pushes and desktop announcements. Each test gets a newly booted app in the shared qx.
 * Tests that need certain notifications set them before signing in, so that the first answers
 * already contain them. Many expectations poll, because marking and counting go on after a screen
 * has appeared.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import type { SideMenuEntry } from '@/core/components/sidemenu/delegate'
import { showUnreadBadge } from '@/core/components/sidemenu/inbox'
import { timestamp } from '@/core/util/times'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, shownText, waitForState } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'
import { stubSystemNotifications } from '@/testing/system-notifications'
import {
  firstNotificationId,
  type Notification,
} from '../../../practice-site/content/notifications'
import { qxaNotificationsPushSimulationComponent } from './constants'
import { formatNotification } from './format'
import { notificationsInbox } from './inbox'
import type { NotificationRecord } from './wire'

let qx: Services

beforeEach(async () => {
  // The course case below expects what a wide window does.
  await page.viewport(1200, 800)
  qx = bootForTest()
})
afterEach(async () => {
  // The spies go first, so that the sites are forgotten with the real methods in place.
  vi.restoreAllMocks()
  await forgetSites(qx)
})

/** Replaces the site's notifications; the first is the newest. */
function setNotifications(list: Partial<Notification>[]) {
  // Item 1 is 60 seconds old, item 2 is 120, and so on, so the order by time is the order of the
  // list. The changes are spread last and can override any default.
  const notifications = list.map((changes, index) => ({
    id: firstNotificationId + index,
    useridto: 3,
    useridfrom: 4,
    text: `Notice ${index + 1}`,
    timecreated: timestamp() - 60 * (index + 1),
    ...changes,
  }))
  return practiceSite.change({ notifications })
}

async function sendNotification(useridto: number, text: string) {
  // Depends on the recipient alone: user 3 gets 1003 above the first id in each call. A second
  // call for the same user therefore reuses the id of the first.
  const id = firstNotificationId + 1000 + useridto
  const notification = { id, useridto, useridfrom: 9, text, timecreated: timestamp() }
  await practiceSite.change({ notifications: { [id]: notification } })
}

/**
 * Repeats one changes object, which is harmless because setNotifications copies its properties
 * into new records.
 */
const many = (count: number, changes = {}) => Array.from({ length: count }, () => changes)
const notices = (count: number) => many(count).map((_, index) => `Notice ${index + 1}`)
const cards = () => page.getByRole('article').visible()
const shownNotices = () =>
  shownText(/^Notice \d+$/)
    .elements()
    .map(({ textContent }) => textContent)
const menuBadge = () => document.querySelector('.qxa-notifications-handler ion-badge')?.textContent
const runTask = () => qx.$qxaNotificationsHandlers.sideMenuNav().execute()

/**
 * Loads page after page until the button is gone. Each attempt goes to the first card and then to
 * the button, so that there is a real scroll even if the button was already in view, and pauses
 * after each for the browser to react. The error makes waitFor try again. Without the first line,
 * a list that has not loaded yet would pass for one that has ended.
 */
async function scrollToEnd() {
  await expect.element(button('Load more')).toBeInTheDocument()
  await vi.waitFor(async () => {
    const more = button('Load more').query()
    if (!more) return
    for (const element of [cards().first().element(), more]) {
      element.scrollIntoView()
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    }
    throw new Error('More can be loaded.')
  })
}

test('45 unread and 10 read scroll to 55 different cards, and the counters follow', async () => {
  await setNotifications([...many(45), ...many(10, { timeread: 1 })])
  await openSignedIn(qx)
  const siteTotal = () => qx.$qxaPushNotifications.getSiteCounter(qx.$qxSite.getId() ?? '')
  // The site's counter also includes unread conversations, so their number is the base to which
  // the 45 are added.
  const otherUnread = Number(await qx.$qxaMessages.getUnreadConversationsCount())
  await expect.poll(menuBadge).toBe('45')
  await expect.poll(siteTotal).toBe(otherUnread + 45)

  await qx.$qxNavigation.go('site.notifications')
  // Opening the list marks its first page of 20 as read: 45 - 20 = 25.
  await expect.poll(menuBadge).toBe('25')
  expect(shownNotices()).toEqual(notices(20))
  await scrollToEnd()
  await expect.poll(shownNotices).toEqual(notices(55))
  // Cards keep the icon they were loaded with. The first 20 had been marked by the time the badge
  // showed 25, and still count here.
  expect(page.getByRole('img', { name: 'Unread' }).elements()).toHaveLength(45)
  await expect.poll(menuBadge).toBeUndefined()
  await expect.poll(siteTotal).toBe(otherUnread)
})

test('what is read in one window leaves the counter of another, too', async () => {
  await setNotifications([{}])
  await openSignedIn(qx)
  const other = bootForTest({ isSecondWindow: true })
  await other.$qxSitesManager.loadSite(qx.$qxSite.getId() ?? '')
  // A bare object is enough, since showUnreadBadge writes the badge straight to it: the number 1
  // at first, and an empty string once nothing is unread.
  const entry = {} as SideMenuEntry
  const stop = showUnreadBadge(other, entry, notificationsInbox(other))
  onTestFinished(() => stop?.())
  await expect.poll(() => entry.badge).toBe(1)
  await qx.$qxNavigation.go('site.notifications')
  await expect.poll(() => entry.badge).toBe('')
})

test.each([
  ['/mod/page/view.php?id=223', 'site.mod_page'],
  ['/user/profile.php?id=6', 'site.qx_user-profile'],
  // In a wide window, the course soon opens a section beside its list.
  ['/course/view.php?id=3', 'site.qx_course.qx_course-section'],
])('a notification about %s opens %s', async (path, state) => {
  await setNotifications([{ path, courseid: 3 }, {}, { path: '/unknown.php' }])
  await openSignedIn(qx, 'site.notifications')
  await button('View').click()
  await waitForState(qx, state)
})

// Follows the fallbacks in formatNotification: the full message, then the short one, then the text
// of the HTML. A forum URL puts the short message before the full one.
test.each([
  [{ fullmessage: 'Long', smallmessage: 'Short' }, 'Long'],
  [{ fullmessage: '', smallmessage: 'Short' }, 'Short'],
  [{ smallmessage: null, fullmessagehtml: '<p>a &amp; b</p>' }, 'a & b'],
  [
    { fullmessage: 'Email', smallmessage: 'Post', contexturl: '/mod/forum/discuss.php?d=1' },
    'Post',
  ],
])('the text of %j is "%s"', (record, text) => {
  expect(formatNotification(record as NotificationRecord).mobiletext).toBe(text)
})

test('the text is plain: markup shows as typed, URLs become links, rules go', async () => {
  await setNotifications([
    { text: 'If a<b then <i>so</i>\n-----\nSee https://pond.example/?a=1&b=2.' },
    { text: 'New post', path: '/mod/forum/discuss.php?d=1' },
  ])
  await openSignedIn(qx, 'site.notifications')
  // The dashes are removed and the new lines become line-break elements, which add nothing to the
  // text content, so the two lines touch here.
  await expect.element(cards().first()).toHaveTextContent('If a<b then <i>so</i>See https')
  // The text is escaped before the links are made, so this checks that the ampersand survives both
  // steps, and that the full stop stays out of the link.
  await expect
    .element(page.getByRole('link', { name: /pond.example/ }))
    .toHaveAttribute('href', 'https://pond.example/?a=1&b=2')
  await expect.element(shownText('New post')).toBeVisible()
  await cards().first().getByRole('link', { name: 'Amara Osei' }).click()
  await waitForState(qx, 'site.qx_user-profile')

  // Sent while the profile is open. The test runs no task and sends no push here, so going back
  // has to be enough to fetch it.
  await sendNotification(3, 'Sent meanwhile')
  await qx.$qxNavigation.back()
  await expect.element(shownText('Sent meanwhile')).toBeVisible()
})

test('the periodic task and a push update the open list without cutting it short', async () => {
  await setNotifications(many(30, { timeread: 1 }))
  await openSignedIn(qx, 'site.notifications')
  await scrollToEnd()
  await sendNotification(3, 'By the task')
  await runTask()
  await expect.element(shownText('By the task')).toBeInTheDocument()
  // Still all 30, so the update has not cut the list back to its first page of 20. The new card is
  // not among these, as its text does not match the pattern.
  expect(shownNotices()).toEqual(notices(30))

  // The next notification reuses the id of this one, so a late mark for the first could hit the
  // second.
  await expect.poll(() => qx.$qxaNotifications.getUnreadNotificationsCount()).toBe(0)
  await sendNotification(3, 'By a push')
  // The push carries no text, so the words expected next can only come from reading the site
  // again.
  qx.$qxPushNotificationsDelegate.received({ notif: '1', site: qx.$qxSite.getId() })
  await expect.element(shownText('By a push')).toBeInTheDocument()
})

test('what comes while the window is behind another stays unread until the user is back', async () => {
  await setNotifications([{ timeread: 1 }])
  await openSignedIn(qx, 'site.notifications')
  await expect.element(shownText('Notice 1')).toBeInTheDocument()
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  await sendNotification(3, 'Room change')
  await runTask()
  await expect.poll(menuBadge).toBe('1')
  // Checked after the badge has changed, when the task is known to have noticed the notification.
  // Earlier, its absence would prove nothing.
  expect(shownText('Room change').query()).toBeNull()
  // Has to come before the event, so that a listener asking for the focus already gets the new
  // answer.
  hasFocus.mockReturnValue(true)
  dispatchEvent(new FocusEvent('focus'))
  await expect.element(shownText('Room change')).toBeInTheDocument()
  await expect.poll(menuBadge).toBeFalsy()
})

test('what arrives after its user has gone back stays unread', async () => {
  await setNotifications([{}])
  await openSignedIn(qx, 'site.notifications-preferences')
  const service = qx.$qxaNotifications
  const [list, mark] = [
    vi.spyOn(service, 'getReadNotifications'),
    vi.spyOn(service, 'markNotificationRead'),
  ]
  await practiceSite.fault({ on: 'core_message_get_messages', hold: true })
  await qx.$qxNavigation.go('site.notifications')
  await qx.$qxNavigation.back()
  await practiceSite.clearFaults()
  // One unread notification does not fill a page, so the read list is asked for as well. Its
  // fulfilled call shows that the held answers have come through, and only then does the missing
  // mark mean anything.
  await expect.poll(() => list.mock.settledResults[0]?.type).toBe('fulfilled')
  expect(mark).not.toHaveBeenCalled()
})

test.each([
  [25, '21+'],
  [20, 20],
])('a site that cannot count gives %i unread as %s', async (unread, count) => {
  await setNotifications(many(unread))
  const site = await signIn(qx)
  // Without the counting function, the service lists up to 21 unread ones instead. Of 25 it gets
  // 21 and adds a plus sign; 20 stays a number.
  vi.spyOn(site, 'wsAvailable').mockImplementation((name) => !name.startsWith('message_popup'))
  expect(await qx.$qxaNotifications.getUnreadNotificationsCount()).toBe(count)
})

test("the desktop announces another account's notification, and a click opens its list", async () => {
  const shown = stubSystemNotifications()
  await openSignedIn(qx)
  const student = qx.$qxSite.getId()
  // Makes the teacher's account the current one, so that the student's notification concerns an
  // account that is not on screen.
  await signIn(qx, 'teacher')
  qx.$qxLocalNotifications.useCentre(qx.$qxEmulatorLocalNotifications)
  vi.spyOn(qx.$qxApp, 'isDesktop').mockReturnValue(true)
  const lastReceived = () =>
    qx.$qxEmulatorHelper.getLastReceivedNotification(
      qxaNotificationsPushSimulationComponent,
      student,
    )

  // The first run only records what is already there, as a point of comparison. The expected array
  // has one element, so this run must not have announced anything.
  await runTask()
  await expect.poll(lastReceived).toBeTruthy()
  await sendNotification(3, 'Bring boots\n----\nand a net')
  await runTask()
  await expect
    .poll(() => shown)
    .toMatchObject([{ title: 'Helen Marsh', body: 'Bring boots\n\nand a net' }])

  // Also ends the pretence of being a desktop. The text then changes, to show that the click opens
  // the list as it is now and not as it was announced.
  vi.restoreAllMocks()
  await sendNotification(3, 'Changed since the check')
  shown[0].onclick()
  await expect.element(shownText('Changed since the check')).toBeVisible()
  expect(qx.$qxSite.getId()).toBe(student)
  await qx.$qxLocalNotifications.cancelAll()
})
