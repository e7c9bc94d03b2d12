import type { FileMetadata } from './entries'

/** A file or folder by its path below the base folder. */
export interface StoredItem {
  path: string
  isDirectory: boolean
  /** Bytes; only where the listing provides them without another call. */
  size?: number
}

export type FileContent = string | Blob | BufferSource

/**
 * The storage backend for the application's files. Paths are relative to its base folder and
 * normalised (no empty, "." or ".." segments). A missing item rejects with
 * `FileError.NOT_FOUND_ERR`.
 */
export interface FileArea {
  /** The base folder: its path on the desktop, its URL in a browser. Ends with "/". */
  readonly basePath: string
  /** Whether the file system is case-insensitive. */
  readonly ignoresCase: boolean

  /** The absolute path, for use outside the application. */
  fullPathOf(path: string): string
  /** The URL from which the page can load the item. */
  addressOf(path: string): string
  /** The relative path of a URL or absolute path; undefined when it lies outside the area. */
  pathOf(location: string): string | undefined

  find(path: string): Promise<StoredItem>
  metadata(path: string): Promise<FileMetadata>
  list(path: string): Promise<StoredItem[]>
  /** Creates missing parent folders, as all writing operations do. */
  createFolder(path: string, failIfExists: boolean): Promise<void>
  createFile(path: string, failIfExists: boolean): Promise<void>
  read(path: string): Promise<File>
  /** Replaces the whole content. */
  write(path: string, data: FileContent): Promise<void>
  copy(from: string, to: string): Promise<void>
  move(from: string, to: string): Promise<void>
  /** Removes a file or an empty folder. */
  remove(path: string): Promise<void>
  removeTree(path: string): Promise<void>
  /** Bytes that can still be stored. */
  freeSpace(): Promise<number>
}
