/*
 * Tests the private files and uploads in the running application, from the file chooser to the
 * refreshed list, against a practice site with adjustable settings and faults. Each test starts at
 * the login screen; open then signs in and goes to a file screen, and upload picks a generated
 * file there. Faults on the two steps of an upload, sending the file and moving it to the private
 * files, show what survives a failure.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { kelvraReleases } from '@/core/sites/wire'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { answerFileChooser } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { maxUploadSize } from './helper'

let qx: Services

beforeEach(async () => {
  await page.viewport(400, 800)
  qx = bootForTest()
  await openApplication(qx)
  // Waiting for the login screen lets the first navigation finish, so that it cannot interfere
  // with the one in open.
  await expect.poll(() => qx.$qxNavigation.current?.target.state).toBe('qx_login.site')
})

afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

/**
 * A screen or sheet underneath may hold the same name. Clicking a locator with several matches
 * fails, so the last match is taken.
 */
const click = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
const text = (text: string | RegExp) => expect.element(page.getByText(text).last())

async function open(state = 'site.files-list') {
  await signIn(qx)
  // Runs after signing in, because which upload handlers are available can depend on the site.
  await qx.$qxFileUploaderDelegate.updateHandlers()
  await qx.$qxNavigation.go(state, { root: 'my' })
}

async function upload(name: string, size = 10) {
  await click('Upload a file')
  // Not awaited: the chooser opens only with the click on the next line, so waiting here would
  // block the test.
  void answerFileChooser(new File([new Uint8Array(size)], name))
  await click('File')
}

// The smaller value counts, so 1000 and 500 allow 500, but a quota of 0 sets no bound and leaves
// 1000. A limit of -1 stays -1 whatever the quota is.
test.each([
  [1000, 0, 1000],
  [1000, 500, 500],
  [undefined, 500, 500],
  [undefined, undefined, -1],
  [-1, 500, -1],
])('an upload limit of %s and a quota of %s allow %s bytes', (limit, userquota, allowed) => {
  expect(maxUploadSize({ usermaxuploadfilesize: limit, userquota })).toBe(allowed)
})

test('folders that were opened once can be browsed when the site is down', async () => {
  await open()
  await page.getByText('Drawings').click()
  await text('Onion.jpg').toBeVisible()
  // With the lists invalidated and the connection cut, the folder can only come from outdated
  // copies.
  await qx.$qxaFiles.invalidateMyFiles()
  await practiceSite.fault({ cut: true })
  await click('Back')
  await page.getByText('Drawings').first().click()
  await text('Onion.jpg').toBeVisible()
})

test('a failed upload is retried with progress, and the file appears in the list', async () => {
  await open()
  await practiceSite.fault({ on: 'upload.php', status: 503, times: 1 })
  // The space and the # would break a URL in which the name is not encoded.
  await upload('essay #2.txt')
  await text('Error connecting to the server').toBeVisible()
  // Holding the request keeps the sheet at 100.0% until the faults are cleared; otherwise the text
  // could vanish before it is seen.
  await practiceSite.fault({ on: 'upload.php', hold: true })
  await click('Retry')
  await text('Uploading: 100.0%').toBeVisible()
  await practiceSite.clearFaults()
  await text('The file was successfully uploaded.').toBeVisible()
  await click('OK')
  await text('essay #2.txt').toBeVisible()
})

test('a file that the site has taken without an answer appears in the list too', async () => {
  await open()
  // The file itself arrives; it is the answer to the move into the private files that gets lost.
  await practiceSite.fault({ on: 'add_user_private_files', lose: true, times: 1 })
  await upload('essay.txt')
  await text('essay.txt').toBeVisible()
})

test('giving up removes the temporary copy and keeps the sheet open', async () => {
  await open()
  await practiceSite.fault({ on: 'upload.php', cut: true })
  await upload('abandoned.txt')
  await text('Error connecting to the server').toBeVisible()
  // Rejects for a missing file, so this line proves that the copy existed before it is cancelled.
  await qx.$qxFS.getFile('tmp/abandoned.txt')
  await click('Cancel')
  await vi.waitFor(() => expect(qx.$qxFS.getFile('tmp/abandoned.txt')).rejects.toThrow())
  await expect.element(page.getByRole('dialog', { name: 'Upload a file' })).toBeVisible()
})

test('a file above the quota is not sent, and one above what is left is refused', async () => {
  await practiceSite.change({ settings: { userquota: 1024 } })
  await open()
  // One byte above the quota of 1024, so the app refuses it without a request to upload.php.
  await upload('large.bin', 1025)
  await text(/large.bin is too large.*1 KB/).toBeVisible()
  expect(await practiceSite.requests('upload.php')).toEqual([])
  await click('OK')
  await click('Cancel')

  // Exactly 1024 bytes pass the app's own check, but files already stored use part of the quota,
  // and the site refuses.
  await upload('fits.bin', 1024)
  await text('You have reached your file quota limit.').toBeVisible()
  expect(qx.$qxOverlays.popups).toHaveLength(1)
})

test('with both trees disabled the index offers the upload, which release 3.1.0 cannot do', async () => {
  const config = { tool_mobile_disabledfeatures: 'files_privatefiles,files_sitefiles' }
  await practiceSite.change({ settings: { config, version: String(kelvraReleases['3.1']) } })
  await open('site.files')
  await click('Upload a file')
  await text(/currently not possible to upload/).toBeVisible()
  await text(/^(Private|Site) files/).not.toBeInTheDocument()
  // Both trees are off, so canUpload alone keeps this true; it does not look at the release, which
  // is checked separately.
  expect(qx.$qxaFiles.isPluginEnabled()).toBe(true)
})
