/*
 * Tests assignments in the browser against the practice site, from writing and submitting work to
 * grading it and listing what needs grading. Small helpers press buttons and fill fields as a user
 * would, while `changeAssign` and `practiceSite` alter or read the site directly, in the place of
 * another device or grader. Many tests download an activity, work offline, go online again and
 * compare what has reached the site. Since sending and transitions take time, such results are
 * polled for. Tests work as a student until they call `signInAsTeacher`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { answerFileChooser } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { qxCoreSettingsRichTextEditor } from '@/core/settings'
import { timestamp } from '@/core/util/times'
import { editState, listState, qxaModAssignEventSubmitGrade, reviewState } from './constants'
import {
  assignOnSite,
  attemptOnSite,
  changeAssign,
  drawing,
  essay,
  listWaiting,
  maps,
  maya,
  oliver,
  priya,
  report,
  survey,
  talk,
  wei,
} from './testing'
import type { AssignSettings } from './wire'

const app = setUpActivityTests()

/**
 * Without `exact`, a name also matches as part of a longer one: "Grade out of 10" would find
 * "Grade out of 100".
 */
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * Takes the first match, since a text may be on the page more than once, for instance during a
 * transition.
 */
const see = (text: string | RegExp) => expect.element(shownText(text).first()).toBeVisible()

/**
 * Presses the buttons in turn and waits for each, so the "OK" of a dialog can follow the button
 * that opens it.
 */
async function click(...names: string[]) {
  for (const name of names) {
    // During a transition two screens may have the button.
    await expect.poll(() => button(name).elements()).toHaveLength(1)
    await button(name).click()
  }
}

/** Saves, and waits until the editor is gone: it stays in the document until its transition has ended. */
async function saveAndClose() {
  await click('Save', 'OK')
  await expect.poll(() => document.querySelector('.qx-attachments')).toBeNull()
}

async function attach(name: string) {
  // Not awaited: the answer has to be ready before the clicks below, which are what opens the
  // chooser.
  void answerFileChooser(new File([name], name))
  await click('Add file')
  await shownText('File').click()
  await see(name)
}

/**
 * Needs the connection, so tests that work offline call it before `goOffline`.
 */
async function download(moduleId: number) {
  const module = await app.findModule(moduleId)
  await app.qx.$qxCoursePrefetchDelegate.prefetchModule(module, module.course)
}

/**
 * Has the download handlers updated after the change of user, so call this before `download` in a
 * teacher's test.
 */
async function signInAsTeacher() {
  await signIn(app.qx, 'teacher')
  await app.qx.$qxLoginHelper.openState('', {})
  await app.qx.$qxCoursePrefetchDelegate.updateHandlers()
}

async function openGradeTab(moduleid: number, submitid: number) {
  // An earlier review stays in the document until its transition has ended.
  await expect.poll(() => document.querySelector('.qxa-assign-submission')).toBeNull()
  await app.qx.$qxNavigation.go(reviewState, { moduleid, courseid: 2, submitid })
  await page.getByRole('tab', { name: 'Grade' }).click()
}

test('a downloaded assignment is written, edited and submitted offline, through a restart', async () => {
  await download(maps)
  app.goOffline()
  await app.openActivity(maps)
  await click('Add submission')
  await field('Online text submissions').fill('Poland is gone.')
  await attach('first.txt')
  await saveAndClose()
  await click('Edit submission')
  await attach('second.txt')
  await saveAndClose()
  // The first press comes before the statement is accepted and must be refused. Only the second,
  // after the box is ticked, submits.
  await click('Submit assignment')
  await see('Please accept the submission statement.')
  await click('OK')
  // The refusal has to be gone before the checkbox is clicked, and so that the next "OK" is that
  // of the confirmation.
  await expect.element(button('OK')).not.toBeInTheDocument()
  await page.getByRole('checkbox').click()
  await click('Submit assignment', 'OK')
  // Waits until the submission is stored on the device, or the restart could come before it was
  // saved.
  await expect
    .poll(() => app.qx.$qxaModAssignOffline.getSubmission(3))
    .toMatchObject({ submitted: true })

  await app.restart()
  app.goOnline()
  await app.openActivity(maps)
  await see('Submitted for grading')
  const text = expect.stringContaining('Poland is gone.')
  expect(await attemptOnSite(maps)).toMatchObject({ text, files: ['first.txt', 'second.txt'] })
})

test('a missing extension that is sent as text is none', async () => {
  // The string "0" is truthy in JavaScript, so left as text it would pass for an extension date.
  const body = { lastattempt: { extensionduedate: '0' }, warnings: [] }
  await practiceSite.fault({ on: 'get_submission_status', status: 200, body })
  const status = await app.qx.$qxaModAssign.getSubmissionStatus(1)
  expect(status.lastattempt?.extensionduedate).toBe(0)
})

test('the submission is read side by side with the assignment', async () => {
  // With the list of assignments held back, the status can be requested only if it does not wait
  // for that list.
  await practiceSite.fault({ on: 'mod_assign_get_assignments', hold: true })
  await app.openActivity(report)
  await expect.poll(() => practiceSite.requests('get_submission_status')).toHaveLength(1)
  await practiceSite.clearFaults()
  await see('Submission status')
  // Still one request once the screen is filled, so the early answer was used and not asked for
  // again.
  expect(await practiceSite.requests('get_submission_status')).toHaveLength(1)
})

test('a draft that was submitted on another device shows so when it is opened again', async () => {
  await app.openActivity(drawing)
  await see('Draft (not submitted)')
  const submitted = { status: 'submitted', timemodified: timestamp() }
  // Changes the site only. The second opening has to fetch this, not show the draft that was
  // loaded before.
  await changeAssign(drawing, { submissions: { 1: submitted } })
  await app.openActivity(drawing)
  await see('Submitted for grading')
})

test('a new attempt starts from the previous one as it was written, and takes a further file', async () => {
  const { submissions } = await assignOnSite(report)
  const { id, text } = submissions.find(({ userid }) => userid === maya)!
  // The `:-)` is added to find out later whether the text was copied as typed or as formatted for
  // display.
  await changeAssign(report, { submissions: { [id]: { text: `${text} :-)` } } })
  await app.openActivity(report)
  await see('2 out of 3')
  await click('Add a new attempt based on previous submission', 'OK')
  await waitForState(app.qx, editState)
  await attach('why.txt')
  await click('Save', 'OK')
  // Attempt number 1 is the one the screen calls "2 out of 3", as the numbers start from 0. The
  // `s` flag lets the pattern run across line breaks in the text.
  await expect
    .poll(() => attemptOnSite(report))
    .toMatchObject({
      attemptnumber: 1,
      status: 'draft',
      text: expect.stringMatching(/went limp.* :-\)/s),
      files: ['Measurements.csv', 'why.txt'],
    })
})

test('leaving the editor asks, and deletes the picked files', async () => {
  await app.openActivity(maps)
  await click('Add submission')
  const clear = vi.spyOn(app.qx.$qxFileUploaderHelper, 'clearTmpFiles')
  await attach('notes.txt')
  // Not awaited, since the question that this raises is answered only further down.
  void app.qx.$qxNavigation.back()
  await see(/All changes will be lost/)
  await click('OK')
  // The calls are nested as call, argument, file list. `flat(2)` turns [[[file]]] into [file], so
  // this also checks that just one file was passed.
  await expect.poll(() => clear.mock.calls.flat(2)).toMatchObject([{ name: 'notes.txt' }])
})

test("a team's work waits under the member who wrote it", async () => {
  await download(survey)
  app.goOffline()
  await app.openActivity(survey)
  await click('Edit submission')
  await attach('birds.txt')
  await saveAndClose()
  await see('Not sent')
  await see('birds.txt')
  app.goOnline()
  // Submitting has to take the waiting file along: the site ends up with the earlier Pond.csv and
  // the new birds.txt.
  await click('Submit assignment', 'OK')
  await see('Submitted for grading')
  expect(await attemptOnSite(survey, 0, 1)).toMatchObject({ files: ['Pond.csv', 'birds.txt'] })
})

test('a refused text stays in the form; without drafts an accepted one is submitted', async () => {
  await app.openActivity(essay)
  await click('Add submission')
  // 301 words are one more than the limit of 300, the smallest number that has to be refused.
  await field('Online text submissions').fill('word '.repeat(301))
  await see('Word limit: 301 / 300 words')
  await page.getByRole('checkbox').click()
  await click('Save')
  await see(/The word limit is 300/)
  await click('OK')
  // The refused text must not be waiting on the device either, where a later synchronisation would
  // send it.
  expect(await listWaiting(app.qx)).toEqual([])
  // The statement was accepted above and the form is still the same, so this save needs no second
  // tick.
  await field('Online text submissions').fill('No.')
  await click('Save')
  await see('Submitted for grading')
})

test('points and a comment given offline arrive, and the comment then yields to a newer one', async () => {
  await signInAsTeacher()
  await download(drawing)
  app.goOffline()
  await openGradeTab(drawing, oliver)
  // One point above the maximum. The device is offline, so the range has to be checked without the
  // site.
  await field('Grade out of 100').fill('101')
  await click('Done')
  await see('Supplied grade is invalid')
  await click('OK')
  // A comma has to work as the decimal mark: the site is expected to get 7.5.
  await field('Grade out of 100').fill('7,5')
  await click('Edit')
  await field('Feedback comments').fill('Old')
  // This "Done" belongs to the comment's editor and leads back to the review. The next one there
  // saves the grade and leaves the form.
  await click('Done')
  await waitForState(app.qx, reviewState)
  await see('Not sent')
  await click('Done')
  await waitForState(app.qx, 'site.myoverview')
  // Opened again while still offline, so the grade and the comment can come only from the device.
  await openGradeTab(drawing, oliver)
  await see('Grade not synced')
  await see('Old')
  await click('Done')
  await waitForState(app.qx, 'site.myoverview')

  app.goOnline()
  await expect
    .poll(() => app.qx.$qxaModAssignSync.syncAll().then(() => listWaiting(app.qx)))
    .toEqual([])
  const { grades } = await assignOnSite(drawing)
  expect(grades[oliver]).toMatchObject({ grade: 7.5, comment: expect.stringContaining('Old') })
  const { assignments } = await practiceSite.state()
  // Changed on the site after the offline comment has arrived. If the form still preferred the
  // device's text, it would show "Old".
  assignments[0].grades[oliver].comment = 'Newer'
  await practiceSite.change({ assignments })
  await openGradeTab(drawing, oliver)
  await see('Newer')
})

test('an add-on has the grading form on top send itself once, and none below it', async () => {
  const sending = vi.spyOn(app.qx.$qxaModAssignSync, 'submitGradingForm')
  await signInAsTeacher()
  await openGradeTab(drawing, oliver)
  await field('Grade out of 100').fill('75')
  const another = { moduleid: drawing, courseid: 2, submitid: priya }
  // Puts a second review on top of the first, which stays in the document. That is why the lines
  // below take the last match.
  await app.qx.$qxNavigation.go(reviewState, another)
  await page.getByRole('tab', { name: 'Grade' }).last().click()
  await field('Grade out of 100').last().fill('50')
  // Both events are fired without a pause, so the second comes while the first is still being
  // sent. It must not start another sending.
  for (let times = 0; times < 2; times++) app.qx.$qxEvents.trigger(qxaModAssignEventSubmitGrade)
  const gradesOnSite = async () => (await assignOnSite(drawing)).grades
  await expect.poll(async () => (await gradesOnSite())[priya]?.grade).toBe(50)
  expect(sending).toHaveBeenCalledOnce()
  // The form below has neither sent its 75 nor lost it.
  await expect.element(field('Grade out of 100')).toHaveValue('75')
})

test('a grade that waits for its grader to see a newer submission is sent by "Done" alone', async () => {
  await signInAsTeacher()
  await download(drawing)
  app.goOffline()
  await openGradeTab(drawing, oliver)
  await field('Grade out of 100').fill('75')
  await click('Done')
  await waitForState(app.qx, 'site.myoverview')
  const { id = 0, timemodified = 0 } = await attemptOnSite(drawing, oliver)
  // Makes the submission a minute newer than the one that was graded, so the waiting grade is for
  // older work.
  await changeAssign(drawing, { submissions: { [id]: { timemodified: timemodified + 60 } } })
  app.goOnline()
  // Whether this run rejects does not matter here, only that no grade has arrived after it.
  await app.qx.$qxaModAssignSync.syncAll().catch(() => {})
  expect((await assignOnSite(drawing)).grades[oliver]).toBeUndefined()

  await openGradeTab(drawing, oliver)
  await see('Grade not synced')
  // Nothing is typed again. The form has now been opened with the newer submission, so "Done"
  // confirms the stored 75.
  await click('Done')
  await expect
    .poll(async () => (await assignOnSite(drawing)).grades[oliver])
    .toMatchObject({ grade: 75 })
})

test.each([
  ['gives the team its points again', 2],
  ['leaves another member a grade of their own', 4],
])('for new work, "Done" alone %s', async (_, grade) => {
  const { id = 0 } = await attemptOnSite(survey, 0, 1)
  // maya has 2 points in both runs, given at time 1. oliver has the same 2 in the first run and 4
  // of his own in the second.
  const given = { grade: 2, comment: '', grader: 2, time: 1 }
  await changeAssign(survey, {
    submissions: { [id]: { status: 'submitted' } },
    grades: { [maya]: given, [oliver]: { ...given, grade } },
  })
  await signInAsTeacher()
  await openGradeTab(survey, maya)
  await click('Done')
  const gradesOnSite = async () => (await assignOnSite(survey)).grades
  // A time above 1 shows that maya was graded anew. Only then does it mean anything to look at
  // oliver's grade.
  await expect.poll(async () => (await gradesOnSite())[maya].time).toBeGreaterThan(1)
  const { time, ...others } = (await gradesOnSite())[oliver]
  // In the first run [2, true] is expected, the same points given again. In the second it is [4,
  // false], a grade nobody has touched.
  expect([others.grade, time > 1]).toEqual([grade, grade === 2])
})

test('a replaced file shows as outdated, also when the site does not say when files were changed', async () => {
  await changeAssign(drawing, { hidesFileTimes: true })
  await signInAsTeacher()
  await download(drawing)
  const open = () =>
    app.qx.$qxNavigation.go(reviewState, { moduleid: drawing, courseid: 2, submitid: oliver })
  await open()
  await see('Downloaded')
  const { id = 0, timemodified = 0 } = await attemptOnSite(drawing, oliver)
  // With no times for the files, the later time of the submission is the only sign that the
  // download is old.
  await changeAssign(drawing, { submissions: { [id]: { timemodified: timemodified + 60 } } })
  await click('Refresh')
  await see('Newer version available')
})

test('a refresh asks before it replaces a typed grade', async () => {
  await signInAsTeacher()
  await openGradeTab(drawing, oliver)
  await field('Grade out of 100').fill('8')
  await click('Refresh', 'Cancel')
  await expect.element(field('Grade out of 100')).toHaveValue('8')
})

test('the window closes without a question over a grading form, unless something was typed', async () => {
  // `dispatchEvent` returns false if a listener has cancelled the event, which is how a page asks
  // before it closes. True therefore means that no question comes.
  const closesAtOnce = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await signInAsTeacher()
  await openGradeTab(drawing, oliver)
  await expect.element(field('Grade out of 100')).toBeVisible()
  expect(closesAtOnce()).toBe(true)
  await field('Grade out of 100').fill('8')
  expect(closesAtOnce()).toBe(false)
})

test('a refresh under way leaves the grade that is being typed, and the focus', async () => {
  await signInAsTeacher()
  await openGradeTab(drawing, oliver)
  // Keeps the refresh under way until the fault is cleared, so that the 7 is typed in the middle
  // of it.
  await practiceSite.fault({ on: 'get_submission_status', hold: true })
  await click('Refresh')
  const grade = field('Grade out of 100')
  await grade.click()
  await userEvent.keyboard('7')
  await practiceSite.clearFaults()
  await expect.element(button('Refresh')).not.toHaveAttribute('aria-disabled', 'true')
  // Typed without another click: the field reads 75 only if it has kept both the 7 and the focus.
  await userEvent.keyboard('5')
  await expect.element(grade).toHaveValue('75')
})

test('after a newer grade is told of, the form shows the rest of it, and then replaces it', async () => {
  await signInAsTeacher()
  await openGradeTab(drawing, priya)
  const grade = field('Grade out of 100')
  await grade.fill('95')
  const { time } = (await assignOnSite(drawing)).grades[priya]
  // One second later than the grade that was on the site when the form opened, which is enough to
  // count as newer.
  const theirs = { grade: 80, comment: 'Theirs', time: time + 1 }
  await changeAssign(drawing, { grades: { [priya]: theirs } })
  await click('Done')
  await see(/grade was modified in the site/)
  await click('OK')
  await see('Theirs')
  await expect.element(grade).toHaveValue('95')
  // The first "Done" must have sent nothing, so the site still has the other grader's 80.
  expect((await assignOnSite(drawing)).grades[priya]).toMatchObject(theirs)
  // Now that the grader has been told, the 95 replaces the 80. The comment was not typed here, so
  // theirs stays.
  await click('Done')
  await expect
    .poll(async () => (await assignOnSite(drawing)).grades[priya])
    .toMatchObject({ grade: 95, comment: 'Theirs' })
})

test('a scale and an outcome go to the whole team, and a later comment keeps what others chose', async () => {
  await signInAsTeacher()
  await openGradeTab(survey, wei)
  await page.getByRole('combobox', { name: 'Grade' }).selectOptions('Good')
  await page.getByRole('combobox', { name: 'Keeping records' }).selectOptions('Alone')
  await click('Done')
  // "Good" and "Alone" are both stored as 3, and outcome 1000, where nothing was chosen, as 0. The
  // same values have to reach wei and member 6 of the team.
  const given = { grade: 3, outcomes: { 1000: 0, 1001: 3 } }
  await expect
    .poll(async () => (await assignOnSite(survey)).gradebook)
    .toMatchObject({ [wei]: given, 6: given })
  await waitForState(app.qx, 'site.myoverview')

  await openGradeTab(survey, wei)
  const { time = 0 } = (await assignOnSite(survey)).gradebook[wei]
  // Another grader's choice for outcome 1000, a second later than the grade sent above. This
  // grader adds only a comment, so the 1 must survive.
  const changed = { outcomes: { 1000: 1 }, time: time + 1 }
  await practiceSite.change({ grades: { [survey]: { [wei]: changed } } })
  await click('Edit')
  await field('Feedback comments').fill('A long list')
  await click('Done')
  await waitForState(app.qx, reviewState)
  await click('Done')
  const feedback = expect.stringContaining('A long list')
  await expect
    .poll(async () => (await assignOnSite(survey)).gradebook)
    .toMatchObject({ [wei]: { grade: 3, outcomes: { 1000: 1, 1001: 3 }, feedback } })
})

test('under blind marking no name shows, and a waiting grade is found', async () => {
  await signInAsTeacher()
  await download(essay)
  app.goOffline()
  await app.qx.$qxNavigation.go(listState, { moduleid: essay, courseid: 2, status: 'needgrading' })
  await shownText(/^\s*Participant 285/).click()
  await page.getByRole('tab', { name: 'Grade' }).click()
  await field('Grade out of 10').fill('8')
  // Searches the whole page and not only the form, so a name left in a heading or a list would
  // fail the test too.
  expect(document.body.textContent).not.toContain('Oliver')
  await click('Done')
  await waitForState(app.qx, listState)
  await see('Grade not synced')
  // The grade is stored under `oliver`, not under the 285 that the screens show.
  expect(await app.qx.$qxaModAssignOffline.grades.list()).toMatchObject([
    { userid: oliver, grade: 8 },
  ])
})

test('what needs grading shows at once, and what was changed after its grading joins it', async () => {
  // Time 1 is a second into 1970, long before the submission was changed, so this graded work
  // counts as changed since.
  await changeAssign(drawing, { grades: { [priya]: { time: 1 } } })
  await signInAsTeacher()
  // While statuses are held back, Oliver's ungraded work has to show already. Whether Priya's
  // belongs there is known only from a status, so it may join only after the release.
  await practiceSite.fault({ on: 'get_submission_status', hold: true })
  await app.qx.$qxNavigation.go(listState, {
    moduleid: drawing,
    courseid: 2,
    status: 'needgrading',
  })
  await see(/^\s*Oliver/)
  expect(shownText(/^\s*Priya/).elements()).toEqual([])
  await practiceSite.clearFaults()
  await see(/^\s*Priya/)
})

test('a status that the site refuses hides nothing else that needs grading', async () => {
  const grade = { grade: 5, grader: 4, comment: '' }
  // 2 ** 32 seconds lies in the year 2106, so that grade counts as later than its submission. The
  // grades at time 1 count as older than theirs.
  const [changed, unchanged] = [1, 2 ** 32].map((time) => ({ ...grade, time }))
  await changeAssign(drawing, { grades: { [oliver]: changed, [priya]: changed, 7: unchanged } })
  await signInAsTeacher()
  const refuse = { errorcode: 'nopermission' }
  // Refuses a single request, so one of the two changed submissions still gets its status and has
  // to be listed.
  await practiceSite.fault({ on: 'get_submission_status', refuse, times: 1 })
  const needGrading = { moduleid: drawing, courseid: 2, status: 'needgrading' }
  await app.qx.$qxNavigation.go(listState, needGrading)
  // The statuses are read side by side, so the refused one can be that of either.
  await see(/^\s*(Oliver|Priya)/)
})

test("the list of submissions tells whether a grader's download is outdated", async () => {
  await signInAsTeacher()
  await download(drawing)
  const registry = app.qx.$qxCoursePrefetchDelegate
  const module = await app.findModule(drawing)
  const refreshedStatus = async () => {
    // Invalidated first, or the second call could answer with the status found before the grade
    // was added.
    await registry.invalidateModules([module], 2)
    return registry.getModuleStatus(module, 2)
  }
  const countRequests = async () => (await practiceSite.requests('get_submission_status')).length
  const before = await countRequests()
  expect(await refreshedStatus()).toBe('downloaded')
  const grade = { grade: 5, grader: 4, time: 1, comment: '' }
  await changeAssign(drawing, { grades: { [oliver]: grade } })
  expect(await refreshedStatus()).toBe('outdated')
  // The number of status requests has not grown, so the change was noticed without asking about
  // single submissions.
  expect(await countRequests()).toBe(before)
})

/**
 * Has `change` alter the settings of one module in place, then writes all assignments back. What
 * the callback returns is ignored, so a bare `push` or `delete` will do.
 */
async function changeSettings(cmid: number, change: (settings: AssignSettings) => void) {
  const { assignments } = await practiceSite.state()
  for (const each of assignments) if (each.cmid === cmid) change(each.settings)
  await practiceSite.change({ assignments })
}

test('a load in the background replaces no button that is about to be pressed', async () => {
  await app.openActivity(maps)
  const add = button('Add submission')
  await expect.element(add).toBeVisible()
  // Kept for the comparison at the end, where `toBe` passes only for the very same element and not
  // for a new button that looks alike.
  const before = add.element()
  await practiceSite.change({ modules: { [maps]: { name: 'A map of the pond' } } })
  await app.qx.$qxSite.noteChange('qxaModAssign')
  // The new name proves that the background load has reached the screen, so the comparison does
  // not come too early.
  await see('A map of the pond')
  expect(add.element()).toBe(before)
})

test('an unsupported plug-in is named in place of the edit button', async () => {
  // Switches on a submission plug-in that the application cannot edit. The message has to give its
  // name, "sketch".
  await changeSettings(maps, ({ configs }) =>
    configs.push({ plugin: 'sketch', subtype: 'assignsubmission', name: 'enabled', value: '1' }),
  )
  await app.openActivity(maps)
  await see(/some plugins aren't supported for editing:\s*sketch/)
  expect(button('Add submission').elements()).toEqual([])
})

// The essay is submitted as soon as it is saved, so the block comes before writing. The drawing
// has a draft stage and is blocked only at submitting.
test.each([
  [essay, /You cannot add or edit .* submission statement/, 'Add submission'],
  [drawing, /You cannot submit for grading .* submission statement/, 'Submit assignment'],
])('without the text of its statement, module %i warns', async (cmid, warning, action) => {
  // Removes the text alone and leaves the other settings as they were, so the statement is still
  // asked for but cannot be shown.
  await changeSettings(cmid, (settings) => delete settings.submissionstatement)
  await app.openActivity(cmid)
  await see(warning)
  expect(button(action).elements()).toEqual([])
})

test('without the rich text editor, line breaks are kept', async () => {
  await app.qx.$qxConfig.set(qxCoreSettingsRichTextEditor, false)
  // Also runs when the test fails, so the changed setting does not carry over into later tests.
  onTestFinished(async () => void (await app.qx.$qxConfig.set(qxCoreSettingsRichTextEditor, true)))
  await app.openActivity(maps)
  await click('Add submission')
  await field('Online text submissions').fill('One\nTwo')
  await click('Save')
  // The field holds plain text, so its line break has to become `<br>` or it would be lost when
  // shown as HTML.
  await expect.poll(() => attemptOnSite(maps)).toMatchObject({ text: '<p>One<br>Two</p>' })
})

test.each(['online', 'offline'])(
  'a comment is edited %s as it was written, not as the site shows it',
  async (where) => {
    await app.qx.$qxConfig.set(qxCoreSettingsRichTextEditor, false)
    onTestFinished(
      async () => void (await app.qx.$qxConfig.set(qxCoreSettingsRichTextEditor, true)),
    )
    const comment = '<p>Good :-)</p>'
    await changeAssign(drawing, { grades: { [priya]: { comment } } })
    await signInAsTeacher()
    if (where === 'offline') {
      // Offline the comment can come only from the download, which therefore has to hold the
      // written form as well.
      await download(drawing)
      app.goOffline()
    }
    await openGradeTab(drawing, priya)
    await click('Edit')
    // The tags and the `:-)` have to stand in the field just as stored. A version made for display
    // would otherwise be saved over the original.
    await expect.element(field('Feedback comments')).toHaveValue(comment)
  },
)

test('a download has the files that a reopened attempt shows', async () => {
  await download(report)
  app.goOffline()
  await app.openActivity(report)
  await see('Measurements.csv')
  await see('Downloaded')
})

test('a grader allows another attempt', async () => {
  await signInAsTeacher()
  await openGradeTab(report, oliver)
  await page.getByRole('checkbox', { name: 'Allow another attempt' }).click()
  await click('Done')
  await see('Success')
  await expect
    .poll(() => attemptOnSite(report, oliver))
    .toMatchObject({ attemptnumber: 1, status: 'reopened' })
})

test('after a refused grade the form follows the settings that have changed meanwhile', async () => {
  await signInAsTeacher()
  await openGradeTab(drawing, oliver)
  await field('Grade out of 100').fill('75')
  // Changes the site from points to a scale of two entries while the form is open, so the 75 no
  // longer fits and is refused.
  await practiceSite.change({ modules: { [drawing]: { scale: 'Fair, Good', maxgrade: 2 } } })
  await click('Done')
  await click('OK')
  await page.getByRole('combobox', { name: 'Grade' }).selectOptions('Good')
  await click('Done')
  // "Good" is the second entry of the new scale "Fair, Good" and is therefore stored as 2.
  await expect.poll(async () => (await assignOnSite(drawing)).grades[oliver]?.grade).toBe(2)
})

test('a scale and an outcome chosen offline show again, and arrive', async () => {
  const choice = (name: string) => page.getByRole('combobox', { name })
  await signInAsTeacher()
  await download(survey)
  app.goOffline()
  await openGradeTab(survey, wei)
  await choice('Grade').selectOptions('Good')
  await choice('Keeping records').selectOptions('With help')
  await click('Done')
  await waitForState(app.qx, 'site.myoverview')
  // Still offline, so the choices shown again can come only from what was stored on the device.
  await openGradeTab(survey, wei)
  await expect.element(choice('Grade')).toHaveDisplayValue('Good')
  await expect.element(choice('Keeping records')).toHaveDisplayValue('With help')
  // The grading form is still open, and must not hold back the synchronisation.
  app.goOnline()
  await expect
    .poll(() => app.qx.$qxaModAssignSync.syncAll().then(() => listWaiting(app.qx)))
    .toEqual([])
  // On this scale "Good" is 3. "With help" is 2 for outcome 1001, and the outcome left alone is 0.
  const given = { grade: 3, outcomes: { 1000: 0, 1001: 2 } }
  expect((await assignOnSite(survey)).gradebook).toMatchObject({ [wei]: given })
})

test('in a detail pane the focus stays with the submission when its form goes', async () => {
  // Wide enough for the list and the submission to stand side by side.
  await page.viewport(1200, 800)
  await signInAsTeacher()
  await app.openActivity(drawing)
  await shownText('Submitted').first().click()
  // In a wide window, the list opens its first submission by itself.
  await see('Onion cell.jpg')
  await page.getByRole('tab', { name: 'Grade' }).click()
  const done = page.getByRole('button', { name: 'Done' })
  await page.getByRole('textbox', { name: /Grade/ }).fill('7')
  // A tap on iOS, and some screen readers, leave the focus in the field.
  ;(done.element() as HTMLElement).click()
  // A browser drops the focus to the body when the focused field is removed. It has to move to
  // this column instead, so that keyboard users keep their place.
  const content = document.querySelector<HTMLElement>('[role=region] .qx-column')
  await expect.element(content).toHaveFocus()
  expect((await assignOnSite(drawing)).grades[oliver]?.grade).toBe(7)
})

test('feedback shows although the address of the grading page cannot be read', async () => {
  await signInAsTeacher()
  // Makes the request for the course contents fail, which must not keep the feedback from showing.
  await practiceSite.fault({ on: 'core_course_get_contents', status: 500 })
  await openGradeTab(talk, oliver)
  await see('Nobody will forget the tardigrade.')
})

test('a grade that was given on the site shows on the way back from there', async () => {
  await signInAsTeacher()
  await openGradeTab(talk, priya)
  // Mocked so that no page is really opened and the test keeps its window.
  vi.spyOn(app.qx.$qxUtil, 'openInBrowser').mockReturnValue()
  await click('Open in browser')
  // Made between leaving and coming back, so only a new load on the return can show it.
  await changeAssign(talk, { grades: { [priya]: { grade: 85, comment: 'Well told', time: 1 } } })
  // The window's real focus is not under the test's control, so both the state and the event of a
  // return are imitated.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  dispatchEvent(new FocusEvent('focus'))
  await see('Well told')
})

/**
 * Turns the function off on the site, then updates the site information that the application
 * holds, which would otherwise still list the function.
 */
async function disableFunction(name: string) {
  await practiceSite.change({ settings: { functionsOff: [name] } })
  await app.qx.$qxSitesManager.updateSiteInfo(app.qx.$qxSite.getId() ?? '')
}

test('a site without the grading form takes the grade, and shows outcomes as text', async () => {
  await signInAsTeacher()
  await disableFunction('mod_assign_submit_grading_form')
  await openGradeTab(survey, wei)
  await page.getByRole('combobox', { name: 'Grade' }).selectOptions('Fair')
  await see('Keeping records')
  // The one combo box left is that of the grade. The outcome is still named on the screen but can
  // no longer be chosen.
  expect(page.getByRole('combobox').elements()).toHaveLength(1)
  await click('Done')
  await expect.poll(async () => (await assignOnSite(survey)).grades[wei]?.grade).toBe(2)
})

test("a site without the status function shows a participant's submission from the list", async () => {
  await signInAsTeacher()
  await disableFunction('mod_assign_get_submission_status')
  await app.qx.$qxNavigation.go(reviewState, { moduleid: drawing, courseid: 2, submitid: oliver })
  // Opened directly with no list before it, so the review has to find the submission by itself.
  await see('Submitted for grading')
  await see('Onion cell.jpg')
})
