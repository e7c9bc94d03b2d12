/*
 * Tests the calendar against the practice site: windows of events, stored copies for bad
 * connections, and above all the reminders. Most tests change the site's events, let the service
 * or a screen read them, and compare what is then scheduled. Each test starts with stubbed system
 * notifications and the emulator's notification centre, from which `reminders` reads the schedule
 * back. The service stores events and follows changes without making its caller wait, which is why
 * many expectations poll.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { within } from '@/core/util/promises'
import { timestamp } from '@/core/util/times'
import { bootForTest } from '@/testing/boot'
import { waitLimit } from '@/testing/limits'
import { makeMachine } from '@/testing/machine'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, shownText } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'
import { stubSystemNotifications, type ShownNotification } from '@/testing/system-notifications'
import { readNextWindow } from './windows'

let qx: Services
let notifications: ShownNotification[]

beforeEach(async () => {
  await page.viewport(400, 800)
  notifications = stubSystemNotifications()
  qx = bootForTest()
  qx.$qxLocalNotifications.useCentre(qx.$qxEmulatorLocalNotifications)
})
// Cancels what is still scheduled, so that no reminder of one test shows up in the next.
afterEach(async () => {
  await qx.$qxLocalNotifications.cancelAll()
  await forgetSites(qx)
})

const minute = 60
/**
 * Times and durations are in seconds. With the default duration of 0, an event counts as ended the
 * moment it starts.
 */
const event = (id: number, timestart: number, timeduration = 0) => ({
  ...{ id, name: `Event ${id}`, description: '', eventtype: 'course', courseid: 2 },
  ...{ timestart, timeduration },
})

/** The reminder time of each event, in seconds. */
async function reminders() {
  const scheduled = await qx.$qxEmulatorLocalNotifications.getAllScheduled()
  // Keyed by title: a renamed event appears under a new key, and two events of the same name would
  // count as one.
  return Object.fromEntries(scheduled.map(({ title, at }) => [title, at]))
}

test('windows join on, and empty ones are skipped, up to six in all', async () => {
  const windows: Record<number, ReturnType<typeof event>[]> = {
    90: [event(2, 20), event(1, 10)],
    120: [event(2, 20), event(3, 30)],
  }
  // Records the start day and `since` of every window asked for. The days not listed above count
  // as empty.
  const read = vi.fn(async (days: number, _since: number) => windows[days] ?? [])
  // Skips days 0, 30 and 60, stops at 90, and returns its two events sorted by start.
  let page = await readNextWindow({ since: 500 }, read)
  expect(page.items.map(({ id }) => id)).toEqual([1, 2])
  // The page returned before carries the position, so this call goes on at day 120. Event 2 is in
  // both windows and comes twice.
  page = await readNextWindow(page, read)
  expect(page.items.map(({ id }) => id)).toEqual([2, 3])
  // Days 150, 180 and 210 are empty. With the first three that makes six empty windows, which ends
  // the loading.
  page = await readNextWindow(page, read)
  expect(page.canLoadMore).toBe(false)
  const days = [0, 30, 60, 90, 120, 150, 180, 210]
  expect(read.mock.calls).toEqual(days.map((start) => [start, 500]))
})

test("a window holds the user's, the site's and the own groups' events", async () => {
  await signIn(qx)
  const names = (await qx.$qxaCalendar.getEvents()).map(({ name }) => name)
  expect(names).toEqual(
    expect.arrayContaining(['Return library books', 'Open evening', 'Pond team: water samples']),
  )
  expect(names).not.toContain('Meadow team: counting insects')
})

test('offline the latest answer serves, and a chosen reminder survives new answers', async () => {
  await signIn(qx)
  const { $qxaCalendar: calendar } = qx
  const timestart = timestamp() + 600 * minute
  await practiceSite.change({ calendarEvents: [event(1, timestart)] })
  const [first] = await calendar.getEvents()
  // 0 is the choice of no reminder. It lives only in the stored event, so the next answer from the
  // site must not overwrite it.
  await calendar.updateNotificationTime(first, 0)

  // The window's bounds are whole seconds. Waiting for the next one makes the second request
  // differ from the first.
  const second = timestamp()
  await expect.poll(timestamp).toBeGreaterThan(second)
  await practiceSite.change({ calendarEvents: { 1: { name: 'Renamed' } } })
  await calendar.invalidateEventsList()
  await calendar.getEvents()
  // Two different requests have been answered, yet one row remains: the new answer replaced the
  // old one under its fixed key.
  const cached = await qx.$qxSite.getDb()?.whereEqual('wscache', 'key', 'qxaCalendar:events:0:30')
  expect(cached).toHaveLength(1)

  await practiceSite.fault({ cut: true })
  // Event 1 was never read by itself, so `getEvent` has no cached answer and falls back to the
  // stored copy. The poll allows for storing that is still under way.
  await expect
    .poll(() => calendar.getEvent(1))
    .toMatchObject({ name: 'Renamed', notificationtime: 0 })
})

test('a cancelled event says so when it is opened, and loses its reminder', async () => {
  await practiceSite.change({ calendarEvents: [event(1, timestamp() + 600 * minute)] })
  await openSignedIn(qx, 'site.calendar')
  await expect.poll(reminders).toHaveProperty('Event 1')
  // The open list still shows the event. Opening it asks the site anew, and the answer without it
  // makes `getEvent` drop the stored copy and the reminder.
  await practiceSite.change({ calendarEvents: [] })
  await shownText('Event 1').click()
  await expect.element(shownText(/^This event has been cancelled/)).toBeVisible()
  await expect.poll(reminders).not.toHaveProperty('Event 1')
})

test('on a silent site, an event opens as the list has shown it', async () => {
  await signIn(qx)
  const { $qxaCalendar: calendar } = qx
  await practiceSite.change({ calendarEvents: [event(1, timestamp() + 600 * minute)] })
  await calendar.getEvents()
  // The stored copy has to exist before the site falls silent, since it is all that `getEvent` can
  // then return.
  await expect.poll(() => calendar.getEventFromLocalDb(1)).toMatchObject({ id: 1 })
  await practiceSite.fault({ hold: true })
  // A held request neither answers nor fails, so the result depends on `getEvent` giving up the
  // wait in time.
  expect(await within(waitLimit, calendar.getEvent(1))).toMatchObject({ id: 1 })
})

test('without a connection a moved event keeps its new date, whatever old answers say', async () => {
  await signIn(qx)
  const { $qxaCalendar: calendar } = qx
  // 35 days ahead lies in the window from day 30 to day 60. The new date, 10 hours ahead, lies in
  // the first window.
  await practiceSite.change({ calendarEvents: [event(1, timestamp() + 35 * 24 * 60 * minute)] })
  await Promise.all([calendar.getEvents(30), calendar.getEvent(1)])

  const moved = { timestart: timestamp() + 600 * minute }
  await practiceSite.change({ calendarEvents: { 1: moved } })
  await calendar.invalidateEventsList()
  await calendar.getEvents()
  await expect.poll(() => calendar.getEventFromLocalDb(1)).toMatchObject(moved)

  await practiceSite.fault({ cut: true })
  // The cached answer for day 30 still lists the event at its old time. The stored record, updated
  // by the first window, takes its place.
  expect(await calendar.getEvents(30)).toMatchObject([moved])
  expect(await calendar.getEvent(1)).toMatchObject(moved)
})

// An option of -1 takes the site's default, and `before` is the expected lead in minutes, absent
// when no reminder may remain. The event lasts 120 minutes, so one that started 60 minutes ago is
// still under way, and one that started 121 minutes ago has ended.
test.each([
  { option: -1, siteDefault: 60, startsIn: 600, before: 60 },
  { option: 10, siteDefault: 0, startsIn: 600, before: 10 },
  { option: -1, siteDefault: 60, startsIn: -60, before: 60 },
  { option: -1, siteDefault: 0, startsIn: 600 },
  { option: 0, siteDefault: 60, startsIn: 600 },
  { option: 10, siteDefault: 60, startsIn: -121 },
])('option $option, default $siteDefault, start in $startsIn min: $before before', async (row) => {
  await signIn(qx)
  const twoHours = event(1, timestamp() + row.startsIn * minute, 120 * minute)
  // Sets a reminder first where the event has not ended, so a row that expects none proves that
  // the old one is cancelled.
  await qx.$qxaCalendar.scheduleEventNotification(twoHours, 30)
  await qx.$qxaCalendar.setDefaultNotificationTime(row.siteDefault)
  await qx.$qxaCalendar.scheduleEventNotification(twoHours, row.option)
  expect((await reminders())['Event 1']).toBe(
    row.before && twoHours.timestart - row.before * minute,
  )
})

test('stored sites get their reminders, unless they switch the calendar off', async () => {
  // The reminder is looked up as "Event 1", so the test also needs the tags to be gone from its
  // title.
  const marked = { ...event(1, timestamp() + 600 * minute), name: '<em>Event</em> 1' }
  await practiceSite.change({ calendarEvents: [marked] })
  // The start and the sign-in schedule reminders, too, and could do so later.
  await qx.$qxApp.ready()
  const site = await signIn(qx)
  await expect.poll(reminders).toHaveProperty('Event 1')
  await qx.$qxLocalNotifications.cancelAll()
  // Leaves no current site, but the account still counts as signed in, as the last expectation
  // shows.
  await qx.$qxSitesManager.logout()
  site.setConfig({ tool_mobile_disabledfeatures: '$qxSideMenuDelegate_qxaCalendar' })
  await qx.$qxaCalendar.scheduleAllSitesEventsNotifications()
  expect(await reminders()).toEqual({})
  site.setConfig({})
  await qx.$qxaCalendar.scheduleAllSitesEventsNotifications()
  expect(await reminders()).toHaveProperty('Event 1')
})

test('reminders follow events that are moved or cancelled on the site', async () => {
  const inHours = (hours: number) => timestamp() + hours * 60 * minute
  // Computed once, because calling `inHours(6)` again later could give another second. 40 days is
  // beyond the 30-day window that is scheduled.
  const [fair, laterExam] = [inHours(6), inHours(24 * 40)]
  const readAll = async (calendarEvents: ReturnType<typeof event>[]) => {
    await practiceSite.change({ calendarEvents })
    // Without this the next reading could be served from the cache and miss the change.
    await qx.$qxaCalendar.invalidateEventsList()
    await qx.$qxaCalendar.scheduleAllSitesEventsNotifications()
  }
  await signIn(qx)
  await readAll([event(1, inHours(5)), event(2, fair), event(3, inHours(7)), event(4, inHours(8))])
  await expect.poll(async () => Object.keys(await reminders())).toHaveLength(4)
  // Event 1 is deleted, event 3 has left the window and event 4 is over. The list alone cannot
  // tell a deleted event from a moved one, so the service asks for missing events one by one.
  await readAll([event(2, fair), event(3, laterExam), event(4, inHours(-1))])
  const hour = 60 * minute
  await expect.poll(reminders).toEqual({ 'Event 2': fair - hour, 'Event 3': laterExam - hour })
})

test('a program that stays open plans the reminders of new events', async () => {
  const { clock } = makeMachine()
  onTestFinished(() => clock.stopAll())
  // Boots again, since the clock has to be given at the start. The new services need the
  // emulator's centre set once more.
  qx = bootForTest({ services: { $qxClock: clock } })
  qx.$qxLocalNotifications.useCentre(qx.$qxEmulatorLocalNotifications)
  await qx.$qxApp.ready()
  await signIn(qx)
  await expect.poll(reminders).toHaveProperty('Open evening')
  await practiceSite.change({ calendarEvents: [event(1, timestamp() + 600 * minute)] })
  await qx.$qxaCalendar.invalidateEventsList()
  await expect
    .poll(async () => {
      // Each try moves the clock on by one hour, 60 × 60 × 1000 = 3,600,000 ms, until the program
      // has planned again by itself.
      await clock.advance(60 * minute * 1000)
      return reminders()
    })
    .toHaveProperty('Event 1')
})

test('the reminder of an opened event takes its new time, and no older list gives it the old one', async () => {
  const inHours = (hours: number) => timestamp() + hours * 60 * minute
  const [before, moved] = [inHours(9), inHours(5)]
  const later = inHours(24 * 40)
  await practiceSite.change({ calendarEvents: [event(1, before), event(2, later)] })
  await openSignedIn(qx, 'site.calendar')
  // Event 2 is 40 days away and so not in the first window; it has no reminder until more is
  // loaded.
  await expect.poll(reminders).toEqual({ 'Event 1': before - 60 * minute })
  await practiceSite.change({ calendarEvents: { 1: { timestart: moved } } })
  await shownText('Event 1').click()
  await expect.poll(reminders).toEqual({ 'Event 1': moved - 60 * minute })
  // Schedules from the list again, which was first read with the old time. The reminder must stay
  // at the new one.
  await qx.$qxaCalendar.scheduleAllSitesEventsNotifications()
  expect(await reminders()).toEqual({ 'Event 1': moved - 60 * minute })
  await qx.$qxNavigation.back()
  await button('Load more').click()
  const both = { 'Event 1': moved - 60 * minute, 'Event 2': later - 60 * minute }
  // Polls for the names only and then compares the times once. Polling for the times would hide a
  // moment in which event 1 had its old one.
  await expect.poll(async () => Object.keys(await reminders())).toEqual(Object.keys(both))
  expect(await reminders()).toEqual(both)
  // An event's screen that has long been open still passes the event with its old time.
  await qx.$qxaCalendar.updateNotificationTime(event(1, before), -1)
  expect(await reminders()).toEqual(both)

  await qx.$qxNavigation.go('site.calendar-settings')
  await page.getByLabelText('Default notification time').selectOptions('10 minutes')
  // The event keeps the option -1, so its reminder has to move from 60 to 10 minutes before the
  // start.
  await expect.poll(reminders).toHaveProperty('Event 1', moved - 10 * minute)
  // Restores the default, since the setting outlives the account.
  await qx.$qxaCalendar.setDefaultNotificationTime(60)
})

test('an event that was renamed shows so in the list, too, once it was opened', async () => {
  await practiceSite.change({ calendarEvents: [event(1, timestamp() + 80 * minute)] })
  await openSignedIn(qx, 'site.calendar')
  await expect.element(shownText('Event 1')).toBeVisible()
  await practiceSite.change({ calendarEvents: { 1: { name: 'Excursion' } } })
  await shownText('Event 1').click()
  await expect.element(page.getByRole('heading', { name: 'Excursion' }).last()).toBeVisible()
  await qx.$qxNavigation.back()
  // The test never invalidates the list. Opening the event has to make it show the new name.
  await expect.element(shownText('Excursion')).toBeVisible()
})

test('an event that stays open follows a change of its date', async () => {
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  // This time falls in 2030, and the later 1,940,000,000 in 2031, so the year alone tells the two
  // dates apart.
  await practiceSite.change({ calendarEvents: [event(1, 1_900_000_000)] })
  await openSignedIn(qx, 'site.calendar-event', { id: 1 })
  await expect.element(shownText(/2030/)).toBeVisible()
  await practiceSite.change({ calendarEvents: { 1: { timestart: 1_940_000_000 } } })
  // Keeps the real function, since calling `Date.now` inside its own mock would never end.
  const now = Date.now.bind(Date)
  // Lets ten minutes pass at once, so that the focus event finds the event's data old enough to be
  // read again.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 600_000)
  dispatchEvent(new Event('focus'))
  await expect.element(shownText(/2031/)).toBeVisible()
})

test.each([400, 1200])('at %i px a chosen reminder fires and opens its event', async (width) => {
  await page.viewport(width, 800)
  // The width also serves as the id, so the two runs use different events.
  const id = width
  const essay = { ...event(id, timestamp() + 90 * minute), eventtype: 'due', cmid: 115 }
  await practiceSite.change({ calendarEvents: [event(1, timestamp() + 80 * minute), essay] })
  await openSignedIn(qx, 'site.calendar-event', { id })
  await expect.element(shownText('Assignment')).toBeVisible()
  // The event starts in 90 minutes, so a reminder 2 hours ahead was due 30 minutes ago and is
  // shown at once.
  await page.getByLabelText('Notifications').selectOptions('2 hours')
  await expect.poll(() => notifications.map(({ title }) => title)).toEqual([essay.name])
  expect(await qx.$qxaCalendar.getEventFromLocalDb(id)).toMatchObject({ modulename: 'assign' })

  // Leaves the event's screen first, so that only the click on the notification can bring it back.
  await qx.$qxLoginHelper.openState('site.qx_searchcourses')
  notifications[0].onclick()
  await expect.poll(() => qx.$qxNavigation.current?.params).toEqual({ id })
  await expect.element(page.getByLabelText('Notifications')).toHaveValue('120')
  await qx.$qxNavigation.back()
  // "Event 1" is another event than the opened one, so seeing it shows that going back leads to
  // the list.
  await expect.element(shownText('Event 1')).toBeVisible()
})

test('the list filters by course, and a new default moves its reminders', async () => {
  await openSignedIn(qx, 'site.calendar')
  await button('Filter').click()
  await page.getByRole('dialog').getByText('Europe after 1789').click()
  await expect.element(shownText('Visit to the city archive')).toBeVisible()
  await expect.element(shownText('Open evening')).toBeVisible()
  // The filter hides events of other courses, while the site's own event above stays.
  await expect.element(shownText('Microscope practical')).not.toBeInTheDocument()

  await expect.poll(reminders).toHaveProperty('Open evening')
  const before = (await reminders())['Open evening']
  await button('Info').click()
  await page.getByRole('dialog').getByText('Settings').click()
  await page.getByLabelText('Default notification time').selectOptions('10 minutes')
  // The lead shrinks from 60 to 10 minutes, so the reminder comes 50 minutes, or 3,000 seconds,
  // later.
  await expect.poll(reminders).toHaveProperty('Open evening', before + 50 * minute)
})

test('an event in the detail pane names a new default', async () => {
  // At this width the list and an event stand side by side, so the reminder field shows without
  // opening an event.
  await page.viewport(1200, 800)
  await openSignedIn(qx, 'site.calendar')
  const reminder = page.getByLabelText('Notifications', { exact: true })
  await expect.element(reminder).toBeVisible()
  await qx.$qxNavigation.go('site.calendar-settings')
  await page.getByLabelText('Default notification time').selectOptions('10 minutes')
  await qx.$qxNavigation.back()
  // The chosen option is still the default; only the minutes in its label have to follow the
  // setting.
  await expect.element(reminder).toHaveDisplayValue('Default (10 minutes)')
})
