/*
 * Plays lessons through the real screens in a browser, against a practice site whose settings and
 * faults the tests control. The scenarios use the gene lesson, which is lesson 1, and the timed
 * lesson, which is lesson 2 and asks students for a password. They click by visible names and then
 * compare what is shown with what the site has received or stored. Connection, clock and faults
 * change between the clicks, so the order of these steps is usually the very thing under test.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { qxCoreDontShowError, qxCoreOutdated } from '@/core/constants'
import { setUpActivityTests } from '@/testing/activity'
import { fillDisk } from '@/testing/full-disk'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { downloadLesson, geneLesson, retakesOnSite, timedLesson } from './testing'

const app = setUpActivityTests()

const see = (text: string | RegExp) => expect.element(shownText(text)).toBeVisible()
const field = (label: string) => page.getByLabelText(label, { exact: true }).visible()

/**
 * Clicks one after the other, so a later name may belong to a button that appears only after the
 * earlier click.
 */
async function click(...names: string[]) {
  for (const name of names) await button(name).click()
}

/**
 * Stores the password first, so that no form comes up. It returns once the countdown is visible,
 * so a following `passTime` meets a clock that is already running.
 */
async function startTimedLesson() {
  await app.qx.$qxaModLesson.storePassword(2, 'lens&light')
  await app.openActivity(timedLesson.moduleId)
  await click('Start lesson', 'I am ready')
  await expect.element(page.getByRole('timer')).toBeVisible()
}

test('a download asks for the password, which is then stored encrypted and opens the lesson', async () => {
  // Not awaited yet: the download itself waits for the password, so awaiting it here would block
  // the test before the form is filled.
  const download = downloadLesson(app.qx, timedLesson.moduleId)
  await field('Lesson password').fill('lens&light')
  await click('Continue')
  await download
  const database = await app.qx.$qxSitesManager.getSiteDb()
  const stored = await database.getAll('qxa_mod_lesson_password')
  expect(stored).toHaveLength(1)
  // A part of the password is enough to search for: finding it would mean that the stored record
  // is readable.
  expect(JSON.stringify(stored)).not.toContain('light')
  await app.openActivity(timedLesson.moduleId)
  await see('Start lesson')
})

test('whoever downloads a lesson with a wrong password is told so, once', async () => {
  const download = downloadLesson(app.qx, timedLesson.moduleId)
  // Attached before the form is answered, so that the rejection is already handled when it comes.
  // Vitest would report an unhandled one as an error of the run.
  const outcome = expect(download).rejects.toBe(qxCoreDontShowError)
  await field('Lesson password').fill('lens')
  await click('Continue')
  await see('That password is not right. Please try again.')
  await click('OK')
  await outcome
})

test('a password opens the lesson although the disk has no room for it', async () => {
  fillDisk()
  await app.openActivity(timedLesson.moduleId)
  await field('Lesson password').fill('lens&light')
  await click('Continue')
  await see('Start lesson')
})

test('the next user is not asked for the password that a download of the former one needs', async () => {
  const asked = 'mod_lesson_get_lesson_access_information'
  await practiceSite.fault({ on: asked, hold: true })
  const download = downloadLesson(app.qx, timedLesson.moduleId)
  const outcome = expect(download).rejects.toBe(qxCoreDontShowError)
  // The user changes only after the held request has reached the site, so the switch falls into
  // the middle of the download.
  await expect.poll(() => practiceSite.requests(asked)).not.toHaveLength(0)
  await signIn(app.qx, 'teacher')
  await practiceSite.clearFaults()
  await outcome
})

test('a wrong password keeps the form, and a link supplies the right one', async () => {
  await app.openActivity(timedLesson.moduleId)
  await field('Lesson password').fill('lens')
  await click('Continue')
  await see('That password is not right. Please try again.')
  await click('OK')
  await expect.element(field('Lesson password')).toHaveValue('')
  // The `%26` stands for the "&" of the password, which would otherwise begin another parameter.
  // The fragment after it must not become part of the password.
  await app.qx.$qxContentLinksHelper.handleLink(
    `${practiceSite.url}/mod/lesson/view.php?id=186&userpassword=lens%26light#top`,
  )
  await see('Start lesson')
})

test('the countdown ends the retake as out of time', async () => {
  await startTimedLesson()
  app.passTime(400)
  await see('The time ran out before you answered a question.')
})

test('whoever is still answering when the time is up is told that this does not count', async () => {
  await startTimedLesson()
  // Chosen but not submitted, which is what sets this message apart from the one in the test
  // before.
  await field('True').click()
  app.passTime(400)
  await see('Your last answer was not submitted in time, so it does not count.')
})

test('an essay that was not submitted when the time is up is given back to its writer', async () => {
  // A limit of 300 seconds puts a clock on the otherwise untimed lesson, and the 400 that pass
  // below exceed it.
  await practiceSite.change({ lessons: { 1: { settings: { timelimit: 300 } } } })
  const params = { courseid: 2, lessonid: geneLesson.lessonid, pageid: 114 }
  await app.qx.$qxNavigation.go('site.mod_lesson-player', params)
  await field('Your answer').fill('To keep a < b safe.')
  app.passTime(400)
  // The text has to come back unchanged, including its "<".
  await see(/does not count\. “To keep a < b safe\.”/)
})

test('a retake goes on when a teacher has given more time during it', async () => {
  await startTimedLesson()
  await practiceSite.change({ lessons: { 2: { settings: { timelimit: 3000 } } } })
  app.passTime(400)
  // Of the new 3000 seconds 400 have passed, which leaves 2600, or 00:43:20, less the time that
  // the test itself takes. The pattern leaves room for that.
  await expect.element(page.getByRole('timer')).toHaveTextContent(/00:4\d:\d\d/)
})

test('a retake whose time runs out without a connection is finished once there is one', async () => {
  await practiceSite.change({ lessons: { 2: { settings: { allowofflineattempts: false } } } })
  await startTimedLesson()
  app.goOffline()
  app.passTime(400)
  await click('OK')
  app.goOnline()
  await see('The time ran out before you answered a question.')
  // Just one retake: the connection finished the one that had run out and began no other.
  expect(await retakesOnSite(2)).toHaveLength(1)
})

/**
 * Expects the first question on screen and leaves the report there. Both answers together give 5
 * out of 10, which callers look for again after a review.
 */
async function answerToTheEnd() {
  await field('True').click()
  await click('Submit', 'Continue')
  await field('Your answer').fill('40')
  await click('Submit', 'Continue')
  await see('Your grade is 5 out of 10.')
}

test('finishing in time stops the countdown, and the retake can be reviewed', async () => {
  await startTimedLesson()
  await answerToTheEnd()
  // This looks at the document once, without waiting, which is enough because the report is
  // already on screen.
  expect(document.querySelector('.qx-timer')).toBeNull()
  await click('Review lesson')
  await expect.element(field('True')).toBeChecked()
  await click('Next page', 'Finish')
  await see('Your grade is 5 out of 10.')
  expect(await retakesOnSite(2)).toHaveLength(1)
})

test('a retake left offline continues where it was, and is sent on return once online', async () => {
  await app.openActivity(geneLesson.moduleId)
  await click('Start lesson', 'Begin')
  await field('In the nucleus').click()
  app.goOffline()
  await click('Submit', 'Continue')
  await field('Adenine').click()
  await button('Back').last().click()
  await see(/All changes will be lost/)
  // The question may have either dialog role. Its last button is the one that confirms leaving.
  await page
    .getByRole('dialog')
    .or(page.getByRole('alertdialog'))
    .getByRole('button')
    .last()
    .click()
  await see('This Lesson has offline data to be synchronized.')
  await click('Continue')
  await see('Which of these bases occur in RNA?')
  app.goOnline()
  await button('Back').last().click()
  await waitForState(app.qx, 'site.mod_lesson')
  // Only one attempt arrives, since "Adenine" was chosen but never submitted. The check polls
  // because sending may go on after the index is shown.
  await expect.poll(async () => (await retakesOnSite(1))[0].attempts).toHaveLength(1)
})

test('answers to a retake arrive although a teacher has deleted an earlier one meanwhile', async () => {
  const { $qxaModLesson: lessons } = app.qx
  // Begins and ends retake 0, so the answer given offline further down belongs to retake 1.
  await lessons.launchRetake(1, undefined, {})
  await lessons.finishRetakeOnline(1, false, {})
  await app.openActivity(geneLesson.moduleId)
  await click('Start lesson', 'Begin')
  await field('In the nucleus').click()
  app.goOffline()
  await click('Submit')
  await expect.element(button('Continue')).toBeVisible()
  // The site now has no retake at all, while the device still holds an answer for number 1.
  await practiceSite.change({ lessons: { 1: { retakes: [] } } })
  app.goOnline()
  const result = await app.qx.$qxaModLessonSync.sync({ instance: 1 }, { ignoreBlock: true })
  expect(result.warnings).toEqual([])
  // The array has to match in length too, so this means exactly one retake with exactly one
  // attempt.
  expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{}] }])
})

test.each([true, false])(
  '"Continue" while the end of the retake is being sent only waits for that (retakes allowed: %s)',
  async (retake) => {
    await practiceSite.change({ lessons: { 1: { settings: { retake } } } })
    await downloadLesson(app.qx, geneLesson.moduleId)
    app.goOffline()
    const { $qxaModLessonOffline: offline, $qxaModLessonSync: sync } = app.qx
    await offline.finishRetake({ lessonid: 1, courseid: 2, retake: 0 }, {})
    await app.openActivity(geneLesson.moduleId)
    await see('This Lesson has offline data to be synchronized.')
    app.goOnline()
    await practiceSite.fault({ on: 'mod_lesson_finish_attempt', hold: true, times: 1 })
    // Kept as a promise, because the site holds the request until the faults are cleared. Awaiting
    // it here would never get to the click on "Continue".
    const sending = sync.sync({ instance: 1 })
    // Makes sure that the end is on its way before "Continue" is clicked; otherwise the player
    // could open before the sending starts.
    await expect.poll(() => practiceSite.requests('mod_lesson_finish_attempt')).toHaveLength(1)
    await click('Continue')
    await waitForState(app.qx, 'site.mod_lesson-player')
    await practiceSite.clearFaults()
    await sending
    await waitForState(app.qx, 'site.mod_lesson')
    expect(page.getByRole('alertdialog').elements()).toEqual([])
    // The download has launched the retake, and nothing has begun another one.
    expect(await practiceSite.requests('mod_lesson_launch_attempt')).toHaveLength(1)
    expect(await retakesOnSite(1)).toMatchObject([{ isFinished: true }])
  },
)

// The overview link names its action differently from the screen, "report" instead of
// "reportoverview". The detail link carries no retake number and leads to retake 0.
test.each([
  ['action=reportoverview&group=1', 'site.mod_lesson', { action: 'report', group: 1 }],
  [
    'action=reportdetail&userid=5',
    'site.mod_lesson-userretake',
    { lessonid: 1, userid: 5, retake: 0 },
  ],
])('the report link with %s opens its screen', async (query, state, params) => {
  await app.qx.$qxContentLinksHelper.handleLink(
    `${practiceSite.url}/mod/lesson/report.php?id=121&${query}`,
  )
  await waitForState(app.qx, state)
  expect(app.qx.$qxNavigation.visits.at(-1)?.params).toMatchObject({ courseid: 2, ...params })
})

test('the password of a link is neither shown nor stored on its way to the lesson', async () => {
  const plain = `${practiceSite.url}/mod/lesson/view.php?id=186`
  const url = `${plain}&userpassword=lens%26light`
  app.qx.$qxApp.storeRedirect('', 'qx_login.credentials', { urltoopen: url })
  const stored = app.qx.$qxApp.getRedirect().params
  // Clears the redirect again, so that it cannot steer the sign-ins that follow.
  app.qx.$qxApp.storeRedirect('', '', '')
  expect(stored).toEqual({ urltoopen: plain })

  await signIn(app.qx, 'teacher')
  await app.qx.$qxSitesManager.logout()
  await app.qx.$qxContentLinksHelper.goToChooseSite(url)
  await see(plain)
  await page.getByText(/Maya/).visible().click()
  // No password form comes in between, so the password has reached the lesson although the screen
  // before showed only the plain address.
  await see('Start lesson')
})

test('an answer counts once when the page after it fails to load', async () => {
  await practiceSite.change({ lessons: { 1: { settings: { allowofflineattempts: false } } } })
  await app.openActivity(geneLesson.moduleId)
  await click('Start lesson')
  // Waits for the first page before the fault is set, because loading that page could use up the
  // single failure.
  await see('Begin')
  await practiceSite.fault({ on: 'mod_lesson_get_page_data', status: 502, times: 1 })
  // The first "Begin" sends the page, but loading the next one fails. After "OK" the second
  // "Begin" must only repeat the loading, which the count of requests below confirms.
  await click('Begin', 'OK', 'Begin')
  await expect.element(field('In the nucleus')).toBeVisible()
  expect(await practiceSite.requests('mod_lesson_process_page')).toHaveLength(1)
})

test('an answer that waits on the device is said to be sent later', async () => {
  await practiceSite.change({ lessons: { 1: { settings: { allowofflineattempts: false } } } })
  await app.openActivity(geneLesson.moduleId)
  await click('Start lesson', 'Begin')
  await field('In the nucleus').click()
  // Without `times` the fault stays, so the answer cannot get through on a second try either.
  await practiceSite.fault({ on: 'mod_lesson_process_page', status: 502 })
  await click('Submit')
  await see(/It will automatically be sent later/)
})

test('the menu asks before it drops an answer', async () => {
  await app.openActivity(geneLesson.moduleId)
  await click('Start lesson', 'Begin')
  await field('In the nucleus').click()
  await click('Lesson menu', 'Translation', 'Cancel')
  await expect.element(field('In the nucleus')).toBeChecked()
})

test('after the end of a timed lesson, a page of the menu starts the next clock only with a yes', async () => {
  await startTimedLesson()
  await answerToTheEnd()
  await click('Lesson menu', 'Before you start', 'Cancel')
  await see('Your grade is 5 out of 10.')
  // The cancelled choice has begun nothing; the one retake is that which was just finished.
  expect(await retakesOnSite(2)).toHaveLength(1)
  await click('Lesson menu', 'Before you start', 'OK')
  await expect.element(page.getByRole('timer')).toBeVisible()
  expect(await retakesOnSite(2)).toHaveLength(2)
})

test('whoever goes back while a timed lesson is opening starts no clock', async () => {
  await practiceSite.change({ lessons: { 2: { settings: { allowofflineattempts: false } } } })
  await app.qx.$qxaModLesson.storePassword(2, 'lens&light')
  await app.openActivity(timedLesson.moduleId)
  await see('Start lesson')
  // The index may have read the timers already, so the wait below looks for a request beyond those
  // counted so far.
  const reads = async () => (await practiceSite.requests('mod_lesson_get_user_timers')).length
  const earlier = await reads()
  await practiceSite.fault({ on: 'mod_lesson_get_user_timers', hold: true })
  await click('Start lesson')
  await waitForState(app.qx, 'site.mod_lesson-player')
  // Going back only matters while the player's own request is pending, hence the wait for it
  // before the click.
  await expect.poll(reads).toBeGreaterThan(earlier)
  await button('Back').last().click()
  await waitForState(app.qx, 'site.mod_lesson')
  await practiceSite.clearFaults()
  await see('Start lesson')
  // Clearing the faults has let the held request go on, and still the player that was left must
  // not launch a retake.
  expect(await retakesOnSite(2)).toEqual([])
})

test('a retake left online continues at the page that is due', async () => {
  await app.openActivity(geneLesson.moduleId)
  await click('Start lesson', 'Begin')
  await field('In the nucleus').click()
  await click('Submit', 'Continue')
  await see('Which of these bases occur in RNA?')
  await button('Back').last().click()
  await see(/You have begun this lesson already/)
  await click('Continue')
  await see('Which of these bases occur in RNA?')
  // Leaving and continuing has to stay within the retake that was begun first.
  expect(await retakesOnSite(1)).toHaveLength(1)
})

test('"Start lesson" goes on with what another device has begun meanwhile', async () => {
  await app.openActivity(geneLesson.moduleId)
  await see('Start lesson')
  // The index is loaded by now and knows nothing of this retake, so its button still says "Start
  // lesson".
  await app.qx.$qxaModLesson.launchRetake(1, undefined, {})
  // Answers the opening page with a jump to page 104, so the player has to open at the question
  // instead of at "Begin".
  await app.qx.$qxaModLesson.processPageOnline(1, 101, { jumpto: '104' }, {})
  await click('Start lesson')
  await expect.element(field('In the nucleus')).toBeVisible()
})

test('what is answered on a page that was chosen after the end belongs to the next retake', async () => {
  // Without a time limit, a page chosen from the menu after the end opens directly, with no
  // question about starting a clock.
  await practiceSite.change({ lessons: { 2: { settings: { timelimit: 0 } } } })
  await app.qx.$qxaModLesson.storePassword(2, 'lens&light')
  await app.openActivity(timedLesson.moduleId)
  await click('Start lesson', 'I am ready')
  const answer = async () => {
    await field('True').click()
    await click('Submit', 'Continue')
  }
  await answer()
  await field('Your answer').fill('40')
  await click('Submit', 'Continue')
  await see('Your grade is 5 out of 10.')
  await click('Lesson menu', 'Before you start', 'I am ready')
  app.goOffline()
  await answer()
  await expect.element(field('Your answer')).toBeVisible()
  app.goOnline()
  await app.qx.$qxaModLessonSync.sync({ instance: 2 }, { ignoreBlock: true })
  const attempts = (await retakesOnSite(2)).map((retake) => retake.attempts.length)
  // Two answers belong to the finished retake. The one given offline after the menu went to a
  // second retake instead of being added to the first.
  expect(attempts).toEqual([2, 1])
})

// Without a connection the download opens by itself. When the site fails, the user first closes
// the error and then asks for the downloaded version, which the last column clicks through.
test.each([
  ['without a connection', () => app.goOffline(), []],
  [
    'when the site fails, on request',
    () => practiceSite.fault({ on: 'mod_lesson', status: 502 }),
    ['OK', 'Open the downloaded version'],
  ],
])('an outdated download opens %s', async (_when, leave, request) => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  const siteId = String(app.qx.$qxSite.getId())
  // The status marks the download as outdated and the next line invalidates the cached answers, so
  // the app has a reason to turn to the site first.
  await app.qx.$qxFilepool.storePackageStatus(siteId, 'qxaModLesson', 121, qxCoreOutdated)
  await app.qx.$qxaModLesson.invalidateLesson(geneLesson.lessonid)
  await leave()
  await app.openActivity(geneLesson.moduleId)
  await click('Start lesson', ...request, 'Begin')
  await expect.element(field('In the nucleus')).toBeVisible()
})

test('a retake that a synchronisation finished can be reviewed from the index', async () => {
  await startTimedLesson()
  app.goOffline()
  await answerToTheEnd()
  app.goOnline()
  await button('Back').last().click()
  // Played and ended offline, the retake is sent on the way back to the index, which then offers
  // its review.
  await click('Review')
  await expect.element(field('True')).toBeChecked()
  await click('Next page', 'Finish')
  await see('Your grade is 5 out of 10.')
  expect(await retakesOnSite(2)).toHaveLength(1)
})

test('an end without a connection is sent while its report stays on screen', async () => {
  await startTimedLesson()
  app.goOffline()
  await answerToTheEnd()
  // A review needs the site, so the report offers none yet. After the synchronisation below the
  // button appears on the same report, without leaving it.
  expect(button('Review lesson').elements()).toEqual([])
  app.goOnline()
  await app.qx.$qxaModLessonSync.sync({ instance: 2 })
  expect(await retakesOnSite(2)).toMatchObject([{ isFinished: true }])
  await click('Review lesson')
  await expect.element(field('True')).toBeChecked()
})

test('a teacher plays without password or countdown', async () => {
  await signIn(app.qx, 'teacher')
  await app.openActivity(timedLesson.moduleId)
  await click('Start lesson', 'I am ready')
  await field('True').click()
  // Checked on a question page, where a student would see the countdown.
  expect(document.querySelector('.qx-timer')).toBeNull()
  await click('Submit', 'Continue')
  await field('Your answer').fill('400')
  await click('Submit', 'Continue')
  await see('Students see their grade here.')
})

test("with a teacher's download the grade link shows a student's retake offline", async () => {
  await signIn(app.qx, 'teacher')
  await downloadLesson(app.qx, geneLesson.moduleId)
  // From here on the site cannot answer, so the student's retake must come from the teacher's
  // download.
  app.goOffline()
  await app.qx.$qxContentLinksHelper.handleLink(
    `${practiceSite.url}/mod/lesson/grade.php?id=121&userid=5`,
  )
  await see('Raw grade')
})

test("a student's link to the grade of another opens the lesson", async () => {
  await app.qx.$qxContentLinksHelper.handleLink(
    `${practiceSite.url}/mod/lesson/grade.php?id=121&userid=5`,
  )
  await see('Start lesson')
})

test('a double tap on "Start lesson" opens one player', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  await app.openActivity(geneLesson.moduleId)
  await expect.element(button('Start lesson')).toBeEnabled()
  // Two clicks on the element itself follow each other with nothing awaited between them. The
  // `click` helper would give the screen time to change after the first.
  const start = button('Start lesson').element() as HTMLElement
  start.click()
  start.click()
  await click('Begin')
  await button('Back').last().click()
  // One step back has to reach the index; a second player would still lie in between.
  await waitForState(app.qx, 'site.mod_lesson')
})
