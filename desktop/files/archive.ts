import { readFile } from 'node:fs/promises'
import { posix } from 'node:path'
import { unzip, type UnzipFileInfo } from 'fflate'
import type { Call } from '../server/calls.ts'
import { Failure } from '../failure.ts'
import type { Files } from './files.ts'
import type { Folder } from './folder.ts'

/** Bytes that are unpacked at a time. */
const batchSize = 32 << 20

/** Files that are written at the same time. */
const writers = 16

/** Takes the entries of a ZIP archive out into a folder. */
export async function extract(
  input: { archive: string; folder: string },
  { folder, files }: { folder: Folder; files: Files },
  call: Call,
): Promise<void> {
  const archive = await readFile(await folder.locate(input.archive))
  const entries: UnzipFileInfo[] = []
  await unpack(archive, (entry) => {
    entries.push(entry)
    return false
  })
  if (entries.some(({ name }) => leavesFolder(name))) {
    throw new Failure({ code: 'EACCES', message: 'The archive reaches out of its folder.' })
  }

  let loaded = 0
  const write = async ([name, bytes]: [string, Uint8Array]) => {
    call.signal.throwIfAborted()
    const path = posix.join(input.folder, name.replaceAll('\\', '/'))
    await (path.endsWith('/')
      ? files.createFolder({ path })
      : files.writeFile({ path }, toBytes(bytes)))
    call.report({ loaded: ++loaded, total: entries.length })
  }
  for (const batch of batches(entries)) {
    let index = 0
    const contents = await unpack(archive, () => batch.has(index++))
    await forAll(Object.entries(contents), write)
  }
}

/** Some at a time, which take turns; the first failure keeps the others from going on. */
async function forAll<T>(items: T[], work: (item: T) => Promise<void>): Promise<void> {
  const rest = (function* () {
    yield* items
  })()
  const take = async () => {
    for (const item of rest) await work(item)
  }
  await Promise.all(Array.from({ length: writers }, take))
}

function leavesFolder(name: string): boolean {
  return /^[\\/]|^[a-z]:/i.test(name) || name.split(/[\\/]/).includes('..')
}

/** Sets of positions in the archive, each small enough to be held unpacked. */
function* batches(entries: UnzipFileInfo[]): Generator<Set<number>> {
  let batch = new Set<number>()
  let size = 0
  for (const [index, entry] of entries.entries()) {
    batch.add(index)
    size += entry.originalSize
    if (size < batchSize) continue
    yield batch
    batch = new Set()
    size = 0
  }
  if (batch.size) yield batch
}

function unpack(archive: Uint8Array, filter: (entry: UnzipFileInfo) => boolean) {
  return new Promise<Record<string, Uint8Array>>((resolve, reject) => {
    unzip(archive, { filter }, (error, contents) => (error ? reject(error) : resolve(contents)))
  })
}

async function* toBytes(bytes: Uint8Array) {
  yield bytes
}
