import type { FileMetadata } from './entries'

/** A file or folder by its path below the base folder. */
export interface StoredItem {
  path: string
  isDirectory: boolean
  /** Bytes; only where the area knows them without looking again. */
  size?: number
}

export type FileContent = string | Blob | BufferSource

/**
 * The one place under which the application keeps its files. Paths are relative to its base folder
 * and tidy: no empty, "." or ".." steps. What is missing fails with `FileError.NOT_FOUND_ERR`.
 */
export interface FileArea {
  /** The base folder as the user may see it, ending with "/". */
  readonly basePath: string
  /** Whether two names that differ only in case name the same file. */
  readonly ignoresCase: boolean

  /** The path as the area names it, for what lies outside the application. */
  fullPathOf(path: string): string
  /** The address under which the page can show the item. */
  addressOf(path: string): string
  /** The path that an address or full path stands for; nothing when it lies outside the area. */
  pathOf(location: string): string | undefined

  find(path: string): Promise<StoredItem>
  metadata(path: string): Promise<FileMetadata>
  list(path: string): Promise<StoredItem[]>
  /** Makes the missing folders on the way, as everything does that stores. */
  createFolder(path: string, failIfExists: boolean): Promise<void>
  createFile(path: string, failIfExists: boolean): Promise<void>
  read(path: string): Promise<File>
  /** Replaces the whole content. */
  write(path: string, data: FileContent): Promise<void>
  copy(from: string, to: string): Promise<void>
  move(from: string, to: string): Promise<void>
  /** A file, or an empty folder. */
  remove(path: string): Promise<void>
  removeTree(path: string): Promise<void>
  /** Bytes that can still be stored. */
  freeSpace(): Promise<number>
}
