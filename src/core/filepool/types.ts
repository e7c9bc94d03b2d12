import type { PackageStatus } from '@/core/constants'
import type { TransferProgress } from '@/core/sites/types'

/** The instance of a component that uses a file, such as a course module's id. */
export type ComponentId = string | number

/** A file as a site lists it. */
export interface ContentFile extends FileOptions {
  filename?: string
  /** The folder within the list, "/" for its root. */
  filepath?: string
  /** Bytes. */
  filesize?: number
  /** The address; some lists call it `url`. */
  fileurl?: string
  url?: string
  /** Seconds. */
  timemodified?: number
  mimetype?: string
  /** "file" for what can be downloaded of a module's contents. */
  type?: string
}

/** What is kept with a file and changes nothing about its download. */
export interface FileOptions {
  /** Whether the site only points to the file, in a repository of somebody else. */
  isexternalfile?: boolean
  repositorytype?: string
}

/** How far the download of a package is. */
export interface PackageProgress {
  packageDownload: true
  /** Bytes received of all its files. */
  loaded: number
  /** The report of the file that moved it on. */
  fileProgress: TransferProgress
}

/** The name under which everything that happens to one pooled file is told. */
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

/** A file of a site, as its address names it. */
export interface PoolFile {
  siteId: string
  fileId: string
  /** Without the token, which may have changed when the file is asked for. */
  url: string
  /** 0 when the address carries none. */
  revision: number
}

/** A file that somebody wants, with what shall be known of it once it is there. */
export interface WantedFile extends PoolFile, FileOptions {
  /** Seconds; 0 when nobody told. */
  timemodified: number
  /** Where it shall lie, if not in the pool's folder. */
  path?: string
}

/** One use of a file. */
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
  /** Made of the two, so that the database can tell the next one. */
  sortorder: [number, number]
  /** To be written once the file is there. */
  links: FileUse[]
}

/** What the pool knows of a file that was downloaded. */
export interface PoolEntry extends FileOptions {
  fileId: string
  /** Without the token. */
  url: string
  /** When the last download ended, in milliseconds. */
  downloaded: number
  /** Whether it counts as outdated whatever its revision and time. */
  stale: boolean
  /** 0 when the address carries none. */
  revision?: number
  /** Seconds; 0 when nobody told. */
  timemodified?: number
  /** Below the application's folder. */
  path: string
  /** Of the name in the pool's folder; empty when the name has none. */
  extension?: string
}

/** The part of an entry that lists of a component's files give. */
export type FileSummary = Pick<
  PoolEntry,
  'url' | 'path' | 'extension' | 'revision' | 'timemodified'
>

/** The state of everything that one instance of a component has to download. */
export interface PackageRecord {
  id: string
  component: string
  componentId: ComponentId
  status: PackageStatus
  /** The status before this one. */
  previous?: PackageStatus
  revision: number | string
  /** Seconds. */
  timemodified: number
  /** When the record was changed last, in milliseconds. */
  updated: number
  /** When the last download began, in seconds. */
  downloadtime?: number
  /** The same of the download before that; it comes back when the last one fails. */
  previousdownloadtime?: number
}
