import type { ContentFile } from '@/core/filepool/types'
import type { FileEntry } from './entries'
import { freeNames } from './free-names'

/** A file that is already on the site, as the site lists it. */
export interface OnlineAttachment extends ContentFile {
  filename: string
  name?: undefined
}

/** A file that was just picked or recorded: a copy in the temporary folder. */
export interface PickedAttachment extends FileEntry {
  offline?: undefined
  /** MIME type, when the picker knows it. */
  type?: string
}

/** A file in the folder of an offline item, waiting to be sent. */
export interface StoredAttachment extends FileEntry {
  offline: true
  /** What the user and the site see; `name` is the name on disk. */
  filename: string
  type?: string
}

export type LocalAttachment = PickedAttachment | StoredAttachment
export type Attachment = OnlineAttachment | LocalAttachment

/** What an offline record stores about its attachments. Plain data, safe for IndexedDB. */
export interface StoredFiles {
  /**
   * `timemodified` and `filesize` reveal an outdated or damaged copy in the file pool, which must not be
   * uploaded in the file's place.
   */
  online: { filename: string; fileurl: string; timemodified?: number; filesize?: number }[]
  /** How many files are in the item's folder. */
  offline: number
  /** Their names, in list order. Other files in the folder are leftovers of an earlier version. */
  names?: string[]
  /** Pairs of the name on disk and the real name, for files stored beside the one that they replace. */
  aliases?: [name: string, filename: string][]
}

/** The real name of a file in the item's folder. */
export function filenameOf({ aliases }: StoredFiles, name: string): string {
  return aliases?.find(([onDisk]) => onDisk === name)?.[1] ?? name
}

export function isOnlineAttachment(file: Attachment): file is OnlineAttachment {
  return !file.name && 'filename' in file && !!file.filename
}

export function isStoredAttachment(file: Attachment): file is StoredAttachment {
  return 'offline' in file && !!file.offline
}

export function isPickedAttachment(file: Attachment): file is PickedAttachment {
  return !!file.name && !isStoredAttachment(file)
}

export function filenameOfLocal(file: LocalAttachment): string {
  return isStoredAttachment(file) ? file.filename : file.name
}

/**
 * A unique name for each file of a list, since the site takes each name once. Files that the site has keep
 * theirs; after them, those that wait on the device go before new ones.
 */
export function uniqueFilenames(files: readonly Attachment[]): string[] {
  const freeName = freeNames()
  const names = new Map<Attachment, string>()
  const rank = (file: Attachment) =>
    isOnlineAttachment(file) ? 0 : isStoredAttachment(file) ? 1 : 2
  for (const file of files.toSorted((a, b) => rank(a) - rank(b))) {
    names.set(file, freeName(isOnlineAttachment(file) ? file.filename : filenameOfLocal(file)))
  }
  return files.map((file) => names.get(file) ?? '')
}

/** Identifies a file within its list. The name would not: a new photo.jpg can replace a stored photo.jpg. */
export function attachmentKey(file: Attachment): string {
  return isOnlineAttachment(file) ? (file.url ?? file.fileurl ?? file.filename) : file.fullPath
}
