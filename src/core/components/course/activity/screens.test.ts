/*
 * Runs the composables behind activity screens inside routes of one test app, against a practice
 * site whose refusals, delays and silences the tests set. `openScreen` mounts a composable in a
 * component and hands its result to the test; `openIndex` and `openOutdated` build on it to reach
 * a known starting state. Tests then leave work waiting with `keep`, start a synchronisation,
 * navigate or go offline, and check the composable's state, the calls made or the text shown. The
 * order matters: work kept before a screen opens is sent by its first load, work kept afterwards
 * stays waiting.
 */
import { expect, test, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { qxCoreDontShowError } from '@/core/constants'
import QxPage from '@/core/ui/page/QxPage.vue'
import { promiseWorks, within } from '@/core/util/promises'
import { rejectNotListed } from '@/core/util/refusal'
import { setUpActivityTests } from '@/testing/activity'
import { waitLimit } from '@/testing/limits'
import { pickedFile } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { getSectionsModules } from '../sections'
import { mapsId, rewritePage } from '../testing'
import type { ModuleRow } from '../types'
import { useModuleDownload, type DownloadOptions } from './download'
import { essay, handInFunction, type EssaySync } from './testing'
import { useActivity } from './use-activity'
import { useEditing } from './use-editing'

const app = setUpActivityTests([essay])

const item = { instance: 1 }
const sync = () => app.qx.$qxInjector.get('$qxaModEssaySync') as EssaySync
/**
 * The second argument leaves the essay waiting on the device. Without it, as in the test of
 * `save`, the essay goes to the site at once.
 */
const keep = async () => sync().handIn([await pickedFile(app.qx, 'a.essay')], 'always')
const exists = (path: string) => promiseWorks(app.qx.$qxFS.getFile(path))

/** Opens a screen that calls a composable, and resolves with its result. */
async function openScreen<T>(use: () => T, name = 'site.test'): Promise<T> {
  const { promise, resolve } = Promise.withResolvers<T>()
  const screen = defineComponent(() => {
    // Runs in the component's setup, because lifecycle hooks need a current component. If `use`
    // throws, the promise never settles.
    resolve(use())
    return () => h(QxPage)
  })
  // The name identifies the route, so a test that opens a second screen passes another one, such
  // as "site.player".
  app.qx.$qxNavigation.states.add({
    name,
    path: `/${name}`,
    screen: async () => ({ default: screen }),
  })
  await app.qx.$qxNavigation.go(name)
  return promise
}

/**
 * `changes` are spread last and win over the spies, but the spies are what is returned: a test
 * that replaces `find` has to watch its own mock.
 */
async function openIndex(changes: Partial<Parameters<typeof useActivity>[0]> = {}) {
  const calls = {
    find: vi.fn(async () => ({ id: 1 })),
    read: vi.fn(async () => 'data'),
    invalidate: vi.fn(async () => {}),
    logView: vi.fn(async () => {}),
  }
  // The practice module is a page. Only its type name is changed, so that the screen treats it as
  // an essay.
  const module = { ...(await app.findModule(mapsId)), modname: 'essay' }
  const options = { module, courseId: 3, failure: 'Failed', ...calls }
  const activity = await openScreen(() =>
    useActivity({ ...options, sync: { service: sync(), item: () => item }, ...changes }),
  )
  // A failed load also ends as loaded, which the tests with a failing `find` or `read` depend on.
  await expect.poll(() => activity.isLoaded).toBe(true)
  return { activity, ...calls }
}

test('opening sends what waits, finds the record again, and reports one view', async () => {
  await keep()
  const { activity, find, logView } = await openIndex()
  // On a slow machine there are more: the screen loads again for what the first load has sent.
  expect(find.mock.calls.length).toBeGreaterThan(1)
  expect(activity.hasWaiting).toBe(false)
  // This loads once more, so a view logged at each load would be counted twice.
  await activity.refresh?.()
  expect(logView).toHaveBeenCalledOnce()
})

test('a closing window does not ask about a form that compares itself slowly, until it is used', async () => {
  // `dispatchEvent` gives false only if a listener prevents the default, so true means that the
  // window closes without a question. The event has to be cancelable, or the result would be true
  // in any case.
  const closesAtOnce = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  // The comparison gives a promise, and a `beforeunload` listener must decide before that can
  // settle.
  await openScreen(() => useEditing({ hasChanged: async () => true }))
  expect(closesAtOnce()).toBe(true)
  document.body.click()
  expect(closesAtOnce()).toBe(false)
})

test('a screen shows the warnings of an earlier run, and reloads after a run of somebody else', async () => {
  await sync().setSyncWarnings(1, ['First warning', 'Second warning'])
  const { activity } = await openIndex()
  await expect.element(shownText('Second warning')).toBeVisible()
  await keep()
  await expect.poll(() => activity.hasWaiting).toBe(true)
  // Called on the service and not through the screen, which has to notice the run by itself.
  await sync().sync(item)
  await expect.poll(() => activity.hasWaiting).toBe(false)
})

test('an open screen tells why a run in the background could not send its work', async () => {
  await openIndex()
  // Kept only after the screen is open, since opening would already have sent it.
  await keep()
  const refuse = { errorcode: 'maxbytes', message: 'Too big' }
  await practiceSite.fault({ on: 'upload.php', refuse })
  const scheduled = sync().syncAll(undefined, { ignoreInterval: true })
  // The caller gets the site's own message, while the screen explains the same refusal in its own
  // words.
  await expect(scheduled).rejects.toThrow('Too big')
  await expect.element(shownText(/does not accept one of its files/)).toBeVisible()
})

test('a silent site keeps no screen with waiting work closed', async () => {
  await keep()
  // The result is dropped: this looks the module up while the site still answers, because
  // `openIndex` needs it after the site has gone silent.
  await app.findModule(mapsId)
  await practiceSite.fault({ hold: true })
  const { activity } = await openIndex()
  expect(activity.hasWaiting).toBe(true)
  // Nothing else is triggered here: the synchronisation that the silence held up now finishes and
  // the screen follows.
  await practiceSite.clearFaults()
  await expect.poll(() => activity.hasWaiting).toBe(false)
})

// Each row has the retry mode, the step that fails once, the automatic retries expected and the
// state of the site. "unfound" repeats a failed `find` but not a failed `read`, and a silent site
// gets no second try even with "always".
test.each([
  ['always', 'read', 1, 'answering'],
  ['always', 'read', 0, 'silent'],
  ['unfound', 'find', 1, 'answering'],
  ['unfound', 'read', 0, 'answering'],
  ['never', 'find', 0, 'answering'],
] as const)(
  'retry "%s" after a failed %s: %i more while the site is %s',
  async (retry, step, retries, is) => {
    vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(is === 'silent')
    // Fails the first time only, so a retry succeeds and its load logs the one view. Without a
    // retry no load succeeds and nothing is logged.
    const failing = vi.fn().mockRejectedValueOnce('Gone').mockResolvedValue({ id: 1 })
    const { activity, invalidate, logView } = await openIndex({ retry, [step]: failing })
    expect(invalidate).toHaveBeenCalledTimes(retries)
    expect(logView).toHaveBeenCalledTimes(retries)
    // `retry` is offered to the user only while the failure stands: with 1 automatic retry it is
    // absent, with 0 it is there.
    expect(!activity.retry).toBe(!!retries)
  },
)

test('a screen whose activity a teacher has deleted says so, and its course no longer lists it', async () => {
  const { $qxCourse: courses } = app.qx
  const listed = async () =>
    getSectionsModules(await courses.getSections(3, false, true)).map(({ id }) => id)
  // Shows that the activity is listed at first; otherwise the last check could pass without any
  // change.
  expect(await listed()).toContain(mapsId)
  const { modules } = await practiceSite.state()
  const { activity } = await openIndex({ find: rejectNotListed })
  await expect.element(shownText('Failed')).toBeVisible()
  await button('OK').click()
  await practiceSite.change({ modules: modules.filter(({ id }) => id !== mapsId) })
  // `find` fails just as before. Only the course has changed, so the new message must come from
  // looking at the course again.
  void activity.retry?.()
  await expect.element(shownText(/no longer shows you this activity/)).toBeVisible()
  expect(await listed()).not.toContain(mapsId)
})

test('coming back from the player reloads', async () => {
  const { read } = await openIndex({ reloadsAfter: 'site.player' })
  // The route name equals `reloadsAfter`; the first `read` was at opening, and the return adds the
  // second.
  await openScreen(() => {}, 'site.player')
  await app.qx.$qxNavigation.back()
  await expect.poll(() => read).toHaveBeenCalledTimes(2)
})

test('a form that nobody has changed gives way to waiting work, until it is used', async () => {
  const hasChanged = vi.fn(() => true)
  const { hold } = await openScreen(() => useEditing({ hasChanged }))
  const onSent = vi.fn()
  await hold(sync(), item, { onSent })
  await keep()
  await expect(sync().sync(item)).rejects.toEqual(expect.any(String))
  expect(app.qx.$qxSyncBlock.isBlocked(sync().component, 1)).toBe(true)
  hasChanged.mockReturnValue(false)
  // The run that finds the form unchanged is still refused. The block goes only afterwards, so the
  // next line repeats the call until one gets through.
  await expect(sync().sync(item)).rejects.toEqual(expect.any(String))
  await vi.waitFor(() => sync().sync(item))
  await vi.waitFor(() => expect(onSent).toHaveBeenCalled())
  // From here on use alone blocks: `hasChanged` still gives false.
  document.body.click()
  expect(app.qx.$qxSyncBlock.isBlocked(sync().component, 1)).toBe(true)
})

test('hold waits for a running synchronisation, and blocks others until the screen goes', async () => {
  await keep()
  const editing = await openScreen(() => useEditing())
  // The delay keeps the run going long enough for `hold` to meet it halfway. The poll below makes
  // sure that it has begun.
  await practiceSite.fault({ on: handInFunction, delay: 200 })
  void sync().sync(item)
  await expect.poll(() => practiceSite.requests('upload.php')).toHaveLength(1)
  const release = await editing.hold(sync(), item)
  // The list is empty only if `hold` has waited for the run to finish.
  expect(await sync().essays.list()).toEqual([])
  await editing.hold(sync(), item)
  // Releases the first hold only. The second one still blocks, until `leave` ends it.
  release()
  await expect(sync().sync(item)).rejects.toMatch(/cannot be synchronized right now/)
  await editing.leave()
  await expect.poll(() => promiseWorks(sync().sync(item))).toBe(true)
})

test.each([
  ['for the next user', () => signIn(app.qx, 'teacher')],
  ['once its screen is closed', () => app.qx.$qxNavigation.back()],
])(
  'what waits for a synchronisation, such as a new attempt, does not begin %s',
  async (_, leave) => {
    const editing = await openScreen(() => useEditing())
    const { promise, resolve } = Promise.withResolvers<void>()
    // Occupies the turn of this instance until `resolve` is called, so the `hold` below has to
    // queue behind it.
    void sync().inTurn(item.instance, undefined, () => promise)
    const holding = editing.hold(sync(), item)
    await leave()
    // The turn comes free only after the user has left, so `hold` must reject then instead of
    // beginning.
    resolve()
    await expect(holding).rejects.toBe(qxCoreDontShowError)
  },
)

// A comparison that fails counts as a change, so that no input is lost without a question.
test.each([
  ['has changed', () => true],
  ['cannot be compared', () => Promise.reject()],
])('leaving a form that %s asks, and only then clears its files', async (_, hasChanged) => {
  const file = await pickedFile(app.qx, 'a.essay')
  await openScreen(() => useEditing({ hasChanged, files: () => [file] }))
  // Not awaited yet, because going back is settled only by the answer to the question. "Cancel"
  // makes it false and leaves the file in place.
  const staying = app.qx.$qxNavigation.back()
  await button('Cancel').click()
  expect([await staying, await exists(file.fullPath)]).toEqual([false, true])
  void app.qx.$qxNavigation.back()
  await button('OK').click()
  await expect.poll(() => exists(file.fullPath)).toBe(false)
})

test('changed input is not dropped without a question while the screen stays', async () => {
  const hasChanged = vi.fn(() => false)
  const editing = await openScreen(() => useEditing({ hasChanged }))
  // Resolves without a button being pressed, so unchanged input raises no question.
  expect(await editing.mayDrop()).toBe(true)
  hasChanged.mockReturnValue(true)
  const dropping = editing.mayDrop()
  await button('Cancel').click()
  expect(await dropping).toBe(false)
})

test('a save ignores a second tap, and clears the picked files only when it succeeds', async () => {
  const file = await pickedFile(app.qx, 'a.essay')
  const editing = await openScreen(() =>
    useEditing({ hasChanged: () => true, files: () => [file] }),
  )
  const save = () => editing.save(() => sync().handIn([file]), 'Failed')
  const refuse = { errorcode: 'closed', message: 'Too late.' }
  // Refuses one call only. The saves after it can succeed, and they hand in the same file, which
  // the failure must have left in place.
  await practiceSite.fault({ on: handInFunction, refuse, times: 1 })
  expect(await save()).toBe(false)
  await expect.element(shownText('Too late.')).toBeVisible()
  await button('OK').click()
  expect(await Promise.all([save(), save()])).toEqual([true, false])
  // One request was refused and one came from the double tap. A third would mean that the second
  // tap was sent too.
  expect(await practiceSite.requests(handInFunction)).toHaveLength(2)
  await expect.poll(() => exists(file.fullPath)).toBe(false)
})

async function openOutdated(options?: DownloadOptions) {
  const { qx } = app
  const module = await app.findModule(mapsId)
  // Written straight to the file pool before the screen opens, so no real update is needed to make
  // the download outdated.
  await qx.$qxFilepool.storePackageStatus(qx.$qxSite.getId()!, 'qxaModPage', mapsId, 'outdated')
  const download = await openScreen(() => useModuleDownload(qx, module, 3, options))
  await expect.poll(() => download.status).toBe('outdated')
  return download
}

test('an update brings the new text once the user has agreed to its size', async () => {
  const { $qxaModPage: pages, $qxCoursePrefetchDelegate: registry, $qxUtil: util } = app.qx
  const module = await app.findModule(mapsId)
  // Stores the old text first, so that there is something to update after the page is rewritten.
  await registry.prefetchModule(module, 3)
  await rewritePage(mapsId, 'New')
  // The user declines once and then agrees. Declining makes `start` give false instead of
  // rejecting, and the status stays "outdated".
  vi.spyOn(util, 'confirmDownloadSize').mockRejectedValueOnce(undefined).mockResolvedValue()
  const download = await openOutdated()
  expect(await download.start()).toBe(false)
  expect(download.status).toBe('outdated')
  expect(await download.start()).toBe(true)
  expect([download.status, download.isBusy]).toEqual(['downloaded', false])
  // Without a connection the new text can only come from the device.
  app.goOffline()
  expect(await pages.getPageHtml(module.contents ?? [], mapsId)).toContain('New')
})

test('a download that fails before it begins says why', async () => {
  const download = await openOutdated({ size: () => Promise.reject('Too far away') })
  expect(await download.start()).toBe(false)
  await expect.element(shownText('Too far away')).toBeVisible()
})

test('a player opens on an outdated download only offline, or for waiting work', async () => {
  const download = await openOutdated({ size: false })
  // Makes the update fail while the app is online. Waiting work (`true`) still opens the player;
  // without it the player stays closed and the update counts as missed, until going offline lets
  // the old version open.
  await practiceSite.fault({ on: 'core_course_get_contents', status: 503 })
  expect(await download.beforePlaying(true)).toBe(true)
  expect(download.isUpdateMissed).toBe(false)
  expect(await download.beforePlaying()).toBe(false)
  expect(download.isUpdateMissed).toBe(true)
  app.goOffline()
  expect(await download.beforePlaying()).toBe(true)
  expect(download.isUpdateMissed).toBe(false)
})

test('a player waits for the download of an activity that was closed at first', async () => {
  // Only the first answer is no, so `beforePlaying` has to ask again instead of relying on the
  // status shown.
  vi.spyOn(app.qx.$qxaModPagePrefetchHandler, 'isDownloadable').mockResolvedValueOnce(false)
  const module = await app.findModule(mapsId)
  const download = await openScreen(() => useModuleDownload(app.qx, module, 3, { size: false }))
  await expect.poll(() => download.status).toBe('notdownloadable')
  expect(await download.beforePlaying()).toBe(true)
  await expect.poll(() => download.status).toBe('downloaded')
})

test('an update that waits for the next connection keeps nobody from the old version', async () => {
  const { $qxCoursePrefetchDelegate: registry, $qxFilepool: pool, $qxSite: site } = app.qx
  const download = await openOutdated({ size: false })
  // This download never settles, like one that waits for a connection. The status is therefore
  // stored by hand below, and the prefetch is not awaited.
  vi.spyOn(app.qx.$qxaModPagePrefetchHandler, 'prefetch').mockReturnValue(new Promise(() => {}))
  void registry.prefetchModule(await app.findModule(mapsId), 3)
  await pool.storePackageStatus(site.getId()!, 'qxaModPage', mapsId, 'downloading')
  await expect.poll(() => download.status).toBe('downloading')
  app.goOffline()
  expect(download.isBusy).toBe(false)
  expect(await download.beforePlaying()).toBe(true)
})

test('a failed download keeps nobody out of a player that can do without', async () => {
  const module = await app.findModule(mapsId)
  const download = await openScreen(() =>
    useModuleDownload(app.qx, module, 3, { size: false, playsOnline: true }),
  )
  await expect.poll(() => download.status).toBe('notdownloaded')
  await practiceSite.fault({ on: 'pluginfile', status: 503 })
  expect(await download.beforePlaying()).toBe(true)
  await expect.poll(() => download.status).toBe('notdownloaded')
  app.goOffline()
  // Nothing was downloaded, and offline the player cannot do without it.
  expect(await download.beforePlaying()).toBe(false)
})

test("an activity's own link goes to its target, or shows why it cannot", async () => {
  const follow = (query: string) =>
    app.qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/essay/draft.php?${query}`)
  await follow('user=5&cid=2')
  await waitForState(app.qx, 'site.qx_user-profile')
  // The numbers arrive as numbers although the query is text, and `cid` has become `courseid`.
  expect(app.qx.$qxNavigation.current?.params).toMatchObject({ userid: 5, courseid: 2 })
  await follow('cid=2')
  await expect.element(shownText('No such draft.')).toBeVisible()
})

test("a link to another user's grade opens the activity's own target", async () => {
  const url = `${practiceSite.url}/mod/essay/grade.php?id=1&userid=5`
  await app.qx.$qxContentLinksHelper.handleLink(url)
  await waitForState(app.qx, 'site.qx_user-profile')
  expect(app.qx.$qxNavigation.current?.params).toMatchObject({ userid: 5 })
})

test('a row can be extended, and has no tap or buttons without a screen and a download', async () => {
  const module = { ...(await app.findModule(mapsId)), modname: 'essay', name: 'Rivers' }
  const row = {} as ModuleRow
  app.qx.$qxCourseDelegate.getContentHandlerControllerFor('essay', module, 3, 1)(row)
  // `toEqual` ignores members that are undefined, but an action or buttons with a value would fail
  // here.
  expect(row).toEqual({
    title: 'Essay: Rivers',
    class: 'qxa-mod_essay-handler',
    icon: expect.any(String),
  })
})

test('reading warns of missing files only when the download is not up to date', async () => {
  const download = await openOutdated({ size: false })
  const warn = vi.spyOn(app.qx.$qxUtil, 'showToast')
  // Every file download fails, yet the text is still given. The first reading warns; after `start`
  // has brought the download up to date, the same failure stays quiet.
  vi.spyOn(app.qx.$qxaModPagePrefetchHandler, 'download').mockRejectedValue('Unreachable')
  expect(await download.forReading(async () => 'text')).toBe('text')
  await expect.poll(() => warn.mock.calls).toHaveLength(1)
  await download.start()
  await download.forReading(async () => 'text')
  await download.start()
  expect(warn.mock.calls).toEqual([['qx.core.errordownloadingsomefiles', true]])
})

test('a silent site keeps nobody from reading what is on the device', async () => {
  const module = await app.findModule(mapsId)
  // Loads the module's contents before the site falls silent, so that reading has them on the
  // device.
  await app.qx.$qxCourse.loadModuleContents(module, 3)
  const download = await openOutdated({ size: false })
  await practiceSite.fault({ hold: true })
  expect(
    await within(
      waitLimit,
      download.forReading(async () => 'text'),
    ),
  ).toBe('text')
  await practiceSite.clearFaults()
})

test('a page whose download waits for the next connection shows what is on the device', async () => {
  const module = await app.findModule(mapsId)
  await app.qx.$qxCourse.loadModuleContents(module, 3)
  const download = await openOutdated({ size: false })
  const waiting = new Promise<never>(() => {})
  vi.spyOn(app.qx.$qxaModPagePrefetchHandler, 'download').mockReturnValue(waiting)
  const reading = download.forReading(async () => 'text')
  // Goes offline while the reading is under way, since its download would otherwise never settle.
  app.goOffline()
  expect(await within(waitLimit, reading)).toBe('text')
})
