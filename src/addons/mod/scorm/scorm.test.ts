/*
 * Plays, synchronises and downloads one SCORM package against a practice site and checks what ends
 * up on the site and on the device. A typical test opens a saver through the helper that prepares
 * the attempt, adds tracks to it, runs a sync and compares the site's attempts with the expected
 * ones. The site's data is altered with change and its answers are disturbed with fault, so both
 * must come before the call that is to meet them. A fault with a number of times wears off by
 * itself; others last until they are cleared. Services are taken from the shared app inside the
 * tests, which matters after a restart.
 */
import { watch } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { siteTime } from '@/core/sites/time'
import { promiseWorks } from '@/core/util/promises'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { shownText } from '@/testing/screens'
import { qxaModScormComponent } from './constants'
import { AttemptStore } from './sync/offline'
import { TrackSaver } from './player/track-saver'
import { toValues } from './player/user-data'
import type { Track } from './wire'

const app = setUpActivityTests()
/**
 * The instance, 5122, is the package's own id and its key in changes to the site. The module id,
 * 122, is a different number, which the download handler and getScorm work with.
 */
const item = { instance: 5122, courseid: 2 }
/**
 * Gives a list with one track, as a saver takes it. Records for the offline store also need a
 * scoid, so there the single track is spread into an object.
 */
const at = (value: string) => [{ element: 'cmi.core.lesson_location', value }]
const toPairs = (values: Record<string, string>) =>
  Object.entries(values).map(([element, value]) => ({ element, value }))
/**
 * The result is keyed by attempt number, then part, then element, as in { 1: { 2: {
 * 'cmi.core.lesson_location': 'two' } } }. It relies on the package under test being the first in
 * the site's state.
 */
const onSite = async () => (await practiceSite.state()).scorms[0].attempts[3]

/**
 * The download handler takes this triple. It is found anew for a test, as the site belongs to the
 * running app.
 */
const findPlace = async () => ({
  module: await app.findModule(122),
  courseId: 2,
  site: await app.qx.$qxSitesManager.getSite(),
})

/** Opens the attempt that the player would. */
async function startSaver({ newAttempt = false } = {}) {
  const { qx } = app
  const [scorm, siteId] = [
    await qx.$qxaModScorm.getScormById(2, item.instance),
    qx.$qxSite.getId()!,
  ]
  const asked = { mode: 'normal', newAttempt } as const
  // The helper decides which attempt is opened and in which mode. Its answer is spread into the
  // saver's options, so the mode that was asked for may differ from the one that is played.
  const prepared = await qx.$qxaModScormHelper.prepareAttempt(scorm, asked, siteId)
  return new TrackSaver(qx, {
    scorm,
    siteId,
    store: await qx.$qxaModScormOffline.open(item.instance),
    ...prepared,
    // Nothing needs to happen here, because the tests wait for the saver themselves.
    onSettled() {},
  })
}

/**
 * Flushing can finish while the site is still silent, so a check of the site's state must also
 * wait until the tracks have been offered to it.
 */
async function save(saver: TrackSaver, scoid: number, tracks: Track[]) {
  saver.add(scoid, tracks)
  await saver.flush()
  await saver.whenOffered()
}

// Both places must end up in attempt 1. If the unanswered commit were taken for a failed one and
// sent as a new attempt, the site would hold two.
test('an attempt whose commit lost its answer arrives as the same attempt', async () => {
  const saver = await startSaver()
  await practiceSite.fault({ on: 'insert_scorm_tracks', lose: true, times: 1 })
  for (const place of ['one', 'two']) await save(saver, 2, at(place))
  await app.qx.$qxaModScormSync.sync(item)
  expect(await onSite()).toEqual({ 1: { 2: { 'cmi.core.lesson_location': 'two' } } })
})

// The change on the site comes after the first saver has read and saved, so an answer from the
// cache would still say "here".
test('a play starts from what another device has saved a moment ago', async () => {
  const saver = await startSaver()
  await save(saver, 2, at('here'))
  const data = { 2: { 'cmi.core.lesson_location': 'elsewhere' } }
  await practiceSite.change({ scorms: { [item.instance]: { attempts: { 3: { 1: data } } } } })
  const { userData } = await startSaver()
  expect(userData[2].userdata).toMatchObject({ 'cmi.core.lesson_location': 'elsewhere' })
})

// The total time alone, as a closing player sends it, is not worth a second attempt, so one
// remains. A new location is real progress and must survive beside the finished attempt, which
// makes two and one notice.
test.each([
  { action: 'closing', element: 'cmi.core.total_time', count: 1 },
  { action: 'going on in', element: 'cmi.core.lesson_location', count: 2 },
])(
  '$action a player that another device has overtaken leaves $count of its attempts, and tells of a second',
  async (each) => {
    const saver = await startSaver()
    await save(saver, 2, at('here'))
    const done = { 'cmi.core.lesson_status': 'completed' }
    // The package has four parts, 2 to 5. Completing them finishes attempt 1 on the other device
    // while this saver still has it open.
    const elsewhere = { 1: { 2: done, 3: done, 4: done, 5: done } }
    await practiceSite.change({ scorms: { [item.instance]: { attempts: { 3: elsewhere } } } })
    await save(saver, 2, [{ element: each.element, value: '00:10:00' }])
    expect((await app.qx.$qxaModScormSync.sync(item)).warnings).toEqual([])
    expect(Object.keys(await onSite())).toHaveLength(each.count)
    const notices = () => shownText(/on another device/).elements()
    await expect.poll(notices).toHaveLength(each.count - 1)
  },
)

test('a play overwrites no attempt that another device has finished a moment ago', async () => {
  const { $qxaModScorm: scorms, $qxaModScormHelper: helper, $qxSite: site } = app.qx
  const scorm = await scorms.getScormById(2, item.instance)
  const open = async (newAttempt: boolean) => {
    const asked = { mode: 'normal', newAttempt } as const
    const { mode, attempt } = await helper.prepareAttempt(scorm, asked, site.getId()!)
    return [mode, attempt.number]
  }
  // Hides the outer helper of the same name: this one writes attempts straight to the site,
  // numbered by position. Two statuses give attempts 1 and 2, with the status set on the four
  // parts of each.
  const save = (...statuses: string[]) => {
    const attempts = statuses.map((status, index) => {
      const values = { 'cmi.core.lesson_status': status }
      return [index + 1, { 2: values, 3: values, 4: values, 5: values }]
    })
    return practiceSite.change({
      scorms: { 5122: { attempts: { 3: Object.fromEntries(attempts) } } },
    })
  }
  // An unfinished attempt 1 is continued. Once it is passed, it opens for review unless a new
  // attempt is asked for, and with attempts 1 and 2 passed a new one gets number 3. A stale answer
  // in the cache would fail the later steps.
  await save('incomplete')
  expect(await open(false)).toEqual(['normal', 1])
  await save('passed')
  expect(await open(false)).toEqual(['review', 1])
  await save('passed', 'passed')
  expect(await open(true)).toEqual(['normal', 3])
})

test('a setting that is sent as the text "0" is off', async () => {
  // The cast lets a text through where the type of the settings would not take one.
  const settings = { forcecompleted: '0' } as object
  await practiceSite.change({ scorms: { 5122: { settings } } })
  const saver = await startSaver()
  const values = { 'cmi.core.lesson_status': 'incomplete', 'cmi.core.score.raw': '10' }
  await save(saver, 2, toPairs(values))
  // The incomplete status must arrive just as it was saved, without being raised to completed.
  expect(await onSite()).toEqual({ 1: { 2: values } })
})

// The columns are the attempts allowed, the numbers left on the device and the warnings. With
// three allowed, the offline attempt 1 is sent as 2. With one allowed, it stays on the device
// under number 2, and the warning calls it by its old number.
test.each([
  ['is renumbered', 3, [], []],
  [
    'stays, with a warning, when no more are allowed',
    1,
    [2],
    [expect.stringContaining('Attempt 1')],
  ],
])('an offline attempt that collides with the site %s', async (_, maxattempt, left, warnings) => {
  const store = await app.qx.$qxaModScormOffline.open(item.instance)
  await store.createNewAttempt(2, 1, [{ scoid: 2, ...at('here')[0] }])
  const done = { 'cmi.core.lesson_status': 'completed' }
  // The site's attempt 1 is finished and has nothing to do with the one on the device, so the two
  // cannot be merged.
  const attempts = { 3: { 1: { 2: done, 3: done, 4: done, 5: done } } }
  await practiceSite.change({ scorms: { 5122: { attempts, settings: { maxattempt } } } })
  expect((await app.qx.$qxaModScormSync.sync(item)).warnings).toEqual(warnings)
  expect((await store.getAttempts()).map(({ attempt }) => attempt)).toEqual(left)
  // When the attempt stays on the device, the site must have no attempt 2 at all.
  const sent = left.length ? undefined : { 2: { 'cmi.core.lesson_location': 'here' } }
  expect((await onSite())[2]).toEqual(sent)
  // The warning belongs to the sync that renumbered the attempt. A further sync gives none, even
  // where the attempt is still waiting.
  await app.qx.$qxaModScormSync.setSyncWarnings(item.instance)
  expect((await app.qx.$qxaModScormSync.sync(item)).warnings).toEqual([])
})

test('a refused attempt waits, and holds up none after it', async () => {
  const { $qxaModScormOffline: offline, $qxaModScormSync: sync } = app.qx
  const store = await offline.open(item.instance)
  const done = { element: 'cmi.core.lesson_status', value: 'completed' }
  const create = (number: number) =>
    store.createNewAttempt(
      2,
      number,
      [2, 3, 4, 5].flatMap((scoid) => [
        { scoid, ...done },
        { scoid, ...at(`${number}`)[0] },
      ]),
    )
  for (const number of [1, 2, 3]) await create(number)
  // An error code is an answer from the site that refuses the tracks, unlike a failed connection,
  // after which the sync as a whole would be rejected.
  const refuse = { errorcode: 'cannotfindsco', message: 'There is no such part.' }
  // An attempt takes four calls, one for each part.
  await practiceSite.fault({ on: 'insert_scorm_tracks', refuse, times: 8 })
  // Eight refusals at four calls an attempt use up attempts 1 and 2, so the third is the first to
  // get through.
  const { warnings } = await sync.sync(item)
  expect(warnings).toEqual([expect.stringContaining(refuse.message)])
  const places = async () =>
    Object.values(await onSite()).map((attempt) => attempt[2]['cmi.core.lesson_location'])
  expect(await places()).toEqual(['3'])
  const [first, second] = await store.getAttempts()
  expect([first.attempt, second.attempt]).toEqual([1, 2])

  // This refusal has no limit, so it lasts until the faults are cleared. Neither another sync nor
  // showing the warnings may alter the two waiting records.
  await practiceSite.fault({ on: 'insert_scorm_tracks', refuse })
  await sync.sync(item)
  await sync.showSyncWarnings([item.instance])
  expect(await store.getAttempts()).toEqual([first, second])
  await practiceSite.clearFaults()
  await sync.sync(item)
  // The refused attempts keep their numbers and take their places before the third, although they
  // arrive after it.
  expect(await places()).toEqual(['1', '2', '3'])
})

test('a package that has closed is offered what was done before', async () => {
  const store = await app.qx.$qxaModScormOffline.open(item.instance)
  await store.createNewAttempt(2, 1, [{ scoid: 2, ...at('here')[0] }])
  // The service takes a package without an opening time for closed to the user. Work that was done
  // before must still be sent.
  await practiceSite.change({ scorms: { 5122: { settings: { timeopen: null } } } })
  await app.qx.$qxaModScormSync.sync(item)
  expect(await onSite()).toEqual({ 1: { 2: toValues(at('here')) } })
})

// Attempts 2 and 3 are on the site and 1 was deleted, so two count against the maximum. With 0 or
// 3 allowed, there is room for a new one, and it gets number 4, after the highest. With 2 allowed,
// there is none, and attempt 3 is opened.
test.each([
  [0, 4],
  [3, 4],
  [2, 3],
])('where an attempt was deleted and %i are allowed, the next is %i', async (maxattempt, next) => {
  const done = { 'cmi.core.lesson_status': 'completed' }
  const attempt = { 2: done, 3: done, 4: done, 5: done }
  const change = { attempts: { 3: { 2: attempt, 3: attempt } }, settings: { maxattempt } }
  await practiceSite.change({ scorms: { 5122: change } })
  const { $qxaModScorm: scorms, $qxaModScormHelper: helper, $qxSite: site } = app.qx
  const scorm = await scorms.getScormById(2, item.instance)
  const asked = { mode: 'normal', newAttempt: true } as const
  const opened = await helper.prepareAttempt(scorm, asked, site.getId()!)
  // Number 4 is the new attempt in this table; 3 exists already and must not be reported as new.
  expect([opened.attempt.number, opened.isNew]).toEqual([next, next === 4])
})

test('an attempt that a failed read has hidden is not taken for a new one', async () => {
  const passed = { 'cmi.core.lesson_status': 'passed' }
  const done = { 2: passed, 3: passed, 4: passed, 5: passed }
  await practiceSite.change({ scorms: { 5122: { attempts: { 3: { 2: done, 3: done } } } } })
  // One read of an attempt's data fails. Going by the count of two alone, the next number would be
  // 3, and the new play would write into an attempt that exists.
  await practiceSite.fault({ on: 'get_scorm_user_data', status: 503, times: 1 })
  const saver = await startSaver({ newAttempt: true })
  await save(saver, 2, at('anew'))
  await app.qx.$qxaModScormSync.sync(item)
  expect(await onSite()).toEqual({ 2: done, 3: done, 4: { 2: toValues(at('anew')) } })
})

test('a play without credit leaves the attempt as it was, and marks only new parts', async () => {
  const passed = { 'cmi.core.lesson_status': 'passed', 'cmi.core.score.raw': '90' }
  await practiceSite.change({ scorms: { 5122: { attempts: { 3: { 1: { 2: passed } } } } } })
  const saver = await startSaver()
  // These values are lower than what the site has for part 2. Part 3 has no data yet, so the same
  // call shows both cases.
  const worse = [
    { element: 'cmi.core.lesson_status', value: 'completed' },
    { element: 'cmi.core.score.raw', value: 10 },
  ]
  for (const scoid of [2, 3]) saver.addWithoutCredit(scoid, worse, 'browse')
  // The play itself goes on with the status that the part has set. What is sent to the site
  // differs: part 3 becomes "browsed" without a score, and part 2 stays as it was.
  expect(saver.userData[3].userdata['cmi.core.lesson_status']).toBe('completed')
  await saver.flush()
  await saver.whenOffered()
  expect(await onSite()).toEqual({ 1: { 2: passed, 3: { 'cmi.core.lesson_status': 'browsed' } } })
})

test('an attempt that cannot be kept is deleted only once its warning is stored', async () => {
  const store = await app.qx.$qxaModScormOffline.open(item.instance)
  // The mocked clock dates attempt 2 earlier than attempt 1, although it has the higher number.
  // The clock must be restored before attempt 1 is created, or both would have the same time.
  const earlier = siteTime(app.qx) - 60
  const clock = vi.spyOn(app.qx.$qxWS, 'getSiteTime').mockReturnValue(earlier)
  await store.createNewAttempt(2, 2, [{ scoid: 2, ...at('later')[0] }])
  clock.mockRestore()
  // The same attempt was continued here and elsewhere.
  await store.createNewAttempt(2, 1, [{ scoid: 2, ...at('here')[0] }], { snapshot: {} })
  // Attempt 1 has moved on from its empty snapshot on both sides, with different locations, so the
  // sync has to deal with a conflict.
  const elsewhere = { 'cmi.core.lesson_location': 'elsewhere' }
  await practiceSite.change({ scorms: { 5122: { attempts: { 3: { 1: { 2: elsewhere } } } } } })

  const database = await app.qx.$qxSitesManager.getSiteDb()
  // The first write to the database during the sync fails. If an attempt were deleted before that,
  // it would be gone without the user having been told.
  vi.spyOn(database, 'modify').mockRejectedValueOnce('Disk full')
  await expect(app.qx.$qxaModScormSync.sync(item)).rejects.toBe('Disk full')
  expect((await store.getAttempts()).map(({ attempt }) => attempt)).toEqual([1, 2])
})

test('a damaged package leaves the old one whole, and the next try succeeds', async () => {
  const { $qxaModScormPrefetchHandler: handler } = app.qx
  const place = await findPlace()
  await handler.download(place)
  // The size stands for the whole package: it must be the same after the failed download and after
  // the repeated one.
  const size = await handler.getDownloadedSize(place)
  expect(size).toBeGreaterThan(0)
  // The request succeeds with status 200, so the damage shows up only when the file is unpacked,
  // after the download proper.
  await practiceSite.fault({ on: 'safety.zip', status: 200, body: 'no zip', times: 1 })
  await expect(handler.download(place)).rejects.toBeTruthy()
  expect(await handler.getDownloadedSize(place)).toBe(size)
  await handler.download(place)
  expect(await handler.getDownloadedSize(place)).toBe(size)
})

test('a package that is being played is replaced only afterwards', async () => {
  const { $qxaModScormPrefetchHandler: handler, $qxFS: files, $qxSyncBlock: blocks } = app.qx
  const place = await findPlace()
  await handler.download(place)
  const scorm = await app.qx.$qxaModScorm.getScorm(2, 122, place.module.url)
  const folder = await app.qx.$qxaModScorm.getScormFolder(scorm, place.site.getId())
  // The spy still calls the real method, so the package is really moved once the block ends.
  const move = vi.spyOn(files, 'moveFile')
  onTestFinished(() => move.mockRestore())
  // Blocks the package as a player does while it is open.
  blocks.blockOperation(qxaModScormComponent, item.instance)
  // Not awaited here, since it cannot finish before the block is lifted further down.
  const updating = handler.download(place)
  // A pending lock shows that the download has come as far as waiting for the player. Checking for
  // moved files earlier would prove nothing, as the download might not have got there yet.
  const findWaiting = async () => (await navigator.locks.query()).pending
  await expect
    .poll(findWaiting)
    .toContainEqual(expect.objectContaining({ name: expect.stringContaining('sync-block') }))
  expect(move).not.toHaveBeenCalledWith(folder, expect.anything())
  blocks.unblockOperation(qxaModScormComponent, item.instance)
  await updating
  expect(move).toHaveBeenCalledWith(folder, expect.anything())
})

test('tracks that neither the site nor the device took are kept for the next try', async () => {
  const saver = await startSaver()
  await practiceSite.fault({ on: 'insert_scorm_tracks', status: 500, body: 'down', times: 1 })
  // The method is replaced on the prototype, which reaches whichever store the saver has open.
  const create = vi.spyOn(AttemptStore.prototype, 'createNewAttempt')
  onTestFinished(() => create.mockRestore())
  create.mockRejectedValue(new Error('The disk is full.'))
  saver.add(2, at('kept'))
  // Both ways out have failed by now: the site answered 500 and the store refused. The store must
  // work again before the next try.
  await vi.waitFor(() => expect(saver.hasFailed).toBe(true))
  create.mockRestore()
  // Adding nothing still reports the earlier failure, while the flush that follows tries the kept
  // tracks again and succeeds.
  expect(saver.add(2, [])).toBe(false)
  expect(await saver.flush()).toBe(true)
  await saver.whenOffered()
  expect(await onSite()).toEqual({ 1: { 2: { 'cmi.core.lesson_location': 'kept' } } })
})

test.each(['normal', 'browse'])(
  'another window keeps a package from play in %s mode',
  async (mode) => {
    const { qx } = app
    const scorm = await qx.$qxaModScorm.getScormById(2, item.instance)
    // The name of the lock holds the site and the package, so it must be built just as the app
    // builds it. Otherwise the player would not see the other window.
    const blocked = JSON.stringify([qx.$qxSite.getId(), `${qxaModScormComponent}#${item.instance}`])
    // A web lock is held until the promise its callback returned is settled. Resolving it at the
    // end of the test releases the package for later tests, even if an expectation fails.
    const { promise, resolve } = Promise.withResolvers<void>()
    onTestFinished(() => resolve())
    void navigator.locks.request(`sync-block ${blocked} another window`, () => promise)
    await qx.$qxNavigation.go('site.mod_scorm-player', { scorm, mode })
    await expect.element(shownText(/open in another window/)).toBeVisible()
  },
)

test('a commit that the cache has missed does not split a later play offline', async () => {
  const first = await startSaver()
  // Fills the cache with the parts, which are needed offline to rebuild the user data of an
  // attempt.
  await app.qx.$qxaModScorm.getScos(item.instance)
  // The commit still reaches the site, but its result cannot be read back, so the cached user data
  // stays behind.
  await practiceSite.fault({ on: 'get_scorm_user_data', cut: true })
  await save(first, 2, at('one'))
  app.goOffline()
  const second = await startSaver()
  // The second play must know about "one" without the site. Otherwise its own commit would look
  // like a conflict with the site and be sent as a second attempt.
  expect(second.userData[2].userdata['cmi.core.lesson_location']).toBe('one')
  await save(second, 2, at('two'))
  app.goOnline()
  await practiceSite.clearFaults()
  await app.qx.$qxaModScormSync.sync(item)
  expect(await onSite()).toEqual({ 1: { 2: { 'cmi.core.lesson_location': 'two' } } })
})

test('a closing window keeps what a silent site has not answered, and a late answer splits nothing', async () => {
  const saver = await startSaver()
  await practiceSite.fault({ on: 'insert_scorm_tracks', hold: true })
  saver.add(2, at('one'))
  // The first commit has to be on its way before more tracks are added, so that those meet a
  // request without an answer.
  await vi.waitFor(async () => expect(await practiceSite.requests('insert_scorm')).toHaveLength(1))
  saver.add(2, at('two'))
  saver.add(3, at('other'))
  // The flush succeeds without the site, because the device has the tracks. Clearing the faults
  // then lets the late answer in before the sync.
  expect(await saver.flush()).toBe(true)
  await practiceSite.clearFaults()
  await app.qx.$qxaModScormSync.sync(item)
  expect(await onSite()).toEqual({
    1: { 2: toValues(at('two')), 3: toValues(at('other')) },
  })
})

test('a downloaded package takes a first attempt offline, which survives a restart', async () => {
  await app.qx.$qxaModScormPrefetchHandler.download(await findPlace())
  app.goOffline()
  const saver = await startSaver()
  await save(saver, 2, at('one'))
  await app.restart()
  // The restarted app has new services, and the saver is built from those, so the location can
  // come only from what was stored.
  const { userData } = await startSaver()
  expect(userData[2].userdata['cmi.core.lesson_location']).toBe('one')
  // Offline, the user data is rebuilt from the stored values and the parts. It must cover part 5,
  // which has not been played, with its prerequisites.
  expect(userData[5].userdata.prerequisites).toBe('rules & signs')
  app.goOnline()
  expect(await app.qx.$qxaModScormSync.sync(item)).toMatchObject({ attemptFinished: true })
  expect(await onSite()).toEqual({ 1: { 2: toValues(at('one')) } })
})

test('the rest of a partly sent attempt goes into the same attempt', async () => {
  const store = await app.qx.$qxaModScormOffline.open(item.instance)
  await store.createNewAttempt(
    2,
    1,
    [2, 3].map((scoid) => ({ scoid, ...at('here')[0] })),
  )
  // One of the two calls, one for each part, fails. The sync is rejected, and the next one must go
  // on in attempt 1 rather than take it for an attempt from elsewhere.
  await practiceSite.fault({ on: 'insert_scorm_tracks', status: 500, body: 'down', times: 1 })
  expect(await promiseWorks(app.qx.$qxaModScormSync.sync(item))).toBe(false)
  await app.qx.$qxaModScormSync.sync(item)
  expect(await onSite()).toEqual({ 1: { 2: toValues(at('here')), 3: toValues(at('here')) } })
  expect(await store.getTracks(1)).toEqual([])
})

test.each([
  ['behind an unfinished one on the site', 2, 1],
  ['above the maximum', 4, 0],
])('an attempt %s stays on the device', async (_, number, warningCount) => {
  const store = await app.qx.$qxaModScormOffline.open(item.instance)
  await store.createNewAttempt(2, number, [{ scoid: 2, ...at('here')[0] }])
  // Only the first case needs an attempt on the site, and only that one warns. In both, nothing is
  // sent and the track stays stored.
  if (warningCount) {
    const attempts = { 3: { 1: { 2: { 'cmi.core.lesson_status': 'incomplete' } } } }
    await practiceSite.change({ scorms: { 5122: { attempts } } })
  }
  const { warnings } = await app.qx.$qxaModScormSync.sync(item)
  expect(warnings).toHaveLength(warningCount)
  expect(await practiceSite.requests('insert_scorm_tracks')).toEqual([])
  expect(await store.getTracks(number)).toHaveLength(1)
})

test('the warning about a held attempt ends when that is sent', async () => {
  const { $qxaModScormOffline: offline, $qxaModScormSync: sync } = app.qx
  // Gives the four parts of attempt 1 the same status, which makes the attempt finished or
  // unfinished as a whole.
  const lastIs = (status: string) => {
    const done = { 'cmi.core.lesson_status': status }
    const attempts = { 3: { 1: { 2: done, 3: done, 4: done, 5: done } } }
    return practiceSite.change({ scorms: { 5122: { attempts } } })
  }
  await (await offline.open(item.instance)).createNewAttempt(2, 2, [{ scoid: 2, ...at('here')[0] }])
  await lastIs('incomplete')
  expect((await sync.sync(item)).warnings).toHaveLength(1)
  await lastIs('completed')
  expect(await sync.sync(item)).toMatchObject({ updated: true, warnings: [] })
})

test('download and unpacking report their progress', async () => {
  const { $qxaModScormPrefetchHandler: handler, $qxSite: site } = app.qx
  const finished = new Set<string>()
  // The watcher runs synchronously, because a batched one could miss a stage whose progress is
  // replaced at once. The set keeps a stage that reports 100 twice from counting double.
  const stop = watch(
    () => handler.progressOf(122, site.getId()),
    (progress) => progress?.percent === 100 && finished.add(progress.message),
    { flush: 'sync' },
  )
  await handler.download(await findPlace())
  stop()
  expect([...finished]).toEqual(['qx.core.downloading', 'qx.core.unzipping'])
  expect(handler.progressOf(122, site.getId())).toBeUndefined()
})

test('commits are on the device while the site is silent, and leave it with the answer', async () => {
  const saver = await startSaver()
  const store = await app.qx.$qxaModScormOffline.open(item.instance)
  await practiceSite.fault({ on: 'insert_scorm_tracks', hold: true })
  saver.add(2, at('one'))
  await expect.poll(() => practiceSite.requests('insert_scorm')).toHaveLength(1)
  saver.add(3, at('other'))
  // Read while the site still holds its answer, so these tracks must have been stored before it
  // came.
  const kept = (await store.getTracks(1)).map(({ value }) => value)
  await practiceSite.clearFaults()
  await saver.flush()
  await saver.whenOffered()
  expect(kept).toEqual(expect.arrayContaining(['one', 'other']))
  expect(await onSite()).toEqual({ 1: { 2: toValues(at('one')), 3: toValues(at('other')) } })
  await app.qx.$qxaModScormSync.sync(item)
  // Once the site has answered and a sync has run, neither the attempt nor its tracks may remain,
  // or they would be sent again.
  expect([await store.getAttempts(), await store.getTracks(1)]).toEqual([[], []])
})

test('an attempt that was sent but not read back is continued offline, not begun again', async () => {
  await app.qx.$qxaModScormPrefetchHandler.download(await findPlace())
  const playOffline = async (scoid: number) => {
    app.goOffline()
    const saver = await startSaver()
    await save(saver, scoid, at('here'))
    app.goOnline()
  }
  await playOffline(2)
  // The sync sends the attempt, but reading it back fails. The count of attempts fails next, so
  // the second play has only the device to learn from that attempt 1 exists.
  await practiceSite.fault({ on: 'get_scorm_user_data', status: 502 })
  await expect(app.qx.$qxaModScormSync.sync(item)).rejects.toBeDefined()
  await practiceSite.fault({ on: 'get_scorm_attempt_count', status: 502 })
  await playOffline(3)
  await practiceSite.clearFaults()
  await app.qx.$qxaModScormSync.sync(item)
  // Parts 2 and 3 were played separately and must end up together in attempt 1.
  expect(await onSite()).toEqual({ 1: { 2: toValues(at('here')), 3: toValues(at('here')) } })
})

test('an interrupted download does not bring an earlier package', async () => {
  const { $qxaModScorm: scorms, $qxaModScormPrefetchHandler: handler, $qxFilepool: pool } = app.qx
  const at = await findPlace()
  const siteId = at.site.getId()
  const readScorm = () => scorms.getScorm(2, 122, at.module.url)
  const { packageurl = '' } = await readScorm()
  // The old package file is in the pool and the record says "downloading", which is how an
  // interrupted download leaves them.
  await pool.downloadUrl(siteId, packageurl, false, handler.component, 122)
  await pool.storePackageStatus(siteId, handler.component, 122, 'downloading')
  const { files } = await practiceSite.state()
  const zip = files.find(({ area }) => area.includes('mod_scorm/package'))!
  // The site now has another package, and the list is invalidated so that the app learns of it.
  // The prefetch must not unpack the old file from the pool.
  zip.source = { packed: 'activities/scorm/cadiz' }
  await practiceSite.change({ files })
  await scorms.invalidateScormData(2)
  await handler.prefetch(at)
  const folder = await scorms.getScormFolder(await readScorm(), siteId)
  // The test fails if this rejects, so the file must be in the unpacked folder.
  await app.qx.$qxFS.getFile(`${folder}/course.js`)
})

test('a package that the disk has lost can be downloaded again', async () => {
  const { $qxaModScorm: scorms, $qxaModScormPrefetchHandler: handler, $qxFilepool: pool } = app.qx
  const at = await findPlace()
  await handler.prefetch(at)
  const scorm = await scorms.getScorm(2, 122, at.module.url)
  // The folder goes without the pool's knowledge, so its record still calls the package downloaded
  // until the player looks for the files.
  await app.qx.$qxFS.removeDir(await scorms.getScormFolder(scorm, at.site.getId()))
  await app.qx.$qxNavigation.go('site.mod_scorm-player', { scorm })
  const status = () => pool.getPackageCurrentStatus(at.site.getId(), handler.component, 122)
  await expect.poll(status).toBe('notdownloaded')
})
