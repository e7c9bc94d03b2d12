/*
 * Runs `extract` on small archives that are built in memory and written to a temporary folder. The
 * helper hands back the folder, the progress spy and the pending extraction, so that each test can
 * look at both the outcome and what is left on the disk.
 */
import { existsSync, readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { strToU8, zipSync, type Zippable } from 'fflate'
import { expect, test, vi } from 'vitest'
import { extract } from './archive.ts'
import type { Call } from '../server/calls.ts'
import { Folder } from './folder.ts'
import { temporaryFolder } from '../testing/temporary-folder.ts'

async function inflate(archive: Uint8Array) {
  const root = await temporaryFolder()
  writeFileSync(`${root}package.zip`, archive)
  const folder = new Folder(root)
  const report = vi.fn()
  const call = { signal: new AbortController().signal, report } as unknown as Call
  const input = { archive: 'package.zip', folder: `${root}out` }
  // Not awaited, and returned inside an object: a bare promise would be adopted by this async
  // function, and tests could not get `root` when it rejects.
  const done = extract(input, folder, call)
  return { root, report, done }
}

test('takes out folders and files and counts them', async () => {
  const entries: Zippable = {
    'a/': strToU8(''),
    'a/b.txt': strToU8('first'),
    // Some programs write the separators of their own system.
    'a\\über\\c.txt': strToU8('second'),
  }
  const { root, report, done } = await inflate(zipSync(entries))
  await done
  expect(readFileSync(`${root}out/a/b.txt`, 'utf8')).toBe('first')
  expect(readFileSync(`${root}out/a/über/c.txt`, 'utf8')).toBe('second')
  // With three entries the report step is ceil(3 / 20) = 1, so each entry is reported, the folder
  // included.
  expect(report.mock.calls.flat()).toEqual([1, 2, 3].map((loaded) => ({ loaded, total: 3 })))
})

test.each(['../x.txt', 'a/../../x.txt', '..\\x.txt', '/x.txt', '\\x.txt', 'C:\\x.txt'])(
  'writes nothing when an entry leaves the folder: %s',
  async (name) => {
    // The harmless entry comes first, so it would be on the disk if names were checked only while
    // writing.
    const archive = zipSync({ 'good.txt': strToU8('good'), [name]: strToU8('bad') })
    const { root, done } = await inflate(archive)
    await expect(done).rejects.toMatchObject({ record: { code: 'EACCES' } })
    expect(readdirSync(root)).toEqual(['package.zip'])
  },
)

/** An uncompressed file of 1000 bytes that claims to be empty. */
function archiveWithFalseSize() {
  const archive = Buffer.from(zipSync({ 'a.txt': new Uint8Array(1000) }, { level: 0 }))
  // The uncompressed size stands 24 bytes into the entry's central directory header. The stored
  // size stays 1000, and the larger of the two counts.
  archive.writeUInt32LE(0, archive.indexOf('PK\x01\x02') + 24)
  return archive
}

test.each([
  ['compressed', zipSync({ 'a.txt': new Uint8Array(1000) })],
  ['stored under a false size', archiveWithFalseSize()],
])('writes nothing when files would fill the disk: %s', async (_, archive) => {
  // One byte less than the 1000 that either archive needs.
  vi.spyOn(Folder.prototype, 'freeSpace').mockResolvedValueOnce(999)
  const { root, done } = await inflate(archive)
  await expect(done).rejects.toMatchObject({ record: { code: 'ENOSPC' } })
  expect(readdirSync(root)).toEqual(['package.zip'])
})

test('fails for what is no archive', async () => {
  const { root, done } = await inflate(strToU8('no archive at all, just some text'))
  await expect(done).rejects.toThrow()
  expect(existsSync(`${root}out`)).toBe(false)
})
