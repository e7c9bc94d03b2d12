/*
 * Checks against the practice site that downloading an activity really brings all that it needs.
 * The tests read the site's log of requests to learn what a download asked for, then inject faults
 * or change content and compare the status that the application reports. As the log is shared and
 * keeps growing, counts are taken from a known point, once earlier requests have ended.
 */
import { expect, test } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'

const app = setUpActivityTests()

/** The requests for content, without those by which the application looks for changes or reports a view. */
async function listRequests() {
  // A call to a web service is known by its name, and a file by its address without the query, so
  // that requests for one file with different parameters count as the same.
  const requests = await practiceSite.requests()
  return requests
    .filter(({ method, called = '' }) => method !== 'HEAD' && !/site_info|_view_/.test(called))
    .map(({ called, address, status }) => ({ about: called ?? address.split('?')[0], status }))
}

/** Waits until nothing is under way. A download ends at its first failure, but not the requests beside it. */
async function untilCalm() {
  // Calm takes two polls in a row with the same number of requests, all of them answered. With 8
  // requests logged, the first poll compares 8 with 0 and fails, and the second can succeed.
  let count = 0
  const isCalm = async () => {
    const requests = await practiceSite.requests()
    const isSame = requests.length === count
    count = requests.length
    return isSame && requests.every(({ status }) => status)
  }
  await expect.poll(isCalm, { timeout: 120_000 }).toBe(true)
}

test.each([
  ['assign', 115],
  ['book', 111],
  ['choice', 125],
  ['feedback', 134],
  ['folder', 124],
  ['forum', 101],
  ['glossary', 114],
  ['imscp', 137],
  ['lesson', 121],
  ['page', 112],
  ['resource', 103],
  ['scorm', 122],
  ['survey', 135],
  ['wiki', 133],
])('%s: nothing is missing behind "downloaded"', async (_, id) => {
  const { $qxCoursePrefetchDelegate: downloads, $qxFilepool: pool, $qxSite: site } = app.qx
  const module = await app.findModule(id)
  const component = downloads.getPrefetchHandlerFor(module.modname)?.component ?? ''
  // Each run must start from nothing: it waits for stragglers of the run before, notes the length
  // of the log, and removes the files at the end. Otherwise a later run would find content on the
  // device and skip the request that is to fail.
  const download = async () => {
    await untilCalm()
    const before = (await listRequests()).length
    // A failure is expected when a fault is set. The stored status is what counts, not the
    // rejection.
    await downloads.prefetchModule(module, module.course, true).catch(() => {})
    const status = await pool.getPackageCurrentStatus(site.getId() ?? '', component, id)
    const asked = (await listRequests()).slice(before)
    await downloads.removeModuleFiles(module, module.course)
    return { status, asked }
  }
  // The undisturbed run shows that the download can succeed, and yields the list of requests to
  // break one by one.
  const whole = await download()
  expect(whole.status).toBe('downloaded')

  const incomplete: string[] = []
  for (const about of new Set(whole.asked.map((request) => request.about))) {
    await practiceSite.fault({ on: about, status: 502 })
    const { status, asked } = await download()
    await practiceSite.clearFaults()
    const answers = asked.filter((request) => request.about === about)
    // A file that other activities share need not come again. The failed request for one can be a
    // leftover of the download before, which ends at its first failure.
    const decisive = about.startsWith('/') ? answers.slice(-1) : answers
    // A request that did not fail in this round proves nothing and is passed over. For a file
    // answered with 502 and then 200, only the 200 counts, so it is not reported.
    const hasFailed = decisive.some(({ status }) => status === 502)
    if (hasFailed && status === 'downloaded') incomplete.push(about)
  }
  expect(incomplete).toEqual([])
})

// Each row names a place for the text, the module to download, and a function that builds the
// change putting the HTML there.
test.each([
  ['an intro', 125, (intro: string) => ({ modules: { 125: { intro } } })],
  ['a text', 133, (content: string) => ({ subwikis: { 1: { pages: { 11: { content } } } } })],
])('a picture that %s borrows from another activity is downloaded too', async (_, id, showing) => {
  const { $qxCourse: courses, $qxFilepool: pool, $qxSite: site } = app.qx
  const folder = await app.findModule(124)
  await courses.loadModuleContents(folder, folder.course)
  const { fileurl = '' } = folder.contents?.find(({ type }) => type === 'file') ?? {}
  await practiceSite.change(showing(`<p><img src="${fileurl}"></p>`))

  const module = await app.findModule(id)
  await app.qx.$qxCoursePrefetchDelegate.prefetchModule(module, module.course, true)
  expect(await pool.getFileStateByUrl(site.getId() ?? '', fileurl)).toBe('downloaded')
})

test('a first download and an update bring a picture that was replaced under its name', async () => {
  const { $qxCoursePrefetchDelegate: downloads, $qxFilepool: pool, $qxSite: site } = app.qx
  const { files } = await practiceSite.state()
  const { area, path, name } = files.find((file) => file.area.includes('/course/section/'))!
  const url = `${practiceSite.url}/pluginfile.php${area}${path}${name}`
  const intro = `<p><img src="${url}"></p>`
  await practiceSite.change({ modules: { 125: { intro } } })
  const module = await app.findModule(125)
  // Puts the picture in the pool before the activity is downloaded, so that the prefetch meets a
  // file that is already there.
  await pool.downloadUrl(site.getId() ?? '', url, false, 'qxaModChoice', module.id)
  const transfers = async () =>
    (await listRequests()).filter(({ about }) => about.endsWith(encodeURIComponent(name)))

  await downloads.prefetchModule(module, module.course)
  await downloads.prefetchModule(module, module.course)
  // Three calls, but two transfers: the direct download and the first prefetch each bring the
  // picture, and the repeated prefetch adds none.
  expect(await transfers()).toHaveLength(2)
  await pool.storePackageStatus(site.getId() ?? '', 'qxaModChoice', module.id, 'outdated')
  await downloads.prefetchModule(module, module.course)
  expect(await transfers()).toHaveLength(3)
})

// Nothing is asserted after the prefetch, since its rejection alone would fail the test.
test('a graded assignment can be downloaded although its course hides the gradebook', async () => {
  await practiceSite.fault({ on: 'gradereport_user', refuse: { errorcode: 'nopermissions' } })
  const module = await app.findModule(171)
  await app.qx.$qxCoursePrefetchDelegate.prefetchModule(module, module.course, true)
})
