/*
 * Drives the feedback screens through their buttons, fields and links, then checks what they show
 * and, where answers are sent, what the practice site has stored. The tests share one `app`;
 * `practiceSite.change` alters the data on the site and `practiceSite.fault` makes its calls fail.
 * The order of steps carries the meaning: a change made before the form is opened belongs to what
 * it loads, while one made afterwards leaves the screen with outdated questions. In the same way,
 * what was read before `goOffline` decides which pages can still be shown.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { states } from '../constants'

const app = setUpActivityTests()

/**
 * Without `exact` a name also matches as part of a longer one, so "No" could find other options.
 */
const radio = (name: string) => page.getByRole('radio', { name, exact: true })
const field = (name: RegExp) => page.getByLabelText(name)
/**
 * Enters a screen as a link in the site's content would, with the path completed to a full URL of
 * the site.
 */
const follow = (path: string) =>
  app.qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/feedback/${path}`)

/**
 * Sends back the member list of course 2 with a new role for user 3, whose attempt is the one read
 * as `unfinished[3]` further down. Call it before opening a screen, so that the role is in place
 * when the screen loads.
 */
async function makeTeacher() {
  const { courses } = await practiceSite.state()
  const members = courses.find(({ id }) => id === 2)?.members ?? []
  for (const member of members) if (member.userid === 3) member.role = 'teacher'
  await practiceSite.change({ courses: { 2: { members } } })
}

test.each(['online', 'offline'])('a form answered %s shows the same pages', async (connection) => {
  await app.openActivity(134)
  await button('Answer the questions').click()
  // 9 lies above the limit of 7.5 and other questions are still empty, so a single press has to
  // bring up both messages.
  await field(/How many hours/).fill('9')
  // Opening the form has also requested all its items, which lets the later pages be built without
  // a connection.
  if (connection === 'offline') app.goOffline()
  await button('Next page').click()
  await expect.element(shownText('Number out of range [0, 7.5]')).toBeVisible()
  await expect.element(shownText('This question needs an answer.')).toBeVisible()

  // "No" leads straight to the page with "What should we change", whereas "Yes", chosen further
  // down, leads to "Where did you sample" first.
  await radio('No').click()
  await page.getByRole('checkbox', { name: 'Newts' }).click()
  await field(/How many hours/).fill('2.5')
  await button('Next page').click()
  await field(/What should we change/).fill('Nothing')
  // Going back sends the page as well. That is why "Nothing" turns up in the submission below
  // although it is not typed again.
  await button('Previous page').click()
  await expect.element(page.getByRole('checkbox', { name: 'Newts' })).toBeChecked()
  await radio('Yes').click()
  await button('Next page').click()
  await field(/Where did you sample/).selectOptions('Outflow')
  await button('Next page').click()
  await radio('(4) Excellent').click()
  await button('Submit your answers').click()
  await expect
    .element(shownText(connection === 'online' ? /Thank you/ : /sent later/))
    .toBeVisible()

  await app.qx.$qxNavigation.back()
  if (connection === 'offline') {
    await expect.element(shownText(/has offline data/)).toBeVisible()
    app.goOnline()
    // Awaited, so that the stored answers have reached the site before its submissions are
    // compared.
    await app.qx.$qxaModFeedbackSync.sync({ instance: 1 })
  }
  await expect.element(shownText('You have already completed this activity.')).toBeVisible()
  // The slice skips the five submissions that were there before. `toMatchObject` compares the
  // length of arrays too, so a form submitted twice would fail here. The values are keyed by
  // question: 4 holds the corrected 2.5, not the 9 typed first.
  expect((await practiceSite.state()).feedbacks[0].submissions.slice(5)).toMatchObject([
    { values: { 2: '1', 3: '2', 4: '2.5', 6: '3', 9: '4', 10: 'Nothing' } },
  ])
})

test('a page that was just sent keeps its answers when the connection is lost', async () => {
  await app.openActivity(134)
  await button('Answer the questions').click()
  await radio('Yes').click()
  await page.getByRole('checkbox', { name: 'Newts' }).click()
  await field(/How many hours/).fill('2.5')
  await button('Next page').click()
  await expect.element(field(/best find/)).toBeVisible()
  // The site has already accepted the first page, so going back has to restore it from what the
  // device kept, without asking the site.
  app.goOffline()
  await button('Previous page').click()
  await expect.element(radio('Yes')).toBeChecked()
  await expect.element(page.getByRole('checkbox', { name: 'Newts' })).toBeChecked()
  await expect.element(field(/How many hours/)).toHaveValue('2.5')
})

test('a page whose form is unknown is not taken for the last one, and can be discarded', async () => {
  // Breaks the request that would cache the whole form. The form still opens, because `resume`
  // ignores that failure.
  await practiceSite.fault({ on: 'get_items', status: 502 })
  await app.openActivity(134)
  await button('Answer the questions').click()
  await radio('Yes').click()
  await field(/How many hours/).fill('2.5')
  app.goOffline()
  // With no items on the device, nobody can tell offline whether another page follows. The press
  // must end in an error on the same page, not in a submission.
  await button('Next page').click()
  await button('OK').click()
  await expect.element(radio('Yes')).toBeChecked()
  await practiceSite.clearFaults()
  app.goOnline()
  await button('Next page').click()
  await expect.element(field(/best find/)).toBeVisible()
  // Neither the failed press nor the successful one may leave a page waiting on the device.
  expect(await app.qx.$qxaModFeedbackOffline.pages.list()).toEqual([])
  app.goOffline()
  await field(/best find/).fill('A newt')
  await button('Next page').click()
  // Both presses store the page they leave: first page 1, then page 2. Discarding on page 1
  // therefore has to leave page 2 alone.
  await button('Previous page').click()
  await button('Discard').click()
  await button('Delete').click()
  const waiting = () => app.qx.$qxaModFeedbackOffline.pages.list()
  // Polled, since the deletion may still be running when the click returns.
  await expect.poll(waiting).toMatchObject([{ page: 2 }])
})

test('a page outlasts a discarded tab', async () => {
  await app.openActivity(134)
  await button('Answer the questions').click()
  await radio('Yes').click()
  await page.getByRole('checkbox', { name: 'Newts' }).click()
  await field(/How many hours/).fill('2.5')
  // Nothing has been sent yet, so the answers can come back only through the text that
  // `useKeptText` keeps. `resume` puts them into the page after loading it.
  await app.discardTab()
  await app.openActivity(134)
  await button('Answer the questions').click()
  await expect.element(radio('Yes')).toBeChecked()
  await expect.element(page.getByRole('checkbox', { name: 'Newts' })).toBeChecked()
  await expect.element(field(/How many hours/)).toHaveValue('2.5')
})

test('whoever answers once more without a connection begins with an empty form', async () => {
  await practiceSite.change({ feedbacks: { 1: { allowsSeveral: true } } })
  await app.openActivity(134)
  await button('Answer the questions').click()
  await radio('No').click()
  await field(/How many hours/).fill('2.5')
  await button('Next page').click()
  await radio('(4) Excellent').click()
  await button('Submit your answers').click()
  await expect.element(shownText(/Thank you/)).toBeVisible()
  app.goOffline()
  await app.qx.$qxNavigation.back()
  await button('Answer the questions').click()
  // The 2.5 belongs to the attempt that was just submitted and must not be carried into the next
  // one.
  await expect.element(field(/How many hours/)).toHaveValue('')
})

test('a form opens although the site fails to say where its user left off', async () => {
  // Set before the activity is opened, so that no earlier answer can be cached. `readResumePage`
  // does not take this failure for a refusal and ends at page 0.
  await practiceSite.fault({ on: 'mod_feedback_launch_feedback', status: 500 })
  await app.openActivity(134)
  await button('Answer the questions').click()
  await expect.element(field(/How many hours/)).toBeVisible()
})

// With `gopage` the screen knows its page without asking. `resume` still awaits the page where the
// user left off, because that request is what brings the refusal of a closed form.
test.each(['', '&gopage=1'])(
  'a link%s to a closed form tells so and opens no question',
  async (more) => {
    // The index screen caches the page at which the user would go on.
    await app.openActivity(134)
    await expect.element(button('Answer the questions')).toBeVisible()
    // A closing time of 1 is one second after the epoch, so long past. It is set once the button
    // is visible, when the index screen has read the form as open.
    await practiceSite.change({ feedbacks: { 1: { timeclose: 1 } } })
    await follow(`complete.php?id=134${more}`)
    await expect.element(shownText('The feedback is not open.')).toBeVisible()
    await button('OK').click()
    await waitForState(app.qx, states.index)
    // The pattern covers the questions of both pages that the two links could have opened.
    await expect.element(field(/How many hours|best find/)).not.toBeInTheDocument()
  },
)

test('a form whose questions are moved meanwhile shows the page again, with the answers', async () => {
  await app.openActivity(134)
  await button('Answer the questions').click()
  await radio('Yes').click()
  await field(/How many hours/).fill('2.5')
  const { items } = (await practiceSite.state()).feedbacks[0]
  const isMoved = ({ id }: { id: number }) => id === 4
  // Puts question 4 behind all others and keeps the order of the rest, so it changes pages while
  // the form on the screen still has it on the first one.
  const moved = [...items.filter((item) => !isMoved(item)), ...items.filter(isMoved)]
  await practiceSite.change({ feedbacks: { 1: { items: moved } } })
  await button('Next page').click()
  await expect.element(shownText(/questions have been changed/)).toBeVisible()
  await button('OK').click()
  await expect.element(radio('Yes')).toBeChecked()
  await expect.element(field(/How many hours/)).not.toBeInTheDocument()
  await button('Next page').click()
  await expect.element(field(/best find/)).toBeVisible()
  await button('Next page').click()
  // The 2.5 was typed on the first page and reappears on a later one: answers follow their
  // question, not its position.
  await expect.element(field(/How many hours/)).toHaveValue('2.5')
})

test('a question that needs an answer by now is marked, and what was typed stays', async () => {
  await practiceSite.change({ feedbacks: { 1: { items: { 4: { required: false } } } } })
  await app.openActivity(134)
  await button('Answer the questions').click()
  await radio('Yes').click()
  await page.getByRole('checkbox', { name: 'Newts' }).click()
  // The open form still takes the question for optional, so the empty field is not marked before
  // the page is sent. The page is then loaded again with `isSaved` false, which marks errors by
  // the new rule and keeps the ticked box.
  await practiceSite.change({ feedbacks: { 1: { items: { 4: { required: true } } } } })
  await button('Next page').click()
  await button('OK').click()
  await expect.element(shownText('This question needs an answer.')).toBeVisible()
  await expect.element(page.getByRole('checkbox', { name: 'Newts' })).toBeChecked()
  // A decimal comma has to pass as a number, too, or the next page would not open.
  await field(/How many hours/).fill('2,5')
  await button('Next page').click()
  await expect.element(field(/best find/)).toBeVisible()
})

test('an answer that is no number is not left out without a word', async () => {
  // A required question would be reported when empty anyway, which would hide that the typed text
  // was dropped.
  await practiceSite.change({ feedbacks: { 1: { items: { 4: { required: false } } } } })
  await app.openActivity(134)
  await button('Answer the questions').click()
  await radio('Yes').click()
  await field(/How many hours/).click()
  await userEvent.keyboard('2-3')
  // This press is checked by the next step: had it moved on, there would be no hours field left to
  // fill.
  await button('Next page').click()
  await field(/How many hours/).fill('2.5')
  await button('Next page').click()
  await expect.element(field(/best find/)).toBeVisible()
  const { unfinished } = (await practiceSite.state()).feedbacks[0]
  // Keyed by user and then by question. If there is no attempt, the optional chaining yields
  // undefined and the match fails.
  expect(unfinished[3]?.values).toMatchObject({ 4: '2.5' })
})

test('a range has the separators of the language', async () => {
  await app.openActivity(134)
  await button('Answer the questions').click()
  await field(/How many hours/).fill('9')
  await button('Next page').click()
  await expect.element(shownText(/range \[0, 7.5\]/)).toBeVisible()
  // Registered before the first change, so that English comes back even if an expectation fails.
  // Later tests find their buttons by English names.
  onTestFinished(() => app.qx.$qxLang.changeCurrentLanguage('en'))
  await app.qx.$qxLang.changeCurrentLanguage('de')
  // The message follows the language without another press. German changes the decimal sign,
  // Arabic the separator between the two limits.
  await expect.element(shownText(/\[0, 7,5\]/)).toBeVisible()
  await app.qx.$qxLang.changeCurrentLanguage('ar')
  await expect.element(shownText(/\[0، 7.5\]/)).toBeVisible()
})

test('a preview saves nothing and is left freely; changed answers are not', async () => {
  await follow('print.php?id=134')
  await field(/best find/).fill('A newt')
  // `true` means that the screen was left, here without a question although a field was filled in.
  expect(await app.qx.$qxNavigation.back()).toBe(true)
  expect(await practiceSite.requests('process_page')).toEqual([])

  // Waits until the preview is gone. It shows all items at once, so the next lookup could
  // otherwise find its field there.
  await expect.element(field(/best find/)).not.toBeInTheDocument()
  await follow('complete.php?id=134&gopage=2')
  await field(/What should we change/).fill('Nothing')
  // Not awaited yet: the result depends on the dialog, which the next line answers. Awaiting it
  // here would block the test.
  const leaving = app.qx.$qxNavigation.back()
  await button('Cancel').click()
  expect(await leaving).toBe(false)
})

test('a wrong captcha is reported, the right one submits, and Continue opens the course', async () => {
  await follow('complete.php?id=1342')
  await field(/Your suggestion/).fill('A second microscope')
  await field(/Enter the words/).fill('wrong words')
  await button('Submit your answers').click()
  await expect.element(shownText(/did not accept the answers on this page/)).toBeVisible()
  await button('OK').click()
  // Read after the refusal, because the page is loaded again and may bring another captcha. The
  // last entry is the one to answer.
  const words = Object.values((await practiceSite.state()).captchas).at(-1) ?? ''
  await field(/Enter the words/).fill(words)
  await button('Submit your answers').click()
  await button('Continue').click()
  await waitForState(app.qx, 'site.qx_course')
})

test('a hiccup while the form opens does not keep its captcha away', async () => {
  // Fails one call only. `readAccess` then reads again with "any-age" instead of giving up, since
  // this failure is no refusal.
  await practiceSite.fault({ on: 'get_feedback_access_information', status: 502, times: 1 })
  await follow('complete.php?id=1342')
  await expect.element(field(/Enter the words/)).toBeVisible()
})

test('the analysis follows the group, whose selector goes back after a failure', async () => {
  await makeTeacher()
  await follow('analysis.php?id=134')
  await expect.element(shownText('Average: 3.40')).toBeVisible()
  await field(/Visible groups/).selectOptions('Pond team')
  await expect.element(shownText('Average: 3.50')).toBeVisible()
  await practiceSite.fault({ on: 'get_analysis', refuse: { errorcode: 'no', message: 'Not now.' } })
  await field(/Visible groups/).selectOptions('Meadow team')
  await button('OK').click()
  // The selector has to name the group whose figures are still shown, which is "Pond team" and not
  // the refused "Meadow team".
  await expect.element(field(/Visible groups/)).toHaveValue('1')
})

test('responses come in pages, a failed one can be asked for again, and links open them', async () => {
  await makeTeacher()
  await page.viewport(400, 2000)
  await follow('show_entries.php?id=1341')
  await expect.element(shownText('Anonymous responses (24)')).toBeVisible()
  // Set once the first page is visible, so that it hits "Load more". It fails once, and the second
  // press has to bring the page with response 11.
  await practiceSite.fault({ on: 'responses_analysis', refuse: { errorcode: 'no' }, times: 1 })
  await button('Load more').click()
  await button('OK').click()
  await button('Load more').click()
  await expect.element(shownText('Response number: 11')).toBeVisible()

  await follow('show_entries.php?id=1341&showcompleted=115')
  await expect.element(shownText('Food webs')).toBeVisible()
  await follow('show_nonrespondents.php?id=134')
  await waitForState(app.qx, states.nonrespondents)
  await expect.element(shownText('Students who have not responded (2)')).toBeVisible()
})

test('a teacher reads the downloaded reports of every group offline', async () => {
  await makeTeacher()
  const site = await app.qx.$qxSitesManager.getSite()
  const at = { module: await app.findModule(134), courseId: 2, site }
  // Has to run as a teacher and before the connection goes, since the download is the only source
  // of the reports below.
  await app.qx.$qxaModFeedbackPrefetchHandler.prefetch(at)
  app.goOffline()
  await app.openActivity(134)
  // This group was not opened while online, so its three responses prove that the download covers
  // more than the group shown first.
  await field(/Visible groups/).selectOptions('Meadow team')
  await button(/Submitted answers/).click()
  await expect.element(shownText('Named responses (3)')).toBeVisible()
})
