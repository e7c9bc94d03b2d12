/*
 * Runs the rows for site files and for local files in a browser, against one booted application
 * that the tests share. Before each test a student signs in; the site-file tests then take that
 * student's files, show them with `showFile`, click the buttons and check what the pool, the
 * dialogs or `openFile` received. Slow, held or failing downloads come from `student.practice`,
 * whose faults have to be set before the click that they affect. The tests of local files work on
 * a real folder, `tmp/rows`, which `showLocalFile` clears and fills again each time.
 */
import { h } from 'vue'
import { beforeEach, afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ignore } from '@/kernel/log'
import type { ContentFile } from '@/core/filepool'
import { signInStudent, type Student } from '@/core/filepool/testing'
import { isLocalFile } from '@/core/files/addresses'
import type { FileEntry } from '@/core/files/entries'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { toStatus } from './file-status'
import QxFile from './QxFile.vue'
import QxLocalFile from './QxLocalFile.vue'

const qx = bootForTest()
await qx.$qxApp.ready()
await qx.$qxLang.start()
const { $qxFilepool: pool, $qxFS: files, $qxUtil: util } = qx
const megabyte = 1024 * 1024
/**
 * Read only after the language has started, since the offline test compares this translated text
 * with the error that a row reports.
 */
const networkError = qx.$qxLang.instant('qx.core.networkerrormsg')

let student: Student
beforeEach(async () => {
  student = await signInStudent(qx)
})
afterEach(() => void vi.restoreAllMocks())

/**
 * With `exact`, a string has to be the whole name, so 'cells.jpg' finds the row itself and not its
 * "Download: cells.jpg" button. A pattern may match a part of the name.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * The owner given here, qxaModFolder and 7, is the one under which the tests look for files in the
 * pool. `props` comes last and can override it.
 */
const showFile = (file: ContentFile, props = {}) =>
  mountForTest(qx, () => h(QxFile, { file, component: 'qxaModFolder', componentId: 7, ...props }))

test.each([
  ['notdownloaded', false, 'offersDownload'],
  ['outdated', false, 'isDownloaded isOutdated offersDownload'],
  ['downloaded', false, 'isDownloaded'],
  ['downloaded', true, 'isDownloaded offersDownload'],
  ['downloading', true, 'isDownloading'],
] as const)('a file that is %s, always offered: %s, shows %s', (state, always, shown) => {
  // Lists the flags that are on, in the order in which `toStatus` creates them; the table's
  // strings depend on that order.
  const names = (status: object) =>
    Object.entries(status)
      .filter(([, isOn]) => isOn)
      .map(([name]) => name)
  expect(names(toStatus(state, true, always)).join(' ')).toBe(shown)
  // With false as the second argument, no state offers a download, not even when it is always
  // offered.
  expect(names(toStatus(state, false, always))).not.toContain('offersDownload')
})

test('a download shows its progress in every row of the file, and then that it is done', async () => {
  const file = student.file('pond.mp3')
  // Slows the download down, so that it is still running when the progress bars are counted.
  await student.practice.fault({ on: 'pond.mp3', speed: 20_000 })
  showFile(file)
  showFile(file)
  await button('Download: pond.mp3').first().click()
  // Only the first row was clicked, but both have to follow the download.
  await vi.waitFor(() => expect(document.querySelectorAll('progress')).toHaveLength(2))
  await student.practice.clearFaults()
  // While nothing matches, `match` returns null and the expectation fails, so `waitFor` goes on
  // trying. "Download:" on a button does not count as "Downloaded".
  await vi.waitFor(() => expect(document.body.innerText.match(/Downloaded/g)).toHaveLength(2))
  // Both rows stand for the same file, so the pool has one record and not two.
  expect(await pool.getFilesByComponent(student.siteId, 'qxaModFolder', 7)).toHaveLength(1)
})

// On a limited connection the question starts somewhere between 5 and 50 megabytes, on any other
// between 50 and 200.
test.each([
  [50 * megabyte, false, 0],
  [50 * megabyte, true, 1],
  [5 * megabyte, true, 0],
  [200 * megabyte, false, 1],
])('%i bytes, on a limited connection: %s, ask %i times', async (filesize, limited, times) => {
  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockReturnValue(limited)
  // A rejection is the user's refusal, after which `download` returns before it reaches the queue.
  const ask = vi.spyOn(util, 'showConfirm').mockRejectedValue(undefined)
  const add = vi.spyOn(pool, 'addToQueueByUrl')
  showFile({ ...student.file('cells.jpg'), filesize })
  await button(/Download/).click()
  // Ends the wait whichever way the click goes: either the question was asked and refused, or the
  // file was queued. 50 megabytes on a limited connection give 1 + 0, on a free one 0 + 1.
  await vi.waitFor(() => expect(ask.mock.calls.length + add.mock.calls.length).toBe(1))
  expect(ask).toHaveBeenCalledTimes(times)
})

test('a file that is tapped is downloaded and opened once', async () => {
  const openFile = vi.spyOn(util, 'openFile').mockResolvedValue()
  // Keeps the download from ending between the two clicks. The second click then finds it running,
  // gets an empty address from `chooseAddress` and opens nothing.
  await student.practice.fault({ on: 'cells.jpg', hold: true })
  showFile(student.file('cells.jpg'))
  const row = button('cells.jpg')
  await row.dblClick()
  await student.practice.clearFaults()
  await expect.element(page.getByText('Downloaded')).toBeVisible()
  await vi.waitFor(() => expect(openFile).toHaveBeenCalled())
  // The copy on the device is opened, not the address on the site.
  expect(isLocalFile(openFile.mock.calls[0][0])).toBe(true)
  // A later read of the pool ends after whatever the second click still had to do.
  await pool.getFilesByComponent(student.siteId, 'qxaModFolder', 7)
  expect(openFile).toHaveBeenCalledTimes(1)
})

test('a file that was replaced under its name opens in its new version', async () => {
  const openFile = vi.spyOn(util, 'openFile').mockResolvedValue()
  const { timemodified = 0, ...file } = student.file('cells.jpg')
  // Stores the file with its present modification time. The record shown next is one second newer,
  // which makes this copy outdated.
  await pool.downloadUrl(student.siteId, file.fileurl, false, '', 0, timemodified)
  showFile({ ...file, timemodified: timemodified + 1 })
  await expect.element(button(/Refresh/)).toBeVisible()
  await button('cells.jpg').click()
  await vi.waitFor(() => expect(openFile).toHaveBeenCalled())
  // One download was made by the pool above, the other by the tap, which did not settle for the
  // old copy.
  expect(await student.downloadsOf('cells.jpg')).toBe(2)
})

test('offline, only downloaded files open', async () => {
  const openFile = vi.spyOn(util, 'openFile').mockResolvedValue()
  const showError = vi.spyOn(util, 'showErrorModalDefault').mockReturnValue()
  const kept = student.file('pond.jpg')
  await pool.downloadUrl(student.siteId, kept.fileurl)
  // Marks the copy as outdated. Offline, `open` takes any copy that it finds, so this one still
  // has to open.
  await pool.invalidateFileByUrl(student.siteId, kept.fileurl)
  // Comes after the download above, which needs the connection.
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  showFile(kept)
  showFile(student.file('cells.jpg'))
  await button('pond.jpg').click()
  await vi.waitFor(() => expect(openFile).toHaveBeenCalledTimes(1))
  await button('cells.jpg').click()
  // Until the first call, reading `calls[0][0]` throws, and `waitFor` tries again.
  await vi.waitFor(() => expect(showError.mock.calls[0][0]).toBe(networkError))
  expect(openFile).toHaveBeenCalledTimes(1)
})

test('a download that fails says so and can be tried again', async () => {
  const showError = vi.spyOn(util, 'showErrorModalDefault').mockReturnValue()
  await student.practice.fault({ on: 'cells.jpg', status: 404 })
  showFile(student.file('cells.jpg'))
  await button(/Download/).click()
  await expect.element(page.getByText('Error downloading file.')).toBeVisible()
  // One failure may raise one dialog only, although the row shows the error as well.
  expect(showError).toHaveBeenCalledTimes(1)
  await student.practice.clearFaults()
  await button(/Download/).click()
  await expect.element(page.getByText('Downloaded')).toBeVisible()
})

test('a row that offers no download opens its file at every tap', async () => {
  const openFile = vi.spyOn(util, 'openFile').mockResolvedValue()
  const row = showFile(student.file('cells.jpg'), { canDownload: false })
  for (const times of [1, 2]) {
    await button('cells.jpg').click()
    await vi.waitFor(() => expect(openFile).toHaveBeenCalledTimes(times))
    // Excludes "Downloaded" too: such a row says nothing about the state of its file, even after a
    // tap has opened it.
    expect(row.innerText).not.toContain('Download')
  }
})

test('a download that the queue does not take can be tried again', async () => {
  const showError = vi.spyOn(util, 'showErrorModalDefault').mockReturnValue()
  // Makes the database refuse new records, so that adding to the queue rejects.
  vi.spyOn(qx.$qxApp.getDB(), 'insert').mockRejectedValue(new Error('The disk is full.'))
  showFile(student.file('cells.jpg'))
  await button(/Download/).click()
  await vi.waitFor(() => expect(showError).toHaveBeenCalled())
  // `download` has already shown the file as downloading. The button comes back because the status
  // is read again after the failure.
  await expect.element(button(/Download/)).toBeVisible()
})

test('a record without a name shows nothing', async () => {
  expect(showFile({ fileurl: 'https://school.org/a.pdf' }).textContent).toBe('')
})

async function showLocalFile(props = {}) {
  // The folder does not exist before the first of these tests, and removing it may then fail.
  await files.removeDir('tmp/rows').catch(ignore('remove the files of an earlier test'))
  await files.writeFile('tmp/rows/taken.txt', '')
  const file = await files.writeFile('tmp/rows/notes.txt', 'A note')
  mountForTest(qx, () => h(QxLocalFile, { file, manage: true, ...props }))
}

async function rename(name: string) {
  // The button's name contains the current file name, so a pattern finds it after a rename as
  // well.
  await button(/Edit/).click()
  await userEvent.fill(page.getByRole('textbox'), name)
  await userEvent.keyboard('{Enter}')
}

/**
 * Reads the folder itself and not the screen. The order of the entries is not relied on where
 * there are two.
 */
const names = async () => (await files.getDirectoryContents('tmp/rows')).map(({ name }) => name)

// The first two names have no visible character, two contain "..", and two contain a path
// separator.
test.each(['', ' ', 'a/b.txt', '..', 'a..b', 'a\\b.txt'])('"%s" is no name', async (name) => {
  await showLocalFile()
  await rename(name)
  await expect.element(page.getByText(/cannot be empty/)).toBeVisible()
  expect((await names()).sort()).toEqual(['notes.txt', 'taken.txt'])
})

test('a button elsewhere works with the name that was typed, or shows what is wrong with it', async () => {
  // Reads the folder at the moment of the click, so `posted` tells whether the new name was
  // already in place when the handler ran.
  const post = vi.fn(async () => void posted.push(...(await names())))
  const posted: string[] = []
  await showLocalFile()
  mountForTest(qx, () => h('button', { onClick: post }, 'Post'))
  await button(/Edit/).click()
  await userEvent.fill(page.getByRole('textbox'), '..')
  await button('Post').click()
  await expect.element(page.getByText(/cannot be empty/)).toBeVisible()
  await userEvent.fill(page.getByRole('textbox'), 'Oak leaf.txt')
  await button('Post').click()
  await expect.poll(() => posted.toSorted()).toEqual(['Oak leaf.txt', 'taken.txt'])
  // The click made while the name was ".." did not get through to the button.
  expect(post).toHaveBeenCalledTimes(1)
})

test('a file can be renamed again and deleted under its new name', async () => {
  vi.spyOn(util, 'confirmDelete').mockResolvedValue()
  const { popups } = qx.$qxOverlays
  const onFileRenamed = vi.fn<(file: FileEntry) => void>()
  const onFileDeleted = vi.fn()
  await showLocalFile({ onFileRenamed, onFileDeleted })
  // Keeping the old name is no conflict: `renameFile` leaves the file itself out when it looks for
  // a taken name.
  await rename('notes.txt')
  // Differs from taken.txt only in its capital, and counts as taken because names are compared in
  // lower case.
  await rename('Taken.txt')
  await vi.waitFor(() => expect(popups[0]?.content.body).toMatch(/already a file/))
  await userEvent.keyboard('{Escape}')
  // The second round works only if the row goes on with the renamed entry, since the path of the
  // first one no longer exists.
  for (const name of ['one.txt', 'Notes 2.txt']) {
    await rename(name)
    await vi.waitFor(() => expect(onFileRenamed.mock.lastCall?.[0].name).toBe(name))
    expect(await names()).toContain(name)
    await expect.element(button(`Edit: ${name}`)).toHaveFocus()
  }
  // Neither the unchanged name nor the refused one was reported.
  expect(onFileRenamed.mock.calls.map(([{ name }]) => name)).toEqual(['one.txt', 'Notes 2.txt'])
  await button(/Delete/).click()
  await vi.waitFor(() => expect(onFileDeleted).toHaveBeenCalled())
  expect(await names()).toEqual(['taken.txt'])
})
