/*
 * Checks the download statuses of course modules from end to end, against a practice site whose
 * content, answers and faults the tests control. Each test gets newly booted services with a
 * workshop handler registered, and most sign in through start, download something, change the site
 * or the stored status, and ask the registry again. Cached answers would hide such changes, so
 * many tests invalidate modules before they ask. Spies on the clock, the connection and the file
 * system bring about what the site cannot.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { qxCoreEventOnline, qxCoreEventSectionStatusChanged } from '@/core/events'
import type { Site } from '@/core/sites/site'
import { within } from '@/core/util/promises'
import { timestamp } from '@/core/util/times'
import { bootForTest } from '@/testing/boot'
import { waitLimit } from '@/testing/limits'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import {
  historyId,
  mapsId,
  questionsId,
  quotingId,
  rewritePage,
  signInForCourses,
  sourcesId,
} from '../testing'
import type { CourseModule, Place } from '../types'
import type { CoursePrefetchDelegate } from './delegate'
import { ModulePrefetchHandler, type PackageVersion } from './handler'
import type { CourseUpdates } from './update-check'

/** Downloads workshops by a function that each test controls. */
class WorkshopPrefetch extends ModulePrefetchHandler {
  override readonly component = 'workshop'
  /**
   * Succeeds with revision 5 unless a test sets another outcome. That 5 is what later expectations
   * find in storage.
   */
  readonly fetch = vi.fn(async (_at: Place): Promise<PackageVersion> => ({ revision: 5 }))

  /**
   * Goes through the inherited prefetchPackage, so that joining downloads and storing statuses are
   * the real thing and only the transfer is replaced.
   */
  override prefetch(at: Place) {
    return this.prefetchPackage(at, () => this.fetch(at))
  }
}

const workshop: CourseModule = { id: 136, modname: 'workshop', instance: 1, name: 'A poster' }
const biologyId = 2
/**
 * The web service function behind the update check. Tests switch it off, make it fail or count its
 * requests by this name.
 */
const check = 'core_course_check_updates'

let qx: Services
let site: Site
let registry: CoursePrefetchDelegate
let workshops: WorkshopPrefetch

/**
 * Loads the section anew at each call. The filter keeps the section's order, not that of the list
 * of IDs, and expectations rely on the maps page coming second.
 */
async function readPages() {
  const { modules = [] } = await qx.$qxCourse.getSection(historyId, false, true, sourcesId)
  return modules.filter(({ id }) => [questionsId, mapsId, quotingId].includes(id))
}

/** The statuses of the section's pages after a pull to refresh. */
async function refreshedStatuses() {
  // The pages are read twice: once to name what expires, and again so that the statuses are judged
  // by what the site says now.
  await registry.invalidateModules(await readPages(), historyId)
  return Promise.all((await readPages()).map((page) => registry.getModuleStatus(page, historyId)))
}

const downloadPages = async () => registry.prefetchAll('pages', await readPages(), historyId)

/**
 * Not part of beforeEach, because some tests must change the practice site or register a handler
 * before anybody signs in.
 */
async function start() {
  site = await signInForCourses(qx)
}

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
  registry = qx.$qxCoursePrefetchDelegate
  workshops = new WorkshopPrefetch(qx)
  registry.registerPrefetchHandler('workshop', 'workshop', workshops)
})

// The spies go first, so that forgetting the sites runs with the real clock, connection and file
// system.
afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

// With the function switched off the statuses must come from comparing stored versions, and the
// outcome has to be the same either way.
test.each([
  ['the update check', []],
  ['revision and time', [check]],
])('%s tell which download is outdated', async (_, functionsOff) => {
  await practiceSite.change({ settings: { functionsOff } })
  await start()
  await downloadPages()
  expect(await refreshedStatuses()).toEqual(['downloaded', 'downloaded', 'downloaded'])
  await rewritePage(mapsId, 'New')
  expect(await refreshedStatuses()).toEqual(['downloaded', 'outdated', 'downloaded'])
  // Two requests serve six statuses, as the three pages of a course share one answer.
  expect(await practiceSite.requests(check)).toHaveLength(functionsOff.length ? 0 : 2)
})

// The completion is dated 9 seconds ahead, so it falls after the download. The first expectation
// proves that the check does report the module; without it the test would also pass if nothing had
// been noticed.
test('an update of another kind, such as a completion, outdates nothing', async () => {
  await start()
  await downloadPages()
  await practiceSite.change({ modules: { [mapsId]: { completed: { 3: timestamp() + 9 } } } })
  expect((await registry.getCourseUpdatesByCourseId(historyId))[mapsId]).toBeTruthy()
  expect(await refreshedStatuses()).not.toContain('outdated')
})

// Downloading these activities begins an attempt, which is itself a change on the site. The delay
// of more than a second makes the download begin and end in different whole seconds, so a mix-up
// of the two times would show as outdated.
test.each([
  ['feedback', 1341, 'mod_feedback_process_page'],
  ['lesson', 121, 'mod_lesson_launch_attempt'],
  ['quiz', 1132, 'mod_quiz_start_attempt'],
])('the attempt that the download of a %s begins does not outdate it', async (_, id, begin) => {
  await start()
  const findModule = () => qx.$qxCourse.getModule(id, biologyId)
  await practiceSite.fault({ on: begin, delay: 1100 })
  await registry.prefetchModule(await findModule(), biologyId)
  // Proves that the download did begin an attempt; otherwise the status below would say nothing.
  expect(await practiceSite.requests(begin)).toHaveLength(1)
  await registry.invalidateModules([await findModule()], biologyId)
  expect(await registry.getModuleStatus(await findModule(), biologyId)).toBe('downloaded')
})

// An empty answer says nothing about the workshop, so it stays downloaded. The missingcallback
// warning says that the site cannot check it, which makes ModulePackage compare versions: the
// stored revision 5 is not what the handler finds for the module, hence outdated.
test('a module that the site cannot check is compared; one without an answer is not', async () => {
  await start()
  await registry.prefetchModule(workshop, biologyId)
  const statusAfter = async (warnings: object[]) => {
    // Each fault serves one request, so the cached answer must expire before the status is asked
    // for, or the second body would never be read.
    await practiceSite.fault({
      on: check,
      status: 200,
      body: { instances: [], warnings },
      times: 1,
    })
    await registry.invalidateModules([workshop], biologyId)
    return registry.getModuleStatus(workshop, biologyId)
  }
  expect(await statusAfter([])).toBe('downloaded')
  expect(await statusAfter([{ warningcode: 'missingcallback', itemid: 136 }])).toBe('outdated')
})

// The first check fails with no earlier answer to fall back on, so nothing is reported; the next
// one succeeds and names both changed pages.
test('when the check fails its last answer serves, except for later downloads', async () => {
  await start()
  await downloadPages()
  await Promise.all(
    [questionsId, mapsId].map((id) =>
      practiceSite.change({ modules: { [id]: { timemodified: timestamp() + 9 } } }),
    ),
  )
  const updatedIds = async () => Object.keys(await registry.getCourseUpdatesByCourseId(historyId))
  await practiceSite.fault({ on: check, status: 500, times: 1 })
  expect(await updatedIds()).toEqual([])
  expect(await updatedIds()).toEqual(['222', '223'])

  // Moves the clock a minute on, past the 9 seconds by which the pages were dated ahead. The maps
  // page, 223, then counts as downloaded after its change and drops out of the old answer, while
  // 222 stays.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  await qx.$qxFilepool.updatePackageDownloadTime(site.getId(), 'qxaModPage', mapsId)
  await practiceSite.fault({ on: check, status: 500 })
  expect(await updatedIds()).toEqual(['222'])
})

// The held requests get no reply, so waiting for the site would run into the limit. The history
// course falls back on its last answer, and the biology course, which has none, on an empty one.
test('the last check serves at once while the site is silent', async () => {
  await start()
  await downloadPages()
  await rewritePage(mapsId, 'New')
  expect(await refreshedStatuses()).toContain('outdated')
  await practiceSite.fault({ hold: true })
  await registry.invalidateCourseUpdates(historyId)
  const updatesOf = (courseId: number) =>
    within(waitLimit, registry.getCourseUpdatesByCourseId(courseId))
  const updates = await Promise.all([updatesOf(historyId), updatesOf(biologyId)])
  // Comes before the expectation, so that a failing test does not leave the site silent for the
  // cleanup.
  await practiceSite.clearFaults()
  expect(updates).toEqual([{ [mapsId]: expect.anything() }, {}])
})

test("an add-on's own object is asked about a module and its course", async () => {
  // Its operations read this.revision and this.component, which works only if they are called on
  // the object itself.
  const herbarium = {
    component: 'herbarium',
    revision: 1,
    isEnabled: () => true,
    getDownloadSize: ({ contents = [] }: CourseModule, courseId: number) =>
      1000 * courseId + contents.length,
    getRevision() {
      return this.revision
    },
    async prefetch({ id }: CourseModule) {
      const { $qxFilepool: pool, $qxSite } = qx
      const owner = [$qxSite.getId()!, this.component, id] as const
      await pool.storePackageStatus(...owner, 'downloaded', this.revision, 0)
    },
  }
  // Without the update check the status depends on the revision that the object reports.
  await practiceSite.change({ settings: { functionsOff: [check] } })
  registry.registerPrefetchHandler('qxaHerbarium', 'herbarium', () => herbarium)
  await start()
  const module: CourseModule = { ...workshop, modname: 'herbarium' }
  const status = () => registry.getModuleStatus(module, biologyId)
  expect(await status()).toBe('notdownloaded')
  // 1000 times course 2, plus no contents: the module has no list of its own, and the adapter
  // supplies an empty one.
  expect(await registry.getModuleDownloadSize(module, biologyId)).toBe(2000)
  await qx.$qxCourseHelper.prefetchModule(
    {},
    herbarium,
    module,
    { size: 9, total: true },
    true,
    biologyId,
  )
  expect(await status()).toBe('downloaded')
  // The object now reports 2 while the package was stored with 1, so the comparison finds it
  // outdated.
  herbarium.revision++
  await registry.invalidateModules([module], biologyId)
  expect(await status()).toBe('outdated')
  await registry.removeModuleFiles(module, biologyId)
  expect(await status()).toBe('notdownloaded')
})

// The add-on downloads without naming a component, so nothing in the pool links the file to the
// module. It has to be found through the addresses in the module's contents.
test('the files that an add-on has downloaded by URL alone count, and go unless others use them', async () => {
  const { $qxFilepool: pool } = qx
  await start()
  const { entries } = await qx.$qxaFiles.getMyFiles()
  const { filename, url = '', filesize } = entries.find((entry) => entry.filesize)!
  // The second entry has no address. It is still listed among the files, but adds nothing to the
  // size and must not upset the removal.
  const contents = [
    { type: 'content', filename, fileurl: url, filesize },
    { type: 'content', filename: 'Without an address' },
  ]
  registry.registerPrefetchHandler('qxaHerbarium', 'herbarium', () => ({
    component: 'herbarium',
    isEnabled: () => true,
    getDownloadSize: () => 1,
    prefetch: async () => void (await pool.downloadUrl(site.getId(), url)),
  }))
  await registry.updatePrefetchHandlers()
  const about = [{ ...workshop, modname: 'herbarium', contents }, biologyId] as const
  await registry.prefetchModule(...about)
  expect(await registry.getModuleFiles(...about)).toEqual(contents)
  expect(await registry.getModuleDownloadedSize(...about)).toBe(filesize)
  await registry.removeModuleFiles(...about)
  expect(await pool.getFileStateByUrl(site.getId(), url)).toBe('notdownloaded')

  await registry.prefetchModule(...about)
  // This time the maps page is named as a user of the file, so removing the herbarium module has
  // to leave it in place.
  await pool.downloadUrl(site.getId(), url, true, 'qxaModPage', mapsId)
  await registry.removeModuleFiles(...about)
  expect(await pool.getFileStateByUrl(site.getId(), url)).toBe('downloaded')
  // Removal caches a size of 0. Expiring that forces a new measurement, which must not count the
  // file that now belongs to the page alone.
  await registry.invalidateModules([about[0]], biologyId)
  expect(await registry.getModuleDownloadedSize(...about)).toBe(0)
})

test('an add-on replaces operations of a handler that it has made', async () => {
  await start()
  const siteId = site.getId()
  const module: CourseModule = { ...workshop, modname: 'herbarium' }
  const handler = qx.$qxPrefetchFactory.createPrefetchHandler('herbarium')
  // Takes the inherited operation before replacing it. It can be called without its object, since
  // it finds the handler through its closure.
  const { getFiles } = handler
  handler.getFiles = async (about, courseId) => [
    ...(await getFiles(about, courseId)),
    { fileurl: `${about.id}.jpg`, filesize: courseId },
  ]
  const fetch = vi.fn(async (..._about: unknown[]) => ({ revision: 5 }))
  handler.prefetch = (about, courseId) =>
    handler.prefetchPackage(about, courseId, true, fetch, siteId, 'leaves')
  registry.registerPrefetchHandler('qxaHerbarium', 'herbarium', () => handler)
  await registry.updatePrefetchHandlers()

  // The replaced getFiles adds one file whose size is the course ID, 2. The inherited
  // getDownloadSize arrives at that sum only by calling the replacement.
  expect(await registry.getModuleDownloadSize(module, biologyId)).toEqual({ size: 2, total: true })
  // Both calls start together and must share one download, so fetch is called once, with the extra
  // argument passed on after the site ID.
  await Promise.all([1, 2].map(() => registry.prefetchModule(module, biologyId)))
  expect(fetch.mock.calls).toEqual([[module, biologyId, true, siteId, 'leaves']])
  const stored = () => qx.$qxFilepool.getPackageData(siteId, 'herbarium', module.id)
  expect(await stored()).toMatchObject({ status: 'downloaded', revision: 5 })
  await handler.setDownloading(module.id, siteId)
  await handler.setDownloaded(module.id, siteId, 6, 70)
  expect(await stored()).toMatchObject({ revision: 6, timemodified: 70 })
  // Rejects with a bare string to show that the reason arrives unchanged. The package then returns
  // to the status it had before the attempt.
  fetch.mockRejectedValueOnce('No leaves.')
  await expect(handler.prefetch(module, biologyId)).rejects.toBe('No leaves.')
  expect(await stored()).toMatchObject({ status: 'downloaded' })

  const expire = vi.spyOn(qx.$qxCourse, 'invalidateModule')
  const own = registry.getPrefetchHandlerFor('herbarium')
  await signIn(qx, 'teacher')
  await own?.invalidateContent({ module, courseId: biologyId, site })
  expect(expire).toHaveBeenCalledWith(module.id, siteId)
})

// Waiting until the check is asked puts the removal after the stored status was read as downloaded
// and before the answer arrives. The answer would mark the package as outdated; because the
// removal was announced meanwhile, the computation gives way to the newer status.
test('a removal during a slow update check is not undone by its answer', async () => {
  await start()
  await downloadPages()
  const [page] = await readPages()
  const answer = Promise.withResolvers<CourseUpdates>()
  const asked = vi.spyOn(registry, 'getCourseUpdatesByCourseId').mockReturnValue(answer.promise)
  registry.invalidateModuleStatusCache(page)
  const status = registry.getModuleStatus(page, historyId)
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
  await registry.removeModuleFiles(page, historyId)
  answer.resolve({ [page.id]: { id: page.id, updates: [{ name: 'contentfiles' }] } })
  expect(await status).toBe('notdownloaded')
  expect(await registry.getModuleDownloadedSize(page, historyId)).toBe(0)
})

// Just one deletion fails, and its error must reach the caller. The status is stored even so,
// because a package that has lost some files is no longer complete.
test('a removal that fails half-way leaves no complete download', async () => {
  await start()
  await downloadPages()
  const [page] = await readPages()
  const inUse = new DOMException('The file is open.', 'NoModificationAllowedError')
  vi.spyOn(qx.$qxFS, 'removeFile').mockRejectedValueOnce(inUse)
  await expect(registry.removeModuleFiles(page, historyId)).rejects.toBe(inUse)
  expect(await registry.getModuleStatus(page, historyId)).toBe('notdownloaded')
})

test('an interrupted download restarts once, with its course', async () => {
  await start()
  // A stored downloading status with no download running is what an app leaves behind when it is
  // closed half-way.
  await qx.$qxFilepool.storePackageStatus(site.getId(), 'workshop', workshop.id, 'downloading')
  const status = () => registry.getModuleStatus(workshop, biologyId)
  // Both callers see the interrupted download, but the first marks the cache as restarting before
  // it waits for anything, so the second starts nothing.
  expect(await Promise.all([status(), status()])).toEqual(['downloading', 'downloading'])
  await expect.poll(status).toBe('downloaded')
  expect(workshops.fetch.mock.calls).toEqual([[{ module: workshop, courseId: biologyId, site }]])
})

// Storing outdated first gives the package a status to return to. The first answers may still be
// downloading, since the restart fails in the background, hence the poll.
test('an interrupted download that cannot restart goes back to its previous status', async () => {
  await start()
  await qx.$qxFilepool.storePackageStatus(site.getId(), 'workshop', workshop.id, 'outdated')
  await qx.$qxFilepool.storePackageStatus(site.getId(), 'workshop', workshop.id, 'downloading')
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  await expect.poll(() => registry.getModuleStatus(workshop, biologyId)).toBe('outdated')
})

// The deletion comes either while the download is still pending or after it has failed offline. In
// both orders the return of the connection must not bring it back.
test.each(['before', 'after'])(
  'a download that is deleted %s it fails without a connection does not start again',
  async (moment) => {
    await start()
    const { promise, reject } = Promise.withResolvers<PackageVersion>()
    workshops.fetch.mockReturnValueOnce(promise)
    const download = registry.prefetchModule(workshop, biologyId)
    // The download has to be under way before the connection goes, or it would be refused without
    // calling fetch.
    await expect.poll(() => workshops.fetch).toHaveBeenCalledOnce()
    const connection = vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
    const fail = async () => {
      reject('Gone')
      await expect(download).rejects.toBe('Gone')
    }
    if (moment === 'after') await fail()
    await qx.$qxFilepool.removeAllFiles(site.getId())
    if (moment === 'before') await fail()
    connection.mockReturnValue(true)
    qx.$qxEvents.trigger(qxCoreEventOnline)
    await registry.prefetchModule({ ...workshop, id: 137 }, biologyId)
    // One call for module 136 and one for 137; a restart of 136 would make it three.
    expect(workshops.fetch).toHaveBeenCalledTimes(2)
  },
)

test('downloads of a module are joined, and a failure restores the status', async () => {
  await start()
  const download = () => registry.prefetchModule(workshop, biologyId)
  await Promise.all([download(), download()])
  expect(workshops.fetch).toHaveBeenCalledOnce()

  workshops.fetch.mockRejectedValue('Gone')
  await expect(download()).rejects.toBe('Gone')
  // Now the download is refused for lack of a connection, with another message than the mock's.
  // Neither failure may touch the status and revision of the earlier success.
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  await expect(download()).rejects.toMatch(/problem connecting/)
  const stored = await qx.$qxFilepool.getPackageData(site.getId(), 'workshop', workshop.id)
  expect(stored).toMatchObject({ status: 'downloaded', revision: 5 })
})

// A second handler object over the same services plays the other window. It does not fetch while
// the first succeeds, but once the first fails it has to do the work itself, which is why the
// outcomes are settled rather than awaited as successes.
test('a download in another window is joined, and repeated if it has failed', async () => {
  await start()
  const other = new WorkshopPrefetch(qx)
  const download = () =>
    Promise.allSettled(
      [workshops, other].map((each) => each.prefetch({ module: workshop, courseId: 2, site })),
    )
  await download()
  expect(other.fetch).not.toHaveBeenCalled()
  await registry.removeModuleFiles(workshop, biologyId)
  workshops.fetch.mockRejectedValue('Gone')
  await download()
  expect(other.fetch).toHaveBeenCalledOnce()
  expect(await registry.getModuleStatus(workshop, biologyId)).toBe('downloaded')
})

// Asking for section 13 first caches a status and the section's ID; without a previous status no
// change would be announced. The two events are the steps to downloading and to downloaded, and
// the teacher's site adds none.
test('every change of status is announced for the section, on the current site only', async () => {
  const other = await signInForCourses(qx, 'teacher')
  await start()
  await registry.getModulesStatus(13, [workshop], biologyId)
  const changed = vi.fn()
  qx.$qxEvents.on(qxCoreEventSectionStatusChanged, changed)
  await qx.$qxFilepool.storePackageStatus(other.getId(), 'workshop', workshop.id, 'outdated')
  await registry.prefetchModule(workshop, biologyId)
  expect(changed.mock.calls.flat()).toEqual(Array(2).fill({ sectionid: 13, siteid: site.getId() }))
})

// A status exactly 300,000 ms old still counts, and one millisecond more causes a second read. The
// clock then stands still, so the third read is due to the logout and not to age.
test('a status is cached for five minutes, and until logout', async () => {
  await start()
  const stored = vi.spyOn(qx.$qxFilepool, 'getPackageCurrentStatus')
  const now = performance.now()
  for (const [age, reads] of [
    [0, 1],
    [300_000, 1],
    [300_001, 2],
  ]) {
    vi.spyOn(performance, 'now').mockReturnValue(now + age)
    await registry.getModuleStatus(workshop, biologyId)
    expect(stored).toHaveBeenCalledTimes(reads)
  }
  await qx.$qxSitesManager.logout()
  await start()
  await registry.getModuleStatus(workshop, biologyId)
  expect(stored).toHaveBeenCalledTimes(3)
})

test('restricted modules and types without a handler do not count for a section', async () => {
  await start()
  const modules = [
    { ...workshop, uservisible: false },
    { ...workshop, modname: 'poster' },
  ]
  const result = await registry.getModulesStatus(13, modules, biologyId)
  expect(result).toMatchObject({ status: 'notdownloadable', total: 0 })
})

// A passing failure is no refusal. The module still counts as not downloaded, and downloading
// everything rejects with its name instead of skipping it. Once the fault is cleared the same call
// succeeds, so the failure was not cached as an answer.
test.each([
  ['quiz', 1132],
  ['scorm', 122],
])('a %s whose list could not be read is not left out of a download silently', async (type, id) => {
  await start()
  const module = await qx.$qxCourse.getModule(id, biologyId)
  await practiceSite.fault({ on: `mod_${type}_get_${type}`, status: 502 })
  expect(await registry.getModulesStatus(13, [module], biologyId)).toMatchObject({
    notdownloaded: [{ id }],
  })
  await expect(registry.prefetchAll('all', [module], biologyId)).rejects.toMatchObject({
    missing: [{ name: module.name }],
  })
  await practiceSite.clearFaults()
  await registry.prefetchAll('all', [module], biologyId)
  expect(await registry.getModuleStatus(module, biologyId)).toBe('downloaded')
})

// The workshop's files cannot be listed, so the sum stays that of the pages and is marked as
// incomplete. The lower bound makes sure that the pages have a size to lose.
test('a module of unknown size makes the sum incomplete', async () => {
  await start()
  const pages = await readPages()
  const { size } = await registry.getDownloadSize(pages, historyId)
  vi.spyOn(workshops, 'getFiles').mockRejectedValue('Gone')
  expect(size).toBeGreaterThan(1000)
  expect(await registry.getDownloadSize([...pages, workshop], historyId)).toEqual({
    size,
    total: false,
  })
})

// The photo is listed once but shown under two addresses, so it appears twice, each time with the
// listed time 7. The sheet is not shown and keeps its listed address; the badge is shown but not
// listed, so it has no time.
test('the files of an intro go by the addresses under which it shows them', () => {
  const [photo, sheet, badge] = ['photo.jpg', 'sheet.pdf', 'badge.png'].map(
    (name) => `https://school.org/pluginfile.php/5/mod_assign/intro/${name}`,
  )
  const listed = [photo, sheet].map((fileurl) => ({ fileurl, timemodified: 7 }))
  const intro = `<img src="${photo}?time=1"><img src="${photo}"><img src="${badge}">`
  expect(workshops.getIntroFilesFromInstance(workshop, { intro, introfiles: listed })).toEqual([
    { fileurl: sheet, timemodified: 7 },
    { fileurl: `${photo}?time=1`, timemodified: 7 },
    { fileurl: photo, timemodified: 7 },
    { fileurl: badge },
  ])
})
