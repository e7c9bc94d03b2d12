/*
 * Carries out file operations by sending them to the desktop host and translating the answers.
 * Callers use paths relative to `basePath`, and these go to the host as they are; the entries it
 * returns have full paths, which `#toItem` shortens again. Calls on files and folders pass through
 * `even`, so that a missing file is reported as a `FileError`. The object keeps no state besides
 * the host and two values fixed at construction.
 */
import type { FileArea, FileContent, StoredItem } from '@/core/files/area'
import type { FileMetadata } from '@/core/files/entries'
import type { Host } from '@/core/host'
import type { HostEntry, HostError, HostFacts } from '../../../../desktop/host-api.ts'
import { desktopFiles, encodePath, pathOfAddress } from '@/core/files/addresses'
import { FileError } from '@/core/files/errors'
import { makeFile } from '@/core/files/reading'

/** The application's files in the desktop program: a folder among the user's documents. */
export class DesktopFiles implements FileArea {
  readonly basePath: string
  readonly ignoresCase: boolean

  constructor(
    private readonly host: Host,
    { folder, platform }: HostFacts,
  ) {
    this.basePath = folder
    // Names that differ only in case count as the same on each platform except Linux.
    this.ignoresCase = platform !== 'linux'
  }

  fullPathOf(path: string): string {
    // No separator is added, so `basePath` has to end with one: `/docs/app/` and `a/b.txt` give
    // `/docs/app/a/b.txt`.
    return this.basePath + path
  }

  addressOf(path: string): string {
    return desktopFiles + encodePath(path)
  }

  /**
   * Takes a full path or an address. The base path itself gives an empty string, which is the root
   * and differs from `undefined`.
   */
  pathOf(location: string): string | undefined {
    if (location.startsWith(this.basePath)) return location.slice(this.basePath.length)
    return pathOfAddress(location, desktopFiles)
  }

  async find(path: string): Promise<StoredItem> {
    return this.#toItem(await even(this.host.call('stat', path)))
  }

  async metadata(path: string): Promise<FileMetadata> {
    const { size, modified } = await even(this.host.call('stat', path))
    return { size, modificationTime: new Date(modified) }
  }

  async list(path: string): Promise<StoredItem[]> {
    return (await even(this.host.call('list', path))).map((entry) => this.#toItem(entry))
  }

  async createFolder(path: string, failIfExists = false): Promise<void> {
    const { kind } = await even(this.host.call('createFolder', { path, failIfExists }))
    // The host may answer with something that was already there. A file in the folder's place must
    // not pass for success.
    if (kind !== 'folder') throw wrongKind(path)
  }

  async createFile(path: string, failIfExists = false): Promise<void> {
    const { kind } = await even(this.host.call('createFile', { path, failIfExists }))
    if (kind !== 'file') throw wrongKind(path)
  }

  async read(path: string): Promise<File> {
    const { name, body, modified } = await even(this.host.call('readFile', { path }))
    return makeFile(name, body, modified)
  }

  async write(path: string, data: FileContent): Promise<void> {
    // The content travels apart from the arguments, as the body of the call.
    await even(this.host.call('writeFile', { path }, { body: data }))
  }

  async copy(from: string, to: string): Promise<void> {
    await even(this.host.call('copy', { from, to }))
  }

  async move(from: string, to: string): Promise<void> {
    await even(this.host.call('move', { from, to }))
  }

  remove(path: string): Promise<void> {
    return even(this.host.call('remove', path))
  }

  removeTree(path: string): Promise<void> {
    return even(this.host.call('removeTree', path))
  }

  /**
   * Does not go through `even`: no path is involved that could be missing, and failures arrive as
   * the host reports them.
   */
  freeSpace(): Promise<number> {
    return this.host.call('freeSpace')
  }

  /**
   * Makes the host's full path relative and drops a trailing slash: with the base `/docs/app/`,
   * `/docs/app/pics/` becomes `pics`.
   */
  #toItem({ path, kind, size }: HostEntry): StoredItem {
    const isDirectory = kind === 'folder'
    return { path: path.slice(this.basePath.length).replace(/\/$/, ''), isDirectory, size }
  }
}

/** The system's own names for a file that is not there. */
const missing = ['ENOENT', 'ENOTDIR']

/** Has the failures that callers tell apart look as they do in a browser. */
async function even<T>(answer: Promise<T>): Promise<T> {
  try {
    // The `await` is needed: if the promise were returned directly, its rejection would bypass the
    // `catch` below.
    return await answer
  } catch (error) {
    const { code, message } = error as HostError
    // `ENOENT` and `ENOTDIR` both become "not found" and keep the message; other errors are passed
    // on unchanged.
    throw missing.includes(code) ? new FileError(FileError.NOT_FOUND_ERR, message) : error
  }
}

function wrongKind(path: string): FileError {
  return new FileError(FileError.TYPE_MISMATCH_ERR, `${path} is of the other kind.`)
}
