/*
 * Runs the uploader, its helper and the stored files against a practice site, from picked file to
 * draft area. The services are booted once for the whole module, so the tests share them. Before
 * each test a sign-in supplies the site whose folder holds the offline item, and `notes`, a file
 * that is already online. `draft` shows what the site has received and `namesIn` what a folder
 * holds. Afterwards mocks are restored and the sites forgotten, so that one test's work does not
 * reach the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OnlineAttachment } from '@/core/files/attachments'
import { FileError, ignoreMissing, TransferError } from '@/core/files/errors'
import { wordsFor } from '@/core/util/failures'
import { bootForTest } from '@/testing/boot'
import { pickedFile } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { describeImage, stampName } from './names'
import { storeFiles } from './stored-files'

const qx = bootForTest()
await qx.$qxApp.ready()
await qx.$qxLang.start()
const { $qxFileUploader: uploader, $qxFileUploaderHelper: helper, $qxFS: files } = qx

let folder: string
let notes: OnlineAttachment

beforeEach(async () => {
  const site = await signIn(qx)
  folder = `${files.getSiteFolder(site.getId())}/offline/1`
  const { entries } = await qx.$qxaFiles.getMyFiles()
  notes = entries.find(({ filename }) => filename === 'Notes on cells.txt')!
})

afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

/** The texts in a draft area of the site, by file name. */
async function draft(id: number) {
  // The slash matters: without it, id 1 would also match an area that ends in 11.
  const sent = (await practiceSite.state()).files.filter(({ area }) => area.endsWith(`/${id}`))
  // A source without base64 content reads as `false`, which equals no expected text. `atob` yields
  // one character per byte, so only ASCII contents compare as written.
  const read = ({ name, source }: (typeof sent)[number]) => [
    name,
    'base64' in source && atob(source.base64),
  ]
  return Object.fromEntries(sent.map(read))
}

/**
 * Sorted, so that expectations do not depend on the order in which the folder is listed.
 */
const namesIn = async (path: string) =>
  (await files.getDirectoryContents(path)).map(({ name }) => name).sort()

test('online, stored and picked files arrive in one draft area, and none is deleted', async () => {
  await uploader.storeFilesToUpload(folder, [await pickedFile(qx, 'stored.txt')])
  const [stored] = await helper.getStoredFiles(folder)
  const picked = await pickedFile(qx, 'picked.txt')

  const id = await uploader.uploadOrReuploadFiles([notes, stored, picked], 'qxaModForum', 7)
  expect(await draft(id)).toEqual({
    'Notes on cells.txt': expect.stringContaining('nucleus'),
    'stored.txt': 'stored.txt',
    'picked.txt': 'picked.txt',
  })

  // When a later file is deleted after its upload, the first one would have been deleted, too.
  const later = await pickedFile(qx, 'voice.wav')
  await uploader.uploadMedia(later)
  // `uploadMedia` deletes from a timer that starts after the upload, so the test has to poll. Once
  // this file is gone, a wrongly scheduled deletion of the earlier ones would have had its time,
  // too.
  await vi.waitFor(() => expect(files.getFile(later.fullPath)).rejects.toThrow())
  const pooled = await qx.$qxFilepool.getInternalUrlByUrl(qx.$qxSite.getId()!, notes.url!)
  // `getFile` rejects for a missing file, so the loop is itself the assertion.
  for (const path of [pooled, stored.fullPath, picked.fullPath]) await files.getFile(path)
})

test('a second file of the same name gets a free one, also when it is stored first', async () => {
  // The online file comes last and still keeps its name; the user's own file of that name is the
  // one that becomes `Notes on cells(1).txt`.
  const list = [
    await pickedFile(qx, 'photo.jpg', 'first'),
    await pickedFile(qx, notes.filename, 'mine'),
    await pickedFile(qx, 'photo.jpg', 'second'),
    notes,
  ]
  const sent = {
    'Notes on cells.txt': expect.stringContaining('nucleus'),
    'Notes on cells(1).txt': 'mine',
    'photo.jpg': 'first',
    'photo(1).jpg': 'second',
  }
  expect(await draft(await uploader.uploadOrReuploadFiles(list))).toEqual(sent)
  const stored = await uploader.storeFilesToUpload(folder, list)
  // Restoring puts online files first, so the order differs from `list`. The names must still come
  // out the same, which is what `aliases` in the record is for: it maps a name in the folder to a
  // different name for sending.
  const restored = await helper.restoreAttachments(folder, stored)
  expect(await draft(await uploader.uploadOrReuploadFiles(restored))).toEqual(sent)
})

test("a gateway's answer to a download is never uploaded in the place of the user's file", async () => {
  const { online } = await uploader.storeFilesToUpload(folder, [notes])
  // The status is 200, so the status alone does not give the wrong answer away. The fault applies
  // once, which lets the second attempt below fetch the real file.
  await practiceSite.fault({ on: 'Notes', status: 200, body: { message: 'Log in' }, times: 1 })
  await expect(uploader.uploadOrReuploadFiles(online)).rejects.toMatchObject({
    code: TransferError.NO_ANSWER,
  })
  expect(await practiceSite.requests('upload.php')).toEqual([])
  const id = await uploader.uploadOrReuploadFiles(online)
  expect(await draft(id)).toEqual({ 'Notes on cells.txt': expect.stringContaining('nucleus') })
})

test('a file that somebody else has removed from the site does not make the work wait for ever', async () => {
  // `#download` turns a 404 or 410 into a refused write that names the file. Other failures are
  // rethrown unchanged and can be retried.
  await practiceSite.fault({ on: 'Notes', status: 404 })
  await expect(uploader.uploadOrReuploadFiles([notes])).rejects.toMatchObject({
    error: expect.objectContaining({ message: expect.stringContaining(notes.filename) }),
    wserror: true,
  })
})

test('an empty list sends nothing', async () => {
  // 1 is `emptyDraftId`, returned before the uploader even looks up the site.
  expect(await uploader.uploadOrReuploadFiles([])).toBe(1)
  expect(await practiceSite.requests('upload.php')).toEqual([])
})

// A refusal is final, while the other failures may pass. The same error code can be either:
// `accessexception` counts as a refusal in the second row but not in the third, which sets its own
// `on`.
test.each([
  [{ refuse: { errorcode: 'virusfound', message: 'The file has a virus.' } }, true],
  [{ refuse: { errorcode: 'accessexception', message: 'Uploads are off.' } }, true],
  [{ on: '', refuse: { errorcode: 'accessexception', message: 'Suspended.' } }, false],
  [{ status: 413, page: '<h1>Request Entity Too Large</h1>' }, true],
  [{ status: 503 }, false],
  [{ cut: true }, false],
])('after %j the failure counts as a refusal: %s', async (fault, isRefusal) => {
  // The row is spread last, so that its `on` replaces `upload.php`.
  await practiceSite.fault({ on: 'upload.php', ...fault })
  const upload = uploader.uploadOrReuploadFiles([await pickedFile(qx, 'essay.txt')])
  const failure = await upload.catch((error) => error)
  expect(wordsFor(failure)).not.toBe('')
  expect(qx.$qxUtil.isWebServiceError(failure)).toBe(isRefusal)
})

// The names would show one encoding or decoding step too many: `a%20b?.TXT`, for example, would
// come back as `a b?.TXT`.
test.each(['Реферат 論文 🌱.txt', 'say "hi".txt', "it's #1 100%.txt", 'a%20b?.TXT'])(
  '%s keeps its name from the picker, through storage, to the site and back',
  async (name) => {
    const copy = await helper.copyAndUploadFile(new File(['text'], name), false)
    const stored = await uploader.storeFilesToUpload(folder, [copy as never])
    const first = await uploader.uploadOrReuploadFiles(
      await helper.restoreAttachments(folder, stored),
    )
    await qx.$qxaFiles.moveFromDraftToPrivate(first)
    // Without this, the list could come from a cache filled before the move.
    await qx.$qxaFiles.invalidateMyFiles()
    const { entries } = await qx.$qxaFiles.getMyFiles()
    // If the name had changed on the way, this list would be empty and the upload would return the
    // id 1 without sending anything.
    const online = entries.filter(({ filename }) => filename === name)
    expect(await draft(await uploader.uploadOrReuploadFiles(online))).toEqual({ [name]: 'text' })
  },
)

test('storing overwrites and deletes nothing; pruning removes what the record dropped', async () => {
  const pick = (name: string, content?: string) => pickedFile(qx, name, content)
  // Calls `storeFiles` directly, since `storeFilesToUpload` first removes the files that the list
  // lacks.
  const first = await storeFiles(qx, folder, [
    await pick('photo.jpg', 'old'),
    await pick('draft.txt'),
  ])
  const [photo] = await helper.restoreAttachments(folder, first)

  // `photo` already lies in the folder under its own path, so it stays where it is and keeps
  // `photo.jpg`; the new picture is copied as `photo(1).jpg`.
  const list = [notes, await pick('photo.jpg', 'new'), photo]
  const second = await storeFiles(qx, folder, list)
  const { filename, url: fileurl, timemodified, filesize } = notes
  // `aliases` must be absent here, because each file is sent under the name that it has in the
  // folder.
  expect(second).toEqual({
    online: [{ filename, fileurl, timemodified, filesize }],
    offline: 2,
    names: ['photo(1).jpg', 'photo.jpg'],
  })
  expect(await files.readFile(`${folder}/photo.jpg`)).toBe('old')
  expect(await namesIn(folder)).toContain('draft.txt')
  // One online file and two stored ones. `draft.txt` is still in the folder, but the record's
  // `names` leave it out.
  expect(await helper.restoreAttachments(folder, second)).toHaveLength(3)

  await uploader.pruneStoredFiles(folder, second)
  expect(await namesIn(folder)).toEqual(['photo(1).jpg', 'photo.jpg'])
})

test('an add-on leaves a folder with just the files that it has stored last', async () => {
  const pick = (name: string, content?: string) => pickedFile(qx, name, content)
  const first = [await pick('a.txt', 'old'), await pick('b.txt'), await pick('c.txt')]
  await uploader.storeFilesToUpload(folder, first)
  const kept = (await helper.getStoredFiles(folder)).filter(({ name }) => name === 'b.txt')
  // The old `a.txt` and `c.txt` go before anything is copied, so the new `a.txt` finds its plain
  // name free.
  await uploader.storeFilesToUpload(folder, [notes, await pick('a.txt', 'new'), ...kept])
  // An empty list must not clear the folder; the expectations below would fail if it did.
  await uploader.storeFilesToUpload(folder, [])
  expect(await namesIn(folder)).toEqual(['a.txt', 'b.txt'])
  expect(await files.readFile(`${folder}/a.txt`)).toBe('new')
})

test('a file of a folder whose path merely starts alike is copied', async () => {
  await uploader.storeFilesToUpload(`${folder}2`, [await pickedFile(qx, 'a.txt')])
  // The source is `offline/12/a.txt` and the target folder `offline/1`. Comparing only the start
  // of the path would take the file for one already stored and skip the copy.
  await uploader.storeFilesToUpload(folder, await helper.getStoredFiles(`${folder}2`))
  expect(await namesIn(folder)).toEqual(['a.txt'])
})

test('a failed copy leaves the folder as it was', async () => {
  await uploader.storeFilesToUpload(folder, [await pickedFile(qx, 'kept.txt')])
  const list = [await pickedFile(qx, 'new.txt'), await pickedFile(qx, 'gone.txt')]
  // The first file is copied before the second one fails, so there is a copy to take back.
  await files.removeFile(list[1].fullPath)
  await expect(storeFiles(qx, folder, list)).rejects.toThrow(FileError)
  expect(await namesIn(folder)).toEqual(['kept.txt'])
})

test('a missing folder can be told from one that cannot be read', async () => {
  // `offline` must not be 0, or `restoreAttachments` would skip the folder and neither case would
  // be tested. Without `names` it returns whatever the folder holds.
  const stored = { online: [], offline: 1 }
  expect(await helper.getStoredFiles(folder).catch(ignoreMissing)).toBeUndefined()
  expect(await helper.restoreAttachments(folder, stored)).toEqual([])

  const denied = new FileError(FileError.SECURITY_ERR, 'denied')
  vi.spyOn(files, 'getDirectoryContents').mockRejectedValue(denied)
  await expect(helper.getStoredFiles(folder).catch(ignoreMissing)).rejects.toBe(denied)
  await expect(helper.restoreAttachments(folder, stored)).rejects.toBe(denied)
})

test('replacing a stored file with a new one of the same name is a change', async () => {
  const picked = await pickedFile(qx, 'essay.pdf')
  await uploader.storeFilesToUpload(folder, [picked])
  const stored = await helper.getStoredFiles(folder)
  expect(helper.areFileListDifferent(stored, await helper.getStoredFiles(folder))).toBe(false)
  // The name is the same, but the picked file is not the stored one, so an equal name is not
  // enough to call the lists equal.
  expect(helper.areFileListDifferent(stored, [picked])).toBe(true)
  expect(helper.areFileListDifferent(undefined, [])).toBe(false)

  helper.clearTmpFiles([notes, ...stored, picked])
  // The deletion is not awaited by the caller; only when the picked file is gone does the check of
  // the folder prove that the stored one was spared.
  await vi.waitFor(() => expect(files.getFile(picked.fullPath)).rejects.toThrow())
  expect(await namesIn(folder)).toEqual(['essay.pdf'])
})

// An album picture keeps its name without the query, or gets a stamped `.jpg` name if it has no
// extension. A camera picture gets a stamped name either way, and `.jpeg` becomes `.jpg`.
test.each([
  ['/album/photo.png?1234', true, 'photo.png', 'image/png'],
  ['/album/1234', true, 'image_T.jpg', 'image/jpeg'],
  ['/tmp/shot.jpeg', false, 'image_T.jpg', 'image/jpeg'],
  ['/tmp/shot.png', false, 'image_T.png', 'image/png'],
])('the picture %s (from the album: %s) is sent as %s', (uri, fromAlbum, fileName, mimeType) => {
  expect(describeImage(uri, fromAlbum, 'T')).toEqual({ fileName, mimeType })
})

test('a recording is stamped before its first dot', () => {
  expect(stampName('a.b.mp4', 'T')).toBe('a_T.b.mp4')
})
