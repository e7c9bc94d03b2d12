/*
 * Checks unpacking through the public file service, with small archives built in memory. Each test
 * begins with an empty archive folder, and `store` writes an archive whose entries contain their
 * own names, so that a file read back shows which entry it came from. The failure tests count what
 * is in the folder afterwards: one item means that only the archive is there.
 */
import { strToU8, zipSync } from 'fflate'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'

const archive = 'sites/archives/package.zip'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxApp.ready()
  // On the first run there is no such folder, and that failure does not matter.
  await qx.$qxFS.removeDir('sites/archives').catch(() => {})
})

async function store(names: string[]) {
  const entries = Object.fromEntries(names.map((name) => [name, strToU8(name)]))
  await qx.$qxFS.writeFile(archive, new Uint8Array(zipSync(entries)))
}

test('takes an archive out beside it and counts the entries', async () => {
  await store(['a/', 'a/Übung 1.txt', 'b\\c.txt', 'd.txt'])
  const progress = vi.fn()
  await qx.$qxFS.unzipFile(archive).onProgress(progress)
  expect(await qx.$qxFS.readFile('sites/archives/package/a/Übung 1.txt')).toBe('a/Übung 1.txt')
  expect(await qx.$qxFS.readFile('sites/archives/package/b/c.txt')).toBe('b\\c.txt')
  // Four entries give four reports: the folder `a/` counts like a file.
  expect(progress.mock.calls.map(([{ loaded }]) => loaded)).toEqual([1, 2, 3, 4])
  expect(progress).toHaveBeenLastCalledWith({ loaded: 4, total: 4 })
})

test.each(['../x.txt', 'a/../../x.txt', '..\\x.txt', '/x.txt'])(
  'an archive that holds %s writes nothing',
  async (name) => {
    // The harmless entry comes first, so a check made entry by entry during writing would leave
    // `fine.txt` behind.
    await store(['fine.txt', name])
    await expect(qx.$qxFS.unzipFile(archive, 'sites/archives/out')).rejects.toThrow()
    expect(await qx.$qxFS.getDirectoryContents('sites/archives')).toHaveLength(1)
  },
)

test.each([10, 0])('ten bytes, declared as %i, do not go into nine', async (declaredSize) => {
  const zip = new Uint8Array(zipSync({ a: new Uint8Array(10) }, { level: 0 }))
  // The closing record of a ZIP without a comment is 22 bytes long and holds the start of the
  // directory at its byte 16, hence 6 from the end.
  const directory = new DataView(zip.buffer).getUint32(zip.length - 6, true)
  // Overwrites the low byte of the unpacked size in the directory. The entry is stored
  // uncompressed, so its packed size stays 10: declared as 0, it still counts as 10, which is more
  // than 9.
  zip[directory + 24] = declaredSize
  await qx.$qxFS.writeFile(archive, zip)
  vi.spyOn(qx.$qxFS, 'calculateFreeSpace').mockResolvedValue(9)
  await expect(qx.$qxFS.unzipFile(archive)).rejects.toThrow('free space')
  expect(await qx.$qxFS.getDirectoryContents('sites/archives')).toHaveLength(1)
})

test('what is no archive fails', async () => {
  await qx.$qxFS.writeFile(archive, 'text')
  await expect(qx.$qxFS.unzipFile(archive)).rejects.toBeDefined()
})
