/*
 * Checks how a book's files are sorted by chapter, and then how the book behaves on screen against
 * the practice site. The first test calls `getContentsMap` directly, while the others share one
 * application and count the requests that reach the site to tell which chapters were reported as
 * viewed. Faults are set before the book is opened and cleared before the step that should
 * succeed.
 */
import { describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { getContentsMap } from './chapters'

const bookId = 111

test('files go by the paths under which their chapter names them', () => {
  const file = (filepath: string, filename: string, fileurl: string) => ({
    type: 'file',
    filepath,
    filename,
    fileurl,
  })
  const picture = 'site/mod_book/chapter/12/pic%201.png?forcedownload=1'
  const map = getContentsMap([
    file('/12/', 'index.html', 'text'),
    file('/12/', 'pic 1.png', picture),
    file('/12/', 'b.png', 'site?file=%2Fb.png'),
    file('/12/2020/', 'index.html', 'nested'),
    file('/', 'stray.png', 'stray'),
  ])
  // The folder's first part picks the chapter, and its own index.html becomes `indexUrl`. A nested
  // index.html stays an ordinary file, here `2020/index.html`. Names are keyed with a plain space
  // although the address has %20, addresses keep their query, and stray.png is dropped because it
  // lies in no chapter's folder.
  const paths = { 'pic 1.png': picture, 'b.png': 'site?file=%2Fb.png', '2020/index.html': 'nested' }
  expect(map).toEqual({ 12: { indexUrl: 'text', paths } })
})

describe('on screen', () => {
  const app = setUpActivityTests()

  test('each chapter is reported, the last checks completion, and a refresh keeps the place', async () => {
    const check = vi.spyOn(app.qx.$qxCourse, 'checkModuleCompletion')
    const views = async () =>
      (await practiceSite.requests('mod_book_view_book')).map(({ parameters }) => parameters)
    await app.openActivity(bookId)
    await button('Next').first().click()
    // The lengths must match too, so this also proves that neither chapter was reported twice.
    await expect.poll(views).toMatchObject([{ chapterid: '1' }, { chapterid: '2' }])
    expect(check).not.toHaveBeenCalled()
    await button('Next').last().click()
    await expect.poll(() => check).toHaveBeenCalledOnce()
    await expect.element(button('Next')).not.toBeInTheDocument()

    await button('Info').click()
    await button('Refresh').click()
    // Views 0 to 2 came from turning the pages. The fourth is caused by the refresh, and its
    // chapter 3 shows that the reader was not sent back to the start.
    await expect.poll(async () => (await views())[3]).toMatchObject({ chapterid: '3' })
    const module = await app.findModule(bookId)
    const getStatus = () => app.qx.$qxCoursePrefetchDelegate.getModuleStatus(module, module.course)
    await expect.poll(getStatus).toBe('downloaded')
  })

  test('an update is no view, and leaves a chapter that failed to load to the next refresh', async () => {
    const requestsTo = async (part: string) => (await practiceSite.requests(part)).length
    const views = () => requestsTo('mod_book_view_book')
    await practiceSite.fault({ on: 'chapter/2/index.html', status: 404 })
    await app.openActivity(bookId)
    await expect.poll(views).toBe(1)
    await button('Next').first().click()
    await button('OK').click()
    // From here on chapter 2 could load, so if its text stays away below, that is because nothing
    // has asked for it again.
    await practiceSite.clearFaults()

    const readBefore = await requestsTo('core_course_get_contents')
    await app.qx.$qxSite.noteChange('qxaModBook')
    // Waits until the update has really begun to read, since the checks for absence below would
    // pass trivially before that.
    await expect.poll(() => requestsTo('core_course_get_contents')).toBeGreaterThan(readBefore)
    await button('Info').click()
    // The entry ignores clicks until the load has ended.
    await expect.poll(() => button('Refresh').element().querySelector('ion-spinner')).toBeNull()
    await expect.element(shownText(/^Put a thousand cells/)).not.toBeInTheDocument()
    // Still the one view of chapter 1: the failed chapter was not reported, and the update added
    // none.
    expect(await views()).toBe(1)
    await button('Refresh').click()
    await expect.element(shownText(/^Put a thousand cells/)).toBeVisible()
    await expect.poll(views).toBe(2)
  })

  test('a view whose report was lost is reported by the next update', async () => {
    const views = async () => (await practiceSite.requests('mod_book_view_book')).length
    await practiceSite.fault({ on: 'mod_book_view_book', status: 503 })
    await app.openActivity(bookId)
    await expect.poll(views).toBeGreaterThan(0)
    await practiceSite.clearFaults()
    // Counted instead of taken to be 1, because the poll above proves only that at least one
    // report was tried. Failed requests are in the count as well.
    const lost = await views()
    await app.qx.$qxSite.noteChange('qxaModBook')
    await expect.poll(views).toBeGreaterThan(lost)
  })

  test('a link to another chapter turns to it', async () => {
    const { files } = await practiceSite.state()
    // The ampersand is escaped because the address goes into an HTML attribute.
    const url = `${practiceSite.url}/mod/book/view.php?id=${bookId}&amp;chapterid=3`
    const source = { text: `<p>Go on <a href="${url}">inside</a></p>` }
    const isFirst = ({ area, path }: (typeof files)[number]) =>
      area.endsWith('mod_book/chapter') && path === '/1/'
    // Must happen before the book is opened, so that the first chapter is read with the link in
    // it. The whole list of files is passed, with only those in the folder `/1/` altered.
    await practiceSite.change({
      files: files.map((file) => (isFirst(file) ? { ...file, source } : file)),
    })
    await app.openActivity(bookId)
    await page.getByRole('link', { name: 'inside' }).click()
    await expect.element(shownText(/^A membrane holds/)).toBeVisible()
    expect(app.qx.$qxNavigation.visits).toHaveLength(2)
  })

  test('a book whose first chapter is missing still opens the others', async () => {
    // Only the first chapter's document fails. The table of contents still arrives, which is what
    // makes the other chapters reachable.
    await practiceSite.fault({ on: 'chapter/1/index.html', status: 404 })
    await app.openActivity(bookId)
    await expect.element(shownText('Error reading chapter of book.')).toBeVisible()
    await practiceSite.clearFaults()
    await button('OK').click()
    await button('Table of contents').click()
    await button('Inside the cell').click()
    await expect.element(shownText(/^A membrane holds/)).toBeVisible()
  })

  // The first value is not JSON, so the book's data cannot be read at all. The second is valid but
  // lists no chapters, so the failure shows only when a chapter is to be read.
  test.each([
    ['<html>', 'Error getting module data.'],
    ['[]', 'Error reading chapter of book.'],
  ])('with the table of contents %s it says %s', async (structure, message) => {
    await practiceSite.change({ modules: { [bookId]: { structure } } })
    await app.openActivity(bookId)
    await expect.element(shownText(message)).toBeVisible()
  })
})
