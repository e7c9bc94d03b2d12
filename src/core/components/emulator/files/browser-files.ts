/*
 * Implements the file operations on the browser's callback-based file system, wrapped in promises.
 * Existing entries are mostly looked up by address, while files and folders to be created are
 * reached from the root by relative path. Where a parent folder is missing, `#withParentFolder`
 * creates it and tries again. Writing combines several of these operations: it fills a file in the
 * partial folder and then moves it to its destination. `cleanUp` removes what interrupted writes
 * have left there.
 */
import { ignore } from '@/kernel/log'
import type { FileArea, FileContent, StoredItem } from '@/core/files/area'
import type { FileMetadata } from '@/core/files/entries'
import { encodePath, pathOfAddress } from '@/core/files/addresses'
import { FileError } from '@/core/files/errors'
import { concatenatePaths, getFileAndDirectoryFromPath } from '@/core/files/paths'
import { makeFile } from '@/core/files/reading'
import { deviceTime } from '@/core/util/times'
import {
  promisify,
  freeSpace,
  resolveAddress,
  type SandboxFile,
  type SandboxFolder,
  type SandboxWriter,
} from './sandbox'

/** Temporary files, moved into place when complete. */
const partialFolder = '.partial'

/**
 * In milliseconds, like the times it is compared with.
 */
const oneDay = 24 * 60 * 60 * 1000

/** The application's files in a plain browser, below the root of its sandboxed file system. */
export class BrowserFiles implements FileArea {
  readonly basePath: string
  readonly ignoresCase = false

  constructor(private readonly root: SandboxFolder) {
    // Makes the address end in exactly one slash whether or not the root's had one, since
    // `addressOf` appends paths directly.
    this.basePath = root.toURL().replace(/\/?$/, '/')
  }

  /** Deletes temporary files older than a day; newer ones may belong to another window. */
  async cleanUp(): Promise<void> {
    // The folder does not exist until the first write, so a failed listing counts as empty.
    const partials = (await this.list(partialFolder).catch(ignore('list temporary files'))) ?? []
    for (const { path } of partials) {
      const metadata = await this.metadata(path).catch(ignore('inspect a temporary file'))
      // There is no metadata if another window has moved the file meanwhile.
      if (!metadata || deviceTime() - metadata.modificationTime.getTime() < oneDay) continue
      // A file that cannot be removed does not keep the others from being cleaned up.
      await this.remove(path).catch(ignore('remove a temporary file'))
    }
  }

  fullPathOf(path: string): string {
    return `/${path}`
  }

  addressOf(path: string): string {
    return this.basePath + encodePath(path)
  }

  pathOf(location: string): string | undefined {
    return pathOfAddress(location, this.basePath)
  }

  async find(path: string): Promise<StoredItem> {
    const { isDirectory } = await resolveAddress(this.addressOf(path))
    // Unlike the desktop's items, these carry no size; `metadata` has to be asked for it.
    return { path, isDirectory }
  }

  async metadata(path: string): Promise<FileMetadata> {
    const entry = await resolveAddress(this.addressOf(path))
    return promisify((done, failed) => entry.getMetadata(done, failed))
  }

  async list(path: string): Promise<StoredItem[]> {
    const reader = (await this.#folder(path)).createReader()
    const entries: FileSystemEntry[] = []
    // A reader hands out its entries in batches and marks the end with an empty one. A single call
    // could miss part of a large folder.
    for (;;) {
      const batch = await promisify<FileSystemEntry[]>((done, failed) =>
        reader.readEntries(done, failed),
      )
      if (!batch.length) break
      entries.push(...batch)
    }
    // Hides the partial folder when the root is listed. Items inside it have longer paths, such as
    // `.partial/x`, and are kept, which `cleanUp` relies on.
    return entries
      .map(({ name, isDirectory }) => ({ path: concatenatePaths(path, name), isDirectory }))
      .filter((item) => item.path !== partialFolder)
  }

  async createFolder(path: string, failIfExists = false): Promise<void> {
    // `exclusive` makes the browser fail if the entry exists; without it, an existing folder is
    // simply returned.
    const options = { create: true, exclusive: failIfExists }
    await this.#withParentFolder(folderOf(path), () => this.#folder(path, options))
  }

  async createFile(path: string, failIfExists = false): Promise<void> {
    const options = { create: true, exclusive: failIfExists }
    await this.#withParentFolder(folderOf(path), () => this.#file(path, options))
  }

  async read(path: string): Promise<File> {
    const entry = await this.#file(path)
    const file = await promisify<File>((done, failed) => entry.file(done, failed))
    return makeFile(file.name, file, file.lastModified)
  }

  /** Writes to a temporary file and moves it, so that no failure leaves half a file. */
  async write(path: string, data: FileContent): Promise<void> {
    // The time and a random number keep simultaneous writes apart, also those of other windows.
    const partial = `${partialFolder}/${deviceTime()}-${Math.random()}`
    // Creates the partial folder too if this is the first write.
    await this.createFile(partial)
    const entry = await this.#file(partial)
    try {
      const writer = await promisify<SandboxWriter>((done, failed) =>
        entry.createWriter(done, failed),
      )
      // The writer takes only blobs, so other content is wrapped in one.
      await writeAll(writer, data instanceof Blob ? data : new Blob([data]))
      // Until this move the destination is untouched, so a write that fails earlier leaves the
      // previous content in place.
      await this.move(partial, path)
    } catch (error) {
      // A failure to tidy up is ignored, so that the caller gets the original error.
      await this.remove(partial).catch(ignore('remove a temporary file'))
      throw error
    }
  }

  copy(from: string, to: string): Promise<void> {
    return this.#transfer('copyTo', from, to)
  }

  move(from: string, to: string): Promise<void> {
    return this.#transfer('moveTo', from, to)
  }

  async remove(path: string): Promise<void> {
    const entry = await resolveAddress(this.addressOf(path))
    await promisify<void>((done, failed) => entry.remove(done, failed))
  }

  async removeTree(path: string): Promise<void> {
    // Only folders have `removeRecursively`, so a file takes the simple way.
    if (!(await this.find(path)).isDirectory) return this.remove(path)
    const folder = await this.#folder(path)
    await promisify<void>((done, failed) => folder.removeRecursively(done, failed))
  }

  freeSpace(): Promise<number> {
    return freeSpace()
  }

  #folder(path: string, options: FileSystemFlags = {}): Promise<SandboxFolder> {
    return promisify((done, failed) =>
      this.root.getDirectory(path, options, (entry) => done(entry as SandboxFolder), failed),
    )
  }

  #file(path: string, options: FileSystemFlags = {}): Promise<SandboxFile> {
    return promisify((done, failed) =>
      this.root.getFile(path, options, (entry) => done(entry as SandboxFile), failed),
    )
  }

  /** The parent folder usually exists, so it is created only after a "not found". */
  async #withParentFolder<T>(folder: string, make: () => Promise<T>): Promise<T> {
    try {
      return await make()
    } catch (error) {
      const isMissing = error instanceof FileError && error.code === FileError.NOT_FOUND_ERR
      // An empty `folder` means the entry lies directly in the root. There is no parent left to
      // create, so the error is final, and this also ends the recursion through `createFolder`.
      if (!folder || !isMissing) throw error
      // Missing ancestors are created by recursion: for `a/b/c.txt` with nothing there, `a/b`
      // fails first, then `a` is created, then `a/b`. An existing folder is accepted, as another
      // call may have created it meanwhile.
      await this.createFolder(folder)
      return make()
    }
  }

  async #transfer(operation: 'copyTo' | 'moveTo', from: string, to: string): Promise<void> {
    // The source is looked up first, so a missing one fails before any folder is created for the
    // destination.
    const entry = await resolveAddress(this.addressOf(from))
    const { directory, name } = getFileAndDirectoryFromPath(to)
    // Copying and moving need the destination folder as an entry, so it is created if it is not
    // there.
    const folder = await this.#withParentFolder(directory, () => this.#folder(directory))
    await promisify<void>((done, failed) => entry[operation](folder, name, done, failed))
  }
}

function folderOf(path: string): string {
  return getFileAndDirectoryFromPath(path).directory
}

function writeAll(writer: SandboxWriter, data: Blob): Promise<void> {
  return new Promise((resolve, reject) => {
    // `onwriteend` fires after success and failure alike, so `error` has to tell them apart. The
    // handler is set before writing starts so that the event cannot be missed.
    writer.onwriteend = () => (writer.error ? reject(writer.error) : resolve())
    writer.write(data)
  })
}
