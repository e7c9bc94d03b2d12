/*
 * Tests pages in a real browser against the practice site: their row in the course, their
 * downloads, and how they open, refresh and survive a restart offline. Many tests hold or fail the
 * answer for one file and then check that the rest goes on. `openRow` and `openPage` share the way
 * there, and `queueEndlessFilm` keeps the download queue busy, which shows whether something waits
 * for files that are not its own.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { historyId, mapsId, rewritePage, sourcesId } from '@/core/components/course/testing'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button } from '@/testing/screens'
import { mapPaths } from './files'

const app = setUpActivityTests()

async function openRow() {
  await app.qx.$qxNavigation.go('site.qx_course-section', { cid: historyId, sectionid: sourcesId })
  await expect.element(button('How to read an old map')).toBeVisible()
  // Limits later searches to this row, since other rows may have a "Download" label too.
  return page.elementLocator(document.querySelector(`#qx-course-module-${mapsId}`)!)
}

async function openPage() {
  await openRow()
  await button('How to read an old map').click()
}

/**
 * Queues a file whose answer is held back, so its download does not end. Its promise is not
 * awaited for the same reason.
 */
async function queueEndlessFilm() {
  const film = `${practiceSite.url}/pluginfile.php/1/film.webm`
  await practiceSite.fault({ on: 'film.webm', hold: true })
  void app.qx.$qxFilepool.addToQueueByUrl(app.qx.$qxSite.getId()!, film)
  return film
}

test('files go by their relative paths, and only one "index.html" is the page itself', () => {
  const file = (filepath: string, filename: string, fileurl: string) => ({
    type: 'file',
    filepath,
    filename,
    fileurl,
  })
  // The first two are the page itself, with a plain and an encoded path, and drop out. The third
  // has a "4" within the path, so it counts as an attachment. "a%20b.png" is decoded, while
  // "100%.png" is no valid encoding and stays as it is.
  const paths = mapPaths([
    file('/', 'index.html', 'a/mod_page/content/index.html'),
    file('/', 'index.html', 'a?file=%2Fmod_page%2Fcontent%2Findex.html'),
    file('/old/', 'index.html', 'a/mod_page/content/4/old/index.html'),
    file('/', 'a%20b.png', 'first'),
    file('/', '100%.png', 'second'),
  ])
  expect(paths).toEqual({
    'old/index.html': 'a/mod_page/content/4/old/index.html',
    'a b.png': 'first',
    '100%.png': 'second',
  })
})

test('the row gets its button back after a failed download, and loses it after a good one, whatever is queued', async () => {
  await practiceSite.fault({ on: 'old%20map.jpg', status: 503 })
  const row = await openRow()
  await row.getByLabelText('Download').click()
  await expect.element(page.getByText('Error downloading file.')).toBeVisible()
  await button('OK').click()
  await practiceSite.clearFaults()
  const film = await queueEndlessFilm()
  await row.getByLabelText('Download').click()
  // Neither label may remain: "Download" would mean that it failed, and "Loading" that the row
  // waits for the film.
  await expect.element(row.getByLabelText(/Download|Loading/)).not.toBeInTheDocument()
  await app.qx.$qxFilepool.isFileDownloadingByUrl(app.qx.$qxSite.getId()!, film)
  // Tapping the button must not open the page as well.
  expect(app.qx.$qxNavigation.current?.state.name).toBe('site.qx_course-section')
})

test('a download has what the page borrows from elsewhere on the site, and queues only once', async () => {
  const { files } = await practiceSite.state()
  // A file from a course section's area, thus not one of the page's own files.
  const { area, path, name } = files.find(({ area }) => area.includes('/course/section/'))!
  const url = `${practiceSite.url}/pluginfile.php${area}${path}${name}`
  await rewritePage(mapsId, `<p>Where we meet</p><img src="${url}">`)
  const module = await app.findModule(mapsId)
  const at = { module, courseId: historyId, site: await app.qx.$qxSitesManager.getSite() }
  // The delay leaves time to queue the film while the page's download is still under way.
  await practiceSite.fault({ on: 'index.html', delay: 500 })
  const pool = app.qx.$qxFilepool
  const download = app.qx.$qxaModPagePrefetchHandler.prefetch(at)
  await expect.poll(() => practiceSite.requests('index.html')).not.toEqual([])
  const film = await queueEndlessFilm()
  // Gets past this line only if the download does not wait for the film.
  await download
  await pool.isFileDownloadingByUrl(at.site.getId(), film)
  const kept = await pool.getFilesByComponent(at.site.getId(), 'qxaModPage', mapsId)
  expect(kept.map((file) => file.url)).toContainEqual(expect.stringContaining(area))
})

test.each([
  [
    'a file that a course download has queued before',
    async (url: string) => {
      // Neither promise is awaited, because the file's answer is held and the test would hang
      // here.
      const { $qxCoursePrefetchDelegate: downloads, $qxFilepool: pool, $qxSite: site } = app.qx
      void pool.addToQueueByUrl(site.getId()!, url)
      downloads.prefetchModule(await app.findModule(mapsId), historyId).catch(() => {})
    },
  ],
  [
    'a picture on another site',
    (url: string) => {
      // The same server under another host name, so the address no longer matches the site's.
      const elsewhere = url.replace('127.0.0.1', 'localhost')
      return rewritePage(mapsId, `<p>Begin at the edges.</p><img src="${elsewhere}">`)
    },
  ],
  ['a file of its own', () => practiceSite.fault({ on: 'old%20map.jpg', hold: true })],
])('a page opens without waiting for %s', async (_, prepare) => {
  const { files } = await practiceSite.state()
  const { area, path, name } = files.find((file) => file.name === 'pond.jpg')!
  // Held before `prepare` runs, so that no case can fetch the picture first.
  await practiceSite.fault({ on: name, hold: true })
  await prepare(`${practiceSite.url}/pluginfile.php${area}${path}${name}`)
  await openPage()
  await expect.element(page.getByText(/^Begin at the edges/)).toBeVisible()
})

test('a failed status request stops the spinner of the row', async () => {
  // Replaced before the row is shown, as the row asks for the status when it appears.
  vi.spyOn(app.qx.$qxCoursePrefetchDelegate, 'getModuleStatus').mockRejectedValue('Gone')
  await expect.element((await openRow()).getByLabelText('Loading')).not.toBeInTheDocument()
})

test('a refresh shows the new text, also one that looks like JSON, and reports no second view', async () => {
  await openPage()
  await expect.element(page.getByText(/^Begin at the edges/)).toBeVisible()
  // Valid JSON, so markup that is parsed by mistake would not show up as this text.
  await rewritePage(mapsId, '[1789]')
  await button('Info').click()
  await expect.element(button(/^Last modified: /)).toBeVisible()
  await button('Refresh').click()
  await expect.element(page.getByText('[1789]')).toBeVisible()
  expect(await practiceSite.requests('mod_page_view_page')).toHaveLength(1)
})

test('a page that was read is there after a restart without a connection, with its picture', async () => {
  // Matches a picture loaded from the device's file system. Its `naturalWidth` stays 0 until the
  // image has really loaded.
  const picture = () =>
    document.querySelector<HTMLImageElement>('.qx-panel img[src^="filesystem:"]')
  await app.openActivity(mapsId)
  // Must come before going offline, since the copy has to be stored by then.
  await expect.poll(() => picture()?.naturalWidth).toBeGreaterThan(0)
  app.goOffline()
  await app.restart()
  await app.openActivity(mapsId)
  await expect.element(page.getByText(/^Begin at the edges/)).toBeVisible()
  await expect.poll(() => picture()?.naturalWidth).toBeGreaterThan(0)
})

test('a line between two parts of a page can be seen', async () => {
  await rewritePage(mapsId, '<p>Above</p><hr><p>Below</p>')
  await app.openActivity(mapsId)
  await expect.element(page.getByText('Below')).toBeVisible()
  const { borderTopWidth, borderTopStyle } = getComputedStyle(document.querySelector('hr')!)
  expect([borderTopWidth, borderTopStyle]).toEqual(['1px', 'solid'])
})

test('two photos of a right-to-left text stand in its order', async () => {
  const photo = (name: string) => `<img alt="${name}" width="90" src="data:image/svg+xml,<svg/>">`
  await rewritePage(mapsId, `<div dir="rtl"><p>${photo('first')} ${photo('second')}</p></div>`)
  await app.openActivity(mapsId)
  await expect.element(page.getByAltText('second')).toBeVisible()
  const [first, second] = ['first', 'second'].map((name) =>
    page.getByAltText(name).element().getBoundingClientRect(),
  )
  // In right-to-left text the first photo stands furthest right.
  expect(first.left).toBeGreaterThan(second.left)
})

// The file that fails, the message, and the number of views reported. Without its picture the page
// can still be read and counts as viewed; without its markup it does not.
test.each([
  ['old%20map.jpg', /^Error downloading module files/, 1],
  ['index.html', 'The page could not be loaded.', 0],
])('without %s it says %s', async (on, message, views) => {
  await practiceSite.fault({ on, status: 503 })
  // Looks for the message from the start, as a toast is gone after two seconds.
  const told = expect.element(page.getByText(message)).toBeVisible()
  await Promise.all([told, openPage()])
  await expect.poll(() => practiceSite.requests('mod_page_view_page')).toHaveLength(views)
})
