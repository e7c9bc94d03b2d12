/*
 * Browser tests that play quiz attempts through the application's own screens, then compare what
 * the user sees with what the practice site and the device's offline store hold. A test shapes the
 * site with `practiceSite.change`, opens an activity through `start` or `startTimed`, and disturbs
 * the connection just before the click whose request should meet the disturbance. Two clocks
 * matter in timed tests: `ageAttempt` moves the start that the site has recorded, `app.passTime`
 * moves the time of the application. The helpers assume that the attempt under test has the id 1.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { qxCoreEventSyncBlocked } from '@/core/background/sync-block'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import {
  awkwardQuestions,
  bank,
  prefixOf,
  typeOf,
} from '../../../../../practice-site/questions/index.ts'
import { qxaModQuizEventAttemptFinished } from '../constants'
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
} from '../testing'
import { AttemptSession } from './session'

/**
 * The helpers below go through `app.qx` each time they are called, instead of keeping a service
 * from it, so they also work in tests that call `app.restart()` halfway.
 */
const app = setUpActivityTests()

/**
 * Tests break this call apart from `process`, which sends answers. That separates "the answers did
 * not arrive" from "they arrived, but a page could not be read".
 */
const readPage = 'mod_quiz_get_attempt_data'
/**
 * The result is keyed by field name: `q1:2_answer` is the answer in slot 2. It is a function so
 * that `expect.poll` can read the store again until a change has been written.
 */
const keptAnswers = () => app.qx.$qxaModQuizOffline.getAttemptAnswers(1)
const choose = (name: string) => page.getByLabelText(name, { exact: true }).visible().click()
const password = () => page.getByPlaceholder('Quiz password')

/**
 * The label has to be the one that the quiz page shows at that moment: with an attempt already
 * open, that is "Continue the last attempt". For a quiz with a password this returns while the
 * form still waits, and the caller has to fill it in.
 */
async function start(moduleId: number, label = 'Attempt quiz now') {
  await app.openActivity(moduleId)
  await press(label)
}

/** Answers a question of a timed attempt, which the site then takes to have begun `age` seconds ago. */
async function startTimed(age = 0) {
  // The password form comes before the first page, so it has to be sent before question 1 can be
  // typed into.
  await start(modules.timed)
  await password().fill('membrane')
  await press('Send')
  await type(1, 'chlorophyll')
  // The start is moved last, once the question has been answered. With 0 the site keeps the real
  // start, so its five minutes have just begun.
  if (age) await ageAttempt(age)
}

/**
 * The site counts in whole seconds, hence the division and the rounding. With a limit of 300
 * seconds, an age of 301 means that the time ran out one second ago for the site. The
 * application's own time stays as it was, so tests also call `app.passTime`.
 */
function ageAttempt(age: number) {
  const timestart = Math.floor(Date.now() / 1000) - age
  return practiceSite.change({ quizAttempts: { 1: { timestart } } })
}

/** The quiz of `modules.interactive`. */
const item = { instance: 4, courseid: 2 }

/**
 * Writes the end of the attempt straight into the device's store, past the player's screens, which
 * is the state that another window would leave behind. It takes the first attempt of the user, so
 * one must exist already.
 */
async function finishOnDevice() {
  const { $qxaModQuiz: quizzes, $qxaModQuizOffline: device } = app.qx
  const quiz = await quizzes.getQuizById(item.courseid, item.instance)
  const [attempt] = await quizzes.getUserAttempts(quiz.id)
  await device.processAttempt(quiz, attempt, [], {}, true)
}

test('an attempt is answered over several pages, submitted, reviewed and graded', async () => {
  // With a single attempt allowed, the quiz page has to end without a "Re-attempt quiz" button,
  // which the last line checks.
  await practiceSite.change({ quizzes: { 1: { settings: { attempts: 1 } } } })
  await start(modules.cell)
  await choose('The mitochondrion')
  await type(2, 'chlorophyll')
  // Jumps from the first page to the last one and walks back with "Previous", so the pages are
  // answered out of order. Question 2 is then looked at again, to show that its answer survived
  // leaving the page.
  await press('Open the navigation panel', 'Question 8')
  await type(8, '400')
  await press('Previous')
  await type(5, '46')
  await press('Previous')
  await expect.element((await card(2)).getByRole('textbox')).toHaveValue('chlorophyll')
  await press('Open the navigation panel', 'Finish attempt…')
  await see('Answer saved')
  await expect.element(page.getByRole('heading', { name: 'Summary of attempt' })).toHaveFocus()
  await submit(app)
  await see('2.22 out of 10 (22%)')
  await see('Yes, respiration happens there.')

  await app.qx.$qxNavigation.back()
  await see('Your final grade for this quiz is 2.22/10.')
  await see('Read the chapter once more, then try again.')
  await see('No more attempts are allowed.')
  expect(button('Re-attempt quiz').query()).toBeNull()
})

test('whoever already answers a question keeps the focus when the rest of the page is there', async () => {
  await start(modules.cell)
  await next(4)
  const { $qxQuestionComponents: components } = app.qx
  const load = components.load.bind(components)
  const rest = Promise.withResolvers<void>()
  // Holds back just the components whose name contains "multichoice". Question 1 therefore stays
  // undrawn, while the text field of question 2 on the same page can already be used.
  vi.spyOn(components, 'load').mockImplementation(async (name) => {
    if (name.includes('multichoice')) await rest.promise
    return load(name)
  })
  await press('Previous')
  await type(2, 'chloro')
  // Released only after the typing, so that question 1 is drawn while the user is in question 2.
  // Released earlier, nothing would be drawn late and the focus would not be put to the test.
  rest.resolve()
  await see('The mitochondrion')
  await expect.element((await card(2)).getByRole('textbox')).toHaveFocus()
})

// Three points at which one click can break: before the site has the page, after it has taken the
// page, and when the next page is read. The device cannot tell the first two apart, so both lead
// to the same notice.
test.each([
  ['never arrives', { on: process, status: 502 }, /^Data stored in the device/],
  ['arrives, but its reply is lost', { on: process, lose: true }, /^Data stored in the device/],
  [
    'arrives, but the next page does not',
    { on: 'mod_quiz_get_attempt_data', status: 502 },
    /^Your answers are saved/,
  ],
])('when "Next" %s, the answers stay and can be changed and sent', async (_, fault, notice) => {
  await start(modules.cell)
  await choose('The mitochondrion')
  await type(2, 'chloroplast')
  await practiceSite.fault(fault)
  await press('Next')
  await see(notice)
  await press('OK')
  await practiceSite.clearFaults()
  await expect.element((await card(2)).getByRole('textbox')).toHaveValue('chloroplast')
  // In the second and third case the site already has "chloroplast", so this correction has to
  // replace an answer there, and not just fill an empty one.
  await type(2, 'chlorophyll')
  await next(4)
  const { responses } = await attemptOnSite()
  expect(responses.slice(0, 2)).toEqual([{ answer: '0' }, { answer: 'chlorophyll' }])
  expect(await app.qx.$qxaModQuizOffline.getAllAttempts()).toEqual([])
})

test('after a "Next" that never arrived, the answers are sent although their page cannot be read', async () => {
  await start(modules.cell)
  await type(2, 'chlorophyll')
  // `times: 1` lets the second "Next" through. By then reading the page fails instead, so the
  // answers arrive only if sending them does not depend on reading their page first.
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  await press('Next', 'OK')
  await practiceSite.fault({ on: readPage, status: 502 })
  await press('Next')
  await see(/^Your answers are saved/)
  expect((await attemptOnSite()).responses[1]).toEqual({ answer: 'chlorophyll' })
})

test('a page outlasts a restart in which the site had not answered, also without offline attempts', async () => {
  await start(modules.cell)
  await type(2, 'chlorophyll')
  await practiceSite.fault({ on: process, status: 502 })
  await press('Next', 'OK')
  await practiceSite.clearFaults()
  await app.restart()
  // After the restart, the row in the device's store is what tells which quiz has something to
  // send. The synchronisation gets its quiz and course from there, without the player being
  // opened.
  const [{ quizid: instance, courseid }] = await app.qx.$qxaModQuizOffline.getAllAttempts()
  await app.qx.$qxaModQuizSync.sync({ instance, courseid })
  expect((await attemptOnSite()).responses[1]).toEqual({ answer: 'chlorophyll' })
})

test('a correction of a page that was saved already outlasts a restart', async () => {
  await start(modules.cell)
  await type(2, 'chloroplast')
  // Sending still works here, so the site takes "chloroplast" and just the next page is missing.
  // The user stays on a page that counts as saved, and corrects it there.
  await practiceSite.fault({ on: readPage, status: 502 })
  await press('Next', 'OK')
  await type(2, 'chlorophyll')
  // The restart has to wait until the correction is in the store, or it could come before the
  // write and the test would fail by chance.
  await expect.poll(keptAnswers).toMatchObject({ 'q1:2_answer': 'chlorophyll' })
  await practiceSite.clearFaults()
  await app.restart()
  // Opening the quiz page is enough to send what waits: the attempt itself is not continued before
  // the site is checked.
  await app.openActivity(modules.cell)
  await see('Continue the last attempt')
  expect((await attemptOnSite()).responses[1]).toEqual({ answer: 'chlorophyll' })
})

test.each([
  ['keeps', 'inprogress', ['chlorophyll']],
  ['drops', 'finished', []],
])(
  'of what the site refuses, the device %s the answers to an attempt that is %s',
  async (_, state, kept) => {
    await start(modules.cell)
    await type(2, 'chlorophyll')
    await expect.poll(keptAnswers).toHaveProperty('q1:2_answer')
    // Changed once the answer is on the device, so that there is something to keep or to drop. The
    // refusal is the same in both cases, and just the state of the attempt decides.
    await practiceSite.change({ quizAttempts: { 1: { state } } })
    const refuse = { errorcode: 'subnetwrong', message: 'Only at school.' }
    await practiceSite.fault({ on: process, refuse })
    await press('Next')
    await see('Only at school.')
    // Fields that hold "1" are filtered out, so that the comparison is left with what was typed.
    expect(Object.values(await keptAnswers()).filter((value) => value !== '1')).toEqual(kept)
  },
)

/** Restarts the application with an answer that only the device has, since the site takes none. */
async function restartWithUnsentAnswer() {
  // The answer must be in the store before the restart, and the fault must be set before it too,
  // or the site could get the answer when the application comes back. The fault is still in place
  // on return, and the caller decides when to clear it.
  await start(modules.cell)
  await type(2, 'chlorophyll')
  await expect.poll(keptAnswers).toHaveProperty('q1:2_answer')
  await practiceSite.fault({ on: process, status: 502 })
  await app.restart()
}

test('an attempt that had to go on on the device is handed in at once when the site answers', async () => {
  await restartWithUnsentAnswer()
  const ended = vi.fn()
  app.qx.$qxEvents.on(qxaModQuizEventAttemptFinished, ended)
  // The site still refuses here, so the attempt is continued from the device. The fault is cleared
  // only afterwards, which makes the final submission the first call that can succeed.
  await start(modules.cell, 'Continue the last attempt')
  await practiceSite.clearFaults()
  await press('Open the navigation panel', 'Finish attempt…')
  await submit(app)
  // `synced: true` tells a hand-in that reached the site from one that is merely stored on the
  // device until later.
  expect(ended).toHaveBeenCalledWith(expect.objectContaining({ synced: true }))
})

test('an attempt that another device has finished does not open, although its answers wait here', async () => {
  await restartWithUnsentAnswer()
  await app.openActivity(modules.cell)
  await see('Continue the last attempt')
  // Finished after the quiz page was drawn, so its button still offers to continue. The player has
  // to find out by itself that the attempt is over.
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished', timefinish: 1 } } })
  await press('Continue the last attempt')
  // The notice has to quote the discarded answer, so that its text is not lost to the user.
  await see(/^Your offline attempt was discarded.*“chlorophyll”$/)
  await waitForState(app.qx, 'site.mod_quiz')
})

test('who has handed in reads that, although the list of attempts cannot be loaded', async () => {
  await practiceSite.change({ quizzes: { 1: { forbidsReview: true } } })
  await start(modules.cell)
  await press('Open the navigation panel', 'Finish attempt…')
  // Set on the summary, just before the submission, so that the list of attempts fails right when
  // the quiz page needs it to show the new state.
  await practiceSite.fault({ on: 'mod_quiz_get_user_attempts', status: 502 })
  await submit(app, 'site.mod_quiz')
  await see('Finished')
  // Only the beginning and the current year are matched, which leaves the format of the date
  // between them open.
  await see(new RegExp(`^Submitted .*${new Date().getFullYear()}`))
})

test('offline after a restart, a submitted page does not open as it was before its answers', async () => {
  await start(modules.cell)
  await type(2, 'chloroplast')
  await next(4)
  await type(5, '46')
  await practiceSite.fault({ on: process, status: 502 })
  // The first page has been submitted, but this one stays on the device. After the restart the two
  // have to be treated differently: the answer "46" is there, while the first page may be stored
  // as it was before "chloroplast".
  await press('Next', 'OK')
  await practiceSite.clearFaults()
  app.goOffline()
  await app.restart()
  await start(modules.cell, 'Continue the last attempt')
  await expect.element((await card(5)).getByRole('textbox')).toHaveValue('46')
  // Offline, going back ends in a message instead of an outdated page with an empty field. With
  // the connection back, the same button shows the answer that the site has.
  await press('Previous', 'OK')
  app.goOnline()
  await press('Previous')
  await expect.element((await card(2)).getByRole('textbox')).toHaveValue('chloroplast')
})

test('a window asks before it closes over an open attempt, and loses no answer', async () => {
  await start(modules.cell)
  await type(2, 'chlorophyll')
  await expect.poll(keptAnswers).toMatchObject({ 'q1:2_answer': 'chlorophyll' })
  // `dispatchEvent` returns false when a listener has called `preventDefault` on a cancelable
  // event. For `beforeunload`, that is what makes a browser ask before it closes the window.
  expect(dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false)
  await app.restart()
  // Counted after the restart and before the quiz is opened, so that page reads from the first run
  // do not enter the comparison at the end.
  const { length } = await practiceSite.requests(readPage)
  await app.openActivity(modules.cell)
  await press('Continue the last attempt')
  await expect.element((await card(2)).getByRole('textbox')).toHaveValue('chlorophyll')
  expect((await attemptOnSite()).responses[1]).toEqual({ answer: 'chlorophyll' })
  // Once to send the answer, and once to show it.
  expect(await practiceSite.requests(readPage)).toHaveLength(length + 2)
})

test('while a silent site keeps "Next" waiting, its user reads that the answers stay there', async () => {
  await start(modules.cell)
  await type(2, 'chlorophyll')
  // The request is held, not refused, so "Next" neither succeeds nor fails. Clearing the faults
  // lets it go on, and the next page has to appear without a second click.
  await practiceSite.fault({ on: process, hold: true })
  await press('Next')
  await see(/^Your answers are still on their way/)
  await practiceSite.clearFaults()
  await card(4)
})

test('leaving saves the page, and when that fails tells that the device has it', async () => {
  await start(modules.cell)
  await type(2, 'chlorophyll')
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  await press('Back')
  await see(/^Data stored in the device/)
  // "Cancel" keeps the user in the player after the failed save. The second "Back" tries to save
  // again, and succeeds because the fault was good for one call.
  await press('Cancel', 'Back')
  await see('Continue the last attempt')
  expect((await attemptOnSite()).responses[1]).toEqual({ answer: 'chlorophyll' })
})

test('a failed auto-save is shown until a later one succeeds', async () => {
  await practiceSite.change({ quizzes: { 1: { settings: { autosaveperiod: 1 } } } })
  await practiceSite.fault({ on: 'mod_quiz_save_attempt', status: 502 })
  await start(modules.cell)
  const alert = shownText(/^Data stored in the device/)
  let typed = 0
  // Each round of the poll types a new text, so that there is a fresh change to auto-save until
  // the failure shows. `typed` remembers the last number: if it is 3, the site must end up with
  // "answer 3".
  const typeOn = () => type(2, `answer ${++typed}`).then(() => alert.query())
  await expect.poll(typeOn, { interval: 500, timeout: 60_000 }).not.toBeNull()
  await practiceSite.clearFaults()
  // `slots` counts from 0, so index 1 is question 2. An auto-saved answer is kept apart from the
  // submitted ones, which is why this does not look at `responses`.
  const saved = async () => (await attemptOnSite()).usage.slots[1].autosaved
  await expect.poll(saved).toEqual({ answer: `answer ${typed}` })
  await expect.element(button('Error')).not.toBeInTheDocument()
})

test('a page that is on its way is not auto-saved, too, and leaves nothing on the device', async () => {
  await practiceSite.change({ quizzes: { 1: { settings: { autosaveperiod: 1 } } } })
  await start(modules.cell)
  // The reply takes six seconds while auto-saves are due every second, so several would fall into
  // the wait if they were not held back.
  await practiceSite.fault({ on: process, delay: 6000, times: 1 })
  await type(2, 'chlorophyll')
  await press('Next')
  await expect.element(button('Previous')).toBeVisible()
  // On a busy machine, the page may have been auto-saved before it was on its way.
  const calls = (await practiceSite.requests()).map(({ called }) => called)
  // Looks at the calls from the first submission on. An auto-save before it is allowed, one after
  // it is not.
  expect(calls.slice(calls.indexOf(process))).not.toContain('mod_quiz_save_attempt')
  expect(await app.qx.$qxaModQuizOffline.getAllAttempts()).toEqual([])
})

test('answers are saved as soon as the window is hidden', async () => {
  // A long period, so that an auto-save found shortly after typing comes from hiding the window
  // and not from the timer.
  await practiceSite.change({ quizzes: { 1: { settings: { autosaveperiod: 60 } } } })
  await start(modules.cell)
  await type(2, 'chlorophyll')
  // A page cannot set `document.hidden`, so its getter is replaced. That alone informs nobody, so
  // the event is dispatched by hand afterwards.
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  const saved = async () => (await attemptOnSite()).usage.slots[1].autosaved
  await expect.poll(saved).toEqual({ answer: 'chlorophyll' })
})

test('a sequential quiz is answered offline after a restart, and arrives in one call', async () => {
  await download(app, modules.sequential)
  app.goOffline()
  await app.restart()
  // The download has already begun the attempt, hence "Continue" although the player was not open
  // before.
  await start(modules.sequential, 'Continue the last attempt')
  await type(1, '1789')
  // The attempt goes on offline, and must not move the site's current page although there is a connection.
  app.goOnline()
  // The next page is there before the second click, and nobody could return to one that is skipped.
  await button('Next').dblClick({ delay: 200 })
  await type(3, 'Vienna')
  await next(4)
  expect(button('Previous').query()).toBeNull()
  await choose('Olympe de Gouges')
  await next()
  // Question 1 in the summary is clicked to show that it leads nowhere: in a sequential quiz
  // nobody returns to a page, and the submission on the next line still finds the summary open.
  await shownText('Question 1').first().click()
  await submit(app)
  await see('15 out of 20 (75%)')
  // One call proves that no page was sent when it was turned, even after the connection came back.
  // All answers travelled with the final submission.
  expect(await practiceSite.requests(process)).toHaveLength(1)
  expect(await app.qx.$qxaModQuizOffline.getAllAttempts()).toEqual([])
})

test('an attempt that was finished offline waits, and is sent when the quiz is opened', async () => {
  await start(modules.interactive)
  await type(2, 'chlorophyll')
  app.goOffline()
  await press('Open the navigation panel', 'Finish attempt…')
  await submit(app, 'site.mod_quiz')
  await see('Finished but not synchronized')
  await app.restart()
  app.goOnline()
  // Opening the quiz has to be enough: nothing is pressed between this and the grade.
  await app.openActivity(modules.interactive)
  await see('Highest grade: 2 / 10')
})

test('an attempt that was finished offline is sent while its summary is open, which then closes', async () => {
  const { $qxaModQuizSync: sync, $qxSyncBlock: blocks } = app.qx
  await download(app, modules.interactive)
  await finishOnDevice()
  app.goOffline()
  await start(modules.interactive, 'Continue the last attempt')
  await see('Summary of attempt')
  // The summary of an attempt that is already finished must not keep the quiz blocked, or the
  // synchronisation below could not send it.
  await expect.poll(() => blocks.isBlocked(sync.component, item.instance)).toBe(false)
  app.goOnline()
  await sync.sync(item)
  await waitForState(app.qx, 'site.mod_quiz')
  expect((await attemptOnSite()).state).toBe('finished')
})

test('an attempt that another window has finished is sent with what this one has', async () => {
  await start(modules.interactive)
  await type(2, 'chlorophyll')
  const { $qxaModQuizSync: sync, $qxSyncBlock: blocks } = app.qx
  await finishOnDevice()
  // Plays the part of the other window, which wants to synchronise and finds the quiz blocked. The
  // `id` is that of the quiz, the same that `isBlocked` is asked about below, not that of the
  // attempt.
  const blocked = {
    siteid: app.qx.$qxSite.getId() ?? '',
    component: sync.component,
    id: item.instance,
  }
  app.qx.$qxEvents.trigger(qxCoreEventSyncBlocked, blocked)
  // This window has to give up its block in reply to the event. Only then can the attempt be sent,
  // with the end from the other window and the answer from this one.
  await expect.poll(() => blocks.isBlocked(sync.component, item.instance)).toBe(false)
  await sync.sync(item)
  const { state, responses } = await attemptOnSite()
  expect([state, responses[1]]).toEqual(['finished', { answer: 'chlorophyll' }])
})

test('a button of a behaviour is processed online, and later answers still fit', async () => {
  await start(modules.interactive)
  await choose('The nucleus')
  await (await card(1)).getByRole('button', { name: 'Check' }).click()
  await press('OK')
  await see('Muscle cells have thousands of them.')
  // "Check" and "Try again" are both processed by the site, and each moves the question one step
  // on. The answer given afterwards is accepted only if the page has taken over the state from the
  // latest step.
  await press('Try again', 'OK')
  await choose('The mitochondrion')
  await next(3)
  await next()
  await submit(app)
  expect((await attemptOnSite()).responses[0]).toEqual({ answer: '0' })
})

test('a password is asked until it is right, and then kept encrypted', async () => {
  await start(modules.timed)
  await see(/time limit of 5 mins/)
  await password().fill('nucleus')
  // A lost connection says nothing about the password, so the field keeps its text. The next try
  // reaches the site and is refused, and then the field is emptied.
  await practiceSite.fault({ on: 'mod_quiz_start_attempt', status: 502, times: 1 })
  await press('Send', 'OK')
  await expect.element(password()).toHaveValue('nucleus')
  await press('Send')
  await see('The password that you entered is incorrect.')
  await press('OK')
  await expect.element(password()).toHaveValue('')
  await password().fill('membrane')
  await press('Send')
  await card(1)
  // Continuing the attempt shows the page directly: the password that was accepted is taken from
  // the device.
  await press('Back', 'Continue the last attempt')
  await card(1)

  const database = (await app.qx.$qxSitesManager.getSite()).getDb()
  const stored = await database.getAll('mod_quiz_access_password')
  expect(stored).toHaveLength(1)
  expect(JSON.stringify(stored)).not.toContain('membrane')
  const pages = await database.whereEqual<{ id: string }>(
    'wscache',
    'key',
    'qxaModQuiz:attemptData:1:0',
  )
  // Thirty-two hexadecimal digits are the form of an MD5 digest, and the id of the cached page
  // must not look like one. Comparing with `[false]` also demands that exactly one row was found
  // for this key.
  expect(pages.map(({ id }) => /^[\da-f]{32}$/.test(id))).toEqual([false])
})

test('a password that is changed during the attempt is asked for, and the page is saved', async () => {
  await startTimed()
  // The password that the device has kept is now wrong, though the page is already open and
  // answered. It comes to light with "Next", and once the new one is sent the same page turn goes
  // on.
  await practiceSite.change({ quizzes: { 5: { password: 'nucleus' } } })
  await press('Next')
  await see('The password that you entered is incorrect.')
  await press('OK')
  await password().fill('nucleus')
  await press('Send')
  await card(3)
  expect((await attemptOnSite()).responses[0]).toEqual({ answer: 'chlorophyll' })
})

test('access rules that are added during the attempt are met, and the page is saved', async () => {
  await start(modules.cell)
  await type(2, 'chlorophyll')
  const settings = { allowofflineattempts: 1 }
  // Both rules appear after the attempt was opened without any, so nothing has been asked or kept
  // for them. The user meets them during "Next", and the answer must still arrive when that is
  // done.
  await practiceSite.change({ quizzes: { 1: { password: 'nucleus', settings } } })
  await press('Next', 'OK')
  await password().fill('nucleus')
  await press('Send')
  await card(4)
  expect((await attemptOnSite()).responses[1]).toEqual({ answer: 'chlorophyll' })
})

test('without its password a download is not opened offline', async () => {
  await practiceSite.change({ quizzes: { 2: { password: 'nucleus' } } })
  await start(modules.sequential)
  await password().fill('nucleus')
  await press('Send')
  await card(1)
  await press('Back')
  await see('Continue the last attempt')
  // Removes just the kept password of this quiz. The downloaded pages stay on the device, so it is
  // the missing password that keeps the attempt closed.
  await (await app.qx.$qxSitesManager.getSite()).getDb().remove('mod_quiz_access_password', 2)
  app.goOffline()
  await press('Continue the last attempt', 'Send')
  await see(/^There was a problem connecting/)
})

test('whoever closes the form of a download is not asked again by the player', async () => {
  await practiceSite.change({ quizzes: { 2: { password: 'nucleus' } } })
  await start(modules.sequential)
  await expect.element(password()).toBeVisible()
  await press('Close')
  await expect.element(password()).not.toBeInTheDocument()
  // Closing the form must also make the button usable again, and the line below checks that the
  // player was not opened in the meantime.
  await expect.element(button('Attempt quiz now')).not.toHaveAttribute('aria-disabled')
  expect(app.qx.$qxNavigation.current?.name).toBe('site.mod_quiz')
})

test('"Check" counts once, although its reply was lost and it is pressed again', async () => {
  await practiceSite.change({ quizzes: { 1: { settings: { preferredbehaviour: 'adaptive' } } } })
  await start(modules.cell)
  await choose('The nucleus')
  const check = async () => (await card(1)).getByRole('button', { name: 'Check' }).click()
  // The site counts the wrong try, but the device does not learn of it. Pressing "Check" again
  // with the same answer must therefore not add a second failed try, while the new answer to
  // question 2 still has to arrive.
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await check()
  await press('OK')
  await see(/Error connecting to the server$/)
  await press('OK')
  await type(2, 'chlorophyll')
  await check()
  await press('OK')
  await see('Your answer is incorrect.')
  const { usage, responses } = await attemptOnSite()
  expect([usage.slots[0].failedTries, responses[1]]).toEqual([1, { answer: 'chlorophyll' }])
})

test.each([
  ['has all answers there', false],
  ['can be opened there although they cannot be sent', true],
])('an attempt that only a browser can submit %s', async (_, isRefused) => {
  const pages = [[bank.pigment], [awkwardQuestions.drawing]]
  await practiceSite.change({ quizzes: { 2: { pages, settings: { navmethod: 'free' } } } })
  await download(app, modules.sequential)
  await start(modules.sequential, 'Continue the last attempt')
  await type(1, 'chlorophyll')
  await next(2)
  await next()
  const site = await app.qx.$qxSitesManager.getSite()
  const answers: unknown[] = []
  // Notes what the site holds at the moment when the browser would open. That shows the order: the
  // answer must be there before, or be missing when the site refused it and the user left anyway.
  vi.spyOn(site, 'openWithAutoLogin').mockImplementation(async () => {
    answers.push((await attemptOnSite()).responses[0])
  })
  const refuse = { errorcode: 'error', message: 'A question is broken.' }
  if (isRefused) await practiceSite.fault({ on: process, refuse })
  await press('Open in browser')
  if (isRefused) await see(/Leave the quiz anyway/)
  if (isRefused) await press('OK')
  await see('Continue the last attempt')
  expect(answers).toEqual([isRefused ? {} : { answer: 'chlorophyll' }])

  // The attempt is finished elsewhere, as it would be in the browser. Coming back to the window is
  // then imitated by its focus, and the quiz page has to renew itself without being reopened.
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished', timefinish: 1 } } })
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  dispatchEvent(new FocusEvent('focus'))
  await see('Re-attempt quiz')
})

/** Turns the pages of the quiz with every type of question, each once its questions are drawn. */
async function turnEveryPage() {
  for (const slot of [1, 6, 11, 14, 18]) {
    await card(slot)
    const rendered = () => document.querySelectorAll('.qx-question-container').length
    // Waits until there are as many drawn questions as cards on the page. Turned earlier, a page
    // would have a form that lacks the fields of the questions still loading.
    await expect.poll(rendered).toBe(document.querySelectorAll('.qxa-quiz-card').length)
    await press('Next')
  }
  await see('Summary of attempt')
}

test('a page of which nothing was answered is not saved, whatever the types of its questions', async () => {
  await download(app, modules.everyType)
  await start(modules.everyType, 'Continue the last attempt')
  await turnEveryPage()
  const saved = await app.qx.$qxaModQuizOffline.getAttemptAnswers(1)
  // Slot 1 is the information item, whose "seen" field `PageAnswers` treats as changed so that the
  // site gets it once. Its sequence check goes along with it, but would not count as a change by
  // itself. No other question may leave a field here.
  expect(Object.keys(saved)).toEqual(['q1:1_-seen', 'q1:1_:sequencecheck'])
})

test.each(['before', 'after'])(
  'a download is renewed before it is played when another device has answered %s the quiz was opened',
  async (when) => {
    await download(app, modules.sequential)
    await app.openActivity(modules.sequential)
    await see('Continue the last attempt')
    const { usage, timemodified } = await attemptOnSite()
    // Imitates the other device: a new answer, a sequence check that has moved on, and below a
    // modification time one second later, by which the download can be recognised as older.
    Object.assign(usage.slots[0], { sequencecheck: 2, response: { answer: '1789' } })
    const answered = { usage, timemodified: timemodified + 1 }
    await practiceSite.change({ quizAttempts: { 1: answered } })
    // In the "before" case the quiz page is opened again and can read the change itself. In the
    // other case it still shows what it read earlier, so the difference has to be noticed when the
    // button is pressed.
    if (when === 'before') {
      await app.qx.$qxNavigation.back()
      await app.openActivity(modules.sequential)
    }
    await press('Continue the last attempt')
    await expect.element((await card(1)).getByRole('textbox')).toHaveValue('1789')
  },
)

test.each([
  ['', {}],
  [', also when the reply is lost', { on: process, lose: true, times: 1 }],
])('when the time runs out, the open page is submitted and reviewed%s', async (_, fault) => {
  // With a limit of 300 seconds, the attempt is one second over for the site and 302 seconds along
  // for the application. Both agree that the time is up, and the answer is still accepted.
  await startTimed(301)
  if ('on' in fault) await practiceSite.fault(fault)
  app.passTime(302)
  await waitForState(app.qx, 'site.mod_quiz-review')
  expect(await attemptOnSite()).toMatchObject({ state: 'finished', sumgrades: 1 })
})

test('when the time is up, the answers do not wait for a slow look at the end', async () => {
  await startTimed(301)
  // Other calls are answered.
  vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(false)
  // The fault is not cleared, so the look at the end stays unanswered for the whole test. The
  // attempt can be finished only if the answers are sent without waiting for it.
  await practiceSite.fault({ on: 'mod_quiz_get_attempt_access_information', hold: true })
  app.passTime(302)
  const isOver = async () => (await attemptOnSite()).state
  await expect.poll(isOver).toBe('finished')
})

test('a slow site shows the end of an attempt at once, and its review', async () => {
  await startTimed()
  await next(3)
  await next()
  vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(true)
  await practiceSite.fault({ on: 'get_user_attempts', delay: 500 })
  await submit(app)
  await app.qx.$qxNavigation.back()
  await see('Re-attempt quiz')
})

test('what was answered in time arrives, although the connection was lost when that ran out', async () => {
  await startTimed(301)
  // Offline before the time passes, so the first hand-in has to fail. The later one comes without
  // a click, and it also has to remove the notice, which nobody has closed.
  app.goOffline()
  app.passTime(302)
  const notice = page.getByRole('alertdialog')
  await expect.element(notice).toHaveTextContent(/Your answers are kept/)
  app.goOnline()
  await expect.poll(attemptOnSite).toMatchObject({
    state: 'finished',
    sumgrades: 1,
  })
  await expect.element(notice).not.toBeInTheDocument()
})

test('who presses "Next" just before the time is up reads nothing of a page that does not load', async () => {
  await startTimed()
  await practiceSite.fault({ on: readPage, delay: 3000, status: 502, times: 1 })
  await press('Next')
  // Waits until the answers have reached the site, which leaves just the slow page on its way. The
  // start is moved only after that, so the answers were still in time.
  await expect.poll(() => practiceSite.requests(process)).toHaveLength(1)
  await ageAttempt(301)
  app.passTime(302)
  await waitForState(app.qx, 'site.mod_quiz-review')
  expect(page.getByRole('alertdialog').query()).toBeNull()
})

test('a correction of a page that was saved already counts, though the page cannot be read when the time is up', async () => {
  await startTimed()
  await practiceSite.fault({ on: readPage, status: 502 })
  await press('Next', 'OK')
  await type(1, 'carotene')
  await ageAttempt(301)
  app.passTime(302)
  // The first call came from "Next", the second is the correction when the time is up. It has to
  // be sent although reading the page still fails.
  await expect.poll(() => practiceSite.requests(process)).toHaveLength(2)
  await see(/^The time is up/)
  await practiceSite.clearFaults()
  await expect.poll(attemptOnSite).toMatchObject({ state: 'finished' })
  expect((await attemptOnSite()).responses[0]).toEqual({ answer: 'carotene' })
})

test('a password that was changed is asked for when the time is up, though that could not be found out at first', async () => {
  await startTimed(301)
  await practiceSite.change({ quizzes: { 5: { password: 'nucleus' } } })
  // While the page cannot be read, the application cannot see that the password is the obstacle
  // and reports only that the time is up. The true reason shows with a later try, after the fault
  // is cleared.
  await practiceSite.fault({ on: readPage, status: 502 })
  app.passTime(302)
  await see(/^The time is up/)
  await press('OK')
  await practiceSite.clearFaults()
  await see('The password that you entered is incorrect.')
  await press('OK')
  await password().fill('nucleus')
  await press('Send')
  await expect.poll(attemptOnSite).toMatchObject({ state: 'finished', sumgrades: 1 })
})

test('nothing can be typed while the hand-in is tried again, unless a teacher gives more time', async () => {
  await startTimed()
  app.goOffline()
  app.passTime(302)
  await press('OK')
  await see(/^Your answers are still on their way/)
  const question = 'What is the green pigment of leaves called?'
  expect(shownText(question).query()).toBeNull()
  // Raises the limit from 5 to 20 minutes while the device is offline. The next try learns of it,
  // and has to give the question back instead of ending the attempt.
  await practiceSite.change({ quizzes: { 5: { settings: { timelimit: 1200 } } } })
  app.goOnline()
  // The next try may come only after five seconds.
  await see(question)
  await type(1, 'carotene')
  await next(3)
  expect((await attemptOnSite()).responses[0]).toEqual({ answer: 'carotene' })
})

test('without a review, answers that the site took too late are told', async () => {
  await practiceSite.change({ quizzes: { 5: { forbidsReview: true } } })
  await startTimed()
  // The site will take the attempt for 317 seconds old, 17 more than its limit allows. The start
  // is moved within the first send, so the application still hands in at its usual moment and the
  // delay seems to happen on the way.
  const timestart = Math.floor(Date.now() / 1000) - 317
  const { $qxaModQuizOnline: online } = app.qx
  const send = online.processAttempt.bind(online)
  vi.spyOn(online, 'processAttempt').mockImplementationOnce(async (...call) => {
    app.passTime(15)
    await practiceSite.change({ quizAttempts: { 1: { timestart } } })
    return send(...call)
  })
  app.passTime(302)
  await see(/^Your answers arrived after the time/)
})

test('without a review, answers that the site took in time are not called late when the reply is lost', async () => {
  await practiceSite.change({ quizzes: { 5: { forbidsReview: true } } })
  await startTimed()
  // The site takes the hand-in and just the reply is lost. Whether the answers came in time has to
  // be found out without it.
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  const { $qxaModQuizOnline: online } = app.qx
  const send = online.processAttempt.bind(online)
  vi.spyOn(online, 'processAttempt').mockImplementationOnce(async (...call) => {
    // Not earlier: a busy machine may need longer than the seconds in which answers are still in time. The site's
    // own clock is behind by what `passTime` has added.
    await ageAttempt(301 + 302)
    return send(...call)
  })
  app.passTime(302)
  await waitForState(app.qx, 'site.mod_quiz')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('the question before a submission closes when the time is up', async () => {
  await startTimed()
  await next(3)
  await next()
  await press('Submit all and finish')
  await see(/^Once you submit/)
  // The attempt is aged while the question is open, so the submission at the end of the time has
  // to close a dialog that nobody has answered.
  await ageAttempt(301)
  app.passTime(302)
  await waitForState(app.qx, 'site.mod_quiz-review')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('answers are sent first when the time is up, as reading their page may end the attempt', async () => {
  await startTimed(301)
  const { $qxaModQuiz: quizzes } = app.qx
  const read = quizzes.getAttemptData.bind(quizzes)
  // Every read of a page now ends the attempt on the site first. If the player read before it
  // sent, the answer would come too late, so the grade of 1 proves the order.
  vi.spyOn(quizzes, 'getAttemptData').mockImplementation(async (...request) => {
    await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
    return read(...request)
  })
  app.goOffline()
  app.passTime(302)
  await press('OK')
  app.goOnline()
  // The next try may come only after five seconds.
  await expect.poll(attemptOnSite).toMatchObject({ state: 'finished' })
  await waitForState(app.qx, 'site.mod_quiz-review')
  expect(await attemptOnSite()).toMatchObject({ sumgrades: 1 })
})

test('when the site ends the attempt with a page that it takes, its review opens', async () => {
  await startTimed()
  const { $qxaModQuizOnline: online } = app.qx
  const send = online.processAttempt.bind(online)
  // Adds `finish` to an ordinary page turn, so the site ends the attempt with it although the
  // player asked for the next page. `mockImplementationOnce` leaves later calls unchanged.
  vi.spyOn(online, 'processAttempt').mockImplementationOnce((id, answers, preflight) =>
    send(id, answers, preflight, { finish: true }),
  )
  await press('Next')
  await waitForState(app.qx, 'site.mod_quiz-review')
  expect(button('OK').query()).toBeNull()
})

test.each([true, false])(
  'who wakes the device after the end is told that the last answers are missing (no review: %s)',
  async (forbidsReview) => {
    await practiceSite.change({ quizzes: { 5: { forbidsReview } } })
    await startTimed()
    const timestart = Math.floor(Date.now() / 1000) - 500
    // The attempt began 500 seconds ago and ended after 300 of them, 200 seconds before now and
    // without the last answer. The notice has to quote that answer, as the site does not have it.
    const finished = { timestart, timefinish: timestart + 300, state: 'finished' }
    await practiceSite.change({ quizAttempts: { 1: finished } })
    app.goOffline()
    app.passTime(302)
    await press('OK')
    app.goOnline()
    await see(/^Your answers arrived after the time.*“chlorophyll”$/)
    await press('OK')
    await waitForState(app.qx, forbidsReview ? 'site.mod_quiz' : 'site.mod_quiz-review')
  },
)

test('a page that the site has is not called late when it is sent once more after the end', async () => {
  await practiceSite.change({ quizzes: { 5: { forbidsReview: true } } })
  await startTimed()
  // The answers arrive in time and just the next page fails, so they are sent once more 30 seconds
  // after the end. That repetition must not be reported as late, since the site has had them
  // before.
  await practiceSite.fault({ on: 'mod_quiz_get_attempt_data', status: 502, times: 1 })
  await press('Next')
  await press('OK')
  await ageAttempt(330)
  app.passTime(330)
  await waitForState(app.qx, 'site.mod_quiz')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('what never arrived is not taken for sent when the site has ended the attempt by itself', async () => {
  await practiceSite.change({ quizzes: { 5: { forbidsReview: true } } })
  await startTimed(301)
  await practiceSite.fault({ on: process, status: 502 })
  app.passTime(302)
  await press('OK')
  const { timestart } = await attemptOnSite()
  // The site has closed the attempt exactly at its limit without having received anything. A
  // finished state alone must therefore not be read as proof that the answers arrived.
  const finished = { timefinish: timestart + 300, state: 'finished' }
  await practiceSite.change({ quizAttempts: { 1: finished } })
  await practiceSite.clearFaults()
  await see(/^Your answers arrived after the time/)
})

test('an attempt that another window has handed in is left, though that could not be read at first', async () => {
  await practiceSite.change({ quizzes: { 5: { forbidsReview: true } } })
  await startTimed(301)
  const { timestart } = await attemptOnSite()
  const finished = { timefinish: timestart + 301, state: 'finished' }
  await practiceSite.change({ quizAttempts: { 1: finished } })
  // The end by the other window cannot be read at first, so the user learns just that the time is
  // up. When the list can be read again, the attempt is left and the unsent answer quoted.
  await practiceSite.fault({ on: 'mod_quiz_get_user_attempts', status: 502 })
  app.passTime(302)
  await see(/^The time is up/)
  await practiceSite.clearFaults()
  await see(/^Your answers arrived after the time.*“chlorophyll”$/)
  await press('OK')
  await waitForState(app.qx, 'site.mod_quiz')
})

test('a timed attempt has a clock although its end could not be read', async () => {
  await start(modules.timed)
  // Set before the password is sent, so the player opens without ever having read the end. A clock
  // must still be there, with its time below five minutes.
  await practiceSite.fault({ on: 'mod_quiz_get_attempt_access_information', status: 502 })
  await password().fill('membrane')
  await press('Send')
  const timer = page.getByRole('timer').visible().first()
  await expect.element(timer).toHaveTextContent(/4:[0-5]\d/)
})

test('the timer follows an end that is moved while the attempt is open', async () => {
  await start(modules.timed)
  await password().fill('membrane')
  await press('Send')
  await card(1)
  await practiceSite.change({ quizzes: { 5: { settings: { timelimit: 200 } } } })
  await next(3)
  const timer = page.getByRole('timer').visible().first()
  // The new limit of 200 seconds leaves at most 3:20. The pattern accepts 02:00 to 03:59, so a
  // timer that still counted down from the old 300 seconds would show 04 and fail.
  await expect.element(timer).toHaveTextContent(/0[23]:[0-5]\d$/)
})

test('a learner who is given more time is not disturbed when the first end comes', async () => {
  await start(modules.timed)
  await password().fill('membrane')
  await press('Send')
  await type(1, 'chloro')
  await practiceSite.change({ quizzes: { 5: { settings: { timelimit: 1200 } } } })
  const { $qxaModQuiz: quizzes } = app.qx
  const moved = await quizzes.getAttemptAccessInformation(5, 1, { cache: 'never' })
  // The player waits only two seconds for the new end, in which a busy site may not answer.
  vi.spyOn(quizzes, 'getAttemptAccessInformation').mockResolvedValue(moved)
  app.passTime(302)
  const timer = page.getByRole('timer').visible().first()
  // Of the new 1200 seconds 302 have passed, which leaves 898, or 14:58. Minute 14 as a whole is
  // accepted, for the seconds that the test itself takes.
  await expect.element(timer).toHaveTextContent(/14:[0-5]\d/)
  await expect.element((await card(1)).getByRole('textbox')).toHaveFocus()
  expect(await practiceSite.requests(process)).toEqual([])
})

test('a learner who is given more time goes on, though the look at the end was slow', async () => {
  await startTimed()
  await practiceSite.change({ quizzes: { 5: { settings: { timelimit: 1200 } } } })
  await practiceSite.fault({ on: 'mod_quiz_get_attempt_access_information', hold: true })
  app.passTime(302)
  // The held look at the end makes the player send the answers without knowing of the extra time.
  // The site leaves the attempt open, and the count below shows that they are not handed in again.
  await expect.poll(() => practiceSite.requests(process)).toHaveLength(1)
  await practiceSite.clearFaults()
  await type(1, 'carotene')
  const timer = page.getByRole('timer').visible().first()
  await expect.element(timer).toHaveTextContent(/14:[0-5]\d/)
  expect(await practiceSite.requests(process)).toHaveLength(1)
  await next(3)
  expect((await attemptOnSite()).responses[0]).toEqual({ answer: 'carotene' })
})

test('an attempt that the site abandons when the time runs out is left, though the reply is lost', async () => {
  await practiceSite.change({ quizzes: { 5: { settings: { graceperiod: 1 } } } })
  // 400 seconds are 100 more than the limit and far beyond the grace period of 1, so the site
  // abandons the attempt instead of accepting it. The player has to find that out although the
  // reply is lost.
  await startTimed(400)
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  app.passTime(302)
  await see('Never submitted')
  expect(await attemptOnSite()).toMatchObject({ state: 'abandoned' })
})

test('a device clock that is an hour ahead does not end a timed attempt', async () => {
  // The real function has to be kept before it is replaced, or the mock would call itself. By the
  // device's clock the five minutes would be over from the start, so the timer must not rest on
  // that clock alone.
  const now = Date.now
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 3_600_000)
  const seeTimeLeft = () =>
    expect.element(page.getByRole('timer').visible().first()).toHaveTextContent(/4:[0-5]\d/)
  await start(modules.timed)
  await password().fill('membrane')
  await press('Send')
  await card(1)
  await seeTimeLeft()
  expect(await practiceSite.requests(process)).toEqual([])

  await press('Back', 'Continue the last attempt')
  await type(1, 'chlorophyll')
  await seeTimeLeft()
  expect((await attemptOnSite()).state).toBe('inprogress')
})

test('the timer of a continued attempt follows the clock of a site that tells its time', async () => {
  const now = Date.now
  const { transport } = app.qx.$qxHttp
  const send = transport.send.bind(transport)
  // Gives each reply a `date` header with the true time, in the form that HTTP uses. It calls the
  // kept `now`, so the header stays right when the device's clock is changed below.
  vi.spyOn(transport, 'send').mockImplementation(async (request) => {
    const answer = await send(request)
    return { ...answer, headers: { ...answer.headers, date: new Date(now()).toUTCString() } }
  })
  await start(modules.timed)
  await password().fill('membrane')
  await press('Send')
  await card(1)
  await press('Back')
  // Set back 15 minutes only after the first visit, so the clock is wrong just for the continued
  // attempt. Trusting it would show about 19 minutes left instead of 4.
  vi.spyOn(Date, 'now').mockImplementation(() => now() - 900_000)
  await press('Continue the last attempt')
  await card(1)
  const timer = page.getByRole('timer').visible().first()
  await expect.element(timer).toHaveTextContent(/4:[0-5]\d/)
})

test('a quiz with an unknown access rule is left to the browser', async () => {
  await app.openActivity(modules.supervised)
  await see(/these access rules: quizaccess_supervisor/)
  await see('Open in browser')
  expect(button('Attempt quiz now').query()).toBeNull()
})

test('a question of an unknown type leaves the others working', async () => {
  const pages = [[awkwardQuestions.glucose, bank.pigment]]
  await practiceSite.change({ quizzes: { 1: { pages } } })
  // Goes straight to the player. The unsupported question is in slot 1, and the one in slot 2
  // still has to be drawn, answered and saved.
  await app.qx.$qxNavigation.go('site.mod_quiz-player', { courseid: 2, quizid: 1 })
  await see(/not supported by the app: formula/)
  await type(2, 'chlorophyll')
  await next()
  expect((await attemptOnSite()).responses[1]).toEqual({ answer: 'chlorophyll' })
})

test('right answers of every type survive the form, the device and the synchronisation', async () => {
  await download(app, modules.everyType)
  const { usage } = await attemptOnSite()
  const right = usage.slots.map(({ question }) => typeOf(question).rightResponse(question))
  // The form stores true and false for checkboxes.
  const asStored = (value: string) => (/^(true|false)$/.test(value) ? value === 'true' : value)
  // Builds the names under which the form has its fields. Slots count from 1, so the response at
  // index 0 gets the prefix of slot 1.
  const answers = right.flatMap((response, index) =>
    Object.entries(response).map(([name, value]) => [
      prefixOf(usage, index + 1) + name,
      asStored(value),
    ]),
  )
  await app.qx.$qxQuestion.saveAnswers('qxaModQuiz', 3, 1, 3, Object.fromEntries(answers))
  // The whole form is saved, as if the user had given all of its answers.
  vi.spyOn(AttemptSession.prototype, 'pickAnswers').mockImplementation((form) => form)
  await start(modules.everyType, 'Continue the last attempt')
  await turnEveryPage()
  await submit(app)
  const states = (await attemptOnSite()).usage.slots.map(({ state }) => state)
  // The 17 automatic grades stand between the information item, which has nothing to grade, and
  // two questions that a teacher has to grade: 20 slots in all.
  const automatic = Array<string>(17).fill('gradedright')
  expect(states).toEqual(['finished', ...automatic, 'needsgrading', 'needsgrading'])
})

test('a link opens one page of a review', async () => {
  await start(modules.cell)
  await card(1)
  await press('Open the navigation panel', 'Finish attempt…')
  await submit(app)
  // The page number in the link counts from 0, so `page=2` is the third page, the one with
  // question 7.
  const url = `${practiceSite.url}/mod/quiz/review.php?attempt=1&page=2`
  await app.qx.$qxContentLinksHelper.handleLink(url)
  await expect.element(button('Previous')).toBeVisible()
  await card(7)
  expect(button('Next').query()).toBeNull()
})
