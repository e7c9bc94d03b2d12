import type { PackageStatus } from '@/core/constants'
import type { ListedFile } from '@/core/sites/calls/received-file'
import type { TransferProgress } from '@/core/sites/types'

/** The instance of a component that uses a file, such as a course module's id. */
export type ComponentId = string | number

/** A file as a site lists it. */
export interface ContentFile extends FileOptions {
  filename?: string
  /** The folder within the list, "/" for its root. */
  filepath?: string | null
  /** The address; some lists call it `url`. */
  fileurl?: string
  url?: string
  /** Seconds. */
  timemodified?: number
  /** "file" for what can be downloaded of a module's contents. */
  type?: string
}

/** Metadata that is stored with a file and does not affect its download. */
export interface FileOrigin {
  /** Whether the file is a reference into an external repository. */
  isexternalfile?: boolean
  repositorytype?: string
}

/** What the site tells of a file beside its address and time. */
export interface FileOptions extends FileOrigin, ListedFile {}

export interface PackageProgress {
  packageDownload: true
  /** Bytes received of all files of the package. */
  loaded: number
  /** The progress event of the file that caused this one. */
  fileProgress: TransferProgress
}

/** The name of a pooled file's event. */
export type FileEventName = `qxFilepoolFile:${string}`

export type FileEvent =
  | { action: 'downloading' }
  | { action: 'download'; success: boolean }
  | { action: 'deleted' }
  | { action: 'outdated' }

declare module '@/core/events' {
  interface EventMap {
    [file: FileEventName]: FileEvent
  }
}

/** A site's file, as identified by its URL. */
export interface PoolFile {
  siteId: string
  fileId: string
  /** The URL without the token, which may have changed when the file is asked for. */
  url: string
  /** The revision number in the URL; 0 without one. */
  revision: number
}

/** A requested file, with the metadata to store once it is downloaded. */
export interface WantedFile extends PoolFile, FileOptions {
  /** Seconds; 0 when unknown. */
  timemodified: number
  /** The target path, if not in the pool's folder. */
  path?: string
  /**
   * The size at which a download is given up; taking too long ends it, too. For files that nobody asked for,
   * and those of other servers, which any text can name: HEAD may tell a wrong size, and a stream has no end.
   */
  maxBytes?: number
}

export interface FileUse {
  component: string
  componentId: ComponentId
}

/** A file that waits for its download. */
export interface QueueItem extends WantedFile {
  /** When it was first queued, in milliseconds. */
  added: number
  /** Higher numbers come first. */
  priority: number
  /** [-priority, added], or [Infinity, added] with a size limit; indexed to find the next item. */
  sortorder: [number, number]
  /** The uses to record once the file is downloaded. */
  links: FileUse[]
}

/** The record of a downloaded file. */
export interface PoolEntry extends FileOrigin {
  fileId: string
  /** The URL without the token. */
  url: string
  /** When the last download ended, in milliseconds. */
  downloaded: number
  /** Whether the file counts as outdated, whatever its revision and time. */
  stale: boolean
  /** The revision number in the URL; 0 without one. */
  revision?: number
  /** Seconds; 0 when unknown. */
  timemodified?: number
  /** Set while the file may be a Wi-Fi login page: its size, and since when it has had that size. */
  doubt?: { size: number; since: number }
  /** Relative to the base folder. */
  path: string
  /** The extension of the file's name in the pool's folder; may be empty. */
  extension?: string
}

/** What a list of a component's files tells of each. */
export type FileSummary = Pick<
  PoolEntry,
  'url' | 'path' | 'extension' | 'revision' | 'timemodified'
>

/** The download status of all files of one component instance. */
export interface PackageRecord {
  id: string
  component: string
  componentId: ComponentId
  status: PackageStatus
  previous?: PackageStatus
  revision: number | string
  /** Seconds. */
  timemodified: number
  /** When the record was changed last, in milliseconds. */
  updated: number
  /** When the last download began, in the site's time and in seconds. */
  downloadtime?: number
  /** The previous `downloadtime`, restored when a download fails. */
  previousdownloadtime?: number
}
