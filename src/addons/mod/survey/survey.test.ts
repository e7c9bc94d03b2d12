/*
 * Drives the survey's screen and its sync against a practice site, which can be told to refuse
 * calls, lose replies or change its data. Helpers fill in the form or put answers into the offline
 * store without the screen. The tests then compare three places: what the screen shows, what still
 * waits on the device, and what the site has stored.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { qxaModSurveyAutomSyncedEvent } from './sync'

const app = setUpActivityTests()

const moduleId = 135
const item = { instance: 1, courseid: 2, userid: 3 }
const submit = 'mod_survey_submit_answers'
const waitingNotice = 'This Survey has offline data to be synchronized.'
const doneNotice = 'You have completed this survey.'
/**
 * Questions 2 and 3 are asked twice, so these six keys belong to the fields numbered 1 to 6.
 * "Often" is the fourth option, hence the value 4.
 */
const ratings = { qP2: '4', q2: '4', qP3: '4', q3: '4', q5: '4', q6: '4' }
const answers = Object.entries(ratings).map(([key, value]) => ({ key, value }))

/**
 * The escaped dot and the space after the number keep 1 from matching a label that starts with 10.
 */
const field = (num: number) => page.getByLabelText(new RegExp(`^${num}\\. `))
const waiting = () => app.qx.$qxaModSurveyOffline.answers.list()
const answersOnSite = async () => (await practiceSite.state()).surveys[0].answers[item.userid]

async function openAndRate() {
  await app.openActivity(moduleId)
  for (const num of [1, 2, 3, 4, 5, 6]) {
    // Checked before every choice, so the form must stay locked while even one of the six ratings
    // is missing.
    await expect.element(button('Submit')).toBeDisabled()
    await field(num).selectOptions('Often')
  }
}

async function submitForm() {
  await button('Submit').click()
  await button('OK').click()
}

/**
 * Stores answers as waiting without using the screen. Being online again does not send them here;
 * the test that calls this starts the sync itself.
 */
async function keepOffline(...more: typeof answers) {
  app.goOffline()
  await app.qx.$qxaModSurveySync.submitAnswers(item, 'Learning', [...answers, ...more])
  app.goOnline()
}

test('a survey is sent once it is rated, and a refusal leaves the form whole', async () => {
  await openAndRate()
  // The typed text equals the value of a rating that has not been given. It must neither block the
  // form nor get lost on the way.
  await field(8).fill('-1')
  await practiceSite.fault({
    on: submit,
    refuse: { errorcode: 'no', message: 'Not now.' },
    times: 1,
  })
  await submitForm()
  await expect.element(shownText('Not now.')).toBeVisible()
  await button('OK').click()
  // A refusal by the site is final for this attempt, so nothing may be kept for later.
  expect(await waiting()).toEqual([])

  await submitForm()
  await expect.element(shownText(doneNotice)).toBeVisible()
  await expect.element(button('Submit')).not.toBeInTheDocument()
  // Field 7 was left alone and goes out as 0, which stands for no option.
  expect(await answersOnSite()).toEqual({ ...ratings, q7: '0', q8: '-1' })
})

test('a survey can be answered on a site that sends its numbers as text', async () => {
  // The text "0" is truthy, so unless `Survey.list` turned it into a number, the survey would
  // count as done and show no form.
  const body = { surveys: [{ id: 1, coursemodule: moduleId, name: 'Learning', surveydone: '0' }] }
  await practiceSite.fault({ on: 'mod_survey_get_surveys', status: 200, body })
  await openAndRate()
  await expect.element(button('Submit')).toBeEnabled()
})

test('the window asks before it closes over a survey that has been begun', async () => {
  // `dispatchEvent` returns false once a listener has cancelled the event, so true means that the
  // window would close without asking.
  const closesAtOnce = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await app.openActivity(moduleId)
  await expect.element(field(1)).toBeVisible()
  expect(closesAtOnce()).toBe(true)
  await field(1).selectOptions('Often')
  expect(closesAtOnce()).toBe(false)
  // Not awaited, so that the test can go on to answer the dialog which this step back brings up.
  void app.qx.$qxNavigation.back()
  await button('Cancel').click()
  await expect.element(field(1)).toHaveValue('4')
})

test('a wide screen has radio buttons, which a refresh leaves as they are', async () => {
  await page.viewport(1200, 800)
  await app.openActivity(moduleId)
  const often = page.getByRole('radio', { name: 'Often' })
  await often.nth(1).click()
  // The second "Often" belongs to field 2, which is therefore the number absent from the list.
  await expect.element(shownText(/need an answer: 1, 3, 4, 5, 6$/)).toBeVisible()
  // The changed text gives the test something to wait for. Once it shows, the refresh has really
  // brought new data, and the check of the radio button means something.
  await practiceSite.change({ surveys: { 1: { questions: { 8: { text: 'What else?' } } } } })
  await button('Info').click()
  await button('Refresh').click()
  await expect.element(shownText(/What else\?$/)).toBeVisible()
  await expect.element(often.nth(1)).toBeChecked()
})

test('offline answers survive a restart, and the periodic task sends them', async () => {
  await openAndRate()
  await field(7).selectOptions('2 to 5 minutes')
  app.goOffline()
  await submitForm()
  await expect.element(shownText(waitingNotice)).toBeVisible()
  await app.restart()
  await app.openActivity(moduleId)
  await expect.element(shownText(waitingNotice)).toBeVisible()
  await expect.element(button('Submit')).not.toBeInTheDocument()

  const onSynced = vi.fn()
  app.qx.$qxEvents.on(qxaModSurveyAutomSyncedEvent, onSynced)
  // The screen's own attempt, if its turn came only now, would send the answers instead.
  const { $qxaModSurveySync: sync } = app.qx
  // Lets a running attempt end while the device is still offline, so that the answers are left for
  // the periodic task.
  await sync.waitForSync(sync.idOf(item))
  app.goOnline()
  const siteid = app.qx.$qxSite.getId() ?? ''
  await app.qx.$qxCronDelegate.forceSyncExecution(siteid)
  await expect.element(shownText(doneNotice)).toBeVisible()
  expect(await answersOnSite()).toEqual({ ...ratings, q7: '2', q8: '' })
  // One call with one argument: the event came once, and without warnings.
  expect(onSynced.mock.calls).toEqual([[{ siteid, surveyid: 1, userid: 3, warnings: [] }]])
})

test.each(['screen', 'background'])(
  'answers that arrived from the %s without a reply are not reported as deleted',
  async (sender) => {
    const sync = app.qx.$qxaModSurveySync
    // Reads the list while the survey is still open. `isDoneOnSite` goes past the cache, so this
    // earlier reading cannot hide that the answers have arrived.
    await app.qx.$qxaModSurvey.getSurvey(2, moduleId)
    await practiceSite.fault({ on: submit, lose: true, times: 1 })
    // The two paths treat the lost reply differently: a submit from the screen resolves and keeps
    // the answers, while a sync rejects. Both leave one record waiting.
    if (sender === 'screen') await sync.submitAnswers(item, 'Learning', answers)
    else await expect(keepOffline().then(() => sync.sync(item))).rejects.toBeDefined()
    expect(await waiting()).toHaveLength(1)
    // The survey was open before the first attempt and is done now, so `findSent` takes the
    // answers for sent instead of sending them again.
    expect(await sync.sync(item)).toEqual({ updated: true, warnings: [] })
    expect([await waiting(), await answersOnSite()]).toEqual([[], ratings])
  },
)

test('new answers do not pass for the earlier ones whose reply was lost', async () => {
  const sync = app.qx.$qxaModSurveySync
  await practiceSite.fault({ on: submit, lose: true, times: 1 })
  await sync.submitAnswers(item, 'Learning', answers)
  // The answers are the `version` of the write. As they differ from the earlier ones, a survey
  // that is done on the site is no proof that these arrived.
  const again = sync.submitAnswers(item, 'Learning', [{ key: 'q2', value: '1' }])
  await expect(again).rejects.toMatch(/saved something else here/)
  expect(await answersOnSite()).toEqual(ratings)
})

// The first fault hits the submit itself; the second names no function, so it is not tied to the
// submit.
test.each([
  { on: submit, status: 502 },
  { refuse: { errorcode: 'dbconnectionfailed', message: 'No database' } },
])(
  'the user is told when the survey was answered elsewhere meanwhile, also after %j',
  async (fault) => {
    await keepOffline({ key: 'q8', value: 'More <b> time' })
    // Goes around the sync, as another device would, so the site has answers of this user while
    // others still wait here.
    await app.qx.$qxaModSurvey.submitAnswersOnline(item.instance, [{ key: 'q2', value: '1' }])
    await practiceSite.fault(fault)
    await expect(app.qx.$qxaModSurveySync.sync(item)).rejects.toBeDefined()
    await practiceSite.clearFaults()
    await app.openActivity(moduleId)
    // The warning quotes the typed text alone, since `textsOf` passes over values that are whole
    // numbers. The tag shows as typed because it was escaped.
    await expect
      .element(shownText(/has been deleted\. You have already.* “More <b> time”/))
      .toBeVisible()
    expect(await waiting()).toEqual([])
  },
)

test('a download is read offline; new questions outdate it only until the survey is done', async () => {
  const {
    $qxaModSurveyPrefetchHandler: handler,
    $qxFilepool: pool,
    $qxSitesManager: sites,
  } = app.qx
  const at = { module: await app.findModule(moduleId), courseId: 2, site: await sites.getSite() }
  await handler.prefetch(at)
  app.goOffline()
  await app.openActivity(moduleId)
  await expect.element(field(1)).toBeVisible()
  app.goOnline()

  const stored = await pool.getPackageRevision(at.site.getId(), handler.component, moduleId)
  // The list has to be invalidated first, or the revision could be worked out from the list as it
  // was before the change.
  const currentRevision = () => handler.invalidateModule(at).then(() => handler.getRevision(at))
  expect(await currentRevision()).toBe(stored)
  await practiceSite.change({ surveys: { 1: { questions: [] } } })
  expect(await currentRevision()).not.toBe(stored)
  await practiceSite.change({ surveys: { 1: { answers: { [item.userid]: ratings } } } })
  // With the survey done, `getRevision` takes the digest stored with the download and no longer
  // looks at the changed questions.
  expect(await currentRevision()).toBe(stored)
})
