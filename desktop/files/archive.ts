import { closeSync, constants, mkdirSync, openSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { unzip, type UnzipFileInfo } from 'fflate'
import type { Call } from '../server/calls.ts'
import { decodeZipName } from '../../src/core/util/zip-names.ts'
import { Failure } from '../failure.ts'
import type { Folder } from './folder.ts'

/** Uncompressed bytes held in memory at a time. */
const batchSize = 32 << 20

/** Milliseconds of writing after which other requests get their turn. */
const timeSlice = 30

/** The most progress reports for one archive: each costs a socket write and wakes the page. */
const maxReports = 20

/** Extracts a ZIP archive into a folder. A failure can leave it half filled. */
export async function extract(
  input: { archive: string; folder: string },
  folder: Folder,
  call: Call,
): Promise<void> {
  const archive = await readFile(await folder.locate(input.archive))
  const entries: UnzipFileInfo[] = []
  await inflate(archive, (entry) => {
    entries.push(entry)
    return false
  })
  if (entries.some(({ name }) => leavesFolder(name))) {
    throw new Failure({ code: 'EACCES', message: 'The archive reaches out of its folder.' })
  }
  // Guards against ZIP bombs: half a megabyte can hold half a gigabyte.
  const size = entries.reduce((sum, entry) => sum + unpackedSize(entry), 0)
  if (size > (await folder.freeSpace())) {
    throw new Failure({ code: 'ENOSPC', message: 'The archive is larger than the free space.' })
  }

  const folders = await makeFolders(folder, input.folder, entries)
  const total = entries.length
  const reportStep = Math.ceil(total / maxReports)
  let loaded = 0
  let sliceStart = performance.now()
  for (const batch of batches(entries)) {
    let index = 0
    const contents = await inflate(archive, () => batch.has(index++))
    for (const [name, bytes] of Object.entries(contents)) {
      call.signal.throwIfAborted()
      const [parent, file] = splitName(name)
      if (file) writeBytes(join(folders.get(parent)!, file), bytes)
      if (++loaded % reportStep === 0 || loaded === total) call.report({ loaded, total })
      if (performance.now() - sliceStart < timeSlice) continue
      await setImmediate()
      sliceStart = performance.now()
    }
  }
}

/** An entry's folder with its final slash, and its file name, which is empty for a folder. */
function splitName(name: string): [parent: string, file: string] {
  const path = decodeZipName(name).replaceAll('\\', '/')
  const end = path.lastIndexOf('/') + 1
  return [path.slice(0, end), path.slice(end)]
}

/** Makes all entries' folders, and resolves to their real paths. In parallel, as each takes several calls. */
async function makeFolders(root: Folder, target: string, entries: UnzipFileInfo[]) {
  const parents = [...new Set(entries.map(({ name }) => splitName(name)[0]))]
  const paths = await Promise.all(parents.map((parent) => root.locate(posix.join(target, parent))))
  for (const path of paths) mkdirSync(path, { recursive: true })
  return new Map(parents.map((parent, index) => [parent, paths[index]]))
}

/** Synchronous: for small files the thread pool costs many times the write. Follows no symlink. */
function writeBytes(path: string, bytes: Uint8Array) {
  const { O_WRONLY, O_CREAT, O_TRUNC, O_NOFOLLOW = 0 } = constants
  const file = openSync(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW)
  try {
    writeFileSync(file, bytes)
  } finally {
    closeSync(file)
  }
}

function leavesFolder(name: string): boolean {
  return /^[\\/]|^[a-z]:/i.test(name) || name.split(/[\\/]/).includes('..')
}

/** The most bytes that fflate makes of an entry: the declared size, or the stored one if uncompressed. */
function unpackedSize({ size, originalSize }: UnzipFileInfo): number {
  return Math.max(size, originalSize)
}

/** Sets of entry indexes, each small enough to be inflated in memory. */
function* batches(entries: UnzipFileInfo[]): Generator<Set<number>> {
  let batch = new Set<number>()
  let size = 0
  for (const [index, entry] of entries.entries()) {
    batch.add(index)
    size += unpackedSize(entry)
    if (size < batchSize) continue
    yield batch
    batch = new Set()
    size = 0
  }
  if (batch.size) yield batch
}

function inflate(archive: Uint8Array, filter: (entry: UnzipFileInfo) => boolean) {
  return new Promise<Record<string, Uint8Array>>((resolve, reject) => {
    unzip(archive, { filter }, (error, contents) => (error ? reject(error) : resolve(contents)))
  })
}
