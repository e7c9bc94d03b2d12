/*
 * Tries the choice of folders in a temporary home, with real renames and symlinks. Each test is
 * one sequence: a call may move data or note a folder that the next call starts from, so the steps
 * cannot be reordered.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { useHomeFolder } from '../testing/program.ts'
import { temporaryFolder } from '../testing/temporary-folder.ts'
import { dataFolder, findProfileFolder, openFilesFolder } from './places.ts'

const appId = 'org.example.app'
let home: string

beforeEach(async () => {
  home = (await temporaryFolder()).slice(0, -1)
  onTestFinished(useHomeFolder(home))
  // The folder in use is noted in here. Without it the note could not be written, and the next
  // call would have forgotten the choice.
  mkdirSync(dataFolder(appId), { recursive: true })
})

const open = () => openFilesFolder(appId)

/** Names the user's documents folder, as the desktop does when its language changes. */
function nameDocuments(name: string) {
  mkdirSync(`${home}/.config`, { recursive: true })
  writeFileSync(`${home}/.config/user-dirs.dirs`, `XDG_DOCUMENTS_DIR="$HOME/${name}"\n`)
}

test.skipIf(process.platform !== 'linux')(
  'the files stay where they are when the desktop names another documents folder',
  async () => {
    const folder = `${home}/Documents/${appId}/`
    expect(await open()).toBe(folder)
    mkdirSync(`${folder}sites/1`, { recursive: true })
    mkdirSync(`${home}/Dokumente`)
    nameDocuments('Dokumente')
    // The new documents folder exists but has none for the application, so the noted one wins.
    expect(await open()).toBe(folder)
    rmSync(`${home}/Dokumente`, { recursive: true })
    // Both names now lead to the same files. Copying them onto themselves fails, which must keep
    // the old path and delete nothing.
    symlinkSync(`${home}/Documents`, `${home}/Dokumente`)
    expect(await open()).toBe(folder)
    expect(existsSync(`${folder}sites/1`)).toBe(true)

    rmSync(`${home}/Dokumente`)
    // The noted path is gone, but the same files are found below the documents folder's present
    // name.
    renameSync(`${home}/Documents`, `${home}/Dokumente`)
    expect(await open()).toBe(`${home}/Dokumente/${appId}/`)
    mkdirSync(`${home}/Documentos`)
    nameDocuments('Documentos')
    expect(await open()).toBe(`${home}/Dokumente/${appId}/`)
  },
)

test.skipIf(process.platform === 'win32')(
  'what is stored while the disk of the files is away is there when it is back',
  async () => {
    const folder = await open()
    const disk = `${home}/disk`
    renameSync(folder, disk)
    symlinkSync(disk, folder.slice(0, -1))
    expect(await open()).toBe(folder)

    // The symlink now points nowhere. It counts as missing, yet no folder can be made in its
    // place, so the one below the home folder is used.
    renameSync(disk, `${home}/away`)
    const other = await open()
    expect(other).toBe(`${home}/${appId}/`)
    mkdirSync(`${other}sites/1`, { recursive: true })
    writeFileSync(`${other}sites/1/essay.txt`, 'My essay')

    renameSync(`${home}/away`, disk)
    // The usual folder exists again and differs from the noted one, so the essay is moved over.
    expect(await open()).toBe(folder)
    expect(readFileSync(`${folder}sites/1/essay.txt`, 'utf8')).toBe('My essay')
  },
)

test.skipIf(process.platform !== 'linux')(
  'the profile with the accounts goes where the browser that is found can use it',
  async () => {
    const find = (command: string) => {
      // A small script stands in for the browser, because a mention of `/snap/bin/` in it is what
      // marks a snap.
      writeFileSync(`${home}/browser`, `#!/bin/sh\nexec ${command} "$@"\n`)
      return findProfileFolder(appId, `${home}/browser`)
    }
    const ordinary = await find('/opt/chrome')
    const confined = `${home}/snap/chromium/common/${appId}`
    mkdirSync(`${ordinary}/Default/IndexedDB/accounts`, { recursive: true })
    // A browser that failed to start leaves a profile without data.
    mkdirSync(`${confined}/Default`, { recursive: true })
    // The first round moves the profile into the snap's folder, the second moves it back.
    for (const [command, folder] of [
      ['/snap/bin/chromium', confined],
      ['/opt/chrome', ordinary],
    ]) {
      expect(await find(command)).toBe(folder)
      expect(existsSync(`${folder}/Default/IndexedDB/accounts`)).toBe(true)
    }
  },
)
