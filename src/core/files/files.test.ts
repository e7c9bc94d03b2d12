/*
 * Runs the file system service against real browser storage and checks what callers rely on: path
 * forms, refusals, error codes, overwriting and free names. Before each test an application is
 * booted into the shared `qx` and the test folder is deleted, so tests find no files there from
 * earlier ones. Two tests go further and start or reload the storage while a first application is
 * still in use.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { openWindowLock } from './clear-tmp'
import type { FileArea } from './area'
import { FileError, ignoreMissing } from './errors'

const folder = 'sites/test'

const picture =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

let qx: Services

// `ready()` has to finish before the deletion, because without a storage backend `removeDir`
// rejects with undefined. On a first run the folder does not exist, and `ignoreMissing` lets that
// pass.
beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxApp.ready()
  await qx.$qxFS.removeDir(folder).catch(ignoreMissing)
})

/**
 * Sorted, so that expectations do not depend on the order in which the storage lists its items.
 */
async function namesIn(path: string): Promise<string[]> {
  return (await qx.$qxFS.getDirectoryContents(path)).map(({ name }) => name).sort()
}

test('a relative path, a full path and a URL name the same file', async () => {
  const { $qxFS: files } = qx
  // The name holds a literal "%25", "#" and "?": a relative path must be taken as it is, while the
  // URL has to escape these characters and be decoded again.
  const path = `${folder}/Übung 100%25 #1?.txt`
  const entry = await files.writeFile(path, 'first')
  for (const name of [path, `/${path}`, entry.fullPath, entry.toURL()]) {
    expect(await files.readFile(name)).toBe('first')
  }
  await files.writeFile(entry.toURL(), 'new')
  // If the URL were mapped to another name, the write above would have left a second file here.
  expect(await namesIn(folder)).toEqual(['Übung 100%25 #1?.txt'])
  expect(await files.readFile(path, files.FORMATDATAURL)).toBe('data:text/plain;base64,bmV3')
  expect(new Uint8Array(await files.readFile(path, files.FORMATARRAYBUFFER))).toHaveLength(3)
})

// The items carry no size, so `getDirectorySize` asks `metadata` for each. "kept" gives 7, the
// rejection for "moved" is ignored and counts as 0, and the sum stays 7.
test('a file that a download moves away meanwhile leaves the size of the others', async () => {
  const items = ['kept', 'moved'].map((path) => ({ path, isDirectory: false }))
  const metadata = async (path: string) => {
    if (path === 'moved') throw new FileError(FileError.NOT_FOUND_ERR, 'It is gone.')
    return { size: 7, modificationTime: new Date() }
  }
  const area = { pathOf: (path: string) => path, list: async () => items, metadata }
  qx.$qxFS.useArea(area as Partial<FileArea> as FileArea)
  expect(await qx.$qxFS.getDirectorySize(folder)).toBe(7)
})

test('shows a stored picture', async () => {
  const data = await (await fetch(picture)).blob()
  // The space in the name makes the image depend on a correctly escaped URL; `decode()` rejects if
  // it does not load.
  const entry = await qx.$qxFS.writeFile(`${folder}/a picture.png`, data)
  const image = new Image()
  image.src = entry.toURL()
  await image.decode()
  expect(image.naturalWidth).toBe(1)
})

test('refuses path traversal, and deleting the base folder', async () => {
  const { $qxFS: files } = qx
  await files.writeFile(`${folder}/keep.txt`, 'keep')
  // Any ".." is refused, even where the result would stay inside: "sites/test/../../x" would come
  // out as "x" in the base folder. Backslashes and percent escapes behind the base path count too.
  const outside = ['../x', `${folder}/../../x`, '..\\x', `${files.getBasePathInstant()}%2e%2e/x`]
  for (const path of outside) {
    await expect(files.writeFile(path, '')).rejects.toThrow('leaves the folder')
    await expect(files.removeDir(path)).rejects.toThrow('leaves the folder')
  }
  // Each of these is tidied to an empty path, which would mean the whole base folder. `moveFile`
  // checks its source first, so "elsewhere" is never touched.
  for (const path of ['', '/', './', files.getBasePathInstant()]) {
    await expect(files.removeDir(path)).rejects.toThrow('names the folder')
    await expect(files.moveFile(path, 'elsewhere')).rejects.toThrow('names the folder')
  }
  expect(await files.readFile(`${folder}/keep.txt`)).toBe('keep')
})

test('a missing item rejects with code 1', async () => {
  const { $qxFS: files } = qx
  const missing = `${folder}/none/x`
  // Functions instead of promises, so that each attempt starts only when it is awaited; a promise
  // that rejected earlier would be reported as unhandled.
  const attempts = [
    () => files.getFile(missing),
    () => files.getDir(missing),
    () => files.readFile(missing),
    () => files.removeFile(missing),
    () => files.removeDir(missing),
    () => files.getDirectoryContents(missing),
    () => files.copyFile(missing, `${folder}/copy`),
  ]
  for (const attempt of attempts) await expect(attempt()).rejects.toMatchObject({ code: 1 })
})

test('creating an existing item fails only with failIfExists', async () => {
  const { $qxFS: files } = qx
  await files.writeFile(`${folder}/a.txt`, 'text')
  await files.createFile(`${folder}/a.txt`)
  expect(await files.readFile(`${folder}/a.txt`)).toBe('text')
  await expect(files.createFile(`${folder}/a.txt`, true)).rejects.toBeDefined()
  // The folder exists already, since writing a.txt created it.
  await files.createDir(folder)
  await expect(files.createDir(folder, true)).rejects.toBeDefined()
  // A file in the folder's place is an error even without `failIfExists`.
  await expect(files.createDir(`${folder}/a.txt`)).rejects.toBeDefined()
})

test('moving and copying overwrite the target and create missing folders', async () => {
  const { $qxFS: files } = qx
  await files.writeFile(`${folder}/a.txt`, 'a')
  await files.writeFile(`${folder}/b.txt`, 'bbb')
  await files.copyFile(`${folder}/a.txt`, `${folder}/deep/er/c.txt`)
  // Copying a file onto itself returns early in `#transfer`, without calling the backend.
  await files.copyFile(`${folder}/a.txt`, `${folder}/a.txt`)
  const moved = await files.moveFile(`${folder}/b.txt`, `${folder}/a.txt`)
  expect(await (await moved.file()).text()).toBe('bbb')
  expect(await namesIn(folder)).toEqual(['a.txt', 'deep'])
  // The moved "bbb" has 3 bytes and deep/er/c.txt has 1, which makes 4.
  expect(await files.getDirectorySize(folder)).toBe(4)
})

test('replaces texts only where the pattern matches', async () => {
  const { $qxFS: files } = qx
  const path = `${folder}/addon.js`
  await files.writeFile(path, '$PATH$/a $PATH$/b')
  expect(await files.replaceInFile(path, /nothing/, 'x')).toBeUndefined()
  // As a plain replacement string, "$&" would insert the matched text; it has to arrive literally.
  await files.replaceInFile(path, /\$PATH\$/g, 'a$&b')
  expect(await files.readFile(path)).toBe('a$&b/a a$&b/b')
})

test('deletes the files of a folder that nothing uses any more', async () => {
  const { $qxFS: files } = qx
  const used = await files.writeFile(`${folder}/used.txt`, '')
  await files.writeFile(`${folder}/unused.txt`, '')
  // An entry without `fullPath` protects nothing, and must not make the call fail.
  await files.removeUnusedFiles(folder, [used, {}])
  expect(await namesIn(folder)).toEqual(['used.txt'])
  // A folder that cannot be listed counts as empty, so this resolves.
  await files.removeUnusedFiles(`${folder}/none`, [])
})

// With report.pdf and report(1).pdf taken, the next number is 2. "Report.PDF" only gets a
// lower-case extension, because this storage distinguishes case and the name is therefore free. A
// malformed escape as in "100%.txt" stays, and an unknown extension is kept with the default one
// added behind it.
test.each([
  ['report.pdf', undefined, 'report(2).pdf'],
  ['Report.PDF', undefined, 'Report.pdf'],
  ['my%20file.txt', undefined, 'my file.txt'],
  ['100%.txt', undefined, '100%.txt'],
  ['a:b#c.txt', undefined, 'a_b_c.txt'],
  ['photo', 'jpg', 'photo.jpg'],
  ['notes.unknown', 'txt', 'notes.unknown.txt'],
])('finds a free name for %s', async (name, extension, expected) => {
  const { $qxFS: files } = qx
  await files.createFile(`${folder}/report.pdf`)
  await files.createFile(`${folder}/report(1).pdf`)
  expect(await files.getUniqueNameInFolder(folder, name, extension)).toBe(expected)
})

// Listing the folder fails, so the fallback only cleans the name: "%20" becomes a space, "/"
// becomes "_", and the default extension "jpg" is not added.
test('a name for a folder that is not there yet is only cleaned', async () => {
  const name = await qx.$qxFS.getUniqueNameInFolder(`${folder}/none`, 'a%20b/c', 'jpg')
  expect(name).toBe('a b_c')
})

test('reports the free space', async () => {
  expect(await qx.$qxFS.calculateFreeSpace()).toBeGreaterThan(1_000_000)
})

test('empties the temporary folder at a start, but not under another window', async () => {
  await qx.$qxFS.writeFile('tmp/picked.txt', 'picked')
  // The application from `beforeEach` still holds the lock, so this second start must leave the
  // folder alone.
  await bootForTest().$qxApp.ready()
  expect(await qx.$qxFS.readFile('tmp/picked.txt')).toBe('picked')

  // Taking their lock away stands for closing the other windows.
  await navigator.locks.request(openWindowLock, { steal: true }, () => {})
  // The stolen lock is free again once the request above resolves, so this start counts as the
  // first window.
  await bootForTest().$qxApp.ready()
  await expect(qx.$qxFS.getDir('tmp')).rejects.toMatchObject({ code: 1 })
})

test('an application that starts while another window writes has its files', async () => {
  const { $qxFS: files, $qxEmulatorFile: emulation } = qx
  const names = Array.from({ length: 30 }, (_, id) => `${folder}/${id}.txt`)
  // Not awaited yet, so that the 30 loads below overlap the 30 writes.
  const writing = Promise.all(names.map((name) => files.writeFile(name, 'text')))
  await Promise.all(names.map(() => emulation.load()))
  await writing
  expect(await namesIn(folder)).toHaveLength(names.length)
})
