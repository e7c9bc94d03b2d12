import type { Job } from '@/kernel/job'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { accountIdOf } from '@/core/sites/fresh-view'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { settleAll } from '@/core/util/promises'
import type { FileArea, FileContent, StoredItem } from './area'
import { getMimetypeDescription, getTranslatedGroupName, type DescribedFile } from './descriptions'
import {
  makeDirectoryEntry,
  makeEntry,
  makeFileEntry,
  type DirectoryEntry,
  type Entry,
  type FileEntry,
  type FileMetadata,
  type UnzipProgress,
} from './entries'
import { FileError, ignoreMissing, wrongKind } from './errors'
import * as mime from './mime'
import { cleanFileName, freeFileName } from './names'
import * as paths from './paths'
import { readFileData, readFormats } from './reading'

/** Contains one folder per site. */
export const qxFsSitesFolder = 'sites'
/** For files that are being prepared; emptied when the first window opens. */
export const qxFsTmpFolder = 'tmp'

/**
 * The application's file system. Operations take a path relative to the base folder, or an entry's
 * full path or URL. No path can escape the base folder. A missing item rejects with `code` 1.
 */
export class FileSystem {
  readonly FORMATTEXT = readFormats.text
  readonly FORMATDATAURL = readFormats.dataUrl
  readonly FORMATBINARYSTRING = readFormats.binaryString
  readonly FORMATARRAYBUFFER = readFormats.arrayBuffer

  readonly concatenatePaths = paths.concatenatePaths
  readonly getFileAndDirectoryFromPath = paths.getFileAndDirectoryFromPath
  readonly normalizeFileName = safeDecodeURIComponent
  readonly readFileData = readFileData
  readonly removeStartingSlash = paths.removeStartingSlash

  readonly canBeEmbedded = mime.canBeEmbedded
  readonly cleanExtension = mime.cleanExtension
  readonly getExtension = mime.getExtension
  readonly getExtensions = mime.getExtensions
  readonly getExtensionType = mime.getExtensionType
  readonly getFileExtension = mime.getFileExtension
  readonly getFileIcon = mime.getFileIcon
  readonly getFolderIcon = mime.getFolderIcon
  readonly getGroupMimeInfo = mime.getGroupMimeInfo
  readonly getMimeType = mime.getMimeType
  readonly getMimetypeType = mime.getMimetypeType
  readonly guessExtensionFromUrl = mime.guessExtensionFromUrl
  readonly isExtensionInGroup = mime.isExtensionInGroup
  readonly removeExtension = mime.removeExtension

  #area: FileArea | undefined

  constructor(private readonly qx: Services) {}

  getMimetypeDescription(file: DescribedFile, capitalise = false): string {
    return getMimetypeDescription(this.qx, file, capitalise)
  }

  getTranslatedGroupName(name: string): string {
    return getTranslatedGroupName(this.qx, name)
  }

  /** Sets the storage backend, once at start-up. */
  useArea(area: FileArea) {
    this.#area = area
  }

  /** Whether there is a storage backend; some browsers have none. */
  isAvailable(): boolean {
    return !!this.#area
  }

  /** True in a browser and on the desktop; false with a phone's native file system. */
  usesHTMLAPI(): boolean {
    return !this.qx.$qxApp.isDevice()
  }

  /** Rejects with undefined when there is no storage backend. */
  async init(): Promise<void> {
    await this.#requireArea()
  }

  /** The base folder, ending with "/". */
  async getBasePath(): Promise<string> {
    return (await this.#requireArea()).basePath
  }

  /** Like `getBasePath`, but synchronous; empty without a backend. */
  getBasePathInstant(): string {
    return this.#area?.basePath ?? ''
  }

  /** The path relative to the base folder, or false when it does not start with that folder. */
  removeBasePath(path: string): string | false {
    return this.#area?.pathOf(path) ?? false
  }

  /** The full path of an item that need not be there yet. */
  async getFullPath(path: string): Promise<string> {
    const [area, item] = await this.#locate(path)
    return area.fullPathOf(item)
  }

  getSiteFolder(siteId: string): string {
    return `${qxFsSitesFolder}/${accountIdOf(siteId)}`
  }

  getTmpFolder(): string {
    return qxFsTmpFolder
  }

  clearTmpFolder(): Promise<void> {
    return this.removeDir(qxFsTmpFolder)
  }

  /** Bytes that can still be stored. */
  async calculateFreeSpace(): Promise<number> {
    return (await this.#requireArea()).freeSpace()
  }

  async getFile(path: string): Promise<FileEntry> {
    const [area, file] = await this.#locate(path)
    const { isDirectory } = await area.find(file)
    if (isDirectory) throw wrongKind(path, 'file')
    return makeFileEntry(area, file)
  }

  async getDir(path: string): Promise<DirectoryEntry> {
    const [area, folder] = await this.#locate(path)
    const { isDirectory } = await area.find(folder)
    if (!isDirectory) throw wrongKind(path, 'folder')
    return makeDirectoryEntry(area, folder)
  }

  async getDirectoryContents(path: string): Promise<Entry[]> {
    const [area, folder] = await this.#locate(path)
    return (await area.list(folder)).map((item) => makeEntry(area, item))
  }

  /** Creates parent folders too. An existing folder is an error only with `failIfExists`. */
  async createDir(path: string, failIfExists = false): Promise<DirectoryEntry> {
    const [area, folder] = await this.#locateItem(path)
    await area.createFolder(folder, failIfExists)
    return makeDirectoryEntry(area, folder)
  }

  /** Creates an empty file; an existing one keeps its contents. */
  async createFile(path: string, failIfExists = false): Promise<FileEntry> {
    const [area, file] = await this.#locateItem(path)
    await area.createFile(file, failIfExists)
    return makeFileEntry(area, file)
  }

  /** Deletes a folder with everything in it. */
  async removeDir(path: string): Promise<void> {
    const [area, folder] = await this.#locateItem(path)
    await area.removeTree(folder)
  }

  async removeFile(path: string): Promise<void> {
    const [area, file] = await this.#locateItem(path)
    await area.remove(file)
  }

  removeFileByFileEntry(entry: Pick<Entry, 'fullPath'>): Promise<void> {
    return this.removeFile(entry.fullPath)
  }

  /** Deletes everything in a folder that is not among the given entries. Never fails. */
  async removeUnusedFiles(path: string, used: { fullPath?: string }[]): Promise<void> {
    const isUsed = new Set(used.map(({ fullPath }) => fullPath))
    const entries = await this.getDirectoryContents(path).catch(ignore('list a folder', () => []))
    const unused = entries.filter(({ fullPath }) => !isUsed.has(fullPath))
    await settleAll(unused.map((entry) => this.removeFileByFileEntry(entry)))
  }

  /** Bytes of all files in a folder and in those below it. */
  async getDirectorySize(path: string): Promise<number> {
    const [area, folder] = await this.#locate(path)
    return directorySize(area, folder)
  }

  async getFileSize(path: string): Promise<number> {
    return (await this.getMetadataFromPath(path)).size
  }

  async getMetadataFromPath(path: string): Promise<FileMetadata> {
    const [area, item] = await this.#locate(path)
    return area.metadata(item)
  }

  /** The size and time of an entry. Rejects with undefined when none is given. */
  getMetadata(entry: Pick<Entry, 'fullPath'> | undefined): Promise<FileMetadata> {
    return entry?.fullPath ? this.getMetadataFromPath(entry.fullPath) : Promise.reject()
  }

  getFileObjectFromFileEntry(entry: FileEntry): Promise<File> {
    return entry.file()
  }

  getInternalURL(entry: Entry): string {
    return entry.toURL()
  }

  readFile(path: string, format: typeof readFormats.arrayBuffer): Promise<ArrayBuffer>
  readFile(path: string, format?: number): Promise<string>
  async readFile(path: string, format?: number): Promise<string | ArrayBuffer> {
    const [area, file] = await this.#locate(path)
    return readFileData(await area.read(file), format)
  }

  /** Creates the file or replaces its whole content. */
  async writeFile(path: string, data: FileContent): Promise<FileEntry> {
    const [area, file] = await this.#locateItem(path)
    await area.write(file, data)
    return makeFileEntry(area, file)
  }

  /** Replaces text in a file. Resolves to undefined, without writing, when the pattern does not match. */
  async replaceInFile(
    path: string,
    pattern: RegExp,
    newValue: string,
  ): Promise<FileEntry | undefined> {
    const text = await this.readFile(path)
    if (text.search(pattern) < 0) return undefined
    return this.writeFile(
      path,
      text.replace(pattern, () => newValue),
    )
  }

  /** Extracts a ZIP archive, by default into a sibling folder with the archive's name. */
  unzipFile(path: string, folder = mime.removeExtension(path)): Job<void, UnzipProgress> {
    return this.qx.$qxEmulatorZip.unzip(path, folder)
  }

  /** Moves or renames a file, and replaces one that has the new path already. */
  async moveFile(from: string, to: string): Promise<FileEntry> {
    return this.#transfer('move', from, to)
  }

  async copyFile(from: string, to: string): Promise<FileEntry> {
    return this.#transfer('copy', from, to)
  }

  // Only phones can access external files; elsewhere these four methods work on the application's own files.

  getExternalFile(fullPath: string): Promise<FileEntry> {
    return this.getFile(fullPath)
  }

  removeExternalFile(fullPath: string): Promise<void> {
    return this.removeFile(fullPath)
  }

  copyExternalFile(from: string, to: string): Promise<FileEntry> {
    return this.copyFile(from, to)
  }

  moveExternalFile(from: string, to: string): Promise<FileEntry> {
    return this.moveFile(from, to)
  }

  /**
   * A name for a new file that the folder does not have yet, with the default extension when it has
   * no known one. Never fails.
   */
  async getUniqueNameInFolder(
    path: string,
    fileName: string,
    defaultExtension?: string,
  ): Promise<string> {
    try {
      const [area, folder] = await this.#locate(path)
      const foldCase = (name: string) => (area.ignoresCase ? name.toLowerCase() : name)
      const items = await area.list(folder)
      const taken = new Set(
        items.map((item) => foldCase(paths.getFileAndDirectoryFromPath(item.path).name)),
      )
      return freeFileName(fileName, defaultExtension, (name) => taken.has(foldCase(name)))
    } catch (failure) {
      ignore('find a free file name')(failure)
      return cleanFileName(fileName)
    }
  }

  async #requireArea(): Promise<FileArea> {
    if (this.#area) return this.#area
    this.qx.$qxLog.getInstance('$qxFS').error('Error getting device OS.')
    return Promise.reject()
  }

  async #locate(path: string): Promise<[FileArea, string]> {
    const area = await this.#requireArea()
    return [area, paths.tidyPath(area.pathOf(path) ?? path)]
  }

  /** Like `#locate`, for writes and deletes: an empty path must never mean the whole base folder. */
  async #locateItem(path: string): Promise<[FileArea, string]> {
    const located = await this.#locate(path)
    if (located[1]) return located
    throw new FileError(FileError.SECURITY_ERR, 'The path names the folder of the application.')
  }

  async #transfer(operation: 'copy' | 'move', from: string, to: string): Promise<FileEntry> {
    const [area, source] = await this.#locateItem(from)
    const [, target] = await this.#locateItem(to)
    if (source === target) return this.getFile(source)
    await area[operation](source, target)
    return makeFileEntry(area, target)
  }
}

/** The size of a folder's files, without those that a download moves or deletes meanwhile. */
async function directorySize(area: FileArea, folder: string): Promise<number> {
  const measure = async ({ path, isDirectory, size }: StoredItem) =>
    isDirectory ? directorySize(area, path) : (size ?? (await area.metadata(path)).size)
  const sizes = (await area.list(folder)).map((item) => measure(item).catch(ignoreMissing))
  return (await Promise.all(sizes)).reduce<number>((sum, size = 0) => sum + size, 0)
}

declare module '@/kernel/services' {
  interface Services {
    $qxFS: FileSystem
  }
}
