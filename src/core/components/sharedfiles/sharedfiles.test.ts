/*
 * Plays through receiving shared files and picking them later. Each test starts signed in, with
 * the list of shared files open. Files are written into `Inbox` and the search is called directly,
 * so the tests do not depend on the iOS-only start in `run`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { openSignedIn } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { forgetSites, signIn } from '@/testing/signed-in'

let qx: Services

beforeEach(async () => {
  await page.viewport(400, 800)
  qx = bootForTest()
  await openSignedIn(qx)
  await qx.$qxNavigation.go('site.sharedfiles-list', { manage: true })
})

afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

/**
 * `last()` picks the newest match, since a dialog can repeat a text or button of the screen
 * beneath it.
 */
const click = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
const see = (text: string) => expect.element(page.getByText(text).last()).toBeVisible()
const search = () => qx.$qxSharedFilesHelper.searchIOSNewSharedFiles()
const stored = (name: string, siteId?: string) =>
  `${qx.$qxSharedFiles.getSiteSharedFilesDirPath(siteId)}/${name}`

/**
 * The promise settles only when the search is over, including any question to the user. A test
 * that has to answer one must not await it first.
 */
async function receive(name: string) {
  await qx.$qxFS.writeFile(`Inbox/${name}`, 'received')
  return search()
}

test('a received file is stored, and the open list shows it', async () => {
  await see('There are no shared files stored in this site.')
  await receive('essay.txt')
  await click('OK')
  await see('essay.txt')
  // The file was moved, not copied, so the inbox ends up empty.
  expect(await qx.$qxFS.getDirectoryContents('Inbox')).toEqual([])
})

test.each([
  ['Rename', 'essay(1).txt', 'earlier'],
  ['Replace', 'essay.txt', 'received'],
])('%s stores it as %s, even after a resume during the question', async (choice, name, first) => {
  await qx.$qxFS.writeFile(stored('essay.txt'), 'earlier')
  const receiving = receive('essay.txt')
  await see('rename it to "essay(1).txt"')
  // This search must return at once. The file is already marked, so a second pass through the
  // inbox would take it for a handled one and delete it while the user is still deciding.
  await search()
  await click(choice)
  await receiving
  expect(await qx.$qxFS.readFile(stored(name))).toBe('received')
  expect(await qx.$qxFS.readFile(stored('essay.txt'))).toBe(first)
})

test('a file that could not be moved is offered again', async () => {
  // Kept before the spy takes its place, so that other moves still reach the real method.
  const { moveFile } = qx.$qxFS
  // Only this file fails to move, since add-ons that are being set up move files, too.
  const moving = vi
    .spyOn(qx.$qxFS, 'moveFile')
    .mockImplementation((from, to) =>
      from.includes('essay.txt') ? Promise.reject() : moveFile.call(qx.$qxFS, from, to),
    )
  await receive('essay.txt')
  await see('Error moving file.')
  moving.mockRestore()
  // The failed attempt removed the mark again. Had it stayed, this search would delete the file
  // instead of storing it.
  await search()
  expect(await qx.$qxFS.readFile(stored('essay.txt'))).toBe('received')
})

test('with several accounts the user chooses one', async () => {
  // Read before the second sign-in, which makes the teacher's site the current one.
  const student = qx.$qxSite.getId()
  await signIn(qx, 'teacher')
  await qx.$qxNavigation.go('site.sharedfiles-list')
  await receive('essay.txt')
  await see('Choose an account to store the file in.')
  await page.getByRole('button', { name: /Maya/ }).click()
  await see('File successfully stored.')
  expect(await qx.$qxFS.readFile(stored('essay.txt', student))).toBe('received')
})

test('the picker lists folders and accepted types, and attaches a copy', async () => {
  for (const name of ['photo.jpg', 'Essays/essay.pdf']) await qx.$qxFS.writeFile(stored(name), name)
  await qx.$qxFileUploaderDelegate.updateHandlers()

  const types = ['application/x-pdf', '.pdf']
  const picked = qx.$qxFileUploaderHelper.selectFile(-1, true, undefined, undefined, types)
  await click('Shared files')
  const modal = page.getByRole('dialog', { name: 'Shared files' })
  await expect.element(modal.getByText('Essays')).toBeVisible()
  await expect.element(modal.getByText('photo.jpg')).not.toBeInTheDocument()
  await modal.getByText('Essays').click()
  await click('essay.pdf')
  // The picker hands out a copy in the temporary folder; the last line checks that the shared
  // original is still there.
  expect((await picked).fullPath).toMatch(/tmp\/essay.pdf$/)
  await qx.$qxFS.getFile(stored('Essays/essay.pdf'))
})
