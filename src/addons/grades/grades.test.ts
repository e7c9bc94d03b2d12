/*
 * Tests the ways into the grade screens, and what these show, in a browser and against a practice
 * site. Each test has its own services in `qx` and signs in through `start`. Changes and faults
 * that must hold from the beginning are set before that call.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { openSignedIn } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'

let qx: Services

// `void` drops the value of the assignment, because Vitest takes a function returned from
// `beforeEach` for a cleanup.
beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

async function start(username: string, width = 400) {
  await page.viewport(width, 900)
  await openSignedIn(qx, username)
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const row = (name: string) => expect.element(page.getByRole('row', { name }))
const headers = () =>
  page
    .getByRole('columnheader')
    .elements()
    .map(({ textContent }) => textContent.trim())
/**
 * Resolves with false if the app leaves the link to the browser.
 */
const follow = (path: string) => qx.$qxContentLinksHelper.handleLink(practiceSite.url + path)

test("a teacher opens a student's grades from the profile, and one refresh shows a change", async () => {
  await start('teacher')
  await qx.$qxNavigation.go('site.qx_user-profile', { userid: 5, courseid: 2 })
  await button('Grades').click()
  await row('Microscope practical').toHaveTextContent('12.50')
  expect(headers()).toEqual(['Item name', 'Grade'])

  // Keyed by grade item and then by user: item 9001 of user 5, whose profile is open.
  await practiceSite.change({ grades: { 9001: { 5: { grade: 15 } } } })
  await button('Refresh').last().click()
  await row('Microscope practical').toHaveTextContent('15.00')
  // The narrow table has two columns. Widening the page must bring in the others without another
  // refresh.
  await page.viewport(1000, 900)
  await expect.poll(headers).toContain('Contribution to course total')
})

// The numbers are the id of the profile's user and that of the course, where 0 means no course.
test.each([
  ['their own in a course', 3, 2, true],
  ['their own outside a course', 3, 0, false],
  ['that of a fellow student', 5, 2, false],
])('whether a student finds grades on a profile: %s', async (_, id, courseId, expected) => {
  await start('student')
  await qx.$qxUserDelegate.updateProfileHandlers()
  const offers = await qx.$qxUserDelegate.getProfileHandlersFor({ id, fullname: '' }, courseId)
  expect(offers.some(({ key }) => key === 'qxaGrades:viewGrades')).toBe(expected)
})

test('an item name that spells markup stays text, in the table and on its own screen', async () => {
  const name = '<b>Bold</b> practical'
  await practiceSite.change({ manualItems: { 9001: { name } } })
  await start('student')
  await follow('/grade/report/user/index.php?id=2')
  // Looks for the name with its tags spelled out. Had the markup been rendered, the button would
  // be called "Bold practical" and not be found.
  await button(name).click()
  await expect.element(page.getByRole('heading', { name })).toBeVisible()
})

test('the overview shows grades without names when the courses cannot be read', async () => {
  // Only the names come from this function. The grades are read by another one, and so must still
  // appear.
  await practiceSite.fault({ on: 'core_enrol_get_users_courses', status: 500 })
  await start('student')
  await follow('/grade/report/overview/index.php')
  await expect.element(button('44.00')).toBeVisible()
})

test('links are left to the browser without a course, or where the site has another overview', async () => {
  // The overview counts as enabled only if this setting contains `/grade/report/overview/`, so
  // "/portal" turns its link away. The other link is refused for want of a course id.
  await practiceSite.change({ settings: { config: { mygradesurl: '/portal' } } })
  await start('student')
  expect(await follow('/grade/report/user/index.php')).toBe(false)
  expect(await follow('/grade/report/overview/index.php')).toBe(false)
})
