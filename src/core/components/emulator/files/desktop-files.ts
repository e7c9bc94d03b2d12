/*
 * Turns file operations into named requests to the desktop host, which works on the disk. Entries
 * come back with full paths and leave as items whose paths are relative to `basePath`. Requests
 * other than the one for free space go through `#call`, whose failures pass through `fail`, so
 * that a missing file gives the same `FileError` as in the browser's sandbox.
 */
import type { FileArea, FileContent, StoredItem } from '@/core/files/area'
import type { FileMetadata } from '@/core/files/entries'
import type { Host } from '@/core/host'
import type { HostEntry, HostError, HostFacts } from '../../../../../desktop/host-api.ts'
import { desktopFiles, encodePath, pathOfAddress } from '@/core/files/addresses'
import { FileError, wrongKind } from '@/core/files/errors'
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
    // Linux tells `a.txt` from `A.TXT`; every other platform is taken to treat them as one name.
    this.ignoresCase = platform !== 'linux'
  }

  fullPathOf(path: string): string {
    return this.basePath + path
  }

  addressOf(path: string): string {
    return desktopFiles + encodePath(path)
  }

  /**
   * Accepts a full path as well as an address from `addressOf`. With the base `/docs/app/`,
   * `/docs/app/a/b.txt` gives `a/b.txt`; a location that does not start with the base is left to
   * `pathOfAddress`.
   */
  pathOf(location: string): string | undefined {
    if (location.startsWith(this.basePath)) return location.slice(this.basePath.length)
    return pathOfAddress(location, desktopFiles)
  }

  async find(path: string): Promise<StoredItem> {
    return this.#toItem(await this.#call('stat', path))
  }

  async metadata(path: string): Promise<FileMetadata> {
    const { size, modified } = await this.#call('stat', path)
    return { size, modificationTime: new Date(modified) }
  }

  async list(path: string): Promise<StoredItem[]> {
    return (await this.#call('list', path)).map((entry) => this.#toItem(entry))
  }

  async createFolder(path: string, failIfExists = false): Promise<void> {
    const { kind } = await this.#call('createFolder', { path, failIfExists })
    // Without `failIfExists` the request can succeed for something that is there already, so the
    // kind in the answer has to show that it is not a file.
    if (kind !== 'folder') throw wrongKind(path, 'folder')
  }

  async createFile(path: string, failIfExists = false): Promise<void> {
    const { kind } = await this.#call('createFile', { path, failIfExists })
    if (kind !== 'file') throw wrongKind(path, 'file')
  }

  async read(path: string): Promise<File> {
    const { name, body, modified } = await this.#call('readFile', { path })
    return makeFile(name, body, modified)
  }

  async write(path: string, data: FileContent): Promise<void> {
    await this.#call('writeFile', { path }, { body: data })
  }

  async copy(from: string, to: string): Promise<void> {
    await this.#call('copy', { from, to })
  }

  async move(from: string, to: string): Promise<void> {
    await this.#call('move', { from, to })
  }

  remove(path: string): Promise<void> {
    return this.#call('remove', path)
  }

  removeTree(path: string): Promise<void> {
    return this.#call('removeTree', path)
  }

  freeSpace(): Promise<number> {
    return this.host.call('freeSpace')
  }

  /**
   * A field instead of a method, so that it can take over the type of `Host['call']`, where the
   * name of a request decides its arguments and its result.
   */
  readonly #call: Host['call'] = (...request) => this.host.call(...request).catch(fail)

  #toItem({ path, kind, size }: HostEntry): StoredItem {
    const isDirectory = kind === 'folder'
    // With the base `/docs/app/`, the folder `/docs/app/sites/` becomes `sites`: the base is cut
    // off by length, then one trailing slash. The base folder itself becomes the empty path.
    return { path: path.slice(this.basePath.length).replace(/\/$/, ''), isDirectory, size }
  }
}

/** The errno codes for a missing file. */
const missing = ['ENOENT', 'ENOTDIR']

/** Turns the error for a missing file into the one that callers expect; other errors stay as they are. */
function fail(error: HostError): never {
  // ENOTDIR counts as missing too: it comes up when a path leads through a file, as in `a.txt/b`.
  const isMissing = missing.includes(error.code)
  throw isMissing ? new FileError(FileError.NOT_FOUND_ERR, error.message) : error
}
