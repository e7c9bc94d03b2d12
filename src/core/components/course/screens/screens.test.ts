/*
 * Drives the course screens in a real browser against a practice site and checks what a user would
 * see: sections and modules, download statuses, completion marks and links into modules. The tests
 * prepare the site with changed data or faults, sign in, open a course and then poll until the
 * screen, or a recorded call, shows the result. They share one application, which is booted before
 * each test and may be booted again within one to stand for a new start. What is put on the site
 * before a screen loads is what that screen meets, so the order of changes, sign-in and navigation
 * matters throughout.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Params } from '@/kernel/navigation/states'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventCompletionModuleViewed,
  qxCoreEventOnline,
  qxCoreEventSiteBack,
} from '@/core/events'
import { timestamp } from '@/core/util/times'
import { openFirstScreen } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'
import {
  historyId,
  mapsId,
  questionsId,
  rewritePage,
  signInForCourses,
  sourcesId,
} from '../testing'

/**
 * Replaced by each start, so the helpers read it when they are called. A service kept in a
 * variable across a restart belongs to the earlier application.
 */
let qx: Services

async function start() {
  qx = bootForTest()
  await openFirstScreen(qx)
}

/**
 * Boots again without forgetting the account. It waits for a state such as "site.mod_page", since
 * a navigation made earlier could be overtaken by the one that the start itself makes.
 */
async function restart() {
  await start()
  await expect.poll(() => qx.$qxNavigation.current?.state.name).toMatch(/^site\./)
}

/**
 * The given parameters are spread last, so they add to the course id and could also replace it.
 */
function openCourse(params: Params = {}) {
  return qx.$qxNavigation.go('site.qx_course', { courseid: historyId, ...params }, { root: true })
}

/**
 * With a string the whole name must match, so 'Download' does not also find "Enable download
 * sections". A regular expression is matched as it stands, whatever "exact" says.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const sectionRow = (name: string) => page.getByRole('listitem').filter({ hasText: name })
const sectionButton = (section: string, name: string) => sectionRow(section).getByLabelText(name)
const openScreens = () => qx.$qxNavigation.visits.map(({ state }) => state.name)

async function switchDownloadModeOn() {
  await button('Info').click()
  await button('Enable download sections').click()
}

/**
 * A downloaded section has nothing labelled left in its row, neither Download nor Refresh. The row
 * must be seen first, because a row that is not there would pass the second check as well.
 */
async function expectDownloaded(section: string) {
  await expect.element(sectionRow(section)).toBeVisible()
  await expect.element(sectionRow(section).getByLabelText(/./)).not.toBeInTheDocument()
}

// Tests begin at the narrow width, where a section opens on a screen of its own. Those that need
// the wide layout set the viewport again.
beforeEach(async () => {
  await page.viewport(400, 800)
  await start()
})

afterEach(async () => {
  // Mocks go first, so that the sites are forgotten with the real services and the real connection
  // state.
  vi.restoreAllMocks()
  await forgetSites(qx)
})

test('a section is downloaded, read offline after a restart, outdated, refreshed and deleted', async () => {
  await signInForCourses(qx)
  await openCourse()
  await switchDownloadModeOn()
  const handler = qx.$qxaModPagePrefetchHandler
  // Bound before the spy takes its place. Looked up inside the mock, the name would lead back to
  // the mock and never end.
  const prefetch = handler.prefetch.bind(handler)
  const gate = Promise.withResolvers<void>()
  vi.spyOn(handler, 'prefetch').mockImplementation(async (at) => {
    // Holds back one module, so that the progress stops one short of its total for as long as the
    // test needs.
    if (at.module.id === mapsId) await gate.promise
    return prefetch(at)
  })
  await sectionButton('Reading sources', 'Download').click()
  // For "3 / 4" this holds, as 3 equals 4 - 1, while "0 / 1" is refused because nothing has been
  // counted yet. Until the text is there, element() throws and the poll tries again.
  const isOneLeft = () => {
    const [count, total] = page
      .getByText(/^\d+ \/ \d+$/)
      .element()
      .textContent.split(' / ')
    return Number(count) > 0 && Number(count) === Number(total) - 1
  }
  await expect.poll(isOneLeft).toBe(true)
  gate.resolve()
  await expectDownloaded('Reading sources')
  // One finished section does not make the course complete, so the row for all sections still
  // offers the download.
  await expect.element(sectionButton('All sections', 'Download')).toBeVisible()

  // The browser reports no connection and the site's PHP addresses fail too, so after the restart
  // the page must come from what was stored.
  const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  await practiceSite.fault({ on: '.php', cut: true })
  await restart()
  await openCourse({ sid: sourcesId })
  await button('How to read an old map').click()
  const picture = page.getByAltText('An old map')
  // An image that is broken or not yet loaded has a natural width of 0, though its element is in
  // the page. A positive width proves that the stored picture was read.
  await expect.poll(() => (picture.element() as HTMLImageElement).naturalWidth).toBeGreaterThan(0)

  isOnline.mockRestore()
  await practiceSite.clearFaults()
  // Edits the page on the site after the download, which makes the stored copy outdated.
  await rewritePage(mapsId, '<p>North is not always at the top.</p>')
  await restart()
  // Without this, an earlier answer could serve and the edit might go unnoticed.
  await qx.$qxCoursePrefetchDelegate.invalidateCourseUpdates(historyId)
  const checks = async () => (await practiceSite.requests('core_course_check_updates')).length
  // Counted just before the course opens. One more afterwards means that a single request covered
  // the whole course, not one per section or module.
  const before = await checks()
  // Set directly instead of through the menu, so that the mode is already on when the screen
  // opens.
  qx.$qxCourseHelper.setDownloadSectionsEnabled(true)
  await openCourse()
  await expect.element(sectionButton('Reading sources', 'Refresh')).toBeVisible()
  expect(await checks()).toBe(before + 1)

  // Waits for the next second, so that the new download begins after the edit.
  await expect.poll(timestamp).toBeGreaterThan(timestamp())
  await sectionButton('Reading sources', 'Refresh').click()
  await expectDownloaded('Reading sources')
  await button('Reading sources').click()
  await button('How to read an old map').click()
  await expect.element(page.getByText('North is not always at the top.')).toBeVisible()

  await button('Info').click()
  // The button is found by its size, a text that ends in " KB", as the exact number does not
  // matter here.
  await button(/ KB$/).click()
  await button('Delete').click()
  // Two steps lead from the module over its section to the list of sections.
  await qx.$qxNavigation.back(2)
  await expect.element(sectionButton('Reading sources', 'Download')).toBeVisible()
})

test('a download that has lost the connection goes on by itself, wherever the user is', async () => {
  const read = 'mod_page_get_pages_by_courses'
  await signInForCourses(qx)
  await openCourse()
  await switchDownloadModeOn()
  await expect.element(sectionButton('Reading sources', 'Download')).toBeEnabled()
  await practiceSite.fault({ on: read, hold: true, cut: true })
  vi.spyOn(qx.$qxUtil, 'confirmDownloadSize').mockResolvedValue()
  await sectionButton('Reading sources', 'Download').click()
  // The download must have reached this request before the connection goes, or there would be
  // nothing to interrupt.
  await expect.poll(() => practiceSite.requests(read)).not.toHaveLength(0)

  // Reported before the faults are cleared. The other way round, the download could carry on
  // online and finish without ever being interrupted.
  const connection = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  await practiceSite.clearFaults()
  await button('OK').click()
  // Leaves the course, so that what resumes the download cannot depend on its screen being open.
  await qx.$qxNavigation.go('site.myoverview', {}, { root: true })
  connection.mockReturnValue(true)
  // Changing the mocked property makes the browser send no event, so the return of the connection
  // is announced by hand.
  qx.$qxEvents.trigger(qxCoreEventOnline)
  const siteId = String(qx.$qxSite.getId())
  // Asks the file pool itself, as no course screen is there to show the status.
  const readStatus = () => qx.$qxFilepool.getPackageCurrentStatus(siteId, 'qxaModPage', mapsId)
  await expect.poll(readStatus).toBe('downloaded')
})

test.each([
  ['qxaModPage', mapsId],
  ['qxaModResource', 103],
])(
  'a download of %s that ended with the application goes on with its next start',
  async (...owner) => {
    const siteId = (await signInForCourses(qx)).getId()
    // Stores the status with no download behind it, which is the state that an application closed
    // halfway leaves. Reaching 'downloaded' then takes real work after the restart.
    await qx.$qxFilepool.storePackageStatus(siteId, ...owner, 'downloading')
    await restart()
    const readStatus = () => qx.$qxFilepool.getPackageCurrentStatus(siteId, ...owner)
    await expect.poll(readStatus).toBe('downloaded')
  },
)

test('downloading all sections finishes the others when one fails, and says which and why', async () => {
  await signInForCourses(qx)
  // The name is written as it stands in the address, with the spaces encoded. One failing picture
  // is enough to fail its module and with it the section.
  await practiceSite.fault({ on: 'old%20map.jpg', status: 503 })
  await openCourse()
  await switchDownloadModeOn()
  const confirm = vi.spyOn(qx.$qxUtil, 'confirmDownloadSize').mockResolvedValue()
  await sectionButton('All sections', 'Download').click()
  await expect.element(page.getByText('Error downloading section.')).toBeVisible()
  const reason = 'How to read an old map: Error downloading file.'
  await expect.element(page.getByText(reason)).toBeVisible()
  await button('OK').click()
  await expectDownloaded('Revolution')
  // The failed section can be tried again, and the size was confirmed once for all sections
  // together.
  await expect.element(sectionButton('Reading sources', 'Download')).toBeEnabled()
  expect(confirm).toHaveBeenCalledOnce()

  await qx.$qxSitesManager.logout()
  expect(qx.$qxCourseHelper.isDownloadSectionsEnabled()).toBe(false)
})

test('what a download leaves out on purpose is told, and is no error', async () => {
  await practiceSite.change({ quizzes: { 2: { settings: { timelimit: 600 } } } })
  await signInForCourses(qx)
  await openCourse()
  await switchDownloadModeOn()
  vi.spyOn(qx.$qxUtil, 'confirmDownloadSize').mockResolvedValue()
  await sectionButton('All sections', 'Download').click()
  await expect.element(page.getByText(/^Dates and names: Downloading a timed quiz/)).toBeVisible()
  // Reads the text at once, which is sound because the line before has waited for the message.
  expect(page.getByRole('alertdialog').element().textContent).not.toMatch(/error/i)
})

test.each([400, 1200])(
  'at %i px a link opens its module once, also behind an empty section',
  async (width) => {
    await page.viewport(width, 800)
    const { courses } = await practiceSite.state()
    const { sections } = courses.find(({ id }) => id === historyId)!
    // The empty section goes in front of the existing ones, so the module's section is no longer
    // where it was in the list.
    await practiceSite.change({
      courses: { [historyId]: { sections: [{ id: 19, name: 'Empty', summary: '' }, ...sections] } },
      // Viewing is not enough to complete it, so every view reloads the section.
      modules: { [mapsId]: { completesOnView: false } },
    })
    await signInForCourses(qx)
    // Counts how often a section's rows are built: once on opening and once on the reload that
    // follows the view. Waiting for the second shows that the reload did not open the module
    // again.
    const addRows = vi.spyOn(qx.$qxCourseHelper, 'addContentHandlerControllerForSectionModules')
    const go = vi.spyOn(qx.$qxNavigation, 'go')
    await qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/page/view.php?id=${mapsId}`)
    await expect.element(page.getByText(/^Begin at the edges/)).toBeVisible()
    await expect.poll(() => addRows.mock.calls.length).toBe(2)
    expect(go.mock.calls.filter(([state]) => state === 'site.mod_page')).toHaveLength(1)

    await qx.$qxNavigation.back()
    await expect.element(button('Quoting and footnotes')).toBeVisible()
    // The narrow layout needs one more step back to reach the list, while the wide one keeps it
    // beside the section.
    if (width === 400) await qx.$qxNavigation.back()
    await button('Revolution').click()
    await expect.element(button('A letter from Paris')).toBeVisible()
    if (width === 400) await qx.$qxNavigation.back()
    await button('Reading sources').click()
    await expect.element(button('Quoting and footnotes')).toBeVisible()
    // The link has been used up: choosing other sections and returning to the first must not open
    // the module again.
    expect(go.mock.calls.filter(([state]) => state === 'site.mod_page')).toHaveLength(1)
  },
)

// The section number comes both as text and as a number. The 0 matters because it is falsy and
// must still select the first section, not count as absent.
test.each([
  [1200, {}, 'General'],
  [1200, { sid: -1 }, 'All sections'],
  [1200, { sectionnumber: '1' }, 'Revolution'],
  [400, { sectionnumber: 0 }, 'General'],
  [400, { sectionnumber: 9 }, 'Europe after 1789'],
])('at %i px %j opens "%s"', async (width, params, name) => {
  await page.viewport(width, 800)
  await signInForCourses(qx)
  await openCourse(params)
  await expect
    .element(page.getByRole('heading', { name, level: width > 400 ? 2 : 1 }))
    .toBeVisible()
})

test('completion is marked by hand, and by viewing', async () => {
  await signInForCourses(qx)
  await openCourse({ sid: -1 })
  await page.getByAltText(/^Not completed: A letter from Paris/).click()
  await expect.element(page.getByAltText(/^Completed: A letter from Paris/)).toBeVisible()
  await button('Five questions for any source').click()
  await expect.element(page.getByText(/^A source was not written for you/)).toBeVisible()
  await qx.$qxNavigation.back()
  await expect.element(page.getByAltText('Completed: Five questions for any source')).toBeVisible()
  // Only one view is logged, as the marks came with reloads in the background.
  expect(await practiceSite.requests('core_course_view_course')).toHaveLength(1)
})

test('an add-on that knows of a completion has the course load again', async () => {
  await signInForCourses(qx)
  await openCourse({ sid: -1 })
  await expect.element(page.getByAltText(/^Not completed: Five questions/)).toBeVisible()
  await practiceSite.change({ modules: { [questionsId]: { completed: { 3: timestamp() } } } })
  // Comes before the event, since the course would otherwise load again from the sections it
  // already has.
  await qx.$qxCourse.invalidateSections(historyId)
  qx.$qxEvents.trigger(qxCoreEventCompletionModuleViewed, historyId)
  await expect.element(page.getByAltText(/^Completed: Five questions/)).toBeVisible()
})

test.each([{ status: 503 }, { hold: true }])(
  'completion marks that meet %j come later',
  async (fault) => {
    await signInForCourses(qx)
    await practiceSite.fault({ on: 'get_activities_completion_status', ...fault })
    await openCourse({ sid: -1 })
    // The modules appear although the marks have failed or are still held. This also gives the
    // next check its meaning, as an empty screen would have no mark either.
    await expect.element(button('Five questions for any source')).toBeVisible()
    const mark = page.getByAltText(/^Not completed: A letter from Paris/)
    await expect.element(mark).not.toBeInTheDocument()
    await practiceSite.clearFaults()
    qx.$qxEvents.trigger(qxCoreEventSiteBack, qx.$qxSite.getId()!)
    await expect.element(mark).toBeVisible()
  },
)

test('a restricted module shows why, and opens neither by tap nor by link', async () => {
  await practiceSite.change({
    modules: { [mapsId]: { availabilityinfo: 'Not before <b>May</b>' } },
  })
  await signInForCourses(qx)
  const go = vi.spyOn(qx.$qxNavigation, 'go')
  await qx.$qxCourseHelper.navigateToModule(mapsId, undefined, historyId)
  await page.getByText('Not before May').click()
  // The module is still listed with its reason, but not as a button.
  await expect.element(button('How to read an old map')).not.toBeInTheDocument()
  expect(go.mock.calls.map(([state]) => state)).not.toContain('site.mod_page')
  expect(openScreens().at(-1)).toBe('site.qx_course-section')
})

test('marking words of a description does not open the module, a tap on them does', async () => {
  await practiceSite.change({
    modules: { [mapsId]: { intro: 'Bring two pencils', showsIntro: true } },
  })
  await signInForCourses(qx)
  await openCourse({ sid: sourcesId })
  const words = page.getByText('Bring two pencils')
  await expect.element(words).toBeVisible()
  const go = vi.spyOn(qx.$qxNavigation, 'go')
  getSelection()?.selectAllChildren(words.element())
  // A dispatched click leaves the selection as it is, whereas a real one would clear it and hide
  // the case under test.
  words.element().dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(go).not.toHaveBeenCalled()
  getSelection()?.removeAllRanges()
  words.element().dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(go).toHaveBeenCalledWith('site.mod_page', expect.anything())
})

test('a module that opens can be tapped by whoever waits for it', async () => {
  const restrict = (availabilityinfo: string) =>
    practiceSite.change({ modules: { [mapsId]: { availabilityinfo } } })
  await restrict('Not before May')
  await signInForCourses(qx)
  await openCourse({ sid: sourcesId })
  // Waits until the restriction has been shown. Lifted sooner, it might never have reached the
  // screen, and the button would prove nothing.
  await expect.element(page.getByText('Not before May')).toBeVisible()
  await restrict('')
  // The test window may lack focus, so both the state and the event of a returning user are
  // supplied.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  window.dispatchEvent(new Event('focus'))
  await expect.element(button('How to read an old map')).toBeVisible()
})

test('what was done on the site in an unsupported activity shows on the way back', async () => {
  const poster = {
    id: 900,
    instance: 900,
    course: historyId,
    section: sourcesId,
    modname: 'poster',
  }
  await practiceSite.change({ modules: { 900: { ...poster, name: 'New poster' } } })
  await signInForCourses(qx)
  await openCourse({ sid: sourcesId })
  vi.spyOn(qx.$qxUtil, 'openInBrowser').mockReturnValue()
  await button('Open in browser').click()
  // Gives just the new name, as the rest of the module was set above.
  await practiceSite.change({ modules: { 900: { name: 'Finished poster' } } })
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  window.dispatchEvent(new Event('focus'))
  await expect.element(button('Finished poster')).toBeVisible()
})

test('a link opens its module in another account', async () => {
  const student = await signInForCourses(qx)
  await qx.$qxSitesManager.logout()
  await signInForCourses(qx, 'teacher')
  await qx.$qxCourseHelper.navigateToModule(mapsId, student.getId())
  await expect.element(page.getByText(/^Begin at the edges/)).toBeVisible()
  expect(qx.$qxSite.getId()).toBe(student.getId())
})

test('a link opens a module that a teacher has just added', async () => {
  await signInForCourses(qx)
  // Loads the sections before the module exists, so the link meets a course whose known contents
  // lack it.
  await qx.$qxCourse.getSections(historyId, false, true)
  const poster = { course: historyId, section: sourcesId, modname: 'poster', name: 'New poster' }
  await practiceSite.change({ modules: { 900: { id: 900, instance: 900, ...poster } } })
  await qx.$qxCourseHelper.navigateToModule(900, undefined, historyId)
  await expect.element(page.getByRole('heading', { name: 'New poster' })).toBeVisible()
})

test('a link opens its module while the login is still being stored', async () => {
  const student = await signInForCourses(qx)
  await qx.$qxSitesManager.logout()
  // A plain start, as restart would wait for a site's screen, and after the logout the list of
  // sites opens instead.
  await start()
  await expect.poll(() => qx.$qxNavigation.current?.name).toBe('qx_login.sites')
  // Holds up both calls, as each ends with an event that updates the module handlers.
  vi.spyOn(qx.$qxSitesManager, 'login').mockReturnValue(new Promise(() => {}))
  vi.spyOn(qx.$qxSitesManager, 'updateSiteInfo').mockReturnValue(new Promise(() => {}))
  await qx.$qxCourseHelper.navigateToModule(mapsId, student.getId())
  await expect.element(page.getByText(/^Begin at the edges/)).toBeVisible()
})

test('the list has scrolled to the module that a link opened', async () => {
  // Sixty modules, 900 to 959, make the section far longer than the 800 pixels of the viewport.
  // Number 950 is the 51st and lies out of view unless the list scrolls.
  const readings = Array.from({ length: 60 }, (_, index) => 900 + index).map((id) => [
    id,
    {
      id,
      course: historyId,
      section: sourcesId,
      modname: 'poster',
      instance: id,
      name: `No. ${id}`,
    },
  ])
  await practiceSite.change({ modules: Object.fromEntries(readings) })
  await signInForCourses(qx)
  await qx.$qxCourseHelper.navigateToModule(950)
  await expect.element(page.getByText(/installed a plugin that is not yet supported/)).toBeVisible()
  await qx.$qxNavigation.back()
  // Being visible would not be enough, since that also holds for a button further down the list.
  await expect.element(button('No. 950')).toBeInViewport()
})
