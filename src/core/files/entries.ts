import type { FileArea, StoredItem } from './area'
import { concatenatePaths, getFileAndDirectoryFromPath } from './paths'

interface CommonEntry {
  /** The last part of its path. */
  name: string
  /** A folder's path ends with "/". */
  fullPath: string
  /** The URL from which the page can load it. */
  toURL(): string
}

export interface FileEntry extends CommonEntry {
  isFile: true
  isDirectory: false
  file(): Promise<File>
}

export interface DirectoryEntry extends CommonEntry {
  isFile: false
  isDirectory: true
}

export type Entry = FileEntry | DirectoryEntry

export interface FileMetadata {
  /** Bytes. */
  size: number
  modificationTime: Date
}

/** Progress of unzipping, counted in entries. */
export interface UnzipProgress {
  loaded: number
  total: number
}

// Entries are plain objects, so that they can be made reactive and extended.

export function makeFileEntry(area: FileArea, path: string): FileEntry {
  return {
    ...commonEntry(area, path),
    fullPath: area.fullPathOf(path),
    isFile: true,
    isDirectory: false,
    file: () => area.read(path),
  }
}

export function makeDirectoryEntry(area: FileArea, path: string): DirectoryEntry {
  return {
    ...commonEntry(area, path),
    fullPath: concatenatePaths(area.fullPathOf(path), '/'),
    isFile: false,
    isDirectory: true,
  }
}

export function makeEntry(area: FileArea, { path, isDirectory }: StoredItem): Entry {
  return isDirectory ? makeDirectoryEntry(area, path) : makeFileEntry(area, path)
}

function commonEntry(area: FileArea, path: string) {
  return { name: getFileAndDirectoryFromPath(path).name, toURL: () => area.addressOf(path) }
}
