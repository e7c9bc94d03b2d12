/*
 * Turns files and folders as the site answers them into rows that carry their own way onward:
 * `link` holds, as JSON, the parameters that name the entry. The two roots have the same shape,
 * and `cacheKeyOf` derives a key from it.
 */
import { getFileIcon, getFolderIcon } from '@/core/files/mime'
import type { FileListEntry } from './wire'

export const qxaFilesMyComponent = 'qxaFilesMy'
export const qxaFilesSiteComponent = 'qxaFilesSite'

/** The private files, or the site's. */
export type Root = 'my' | 'site'

/** Names a folder to `core_files_get_files`. */
export type ListParams = {
  contextid: number | ''
  component: string
  filearea: string
  itemid: number
  filepath: string
  filename: string
  contextlevel?: string
  instanceid?: number
}

export interface ListedEntry extends FileListEntry {
  filepath: string
  /** Its `ListParams` as JSON. */
  link: string
  imgpath: string
}

export interface Listing {
  entries: ListedEntry[]
  count: number
}

export const siteRoot: ListParams = {
  contextid: 0,
  component: '',
  filearea: '',
  itemid: 0,
  filepath: '',
  filename: '',
}

/**
 * `area` is spread over `siteRoot`, so item 0 and the empty path and name stay. The owner is named
 * by `instanceid`.
 */
export function privateRoot(userId: number): ListParams {
  const area = { contextid: -1, component: 'user', filearea: 'private' }
  return { ...siteRoot, ...area, contextlevel: 'user', instanceid: userId }
}

export const cacheKeyPrefix = (root: Root) => `qxaFiles:list:${root}`

/**
 * `siteRoot` gives `qxaFiles:list:site:0:` and a private root `qxaFiles:list:my:-1:`.
 */
export function cacheKeyOf({ component, contextid, filepath }: ListParams): string {
  return `${cacheKeyPrefix(component ? 'my' : 'site')}:${contextid}:${filepath}`
}

export function toListedEntry(entry: FileListEntry): ListedEntry {
  const { contextid, component, filearea, itemid, filepath, filename, isdir } = entry
  // A course has null in all fields but its context, and so gets empty strings and item 0. A
  // context of null or 0 becomes an empty string.
  const params: ListParams = {
    contextid: contextid || '',
    component: component ?? '',
    filearea: filearea ?? '',
    itemid: itemid ?? 0,
    filepath: filepath ?? '',
    // Empty for a folder: with a name, the site would look for a file in it.
    filename: isdir && component ? '' : filename,
  }
  const imgpath = isdir ? getFolderIcon() : getFileIcon(filename)
  return { ...entry, filepath: params.filepath, link: JSON.stringify(params), imgpath }
}
