/*
 * Tests `Files` together with a real `Folder` on a real disk. Each test gets its own home with the
 * application's folder, a private folder beside it and a link from one to the other. The tests
 * then check both what a call answers and what the disk holds afterwards, inside and outside the
 * application's folder.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Files } from './files.ts'
import { Folder } from './folder.ts'
import { temporaryFolder } from '../testing/temporary-folder.ts'

/** The application's folder beside files of the user that are none of its business. */
async function setUp() {
  const home = await temporaryFolder()
  const root = `${home}app/`
  mkdirSync(`${root}course`, { recursive: true })
  writeFileSync(`${root}course/notes.txt`, 'notes')
  mkdirSync(`${home}private`)
  writeFileSync(`${home}private/letter.txt`, 'dear')
  // Only Windows looks at the type; a junction needs no special rights there.
  symlinkSync(`${home}private`, `${root}way-out`, 'junction')
  return { home, root, files: new Files(new Folder(root)) }
}

async function* content(...parts: string[]) {
  for (const part of parts) yield Buffer.from(part)
}

test.each([
  ['steps up', '../private/letter.txt'],
  ['steps up from below', 'course/../../private/letter.txt'],
  ['a full path elsewhere', '/etc/hostname'],
  ['a folder whose name begins alike', '../app2/x'],
  ['a link', 'way-out/letter.txt'],
  ['a new file behind a link', 'way-out/new/file.txt'],
])('stays inside its folder: %s', async (_, path) => {
  const { files, home } = await setUp()
  const refused = { record: { code: 'EACCES' } }
  await expect(files.stat(path)).rejects.toMatchObject(refused)
  await expect(files.writeFile({ path }, content('mine'))).rejects.toMatchObject(refused)
  // The source is a valid file, so the refusal can only come from the target.
  await expect(files.move({ from: 'course/notes.txt', to: path })).rejects.toMatchObject(refused)
  await expect(files.removeTree(path)).rejects.toMatchObject(refused)
  // The refused calls must not have had an effect before they failed: the letter is still there,
  // and nothing was added.
  expect(readdirSync(`${home}private`)).toEqual(['letter.txt'])
})

test('a link that leads nowhere is no way to make a file elsewhere', async () => {
  const { files, home, root } = await setUp()
  // The link's target doesn't exist, so `realpath` reports ENOENT just as for a new file. Only the
  // `lstat` that follows tells the two apart.
  symlinkSync(`${home}planted.txt`, `${root}innocent.txt`)
  await expect(files.writeFile({ path: 'innocent.txt' }, content('x'))).rejects.toThrow()
  expect(existsSync(`${home}planted.txt`)).toBe(false)
})

test('a folder that another call makes at the same moment is no broken link', async () => {
  const { root } = await setUp()
  const located = new Folder(root).locate('new')
  // Blocks this thread. `locate` has asked the disk by then, but gets the answer only after the mkdir.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50)
  mkdirSync(`${root}new`)
  // `realpath` has failed with ENOENT, but `lstat` then finds a real folder, so the path counts as
  // a missing one and its name is joined to the resolved parent.
  await expect(located).resolves.toMatch(/new$/)
})

test('deleting a tree takes links away and leaves what they lead to', async () => {
  const { files, home, root } = await setUp()
  symlinkSync(`${home}private`, `${root}course/link`, 'junction')
  await files.removeTree('course')
  // Here the path itself is the link. `locateItem` resolves only the parent, so the link is
  // removed and not refused as a way out.
  await files.removeTree('way-out')
  expect(readdirSync(root)).toEqual([])
  expect(readdirSync(`${home}private`)).toEqual(['letter.txt'])
  // An empty path means the root, which `locateItem` refuses.
  await expect(files.removeTree('')).rejects.toThrow()
})

test('names files by their full path, with or without it', async () => {
  const { files, root } = await setUp()
  const entry = await files.stat('course/notes.txt')
  expect(entry).toMatchObject({ path: `${root}course/notes.txt`, kind: 'file', size: 5 })
  // A full path inside the root resolves to itself, so the page can pass back what it was given.
  expect(await files.stat(entry.path)).toEqual(entry)
  // The array must match in length too, so this also shows that `way-out` is left out of the list.
  expect(await files.list('')).toMatchObject([
    { name: 'course', path: `${root}course/`, kind: 'folder' },
  ])
})

test('a write that fails leaves the old content', async () => {
  const { files, root } = await setUp()
  // Fails after the first chunk, when the temporary file already has content.
  async function* broken() {
    yield Buffer.from('half')
    throw new Error('The connection broke.')
  }
  await expect(files.writeFile({ path: 'course/notes.txt' }, broken())).rejects.toThrow('broke')
  expect(readFileSync(`${root}course/notes.txt`, 'utf8')).toBe('notes')
  // The folder for unfinished files stays, but the failed write has removed its file from it.
  expect(readdirSync(`${root}.partial`)).toEqual([])

  await files.writeFile({ path: 'course/notes.txt' }, content('new ', 'text'))
  expect(readFileSync(`${root}course/notes.txt`, 'utf8')).toBe('new text')
})

test('makes missing folders, and fails for an existing item only when asked to', async () => {
  const { files } = await setUp()
  const file = { path: 'a/b/c.txt' }
  await files.createFile(file)
  await files.writeFile(file, content('full'))
  // The size of 4 is that of "full": creating a file that exists returns its entry and doesn't
  // empty it.
  expect(await files.createFile(file)).toMatchObject({ size: 4 })
  expect(await files.createFolder({ path: 'a/b' })).toMatchObject({ kind: 'folder' })

  const exists = { code: 'EEXIST' }
  const strict = { ...file, failIfExists: true }
  await expect(files.createFile(strict)).rejects.toMatchObject(exists)
  await expect(files.writeFile(strict, content('x'))).rejects.toMatchObject(exists)
  await expect(files.createFolder({ path: 'a', failIfExists: true })).rejects.toMatchObject(exists)
})

test('copies and moves files and folders', async () => {
  const { files, root } = await setUp()
  // A folder is copied by `fs.cp`, while the single file below goes through `writeFile`. None of
  // the target folders exist yet.
  await files.copy({ from: 'course', to: 'backup/course' })
  await files.copy({ from: 'course/notes.txt', to: 'backup/notes.txt' })
  await files.move({ from: 'course', to: 'moved/here' })
  expect(readdirSync(`${root}backup/course`)).toEqual(['notes.txt'])
  expect(readdirSync(`${root}moved/here`)).toEqual(['notes.txt'])
  expect(existsSync(`${root}course`)).toBe(false)
})

test('a written or copied file is flushed before it gets its name', async () => {
  const { files, root } = await setUp()
  // Opened only to reach the prototype that file handles share, where `sync` can be replaced for
  // the handles that `Files` opens.
  const handle = await open(`${root}course/notes.txt`)
  const existedAtFlush: boolean[] = []
  let target = 'essay.txt'
  const sync = vi.spyOn(Object.getPrototypeOf(handle), 'sync').mockImplementation(async () => {
    // Looks up `target` at the time of the flush, so the test can change it between the two calls.
    existedAtFlush.push(existsSync(root + target))
  })
  onTestFinished(() => sync.mockRestore())
  await handle.close()
  await files.writeFile({ path: target }, content('My essay'))
  target = 'copy.txt'
  await files.copy({ from: 'essay.txt', to: target })
  // One flush for each call, and both before the rename made the file visible under its name.
  expect(existedAtFlush).toEqual([false, false])
})
