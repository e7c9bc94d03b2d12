import type { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import { qxCoreDownloaded, type PackageStatus } from '@/core/constants'
import type { DBHandle } from '@/core/database'
import type { TransferProgress } from '@/core/sites/types'
import type {
  ComponentId,
  ContentFile,
  FileEventName,
  FileOptions,
  FileSummary,
  PackageProgress,
  PackageRecord,
  PoolEntry,
} from './types'

export type * from './types'

function soon(..._given: unknown[]): never {
  throw new Error('The file pool is being built.')
}

/**
 * Keeps the files of every site for use without a connection, and knows which components use them.
 * Files are named by their address, whatever token it carries; times modified are in seconds. What
 * fails for want of a file system, a file or a record rejects with nothing.
 */
export class Filepool {
  /** The status of a package that needs no new download. */
  readonly FILEDOWNLOADED = qxCoreDownloaded

  constructor(private readonly qx: Services) {}

  // Names and places

  getPackageId(component: string, componentId?: ComponentId): string {
    return soon(component, componentId)
  }

  /** The largest revision in the addresses of a list; 0 when there is none. */
  getRevisionFromFileList(files: ContentFile[]): number {
    return soon(files)
  }

  /** The latest time modified in a list; 0 when there is none. */
  getTimemodifiedFromFileList(files: ContentFile[]): number {
    return soon(files)
  }

  /** The event that tells what happens to a file. */
  getFileEventNameByUrl(siteId: string, url: string): Promise<FileEventName> {
    return soon(siteId, url)
  }

  getFilepoolFolderPath(siteId: string): string {
    return soon(siteId)
  }

  /** Where the file of an address lies or would lie in the pool's folder. */
  getFilePathByUrl(siteId: string, url: string): Promise<string> {
    return soon(siteId, url)
  }

  /** The folder that the unpacked package of an address has to itself. */
  getPackageDirPathByUrl(siteId: string, url: string): Promise<string> {
    return soon(siteId, url)
  }

  getSiteDb(siteId: string): Promise<DBHandle> {
    return this.qx.$qxSitesManager.getSiteDb(siteId)
  }

  // Files now

  /**
   * Answers the file's local address, after downloading it when it is missing or, unless `ignoreStale`
   * is set, outdated. A download that runs already is joined.
   */
  downloadUrl(
    siteId: string,
    url: string,
    ignoreStale = false,
    component?: string,
    componentId?: ComponentId,
    timemodified = 0,
    filePath?: string,
    options: FileOptions = {},
  ): Job<string, TransferProgress> {
    return soon(
      siteId,
      url,
      ignoreStale,
      component,
      componentId,
      timemodified,
      filePath,
      options,
    )
  }

  /** "downloading", "outdated", "downloaded" or "notdownloaded". */
  getFileStateByUrl(
    siteId: string,
    url: string,
    timemodified = 0,
    filePath?: string,
  ): Promise<PackageStatus> {
    return soon(siteId, url, timemodified, filePath)
  }

  /** Resolves while the file is queued or being downloaded, else rejects with nothing. */
  isFileDownloadingByUrl(siteId: string, url: string): Promise<void> {
    return soon(siteId, url)
  }

  getInternalUrlByUrl(siteId: string, url: string): Promise<string> {
    return soon(siteId, url)
  }

  getDirectoryUrlByUrl(siteId: string, url: string): Promise<string> {
    return soon(siteId, url)
  }

  getPackageDirUrlByUrl(siteId: string, url: string): Promise<string> {
    return soon(siteId, url)
  }

  /**
   * Resolves when a file should be downloaded before it is opened; rejects with nothing when it should
   * rather be opened from the site. A negative size is an unknown one.
   */
  shouldDownloadBeforeOpen(url: string, size: number): Promise<void> {
    return soon(url, size)
  }

  /**
   * The address to show in an element: the local copy's when there is a current one, else the online
   * one, while the file is queued for the next time as far as its size and the connection allow.
   */
  getSrcByUrl(
    siteId: string,
    url: string,
    component?: string,
    componentId?: ComponentId,
    timemodified = 0,
    checkSize = true,
    downloadUnknown = false,
    options: FileOptions = {},
  ): Promise<string> {
    return soon(
      siteId,
      url,
      component,
      componentId,
      timemodified,
      checkSize,
      downloadUnknown,
      options,
    )
  }

  /** The same for what is opened or linked. */
  getUrlByUrl(
    siteId: string,
    url: string,
    component?: string,
    componentId?: ComponentId,
    timemodified = 0,
    checkSize = true,
    downloadUnknown = false,
    options: FileOptions = {},
  ): Promise<string> {
    return soon(
      siteId,
      url,
      component,
      componentId,
      timemodified,
      checkSize,
      downloadUnknown,
      options,
    )
  }

  // Files in the background

  /**
   * Queues a file. Settles when the queue has dealt with it, which may be much later when there is no
   * connection.
   */
  addToQueueByUrl(
    siteId: string,
    url: string,
    component?: string,
    componentId?: ComponentId,
    timemodified = 0,
    filePath?: string,
    priority = 0,
    options: FileOptions = {},
  ): Job<void, TransferProgress> {
    return soon(siteId, url, component, componentId, timemodified, filePath, priority, options)
  }

  addFilesToQueueByUrl(
    siteId: string,
    files: ContentFile[],
    component?: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return this.downloadOrPrefetchFiles(siteId, files, true, false, component, componentId)
  }

  /** Queues files or downloads them now. Settles when all have; rejects when any failed. */
  downloadOrPrefetchFiles(
    siteId: string,
    files: ContentFile[],
    prefetch: boolean,
    ignoreStale = false,
    component?: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return soon(siteId, files, prefetch, ignoreStale, component, componentId)
  }

  /** Starts the queue when it can work, and stops it when it cannot. */
  checkQueueProcessing() {
    soon()
  }

  // Files of a component

  getFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<FileSummary[]> {
    return soon(siteId, component, componentId)
  }

  /** Bytes on disk. */
  getFilesSizeByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<number> {
    return soon(siteId, component, componentId)
  }

  /** Resolves true when there is any, else rejects with nothing. */
  componentHasFiles(siteId: string, component: string, componentId?: ComponentId): Promise<true> {
    return soon(siteId, component, componentId)
  }

  removeFileByUrl(siteId: string, url: string): Promise<void> {
    return soon(siteId, url)
  }

  /** Removes also what other components use too. */
  removeFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return soon(siteId, component, componentId)
  }

  /** Has the file count as outdated, so that it is downloaded again when it is next needed. */
  invalidateFileByUrl(siteId: string, url: string): Promise<void> {
    return soon(siteId, url)
  }

  invalidateFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return soon(siteId, component, componentId)
  }

  invalidateAllFiles(siteId: string): Promise<void> {
    return soon(siteId)
  }

  /** Whether nothing can tell that the site has a newer version. */
  isFileUpdateUnknown(entry: PoolEntry): boolean {
    return soon(entry)
  }

  /** Forgets every file of a site; the files themselves stay. */
  clearFilepool(siteId: string): Promise<void> {
    return soon(siteId)
  }

  /** Brings the records of older versions into today's form. */
  fillMissingExtensionInFiles(siteId: string): Promise<void> {
    return soon(siteId)
  }

  treatExtensionInQueue(): Promise<void> {
    return soon()
  }

  // Packages: everything that one instance of a component needs

  /** Downloads every file of a package now. A download of it that runs already is joined. */
  downloadPackage(
    siteId: string,
    files: ContentFile[],
    component: string,
    componentId?: ComponentId,
    revision?: number | string,
    timemodified?: number,
    dirPath?: string,
  ): Job<void, PackageProgress> {
    return soon(siteId, files, component, componentId, revision, timemodified, dirPath)
  }

  /** The same through the queue. */
  prefetchPackage(
    siteId: string,
    files: ContentFile[],
    component: string,
    componentId?: ComponentId,
    revision?: number | string,
    timemodified?: number,
    dirPath?: string,
  ): Job<void, PackageProgress> {
    return soon(siteId, files, component, componentId, revision, timemodified, dirPath)
  }

  getPackageDownloadPromise(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Job<void, PackageProgress> | undefined {
    return soon(siteId, component, componentId)
  }

  /** Tells of the status also when it is the stored one already; nothing is written then. */
  storePackageStatus(
    siteId: string,
    component: string,
    componentId: ComponentId | undefined,
    status: PackageStatus,
    revision?: number | string,
    timemodified?: number,
  ): Promise<void> {
    return soon(siteId, component, componentId, status, revision, timemodified)
  }

  /** The status in view of the revision and time that the site has now. */
  getPackageStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
    revision: number | string = 0,
    timemodified = 0,
  ): Promise<PackageStatus> {
    return soon(siteId, component, componentId, revision, timemodified)
  }

  /** Goes back to the status before a download that failed, and answers it. */
  setPackagePreviousStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageStatus> {
    return soon(siteId, component, componentId)
  }

  getPackageData(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageRecord> {
    return soon(siteId, component, componentId)
  }

  getPackagePreviousStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageStatus> {
    return soon(siteId, component, componentId)
  }

  /** The status as it is stored. */
  getPackageCurrentStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageStatus> {
    return soon(siteId, component, componentId)
  }

  getPackageRevision(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<number | string> {
    return soon(siteId, component, componentId)
  }

  /** -1 when it is not known. */
  getPackageTimemodified(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<number> {
    return soon(siteId, component, componentId)
  }

  /** Has the package count as downloaded just now. */
  updatePackageDownloadTime(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return soon(siteId, component, componentId)
  }

  clearAllPackagesStatus(siteId: string): Promise<void> {
    return soon(siteId)
  }

  /** Folds the status of one more package into that of those before it. */
  determinePackagesStatus(current: PackageStatus | undefined, added: PackageStatus): PackageStatus {
    return soon(current, added)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxFilepool: Filepool
  }
}
