import { readFile } from 'node:fs/promises'
import { posix } from 'node:path'
import { unzip, type UnzipFileInfo } from 'fflate'
import type { Call } from '../server/calls.ts'
import { Failure } from '../failure.ts'
import type { Files } from './files.ts'
import type { Folder } from './folder.ts'

/** Uncompressed bytes held in memory at a time. */
const batchSize = 32 << 20

/** The number of concurrent file writes. */
const writers = 16

/** Extracts a ZIP archive into a folder. */
export async function extract(
  input: { archive: string; folder: string },
  { folder, files }: { folder: Folder; files: Files },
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

  let loaded = 0
  const write = async ([name, bytes]: [string, Uint8Array]) => {
    call.signal.throwIfAborted()
    const path = posix.join(input.folder, name.replaceAll('\\', '/'))
    await (path.endsWith('/')
      ? files.createFolder({ path })
      : files.writeFile({ path }, toBytes(bytes), { flush: false }))
    call.report({ loaded: ++loaded, total: entries.length })
  }
  for (const batch of batches(entries)) {
    let index = 0
    const contents = await inflate(archive, () => batch.has(index++))
    await forAll(Object.entries(contents), write)
  }
}

/** A pool of workers over one shared generator; the first failure closes it and stops the others. */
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

/** Sets of entry indexes, each small enough to be inflated in memory. */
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

function inflate(archive: Uint8Array, filter: (entry: UnzipFileInfo) => boolean) {
  return new Promise<Record<string, Uint8Array>>((resolve, reject) => {
    unzip(archive, { filter }, (error, contents) => (error ? reject(error) : resolve(contents)))
  })
}

async function* toBytes(bytes: Uint8Array) {
  yield bytes
}
