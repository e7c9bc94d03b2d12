/*
 * Plays quizzes in the real app against a practice site and checks what the screens and the site
 * say as attempts change state. Tests alter the site behind the app's back, or make single
 * requests fail, hang or return a given body, to bring about deadlines and actions from other
 * devices. Most cases use the timed quiz, begun by startTimed, with an end after 300 seconds and a
 * grace period up to 900. The helper age shifts the attempt's start on the site and the app's
 * clock together, whereas changing the site alone leaves the device unaware.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { timestamp } from '@/core/util/times'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import {
  attemptOnSite,
  card,
  download,
  modules,
  next,
  press,
  process,
  see,
  submit,
  type,
} from './testing'

const app = setUpActivityTests()

/**
 * Looks once, without waiting, so the screen must have settled first or the call must be polled.
 */
const isShown = (name: string) => button(name).visible().elements().length > 0

/** Answers the first question of the timed quiz, which has five minutes and a grace period of ten. */
async function startTimed(label = 'Attempt quiz now') {
  // The grace period must be in place before the app reads the quiz.
  await practiceSite.change({ quizzes: { 5: { settings: { graceperiod: 600 } } } })
  await app.openActivity(modules.timed)
  await press(label)
  await page.getByPlaceholder('Quiz password').fill('membrane')
  await press('Send')
  await type(1, 'chlorophyll')
}

/** Makes the attempt this many seconds old, for the site and the device alike. */
async function age(seconds: number) {
  // The site's attempt is moved first, so that whatever the app does as its time passes already
  // meets the older attempt.
  await practiceSite.change({ quizAttempts: { 1: { timestart: timestamp() - seconds } } })
  app.passTime(seconds)
}

test('an attempt that becomes overdue keeps its answers, and can only be submitted', async () => {
  await startTimed()
  // Two seconds past the end, which is within the ten that are granted for answers sent as the
  // time runs out. The answer therefore still counts.
  await age(302)
  await see(/^Must be submitted by/)
  await press('Continue the last attempt')
  await see(/^This attempt is overdue/)
  await see('Answer saved')
  expect(isShown('Return to attempt')).toBe(false)
  expect(page.getByRole('timer').query()).toBeNull()
  await press('Open the navigation panel', 'Question 1')
  await press('Submit all and finish')
  await waitForState(app.qx, 'site.mod_quiz-review')
  // The mark of 1 proves that the answer typed before the end was graded.
  expect(await attemptOnSite()).toMatchObject({ state: 'finished', sumgrades: 1 })
})

test('answers that come too late for an overdue attempt are not taken for sent', async () => {
  await startTimed()
  // A hundred seconds past the end is too late for answers, but still inside the grace period, so
  // the attempt is overdue and not lost.
  await age(400)
  await see(/^Your answers arrived after the time.*“chlorophyll”$/)
  await press('OK')
  await see(/^Must be submitted by/)
})

test('a page that arrives after the end leads to the summary', async () => {
  await startTimed()
  // The device's clock stays as it was, so the app still believes that time is left and learns
  // otherwise from the reply to its page.
  await practiceSite.change({ quizAttempts: { 1: { timestart: timestamp() - 400 } } })
  await press('Next')
  await see(/^Your answers arrived after the time.*“chlorophyll”$/)
  await press('OK')
  await see(/^This attempt is overdue/)
  await press('Submit all and finish')
  await waitForState(app.qx, 'site.mod_quiz-review')
})

test('whoever presses the button after an attempt has ended on another device begins no new one', async () => {
  await startTimed()
  await press('Back')
  await see('Continue the last attempt')
  // Ends the attempt on the site alone, while the button on the screen still offers to continue.
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
  await press('Continue the last attempt')
  await see('Re-attempt quiz')
  const [first] = (await practiceSite.state()).quizAttempts
  // Copies the finished attempt as a second one, as if another device had begun and ended it since
  // the screen was drawn.
  await practiceSite.change({ quizAttempts: { 2: { ...first, id: 2, attempt: 2 } } })
  await press('Re-attempt quiz')
  // Counting from 0, this is the third row. Waiting for it shows that the overview has been read
  // anew before the attempts are counted.
  await expect.element(page.getByRole('row').nth(2)).toBeVisible()
  expect((await practiceSite.state()).quizAttempts).toHaveLength(2)
})

test('an attempt that has ended on another device shows so when the quiz is opened again', async () => {
  await startTimed()
  await press('Back')
  await see('Continue the last attempt')
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
  await app.openActivity(modules.timed)
  await see('Re-attempt quiz')
})

test('an attempt that ends while its password is asked for is followed by no new one', async () => {
  await startTimed()
  await press('Back')
  await see('Continue the last attempt')
  // Forgets the stored password of quiz 5, since otherwise continuing would not ask for it.
  await (await app.qx.$qxSitesManager.getSite()).getDb().remove('mod_quiz_access_password', 5)
  await press('Continue the last attempt')
  await page.getByPlaceholder('Quiz password').fill('membrane')
  // Falls between filling in the password and sending it, so the state known when the dialog
  // opened is outdated.
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
  await press('Send')
  await see('Re-attempt quiz')
  expect((await practiceSite.state()).quizAttempts).toHaveLength(1)
})

test('whoever goes back after the password, while the quiz is opening, begins no attempt', async () => {
  await app.openActivity(modules.timed)
  await press('Attempt quiz now')
  await page.getByPlaceholder('Quiz password').fill('membrane')
  // Holds the request that follows the password, which keeps the quiz in the middle of opening.
  await practiceSite.fault({ on: 'get_quiz_access_information', hold: true })
  const reads = () => practiceSite.requests('get_quiz_access_information')
  // Opening the activity may already have made such requests, so the test waits for the number to
  // grow rather than for a first one.
  const earlier = (await reads()).length
  await press('Send')
  await expect.poll(async () => (await reads()).length).toBeGreaterThan(earlier)
  await press('Back')
  await waitForState(app.qx, 'site.mod_quiz')
  // Releases the held request after the user has left. Its continuation must then not start an
  // attempt.
  await practiceSite.clearFaults()
  await see('Attempt quiz now')
  expect((await practiceSite.state()).quizAttempts).toEqual([])
})

test('an attempt names its own end, which may differ from that of the quiz', async () => {
  await startTimed()
  await press('Back')
  // Waits until the player has closed, since it saves the page before.
  await waitForState(app.qx, 'site.mod_quiz')
  // The site names an end 100 seconds ago. By the quiz alone, a start 500 seconds ago and a limit
  // of 300 would put it 200 seconds ago, so the two can be told apart.
  const endtime = timestamp() - 100
  const body = { endtime, isfinished: false, preventnewattemptreasons: [] }
  await practiceSite.fault({ on: 'get_attempt_access_information', status: 200, body })
  await practiceSite.change({ quizAttempts: { 1: { timestart: timestamp() - 500 } } })
  await app.openActivity(modules.timed)
  const end = shownText(/^Must be submitted by/)
  const shownEnd = () => end.first().element().textContent
  await expect.element(end.first()).toBeVisible()
  // Kept from the overview to compare with the attempt's own screen, which must show the same
  // time.
  const named = shownEnd()
  await press('Click here to see more detail')
  await waitForState(app.qx, 'site.mod_quiz-attempt')
  await expect.poll(shownEnd).toBe(named)
})

test('times that the site sends as text count as numbers', async () => {
  const quiz = { id: 5, coursemodule: modules.timed, timelimit: '300', timeclose: '0' }
  const body = { quizzes: [quiz], warnings: [] }
  await practiceSite.fault({ on: 'get_quizzes_by_courses', status: 200, body })
  const read = await app.qx.$qxaModQuiz.getQuizById(2, 5)
  expect(read).toMatchObject({ timelimit: 300, timeclose: 0 })
})

test('a quiz that opens can be begun by whoever waits for it', async () => {
  const close = (timeclose: number) =>
    practiceSite.change({ quizzes: { 5: { settings: { timeclose } } } })
  // One second after the epoch is long past, so the quiz is closed; 0 stands for no closing time.
  await close(1)
  await app.openActivity(modules.timed)
  await see('This quiz is closed.')
  await close(0)
  // The test page may lack real focus, so both the property and the event are simulated to make
  // the app look again.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  window.dispatchEvent(new Event('focus'))
  await expect.poll(() => isShown('Attempt quiz now')).toBe(true)
})

test('the overview also opens where the site has no feedback for the grade', async () => {
  const body = { feedbacktext: null, warnings: [] }
  await practiceSite.fault({ on: 'get_quiz_feedback_for_grade', status: 200, body })
  await app.openActivity(modules.cell)
  await press('Attempt quiz now', 'Open the navigation panel', 'Finish attempt…')
  await submit(app)
  await app.qx.$qxNavigation.back()
  await see(/^Highest grade: 0/)
})

test('a quiz can be downloaded and played although the site cannot list its questions', async () => {
  const refuse = { errorcode: 'error', message: 'A question is broken.' }
  for (const on of ['get_quiz_required_qtypes', 'get_user_best_grade']) {
    await practiceSite.fault({ on, refuse })
  }
  await download(app, modules.sequential)
  // Added after the download, so that the summary's refusal affects playing and not downloading.
  await practiceSite.fault({ on: 'get_attempt_summary', refuse })
  await app.openActivity(modules.cell)
  await press('Attempt quiz now')
  await card(1)
})

test('an overdue attempt is downloaded, submitted offline and sent', async () => {
  const settings = { timelimit: 300, graceperiod: 600 }
  await practiceSite.change({ quizzes: { 2: { settings } } })
  await app.qx.$qxaModQuizOnline.startAttempt(2, { confirmdatasaved: 1 })
  // At 400 seconds the attempt is between its limit of 300 and the end of the grace period at 900,
  // hence overdue when it is downloaded.
  await age(400)
  await download(app, modules.sequential)
  await app.openActivity(modules.sequential)
  await see(/^Must be submitted by/)
  app.goOffline()
  // Offline, the submission stays on the device until the explicit synchronisation below.
  await press('Continue the last attempt', 'Submit all and finish')
  await see(/^Finished but not synchronized/)
  app.goOnline()
  await app.qx.$qxaModQuizSync.sync({ instance: 2, courseid: 3 })
  expect(await attemptOnSite()).toMatchObject({ state: 'finished' })
})

test('an attempt that is left beyond its grace period was never submitted', async () => {
  await startTimed()
  await press('Back')
  await see('Continue the last attempt')
  await app.qx.$qxNavigation.back()
  // Beyond 300 plus 600 seconds, so the attempt can no longer be submitted. The quiz was left
  // before, and its new state comes from opening it again.
  await age(1000)
  await app.openActivity(modules.timed)
  await see('Never submitted')
  await see('Re-attempt quiz')
})

test('a teacher previews, continues and reviews, and earns no grade', async () => {
  await signIn(app.qx, 'teacher')
  await app.restart()
  await startTimed('Preview quiz now')
  await next(3)
  await press('Back', 'Continue the last preview')
  await card(3)
  await next()
  await submit(app)
  await see('Review of preview')
  await app.qx.$qxNavigation.back()
  await see('Preview')
  await see('Preview quiz now')
  // The one match is a heading cell, so the maximum is named but no grade is shown for the
  // preview.
  expect(
    shownText(/grade.*\/ ?10/i)
      .elements()
      .map((each) => each.tagName),
  ).toEqual(['TH'])
  expect(await attemptOnSite()).toMatchObject({ preview: 1, state: 'finished', sumgrades: 1 })
})

test('a preview goes on after its end, and is handed in once', async () => {
  await signIn(app.qx, 'teacher')
  await app.restart()
  const { $qxClock: clock } = app.qx
  // Bound before the method is replaced, since the replacement would otherwise call itself without
  // end.
  const after = clock.after.bind(clock)
  // Delays shrink to a hundredth, so one of 2000 milliseconds takes 20 and the test need not wait
  // it out.
  vi.spyOn(clock, 'after').mockImplementation((ms, callback) => after(ms / 100, callback))
  await startTimed('Preview quiz now')
  await age(302)
  // Waits for the request that the end of the time sets off before moving on. The two moves after
  // it may add just one more.
  await expect.poll(() => practiceSite.requests(process)).toHaveLength(1)
  await next(3)
  await next()
  expect(await practiceSite.requests(process)).toHaveLength(2)
})

test("a grade link opens the user's own quiz, and somebody else's grade in the browser", async () => {
  const url = `${practiceSite.url}/mod/quiz/grade.php?id=${modules.cell}`
  const site = await app.qx.$qxSitesManager.getSite()
  // Replaced so that no browser opens and the call can be checked.
  const open = vi.spyOn(site, 'openInBrowserWithAutoLogin').mockResolvedValue()
  await app.qx.$qxContentLinksHelper.handleLink(`${url}&userid=5`)
  await expect.poll(() => open).toHaveBeenCalledWith(`${url}&userid=5`)
  await app.qx.$qxContentLinksHelper.handleLink(`${url}&userid=3`)
  await see('Attempt quiz now')
  // Still a single call: the link with the signed-in user's own id, 3, stayed in the app.
  expect(open).toHaveBeenCalledOnce()
})
