import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { qxCoreEventChanged } from '@/core/sites/changes'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { qxaModChoiceAutomSyncedEvent } from './sync'

const app = setUpActivityTests()

const modules = { laboratory: 125, revision: 126, closed: 127, upcoming: 128 }
const laboratory = { instance: 1, courseid: 2, userid: 3 }
const [thursday, friday] = [13, 14]
const submit = 'mod_choice_submit_choice_response'
const waitingNotice = 'This Choice has offline data to be synchronized.'

const option = (name: string) => page.getByLabelText(name, { exact: true }).visible()
const waiting = () => app.qx.$qxaModChoiceOffline.responses.list()

async function answer(...names: string[]) {
  for (const name of names) await option(name).click()
  await button('Save my choice').click()
}

/** The options that the site has for the student. */
async function chosenOnSite(choiceId = laboratory.instance) {
  const choice = (await practiceSite.state()).choices.find(({ id }) => id === choiceId)
  return choice?.options.filter(({ userids }) => userids.includes(3)).map(({ text }) => text)
}

async function answerOffline(name: string) {
  await app.openActivity(modules.laboratory)
  await expect.element(option(name)).toBeVisible()
  app.goOffline()
  await answer(name)
  await expect.element(shownText(waitingNotice)).toBeVisible()
}

test('an answer is sent, drawn in the chart, and can be removed', async () => {
  await app.openActivity(modules.laboratory)
  await expect.element(option('Monday (Full)')).toBeDisabled()
  await expect.element(button('Save my choice')).toBeDisabled()
  await answer('Friday')
  await expect.element(shownText('Number of responses: 2 (28.6%)')).toBeVisible()
  expect(await chosenOnSite()).toEqual(['Friday'])
  expect(document.querySelector('.qx-chart-legend')?.textContent).toContain('Friday1')
  const isDrawn = (canvas = document.querySelector('canvas')) =>
    canvas?.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height).data.some(Boolean)
  await expect.poll(isDrawn).toBe(true)

  await button('Remove my choice').click()
  await button('OK').click()
  await expect.element(option('Friday')).not.toBeChecked()
  expect(await chosenOnSite()).toEqual([])
  expect(await practiceSite.requests('mod_choice_view_choice')).toHaveLength(1)
})

test('what is read as soon as an answer has arrived is not asked for again after the save', async () => {
  const { $qxEvents: events, $qxaModChoice: choices, $qxaModChoiceSync: sync } = app.qx
  const read = () => choices.getOptions(laboratory.instance)
  const reading = new Promise<unknown>((resolve) => {
    const observer = events.on(qxCoreEventChanged, () => {
      observer.off()
      resolve(read())
    })
  })
  await sync.submitResponse(laboratory, 'Laboratory', [friday])
  await reading
  expect((await read()).filter(({ checked }) => checked)).toMatchObject([{ id: friday }])
  expect(await practiceSite.requests('mod_choice_get_choice_options')).toHaveLength(1)
})

test('a final answer of several options is confirmed, and then shows the results', async () => {
  await app.openActivity(modules.revision)
  await expect.element(shownText('The results are not currently viewable.')).toBeVisible()
  await answer('Dominant & recessive traits', 'Cell division')
  await button('OK').click()
  await expect.element(shownText('Responses')).toBeVisible()
  await expect.element(option('Cell division')).toBeDisabled()
  await expect.element(button(/my choice/)).not.toBeInTheDocument()
  expect(await chosenOnSite(2)).toHaveLength(2)
})

test('an option that fills up while it is ticked can be unticked', async () => {
  await app.openActivity(modules.revision)
  await option('Dominant & recessive traits').click()
  await option('Cell division').click()
  const settings = { limitanswers: true }
  await practiceSite.change({
    choices: { 2: { settings, options: { 21: { maxanswers: 3 }, 23: { maxanswers: 3 } } } },
  })
  await button('Save my choice').click()
  await button('OK').click()
  await expect.element(shownText('This option is full.')).toBeVisible()
  await button('OK').click()
  await answer('Cell division (Full)')
  await button('OK').click()
  await expect.poll(() => chosenOnSite(2)).toEqual(['Dominant &amp; recessive traits'])
})

test('an offline answer survives a restart, and the periodic task sends it', async () => {
  await answerOffline('Friday')
  await app.restart()
  await app.openActivity(modules.laboratory)
  await expect.element(option('Friday')).toBeChecked()
  await expect.element(shownText(/^Results doesn't include/)).toBeVisible()
  await expect.element(button('Refresh')).not.toBeInTheDocument()

  const onSynced = vi.fn()
  app.qx.$qxEvents.on(qxaModChoiceAutomSyncedEvent, onSynced)
  // The screen's own attempt, if its turn came only now, would send the answer instead.
  const { $qxaModChoiceSync: sync } = app.qx
  await sync.waitForSync(sync.idOf(laboratory))
  app.goOnline()
  const siteid = app.qx.$qxSite.getId() ?? ''
  await app.qx.$qxCronDelegate.forceSyncExecution(siteid)
  await expect.element(button('Remove my choice')).toBeVisible()
  await expect.element(shownText('Number of responses: 2 (28.6%)')).toBeVisible()
  await expect.element(shownText(waitingNotice)).not.toBeInTheDocument()
  expect(onSynced.mock.calls).toEqual([[{ siteid, choiceid: 1, userid: 3, warnings: [] }]])
})

test('an option that is being chosen stays chosen while an earlier answer is sent', async () => {
  await answerOffline('Thursday')
  await option('Friday').click()
  app.goOnline()
  await app.qx.$qxaModChoiceSync.syncAll()
  await expect.element(shownText(waitingNotice)).not.toBeInTheDocument()
  await button('Save my choice').click()
  await expect.poll(() => chosenOnSite()).toEqual(['Friday'])
})

test('an option that the teacher has taken away is no longer selected', async () => {
  await app.openActivity(modules.laboratory)
  await option('Friday').click()
  await practiceSite.change({ choices: { 1: { options: { [friday]: null } } } })
  await button('Info').click()
  await button('Refresh').click()
  await expect.element(option('Friday')).not.toBeInTheDocument()
  await expect.element(button('Save my choice')).toBeDisabled()
})

test('"Synchronize now" reports a failure, and then a refusal', async () => {
  await answerOffline('Friday')
  app.goOnline()
  // Not the write: after one that fails, the screen loads again, and the entry ignores clicks meanwhile.
  await practiceSite.fault({ on: 'mod_choice_get_choice_options', status: 502, times: 1 })
  await button('Info').click()
  await button('Synchronize now').click()
  await button('OK').click()
  expect(await waiting()).toHaveLength(1)

  await practiceSite.change({ choices: { 1: { options: { [friday]: { userids: [5, 6, 7] } } } } })
  await button('Info').click()
  await button('Synchronize now').click()
  await expect.element(shownText(/has been deleted\. This option is full\.$/)).toBeVisible()
  expect(await waiting()).toEqual([])
})

test('a final answer that was given on another device replaces what is being chosen', async () => {
  await app.openActivity(modules.revision)
  await option('Dominant & recessive traits').click()
  await practiceSite.change({ choices: { 2: { options: { 21: { userids: [3] } } } } })
  await button('Info').click()
  await button('Refresh').click()
  await expect.element(option('Dominant & recessive traits')).toBeDisabled()
  await expect.element(option('Dominant & recessive traits')).not.toBeChecked()
})

test.each(['online', 'offline'])(
  'an answer changed %s while the old one is on its way is not lost',
  async (connection) => {
    const sync = app.qx.$qxaModChoiceSync
    app.goOffline()
    await sync.submitResponse(laboratory, 'Laboratory', [thursday])
    app.goOnline()
    await practiceSite.fault({ on: submit, delay: 300, times: 1 })
    const sending = sync.syncAll()
    await expect.poll(() => practiceSite.requests(submit), { interval: 10 }).toHaveLength(1)
    if (connection === 'offline') app.goOffline()
    await Promise.all([sync.submitResponse(laboratory, 'Laboratory', [friday]), sending])
    app.goOnline()
    await sync.syncAll()
    expect(await chosenOnSite()).toEqual(['Friday'])
    expect(await waiting()).toEqual([])
  },
)

test.each([
  ['the same', [21, 23], []],
  ['another', [21], [expect.stringContaining('cannot be changed')]],
])('after a lost reply the site has %s final answer', async (_, responses, warnings) => {
  const sync = app.qx.$qxaModChoiceSync
  const revision = { ...laboratory, instance: 2 }
  await app.qx.$qxaModChoice.getOptions(revision.instance)
  await practiceSite.fault({ on: submit, lose: true, times: 1 })
  expect(await sync.submitResponse(revision, 'Revision', [21, 23])).toBe(false)
  app.goOffline()
  await sync.submitResponse(revision, 'Revision', responses)
  app.goOnline()

  await practiceSite.fault({ on: 'mod_choice_get_choice_options', status: 502, times: 1 })
  await expect(sync.sync(revision)).rejects.toBeDefined()
  expect(await waiting()).toHaveLength(1)
  expect(await sync.sync(revision)).toEqual({ updated: true, warnings })
  expect(await waiting()).toEqual([])
})

const choose = (id: number) =>
  practiceSite.change({ choices: { 1: { options: { [id]: { userids: [3] } } } } })

test('an answer that waited gives way to a newer one from another device', async () => {
  await answerOffline('Friday')
  await choose(thursday)
  app.goOnline()
  const { warnings } = await app.qx.$qxaModChoiceSync.sync(laboratory)
  expect(warnings).toEqual([expect.stringContaining('on another device')])
  expect(await chosenOnSite()).toEqual(['Thursday'])
})

test('an answer that waited is sent although the teacher has deleted the option before it', async () => {
  await choose(thursday)
  await answerOffline('Friday')
  await practiceSite.change({ choices: { 1: { options: { [thursday]: null } } } })
  app.goOnline()
  expect(await app.qx.$qxaModChoiceSync.sync(laboratory)).toEqual({ updated: true, warnings: [] })
  expect(await chosenOnSite()).toEqual(['Friday'])
})

test('an answer that waited replaces an earlier one of this device, which the screen did not show', async () => {
  const sync = app.qx.$qxaModChoiceSync
  await sync.submitResponse(laboratory, 'Laboratory', [thursday], { basedOn: [] })
  app.goOffline()
  await sync.submitResponse(laboratory, 'Laboratory', [friday], { basedOn: [] })
  app.goOnline()
  expect(await sync.sync(laboratory)).toEqual({ updated: true, warnings: [] })
  expect(await chosenOnSite()).toEqual(['Friday'])
})

test('an answer to a choice that is hidden for a while waits, and the user is told', async () => {
  const sync = app.qx.$qxaModChoiceSync
  app.goOffline()
  await sync.submitResponse(laboratory, 'Laboratory', [friday])
  await practiceSite.change({ modules: { [modules.laboratory]: { isHidden: true } } })
  app.goOnline()
  await expect(sync.sync(laboratory)).rejects.toThrow('is hidden')
  const warning = expect.stringMatching(/still waiting.*is hidden/)
  expect(await sync.getSyncWarnings(sync.idOf(laboratory))).toEqual([warning])
  await practiceSite.change({ modules: { [modules.laboratory]: { isHidden: false } } })
  expect(await sync.sync(laboratory)).toEqual({ updated: true, warnings: [] })
  expect(await chosenOnSite()).toEqual(['Friday'])
})

test('an offline removal replaces a waiting answer, and is sent', async () => {
  const sync = app.qx.$qxaModChoiceSync
  expect(await sync.submitResponse(laboratory, 'Laboratory', [thursday])).toBe(true)
  app.goOffline()
  await sync.submitResponse(laboratory, 'Laboratory', [friday])
  expect(await sync.deleteResponses(laboratory, 'Laboratory')).toBe(false)
  app.goOnline()
  await sync.syncAll()
  expect(await chosenOnSite()).toEqual([])
  expect(await practiceSite.requests(submit)).toHaveLength(1)
})

test('a closed choice shows what the user chose, and one that opens later a preview', async () => {
  await practiceSite.change({
    choices: { 3: { options: { 31: { userids: [5] }, 32: { userids: [3] } } } },
  })
  await app.openActivity(modules.closed)
  await expect.element(shownText('Your selection: Pickle')).toBeVisible()
  await expect.element(button(/my choice/)).not.toBeInTheDocument()

  await app.openActivity(modules.upcoming)
  await expect.element(shownText(/^This is just a preview/)).toBeVisible()
  await expect.element(option('The salt marshes')).toBeDisabled()
  expect(await practiceSite.requests('mod_choice_get_choice_results')).toHaveLength(1)
  const module = await app.findModule(modules.upcoming)
  expect(await app.qx.$qxCoursePrefetchDelegate.getModuleStatus(module, 2)).toBe('notdownloadable')
})

test('a closed choice is read anew, because a teacher may have reopened it', async () => {
  const read = () => app.qx.$qxaModChoice.getChoice(2, modules.closed)
  await read()
  await practiceSite.change({ choices: { 3: { settings: { timeclose: 0 } } } })
  await expect.poll(read).toMatchObject({ timeclose: 0 })
})

test('a choice opens on the screen of whoever waits for it, also on a device whose clock is ahead', async () => {
  const day = 86_400
  const url = app.qx.$qxSite.getURL() ?? ''
  const timeopen = Math.floor(Date.now() / 1000) - day
  // Some sites send times as text.
  const times = { timeopen: String(timeopen), timeclose: '0' } as object
  await practiceSite.change({ choices: { 1: { settings: times } } })
  app.qx.$qxWS.noteSiteTime(url, timeopen - day)
  // The application keeps the site's wrong clock in localStorage, which would spoil the next test.
  onTestFinished(() => localStorage.clear())
  await app.openActivity(modules.laboratory)
  await expect.element(shownText(/^This is just a preview/)).toBeVisible()
  await expect.element(option('Friday')).toBeDisabled()

  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + day * 1000)
  window.dispatchEvent(new Event('focus'))
  await expect.element(option('Friday')).toBeEnabled()
})

test('a downloaded choice is read offline, and outdated without the update check', async () => {
  const downloads = app.qx.$qxCoursePrefetchDelegate
  const module = await app.findModule(modules.laboratory)
  await downloads.prefetchModule(module, 2)
  expect(downloads.determineModuleStatus(module, 'downloaded', false, false)).toBe('outdated')
  app.goOffline()
  await app.openActivity(modules.laboratory)
  await expect.element(shownText('Number of responses: 3 (50.0%)')).toBeVisible()
  await expect(app.qx.$qxUser.getProfile(6, 2)).resolves.toMatchObject({ id: 6 })
})

test('a link opens the choice', async () => {
  await app.qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/choice/view.php?id=125`)
  await waitForState(app.qx, 'site.mod_choice')
})
