/*
 * Tests the dashboard from its plain functions up to its screens. The first tests feed fixed times
 * into the grouping, period and paging functions. Those after them sign in to the practice site,
 * change its data or cut its connection, and compare what the service or the screen then gives.
 * `qx` is booted anew before each test and its sites are forgotten afterwards, so nothing carries
 * over through the services.
 */
import { h } from 'vue'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { siteTime } from '@/core/sites/time'
import { dayjs } from '@/core/util/dates'
import { timestamp } from '@/core/util/times'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, shownText, waitForState } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'
import EventRow from './ui/EventRow.vue'
import { periodOf } from './course-periods'
import { groupByDue, toPage } from './timeline'

let qx: Services

beforeEach(async () => {
  await page.viewport(400, 800)
  qx = bootForTest()
})
afterEach(() => forgetSites(qx))

/**
 * An event of which only the due time matters; the rest just satisfies the type.
 */
const dueAt = (timesort: number) => ({
  id: 1,
  name: '',
  url: '',
  timesort,
  icon: { component: '' },
})
/**
 * Returns a function, so that `expect.poll` can read the page afresh at each attempt.
 */
const texts = (selector: string) => () =>
  [...document.querySelectorAll(selector)].map((element) => element.textContent.trim())
const rows = () => document.querySelectorAll('.qxa-my-overview-event-list li').length

// The groups start at -14, 0, 1, 7 and 30 days, and a start belongs to its own group. So 0 hours
// is `today`, exactly 7 days is already `month`, and 15 days ago lies before the first group and
// gives none.
test.each([
  [-15 * 24, undefined],
  [-8 * 24, 'overdue'],
  [0, 'today'],
  [23, 'today'],
  [25, 'week'],
  [7 * 24, 'month'],
  [900 * 24, 'later'],
])('an event due in %i hours is in the group %s', (hours, group) => {
  const now = dayjs('2024-07-15T12:00')
  const groups = groupByDue([dueAt(now.add(hours, 'hours').unix())], now.unix())
  expect(groups.map(({ name }) => name)).toEqual(group ? [group] : [])
})

test('a long word of an event breaks instead of being cut off', async () => {
  const word = 'Photosynthesis'.repeat(8)
  const event = { ...dueAt(1), name: word, course: { fullnamedisplay: word } }
  mountForTest(qx, () => h(EventRow, { event, showCourse: true }))
  // The word is there twice, as the name of the event and as that of its course.
  await expect.poll(() => page.getByText(word).elements()).toHaveLength(2)
  const row = page.getByRole('listitem').element()
  // Text that runs out of the row would make its scroll width larger than its client width.
  expect(row.scrollWidth).toBe(row.clientWidth)
})

// Both limits are strict: a start at 1001 is still to come, and an end at 1000 has not passed yet,
// but one at 999 has. An `enddate` of 0 means no end.
test.each([
  [{ startdate: 1001 }, 'future'],
  [{ startdate: 5, enddate: 0 }, 'inprogress'],
  [{ startdate: 5, enddate: 1000 }, 'inprogress'],
  [{ startdate: 5, enddate: 999 }, 'past'],
])('at the time 1000 a course with %j is %s', (dates, period) => {
  expect(periodOf({ id: 2, fullname: '', ...dates }, 1000)).toBe(period)
})

test('a full page offers more even when some of its events have become too old', () => {
  // With the floor at 10 the event due at 5 is dropped. The answer had three events, which fills a
  // page of 3, so `lastid` 7 is passed on; for a limit of 4 it falls short, and there is no more.
  const answer = { events: [dueAt(5), dueAt(10), dueAt(15)], lastid: 7 }
  expect(toPage(answer, 3, 10)).toEqual({ events: [dueAt(10), dueAt(15)], canLoadMore: 7 })
  expect(toPage(answer, 4, 10).canLoadMore).toBe(false)
})

test('both timelines are there without a connection, though their start has moved', async () => {
  await signIn(qx)
  const { $qxaMyOverview: overview } = qx
  const read = () =>
    Promise.all([overview.getActionEventsByTimesort(), overview.getActionEventsByCourses([2, 3])])
  const online = await read()
  const time = siteTime(qx)
  // The time has to move on before the connection is cut. Otherwise the second read would send the
  // same `timesortfrom` as the first, and would not show that the cached answers are found by
  // their keys.
  await expect.poll(() => siteTime(qx)).toBeGreaterThan(time)
  await practiceSite.fault({ cut: true })
  expect(await read()).toEqual(online)
})

test('an action that was not open yet is asked for anew', async () => {
  await signIn(qx)
  const { $qxaMyOverview: overview } = qx
  // An hour ahead, so the site first answers that the action cannot be taken.
  const opens = timestamp() + 3600
  const action = { name: 'Attempt quiz now', role: 'student' as const }
  const task = {
    id: 1,
    name: 'Quiz',
    description: '',
    eventtype: 'close',
    courseid: 20,
    cmid: 2003,
  }
  const times = { timestart: opens + 3600, timeduration: 0 }
  await practiceSite.change({
    calendarEvents: [{ ...task, ...times, action: { ...action, opens } }],
  })
  const readAll = async () => {
    const dates = await overview.getActionEventsByTimesort()
    const courses = await overview.getActionEventsByCourses([20])
    // `page` is a page of events here and hides the browser page of the import.
    return [dates, courses[20]].map((page) => page?.events[0].action?.actionable)
  }
  expect(await readAll()).toEqual([false, false])
  await practiceSite.change({ calendarEvents: { 1: { action: { opens: 0 } } } })
  // Nothing is invalidated in between, so both readers have to get past their cached answers by
  // themselves.
  await expect.poll(readAll).toEqual([true, true])
})

test('the dashboard opens on the courses, split by period, and reads no timeline yet', async () => {
  await openSignedIn(qx)
  const titles = texts('.qx-card-title')
  await expect.poll(titles).toContain('Introduction to Biology')
  expect(titles()).toEqual(titles().toSorted())
  await expect.element(page.getByRole('img', { name: '75% complete' })).toBeVisible()
  await page.getByLabelText('Courses to show').selectOptions('Future')
  await expect.poll(titles).toEqual(['The Night Sky'])
  // The names of the three timeline functions share this part, so one check covers the order by
  // dates and that by courses.
  expect(await practiceSite.requests('get_action_events')).toEqual([])

  await button('Course options').click()
  await shownText('Participants').click()
  await waitForState(qx, 'site.participants')
  // The course options must close when one of them leads to another screen.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('before the term begins, the dashboard shows the courses to come', async () => {
  const { courses } = await practiceSite.state()
  // A day ahead, in seconds, which makes each course a future one. The dashboard must then not
  // open on an empty list of courses in progress.
  const later = { startdate: timestamp() + 86_400 }
  await practiceSite.change({
    courses: Object.fromEntries(courses.map(({ id }) => [id, later])),
  })
  await openSignedIn(qx)
  await expect.poll(texts('.qx-card-title')).toContain('Introduction to Biology')
})

test('timelines load more, a refresh keeps their length, and an action opens its activity', async () => {
  // The 23 events are due in 2 to 24 days. By dates a page has 20, so a second one brings the last
  // 3; by courses a page has 10, so two pages show 20 and leave 3 unread.
  const calendarEvents = Array.from({ length: 23 }, (_, index) => ({
    ...{ id: index + 1, name: `Task ${index}`, description: '', eventtype: 'due' },
    ...{ courseid: 20, cmid: 2003, timeduration: 0 },
    timestart: dayjs()
      .add(index + 2, 'days')
      .unix(),
    action: { name: `Do ${index}`, role: 'student' as const },
  }))
  await practiceSite.change({ calendarEvents })
  await openSignedIn(qx)
  await page.getByRole('tab', { name: 'Timeline' }).click()
  await expect.poll(rows).toBe(20)
  await button('Load more').click()
  await expect.poll(rows).toBe(23)
  // Event 23 is on the second page, so its new name shows only if the refresh reads further than
  // the first.
  await practiceSite.change({ calendarEvents: { 23: { name: 'Moved task' } } })
  await button('Refresh').click()
  await expect.element(shownText('Moved task')).toBeInTheDocument()

  await page.getByLabelText('Order of the timeline').selectOptions('Sort by courses')
  await expect.poll(rows).toBe(10)
  await button('Load more').click()
  await expect.poll(rows).toBe(20)
  await practiceSite.change({ calendarEvents: { 1: { name: 'Another task' } } })
  await button('Refresh').click()
  await expect.element(shownText('Another task')).toBeInTheDocument()
  // A refresh that fell back to the first page would leave 10 rows.
  expect(rows()).toBe(20)
  await button('Do 0').click()
  await expect.element(shownText(/Cut the greetings/)).toBeVisible()
})

test("a card's progress follows what the user completes in the course", async () => {
  await openSignedIn(qx)
  const card = page.getByRole('article').filter({ hasText: 'Spanish for Beginners' })
  // Three of four activities are done, so completing the remaining one takes the card from 75% to
  // 100%.
  await expect.element(card.getByRole('img', { name: '75% complete' })).toBeVisible()
  await qx.$qxNavigation.go('site.qx_course-section', { cid: 21 })
  await button(/^Not completed/).click()
  await expect.poll(() => button(/^Completed/).elements()).toHaveLength(4)
  await qx.$qxNavigation.back()
  // Going back is enough; the test does not press the refresh button.
  await expect.element(card.getByRole('img', { name: '100% complete' })).toBeVisible()
})
