/*
 * Tests resources against a practice site, from the rule that sends a file to the browser down to
 * the clicks a student makes. The tests in the described block share one application, and they
 * change the site's files or module settings to see what the application makes of them. Most
 * replace the function that would open a file by a spy and judge by the address it was given: one
 * that starts with "filesystem:" belongs to a downloaded copy.
 */
import { describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, render, withDirectives } from 'vue'
import { startRow } from '@/core/components/course/module-row'
import { getSectionsModules } from '@/core/components/course/sections'
import type { CourseModule } from '@/core/components/course/types'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { shouldOpenInBrowser } from './display'
import { vQxaModResourceHtmlLink } from './html-link'

const [handbookId, imageId, videoId, siteId] = [103, 225, 226, 227]
const cloudDocument = { isexternalfile: true, mimetype: 'application/vnd.google-apps.document' }

// The cases come in pairs that differ in one detail. The same document type counts only while the
// file is external, and an external text file opens in the browser for the repository "onedrive"
// but not for "webdav".
test.each([
  [cloudDocument, true],
  [{ ...cloudDocument, isexternalfile: false }, false],
  [{ isexternalfile: true, mimetype: 'text/plain', repositorytype: 'onedrive' }, true],
  [{ isexternalfile: true, mimetype: 'text/plain', repositorytype: 'webdav' }, false],
])('%o opens in the browser: %s', (details, expected) => {
  expect(shouldOpenInBrowser({ type: 'file', filename: 'a', ...details })).toBe(expected)
})

describe('with a site', () => {
  const app = setUpActivityTests()
  // The mock resolves without opening anything, so code that awaits the opening carries on as
  // after a success.
  const spyOnOpening = () => vi.spyOn(app.qx.$qxUtil, 'openFile').mockResolvedValue()

  async function replaceHandbook() {
    const { files } = await practiceSite.state()
    const rename = (name: string) => (name === 'Course handbook.pdf' ? 'Corrected.pdf' : name)
    await practiceSite.change({
      files: files.map((each) => ({ ...each, name: rename(each.name) })),
    })
  }

  // Lays the details over every file of a module, in copies, so the module that was found stays as
  // it is. Without contents the result has an empty list, and with empty details the files are
  // merely copied.
  async function findWith(moduleId: number, details: object) {
    const module = await app.findModule(moduleId)
    return { ...module, contents: module.contents?.map((file) => ({ ...file, ...details })) ?? [] }
  }

  // Lists the labels a student would see on the module's row. A row keeps its hidden buttons in
  // the list, so these are filtered out, and the spinner must have stopped first because the
  // contents that decide about hiding are loaded by then.
  async function buttonsOf(module: CourseModule) {
    const initialise = app.qx.$qxCourseDelegate.getContentHandlerControllerFor(
      'resource',
      module,
      2,
      10,
    )
    const { row, stop } = startRow(initialise)
    await expect.poll(() => row.spinner).toBe(false)
    stop()
    return row.buttons?.filter(({ hidden }) => !hidden).map(({ label }) => label)
  }

  test('a document is downloaded, then opened, and completes on view', async () => {
    const openFile = spyOnOpening()
    await app.openActivity(handbookId)
    await button('Open the file').click()
    await expect
      .poll(() => openFile)
      .toHaveBeenCalledWith(expect.stringMatching(/^filesystem:.*pdf\?\d+$/))
    const completed = async () =>
      (await practiceSite.state()).modules.find(({ id }) => id === handbookId)?.completed
    await expect.poll(completed).toHaveProperty('3')
  })

  test('a file that a teacher has put in the place of one that was just read opens', async () => {
    const openFile = spyOnOpening()
    await app.openActivity(handbookId)
    await button('Open the file').click()
    await expect.poll(() => openFile).toHaveBeenCalledOnce()
    // The page was opened before this change and still holds the old file's details, so the second
    // click has to find out about the new file.
    await replaceHandbook()
    await button('Open the file').click()
    await expect
      .poll(() => openFile)
      .toHaveBeenCalledWith(expect.stringMatching(/^filesystem:.*Corrected.*pdf/))
    await expect.element(shownText('Corrected.pdf')).toBeVisible()
  })

  test('without a connection the file opens that was opened last, not the one before it', async () => {
    const openFile = spyOnOpening()
    const { $qxCourse: courses, $qxCoursePrefetchDelegate: registry } = app.qx
    const findListed = async () => {
      const modules = getSectionsModules(await courses.getSections(2, false, true))
      return modules.find(({ id }) => id === handbookId)!
    }
    // Looks the module up again on each call, then takes the same path as the button in the row,
    // whose action calls this helper too.
    const openFromRow = async () => {
      const module = await findListed()
      await courses.loadListedContents(module, 2)
      await app.qx.$qxaModResourceHelper.openFile(module, 2)
    }
    await registry.prefetchModule(await findListed(), 2)
    await replaceHandbook()
    await openFromRow()
    const nameForOffline = async () =>
      (await courses.getModule(handbookId, 2, undefined, true)).contents?.[0].filename
    // The connection may go only once the offline answer names the new file; otherwise the second
    // opening could still start from the old contents.
    await expect.poll(nameForOffline).toBe('Corrected.pdf')
    app.goOffline()
    await openFromRow()
    const opened = expect.stringMatching(/^filesystem:.*Corrected.*pdf/)
    // Compares the whole list of calls, so both openings, online and offline, must have used the
    // corrected file, and there may be no third.
    expect(openFile.mock.calls).toEqual([[opened], [opened]])
  })

  test('an image is embedded from its copy, unless the teacher wants it opened', async () => {
    await app.openActivity(imageId)
    await expect
      .element(page.getByAltText('Leaf 100%.jpg'))
      .toHaveAttribute('src', expect.stringMatching(/^filesystem:/))
    // Embedding is allowed for two display settings only, and the test counts on 5 being neither.
    // The open page learns of the change through the refresh below.
    await practiceSite.change({ modules: { [imageId]: { display: 5 } } })
    await button('Info').click()
    await button('Refresh').click()
    await expect.element(button('Open the file')).toBeVisible()
  })

  test('a resource without files reports no view', async () => {
    await practiceSite.change({ files: [] })
    await app.openActivity(handbookId)
    await expect.element(shownText('The content could not be loaded.')).toBeVisible()
    // Asked only after the error message has appeared, when the attempt to load is over and a
    // report of the view would have had its chance.
    expect(await practiceSite.requests('mod_resource_view_resource')).toEqual([])
  })

  test('the row of a download offers to open a file, nothing for pages, and to refresh an external file', async () => {
    const [handbook, site] = await Promise.all([handbookId, siteId].map((id) => app.findModule(id)))
    for (const module of [handbook, site]) {
      await app.qx.$qxCoursePrefetchDelegate.prefetchModule({ ...module, contents: undefined }, 2)
    }
    expect(await buttonsOf(handbook)).toEqual(['qxa.mod_resource.openthefile'])
    // The row gets no contents and has to load them before it can tell that the first file is a
    // page. The button for opening is then hidden, which leaves an empty list.
    expect(await buttonsOf({ ...site, contents: undefined })).toEqual([])
    expect(await app.qx.$qxaModResource.getIframeSrc(site)).toMatch(/^filesystem:.*\/index.html$/)
    expect(await buttonsOf(await findWith(handbookId, cloudDocument))).toEqual(['qx.core.refresh'])
  })

  test('a large video is streamed, and a failure to stream falls back to a download', async () => {
    const openFile = spyOnOpening()
    const stream = vi.spyOn(app.qx.$qxUtil, 'openOnlineFile').mockRejectedValue('No player')
    // Only the record claims a size of 1e9 bytes. The file that the fallback downloads is the
    // practice site's own.
    const { contents } = await findWith(videoId, { filesize: 1e9 })
    await app.qx.$qxaModResource.openFile(contents, videoId)
    expect(stream).toHaveBeenCalledWith(expect.stringContaining('token='))
    expect(openFile).toHaveBeenCalledWith(expect.stringMatching(/^filesystem:/))
  })

  test.each([
    ['there is no connection', () => app.goOffline()],
    ['the new version does not arrive', () => practiceSite.fault({ on: '.pdf', status: 503 })],
  ])('an outdated copy opens and stays outdated when %s', async (_, interrupt) => {
    const { $qxaModResource: resources, $qxFilepool: pool, $qxSite: site } = app.qx
    const openFile = spyOnOpening()
    // The first opening leaves a copy on the device. The second gets a modification time of 2e9,
    // which as Unix seconds lies in 2033, so that copy counts as outdated. These details are
    // fetched before the interruption, which must only hit the download.
    await resources.openFile((await findWith(handbookId, {})).contents, handbookId)
    const { contents } = await findWith(handbookId, { timemodified: 2e9 })
    await interrupt()
    await resources.openFile(contents, handbookId)
    expect(openFile).toHaveBeenCalledTimes(2)
    const status = pool.getPackageCurrentStatus(site.getId() ?? '', 'qxaModResource', handbookId)
    expect(await status).toBe('outdated')
  })

  test('a cloud document needs a connection, and opens without the token and the download parameters', async () => {
    const openInBrowser = vi.spyOn(app.qx.$qxUtil, 'openInBrowser').mockReturnValue()
    const { contents } = await findWith(handbookId, cloudDocument)
    // A function, so that the same contents can be tried first without and then with a connection.
    const open = () => app.qx.$qxaModResource.openFile(contents, handbookId)
    app.goOffline()
    await expect(open()).rejects.toMatch(/problem connecting/)
    app.goOnline()
    await open()
    const [[address]] = openInBrowser.mock.calls
    // The file's address is itself a parameter of the address that is opened, and reading it
    // decodes it. The pattern ends at ".pdf", so a query left behind it, such as "?token=1", would
    // fail the test.
    expect(new URL(address).searchParams.get('urltogo')).toMatch(/\/pluginfile\.php\/.*\.pdf$/)
  })

  test('in the markup of a page, a click on a link to another page becomes an event', async () => {
    const { contents } = await findWith(siteId, {})
    const innerHTML = await app.qx.$qxaModResource.getResourceHtml(contents, siteId)
    const host = document.createElement('div')
    // Vue accepts directives only while a component renders, hence this small component around the
    // markup.
    const Markup = () => withDirectives(h('div', { innerHTML }), [[vQxaModResourceHtmlLink]])
    render(h(Markup), host)
    const onClicked = vi.fn()
    host.addEventListener('qxaModResourceHtmlLinkClicked', onClicked)

    // The click must bubble to reach listeners further up, and without "cancelable" its default
    // could not be prevented. Dispatching is synchronous, so the results can be checked at once.
    // If the link were missing, nothing would be dispatched and the next expectation would fail.
    const click = new MouseEvent('click', { bubbles: true, cancelable: true })
    host.querySelector('[data-href="animals/tadpole.html"]')?.dispatchEvent(click)
    expect(click.defaultPrevented).toBe(true)
    expect(onClicked.mock.calls).toMatchObject([[{ detail: 'animals/tadpole.html' }]])
  })
})
