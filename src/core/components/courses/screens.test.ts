/*
 * Drives the course screens in a real browser against a practice site, from searching and
 * filtering to enrolling and following links. Each test boots its own services, signs in and acts
 * through visible labels or links. Faults make the site refuse, fail or hold chosen requests,
 * which lets a test look at the app while an answer is missing. Checks that something is absent
 * mostly come after a wait for something that is present, as they could otherwise pass before the
 * screen has loaded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, scrollToEnd, shownText, waitForState } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'
import { qxCoursesEventCourseOptionsInvalidated, qxCoursesEventMyCoursesUpdated } from './constants'

let qx: Services

beforeEach(async () => {
  await page.viewport(400, 800)
  qx = bootForTest()
})
afterEach(() => forgetSites(qx))

const wrongKey = 'Incorrect enrolment key, please try again'
/**
 * Returns a function rather than a number, so that expect.poll can count anew on each try.
 */
const count = (selector: string) => () => document.querySelectorAll(selector).length
const follow = (path: string) => qx.$qxContentLinksHelper.handleLink(practiceSite.url + path)
/**
 * Several open dialogs can have a button of the same name; the last match is taken as the top one.
 */
const answerTopDialog = (name: string) => button(name).last().click()

async function search(text: string) {
  await page.getByRole('searchbox', { name: 'Search', exact: true }).fill(text)
  await userEvent.keyboard('{Enter}')
}

test('search results come a page at a time, and a failed page can be loaded again', async () => {
  await openSignedIn(qx, 'site.qx_searchcourses')
  const rows = count('.qx-course-list-item')
  // A real click would scroll to the button first, which loads the page and removes the button.
  const loadMore = () => (button('Load more').element() as HTMLElement).click()
  // This search finds 23 courses, so the first page brings 20 rows and the second the other 3,
  // after which the button goes away.
  await search('evening class')
  await expect.element(shownText('Total courses: 23')).toBeVisible()
  await expect.poll(rows).toBe(20)
  loadMore()
  await expect.poll(rows).toBe(23)
  await expect.element(button('Load more')).not.toBeInTheDocument()

  // The drop from 23 rows to 20 shows that the new results have replaced the old ones.
  await search('evening')
  await expect.poll(rows).toBe(20)
  // Set only after the first page has arrived, so that it is the second page that fails.
  await practiceSite.fault({ on: 'search_courses', refuse: { errorcode: 'x', message: 'Busy' } })
  const asked = (await practiceSite.requests('search_courses')).length
  // Scrolling loads the next page by itself. A failure then stays silent, while the same failure
  // after a click on the button is shown.
  await scrollToEnd()
  await expect.poll(() => practiceSite.requests('search_courses')).toHaveLength(asked + 1)
  // Waits until the failed request is over; before that, the missing message would prove nothing.
  await expect.element(button('Load more')).not.toHaveAttribute('aria-disabled')
  await expect.element(shownText('Busy')).not.toBeInTheDocument()
  loadMore()
  await expect.element(shownText('Busy')).toBeVisible()
  expect(rows()).toBe(20)
  expect(count('.qx-load-more')()).toBe(1)
})

test('categories lead to a course that a guest may enter', async () => {
  await openSignedIn(qx, 'site.qx_coursescategories')
  await shownText('Open to everybody').click()
  await expect.element(shownText('Evening classes')).toBeVisible()
  await expect.element(page.getByLabelText(/allows guest users/)).toBeVisible()
  await shownText('How to Study Well').click()
  await expect.element(button('Enrol me')).toBeVisible()
  await expect.element(shownText('Grades')).not.toBeInTheDocument()
  await shownText('Contents').click()
  await waitForState(qx, 'site.qx_course')
})

test('a closed course can be looked at, but not entered', async () => {
  await openSignedIn(qx, 'site.qx_availablecourses')
  await expect.element(shownText('Introduction to Biology')).toBeVisible()
  await expect.element(shownText('Oakfield College')).not.toBeInTheDocument()
  await shownText('Birdsong for Beginners').click()
  await expect.element(shownText('You can not enrol yourself in this course.')).toBeVisible()
  await expect.element(shownText('Contents')).not.toBeInTheDocument()
})

// With the enrolment list failing, the preview cannot tell whether the user is enrolled. The
// course itself can still be read, so its contents are offered and the refusal must not appear.
test('a course is not called closed while the site does not tell who is enrolled', async () => {
  await practiceSite.fault({ on: 'core_enrol_get_users_courses', status: 503 })
  await openSignedIn(qx, 'site.qx_searchcourses')
  const course = { id: 2, fullname: 'Introduction to Biology' }
  await qx.$qxNavigation.go('site.qx_viewresult', { course })
  const refusal = shownText('You can not enrol yourself in this course.')
  await expect.element(shownText('Contents')).toBeVisible()
  await expect.element(refusal).not.toBeInTheDocument()
})

test('enrolling asks for the key until it is right, and the course joins the list with its filter', async () => {
  await openSignedIn(qx, 'site.qx_courses')
  await button('Search courses').click()
  await search('statistics')
  await shownText('Statistics with Real Data').click()
  await button('Enrol me').click()
  await answerTopDialog('OK')
  const hearsInOtherWindow = vi.fn()
  // Stands for a second window of the app, which has to hear of an enrolment made in the first.
  const { $qxEvents: eventsElsewhere } = bootForTest({ isSecondWindow: true })
  eventsElsewhere.on(qxCoursesEventMyCoursesUpdated, hearsInOtherWindow)
  const key = page.getByPlaceholder('Enrolment key')
  await key.fill('guess')
  await userEvent.keyboard('{Enter}')
  await expect.element(shownText(wrongKey)).toBeVisible()
  // Types without clicking or clearing, so the field must still have the focus and the wrong key
  // must not get in the way.
  await userEvent.keyboard('data{Enter}')
  await expect.element(shownText('Contents')).toBeVisible()
  await expect.element(button('Enrol me')).not.toBeInTheDocument()
  await expect.poll(() => hearsInOtherWindow).toHaveBeenCalledWith(qx.$qxSite.getId())

  // Two steps back, past the preview and the search, lead to the course list.
  await qx.$qxNavigation.back(2)
  await expect.element(button('Statistics with Real Data')).toBeVisible()
  // The closed screens are still there while they animate out.
  await expect.poll(() => button('Refresh').elements()).toHaveLength(1)

  const filter = page.getByPlaceholder('Filter my courses')
  const onInvalidated = vi.fn()
  qx.$qxEvents.on(qxCoursesEventCourseOptionsInvalidated, onInvalidated)
  // Holds the answer so that the refresh stays under way while the filter is typed, until
  // clearFaults lets it finish.
  await practiceSite.fault({ on: 'get_users_courses', hold: true })
  await button('Refresh').click()
  // Only a filter that is typed during the read is kept.
  await expect.poll(() => onInvalidated).toHaveBeenCalled()
  // On-screen keyboards add a space when they complete a word.
  await filter.fill('REAL DATA ')
  await practiceSite.clearFaults()
  await expect.element(button('Refresh')).not.toHaveAttribute('aria-disabled', 'true')
  await expect.element(filter).toHaveValue('REAL DATA ')
  // The filter matches "Statistics with Real Data" in spite of its capitals and the trailing
  // space.
  await expect.poll(count('.qx-course-list-progress')).toBe(1)
  // "statistical" is not part of "statistics with real data", so no course is left.
  await filter.fill('STATISTICAL')
  await expect.element(shownText('There were no results from your search')).toBeVisible()
})

test('links open course lists, a course and a section', async () => {
  await openSignedIn(qx, 'site.qx_searchcourses')
  // Course 1 leads to the front page because the course link handler leaves the site home to
  // another handler. Empty params accept whatever the state carries.
  for (const [path, state, params] of [
    ['/course/index.php?categoryid=3', 'site.qx_coursescategories', { categoryid: 3 }],
    ['/course/', 'site.qx_availablecourses', {}],
    ['/course/view.php?id=1', 'site.frontpage', {}],
    ['/my/', 'site.qx_courses', {}],
  ] as const) {
    await follow(path)
    await waitForState(qx, state)
    expect(qx.$qxNavigation.current?.params).toMatchObject(params)
  }
  // An id of 0 fits the URL pattern but is turned down by isEnabled, so no handler takes the link.
  expect(await follow('/course/view.php?id=0')).toBe(false)

  await follow('/course/view.php?id=2&sectionid=12')
  await expect.element(shownText('From gene to protein')).toBeVisible()
  // Same course, other section: the changed text shows that zeros in the link are followed too.
  await follow('/course/view.php?id=2&section=0&sectionid=0')
  await expect.element(shownText('Course handbook')).toBeVisible()
})

test('a link without an open account goes by what the site of its own account offers', async () => {
  await openSignedIn(qx, 'site.qx_searchcourses')
  // Leaves no current account, so the category screen can only be chosen by asking the site that
  // the link belongs to.
  await qx.$qxLoginHelper.logoutToSites()
  await follow('/course/index.php?categoryid=3')
  await waitForState(qx, 'site.qx_coursescategories')
})

test.each([
  ['/course/view.php?id=2', 'get_users_courses'],
  ['/mod/forum/view.php?id=212', 'get_course_module'],
])('%s that a user has followed before leaving takes the next one nowhere', async (path, asked) => {
  await openSignedIn(qx, 'site.qx_searchcourses')
  await practiceSite.fault({ on: asked, hold: true })
  await follow(path)
  // The request has to be on its way before the logout, or there would be no old link left to
  // interfere.
  await vi.waitFor(async () => expect(await practiceSite.requests(asked)).toHaveLength(1))
  await qx.$qxSitesManager.logout()
  const next = await signIn(qx, 'teacher')
  // Spying starts after the second sign-in, whose own navigation would otherwise count.
  const go = vi.spyOn(qx.$qxNavigation, 'go')
  await practiceSite.clearFaults()
  await vi.waitFor(() => expect(qx.$qxOverlays.loading.value).toBeUndefined())
  // One more awaited call gives a late navigation time to happen before the check that there was
  // none.
  await qx.$qxSitesManager.updateSiteInfo(next.getId())
  expect(go).not.toHaveBeenCalled()
})

// Unlike the button in the preview, the link brings no confirmation to answer: the key prompt
// comes first.
test('an enrolment link asks only for the key, then opens the course', async () => {
  await openSignedIn(qx, 'site.qx_searchcourses')
  await follow('/enrol/index.php?id=4')
  await page.getByPlaceholder('Enrolment key').fill('guess')
  await userEvent.keyboard('{Enter}')
  await expect.element(shownText(wrongKey)).toBeVisible()
  await page.getByPlaceholder('Enrolment key').fill('data')
  await userEvent.keyboard('{Enter}')
  await waitForState(qx, 'site.qx_course')
  await expect(qx.$qxCourses.getUserCourse(4)).resolves.toBeTruthy()
})

test('an enrolment link says when the site does not enrol the user', async () => {
  await openSignedIn(qx, 'site.qx_searchcourses')
  // The request itself succeeds and only the body refuses, so the app has to look at status to
  // notice.
  const body = { status: false, warnings: [{ warningcode: '1', message: 'No seats left' }] }
  await practiceSite.fault({ on: 'enrol_self_enrol_user', status: 200, body })
  await follow('/enrol/index.php?id=5')
  await expect.element(shownText('An error occurred while self enroling.')).toBeVisible()
})

test('declining to enrol opens a course for guests; a closed one is offered in the browser', async () => {
  await openSignedIn(qx, 'site.qx_searchcourses')
  await follow('/course/view.php?id=5')
  await answerTopDialog('Cancel')
  await waitForState(qx, 'site.qx_course')
  // Cancelling must not have sent an enrolment; the course opens through its guest access.
  expect(await practiceSite.requests('enrol_self_enrol_user')).toEqual([])

  // Replaced by an empty function so that the test does not really open a page.
  const openInBrowser = vi.spyOn(qx.$qxUtil, 'openInBrowser').mockImplementation(() => {})
  await follow('/course/view.php?id=32')
  await expect.element(shownText(/You are not enrolled in this course/)).toBeVisible()
  await answerTopDialog('OK')
  await vi.waitFor(() => expect(openInBrowser).toHaveBeenCalledOnce())
})
