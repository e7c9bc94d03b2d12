import { ignore } from '@/kernel/log'
import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import {
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import type { DBHandle } from '@/core/database'
import { ignoreLost, ignoreMissing } from '@/core/files/errors'
import { letFollow } from '@/core/sites/fresh-view'
import type { TransferProgress } from '@/core/sites/types'
import { allPromises } from '@/core/util/promises'
import { ComponentFiles, isFileUpdateUnknown, isUseOf } from './component-files'
import { Downloads } from './downloads'
import * as ids from './ids'
import { LazyAddresses } from './lazy-addresses'
import { getAutomaticLimit, qxFilepoolDownloadThreshold } from './limits'
import { Migration } from './migration'
import { PackageDownloads } from './package-download'
import { PackageStatuses } from './package-status'
import { DownloadQueue } from './queue'
import {
  PoolRecords,
  filesGivenUpStore,
  isOutdated,
  qxFilepoolLinksStore,
  qxFilepoolStore,
} from './records'
import type {
  ComponentId,
  ContentFile,
  FileEventName,
  FileOptions,
  FileSummary,
  FileUse,
  PackageProgress,
} from './types'

const fileStores = [qxFilepoolStore, qxFilepoolLinksStore, filesGivenUpStore]

/**
 * Caches each site's files for offline use and tracks which components use them. Files are
 * identified by URL, ignoring the token. None is deleted because of its age, only with its download or its
 * account. In listings, a missing component id means all instances. A missing file system, file or record
 * rejects with undefined.
 */
export class Filepool {
  /** The status of a package that needs no new download. */
  readonly FILEDOWNLOADED = qxCoreDownloaded

  readonly getFileDownloadId = ids.getFileDownloadId
  readonly getPackageId = ids.getPackageId
  readonly getRevisionFromFileList = ids.getRevisionFromFileList
  readonly getRevisionFromUrl = ids.getRevisionFromUrl
  readonly getTimemodifiedFromFileList = ids.getTimemodifiedFromFileList
  readonly isFileUpdateUnknown = isFileUpdateUnknown

  readonly #records: PoolRecords
  readonly #downloads: Downloads
  readonly #queue: DownloadQueue
  readonly #files: ComponentFiles
  readonly #migration: Migration
  readonly #addresses: LazyAddresses
  readonly #statuses: PackageStatuses
  readonly #packages: PackageDownloads

  constructor(private readonly qx: Services) {
    this.#records = new PoolRecords(qx)
    this.#downloads = new Downloads(qx, this.#records)
    this.#queue = new DownloadQueue(qx, this.#records, this.#downloads)
    this.#files = new ComponentFiles(qx, this.#records)
    this.#migration = new Migration(qx, this.#records, this.#files)
    this.#addresses = new LazyAddresses(
      qx,
      this.#records,
      this.#files,
      this.#queue,
      this.#migration,
    )
    this.#statuses = new PackageStatuses(qx)
    this.#packages = new PackageDownloads(this.#statuses)
  }

  readonly storePackageStatus: PackageStatuses['storePackageStatus'] = (...args) =>
    this.#statuses.storePackageStatus(...args)
  readonly getPackageStatus: PackageStatuses['getPackageStatus'] = (...args) =>
    this.#statuses.getPackageStatus(...args)
  readonly setPackagePreviousStatus: PackageStatuses['setPackagePreviousStatus'] = (...args) =>
    this.#statuses.setPackagePreviousStatus(...args)
  readonly getPackageData: PackageStatuses['getPackageData'] = (...args) =>
    this.#statuses.getPackageData(...args)
  readonly getPackagePreviousStatus: PackageStatuses['getPackagePreviousStatus'] = (...args) =>
    this.#statuses.getPackagePreviousStatus(...args)
  readonly getPackageCurrentStatus: PackageStatuses['getPackageCurrentStatus'] = (...args) =>
    this.#statuses.getPackageCurrentStatus(...args)
  readonly getPackageRevision: PackageStatuses['getPackageRevision'] = (...args) =>
    this.#statuses.getPackageRevision(...args)
  readonly getPackageTimemodified: PackageStatuses['getPackageTimemodified'] = (...args) =>
    this.#statuses.getPackageTimemodified(...args)
  readonly updatePackageDownloadTime: PackageStatuses['updatePackageDownloadTime'] = (...args) =>
    this.#statuses.updatePackageDownloadTime(...args)
  readonly clearAllPackagesStatus: PackageStatuses['clearAllPackagesStatus'] = (...args) =>
    this.#statuses.clearAllPackagesStatus(...args)
  readonly determinePackagesStatus: PackageStatuses['determinePackagesStatus'] = (...args) =>
    this.#statuses.determinePackagesStatus(...args)

  /** The name of the event that reports changes to a file. */
  async getFileEventNameByUrl(siteId: string, url: string): Promise<FileEventName> {
    const file = await this.#records.identify(siteId, url)
    return ids.getFileEventName(file.siteId, file.fileId)
  }

  getFilepoolFolderPath(siteId: string): string {
    return this.#records.folder(siteId)
  }

  /** The path of a URL's file, whether or not it has been downloaded. */
  async getFilePathByUrl(siteId: string, url: string): Promise<string> {
    const file = await this.#records.identify(siteId, url)
    return this.#records.pathOf(file, await this.#records.find(file))
  }

  /** The folder for the unpacked package of a URL. */
  async getPackageDirPathByUrl(siteId: string, url: string): Promise<string> {
    const file = await this.#records.identify(siteId, url)
    return this.#records.poolPath({ ...file, fileId: ids.getOldFileId(file.url) })
  }

  getSiteDb(siteId: string): Promise<DBHandle> {
    return this.qx.$qxSitesManager.getSiteDb(siteId)
  }

  /**
   * Resolves to the file's local URL, downloading it first if it is missing or outdated. An
   * outdated copy is used offline, or with `ignoreStale`.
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
    return new Job(async (report) => {
      if (!this.qx.$qxFS.isAvailable()) return Promise.reject()
      const wanted = await this.#records.want(siteId, url, timemodified, filePath, options)
      const use = toUse(component, componentId)
      return this.#downloads.obtain(wanted, use, ignoreStale, report)
    })
  }

  /** Like `downloadUrl`, for a file that the site has listed. Online it never resolves to an old copy. */
  async downloadCurrent(
    siteId: string,
    file: ContentFile,
    component?: string,
    componentId?: ComponentId,
  ): Promise<string> {
    const { url = file.fileurl ?? '', timemodified, filesize } = file
    const size = await this.getFilePathByUrl(siteId, url)
      .then((path) => this.qx.$qxFS.getFileSize(path))
      .catch(ignore('measure the copy of a file'))
    // Without a time the pool cannot tell whether its copy is current, and a replaced file may keep its time.
    if (!timemodified || (filesize && size && size !== filesize))
      await this.invalidateFileByUrl(siteId, url)
    const owner = [component, componentId] as const
    return this.downloadUrl(siteId, url, false, ...owner, timemodified, undefined, file)
  }

  /** Like `downloadUrl`, but for a file that no user asked for: a large one is given up. */
  async downloadSmallUrl(
    siteId: string,
    url: string,
    component?: string,
    componentId?: ComponentId,
  ): Promise<string> {
    if (!this.qx.$qxFS.isAvailable()) return Promise.reject()
    const file = await this.#records.want(siteId, url)
    const wanted = { ...file, maxBytes: getAutomaticLimit(this.qx) }
    return this.#downloads.obtain(wanted, toUse(component, componentId), false)
  }

  async getFileStateByUrl(
    siteId: string,
    url: string,
    timemodified = 0,
    filePath?: string,
  ): Promise<Exclude<PackageStatus, 'notdownloadable'>> {
    const wanted = await this.#records.want(siteId, url, timemodified, filePath)
    if (await this.#queue.isUnderWay(wanted)) return qxCoreDownloading
    const entry = await this.#records.find(wanted)
    if (!entry || !(await this.#records.findOnDisk(entry))) return qxCoreNotDownloaded
    return isOutdated(entry, wanted) ? qxCoreOutdated : qxCoreDownloaded
  }

  /** Resolves while the file is queued or downloading; otherwise rejects with undefined. */
  async isFileDownloadingByUrl(siteId: string, url: string): Promise<void> {
    const wanted = await this.#records.want(siteId, url)
    if (!(await this.#queue.isUnderWay(wanted))) return Promise.reject()
  }

  /** Subscribes to the progress of a queued or running download, whoever started it. */
  async followDownloadByUrl(
    siteId: string,
    url: string,
    listener: (progress: TransferProgress) => void,
  ): Promise<void> {
    await this.#queue.follow(await this.#records.want(siteId, url), listener)
  }

  /** The local URL of a pooled file. */
  async getInternalUrlByUrl(siteId: string, url: string): Promise<string> {
    const file = await this.#records.identify(siteId, url)
    const entry = await this.#records.find(file)
    const found = await this.qx.$qxFS.getFile(this.#records.pathOf(file, entry))
    return this.#records.addressOf(found, entry)
  }

  /** The local URL of the folder named after a URL's file id. */
  async getDirectoryUrlByUrl(siteId: string, url: string): Promise<string> {
    const file = await this.#records.identify(siteId, url)
    return (await this.qx.$qxFS.getDir(this.#records.poolPath(file))).toURL()
  }

  /** The local URL of a package's folder. */
  async getPackageDirUrlByUrl(siteId: string, url: string): Promise<string> {
    return (await this.qx.$qxFS.getDir(await this.getPackageDirPathByUrl(siteId, url))).toURL()
  }

  /**
   * Resolves when a file should be downloaded before opening; rejects with undefined when it should
   * be streamed. A negative size means unknown.
   */
  async shouldDownloadBeforeOpen(url: string, size: number): Promise<void> {
    const isSmall = size >= 0 && size <= qxFilepoolDownloadThreshold
    if (isSmall || this.qx.$qxApp.isDesktop()) return
    const type = await this.qx.$qxUtil.getMimeTypeFromUrl(url)
    if (/video|audio/.test(type)) return Promise.reject()
  }

  /**
   * The URL for an element's `src`: the local copy if it is current, or else the remote URL. In
   * that case the file is queued if its size and the connection allow; one of unknown size only
   * with `downloadUnknown`.
   */
  getSrcByUrl(...request: Parameters<Filepool['getUrlByUrl']>): Promise<string> {
    return this.getUrlByUrl(...request)
  }

  /** Like `getSrcByUrl`, for links and files that are opened. */
  async getUrlByUrl(
    siteId: string,
    url: string,
    component?: string,
    componentId?: ComponentId,
    timemodified = 0,
    checkSize = true,
    downloadUnknown = false,
    options: FileOptions = {},
  ): Promise<string> {
    const wanted = await this.#records.want(siteId, url, timemodified, undefined, options)
    const rules = { checkSize, downloadUnknown }
    const address = await this.#addresses.find(wanted, toUse(component, componentId), rules)
    const fragment = url.match(/#.*$/)?.[0] ?? ''
    return address + fragment
  }

  /**
   * Queues a file; higher priorities go first. Settles when the file has been processed, which may
   * be much later when offline.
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
    return new Job(async (report) => {
      const wanted = await this.#records.want(siteId, url, timemodified, filePath, options)
      const queued = this.#queue.add(wanted, toUse(component, componentId), priority, report)
      await queued.catch(() => Promise.reject())
    })
  }

  addFilesToQueueByUrl(
    siteId: string,
    files: ContentFile[],
    component?: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return this.downloadOrPrefetchFiles(siteId, files, true, false, component, componentId)
  }

  /**
   * Queues files or downloads them now. Settles when those of the site have arrived; rejects when any of them
   * failed, unless the site has lost it. Files of other servers are downloaded beside the queue. Within
   * `withFreshView` this resolves at once, and `withFreshView` waits for the files.
   */
  downloadOrPrefetchFiles(
    siteId: string,
    files: ContentFile[],
    prefetch: boolean,
    ignoreStale = false,
    component?: string,
    componentId?: ComponentId,
  ): Promise<void> {
    const request = { siteId, component, componentId, ignoreStale }
    const arrived = allPromises(
      files.map(async (file) => {
        const isOwn = await this.#records.isOwn(siteId, ids.addressOf(file))
        const getting = this.#getContentFile(file, { ...request, prefetch: prefetch && isOwn })
        // A server other than the site may be gone, so nobody waits for its files.
        if (isOwn) await getting.catch(ignoreLost)
      }),
    )
    // Handled here, too, because some callers do not await the result.
    arrived.catch(ignore('download files'))
    return letFollow(siteId, arrived)
  }

  /**
   * Downloads a component's files ahead of all that were queued before, in any window, as long as the user
   * has it open. The returned function ends that.
   */
  hurryDownload(siteId: string, component: string, componentId: ComponentId): () => void {
    return this.#queue.hurry(siteId, { component, componentId: ids.fixComponentId(componentId) })
  }

  /** Starts the queue if it is idle and able to run. */
  checkQueueProcessing() {
    void this.#queue.start()
  }

  getFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<FileSummary[]> {
    return this.#files.list(siteId, component, componentId)
  }

  /** How many bytes a component's files take on the disk. */
  getFilesSizeByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<number> {
    return this.#files.size(siteId, component, componentId)
  }

  /** Resolves to true when the component has files; otherwise rejects with undefined. */
  componentHasFiles(siteId: string, component: string, componentId?: ComponentId): Promise<true> {
    return this.#files.exist(siteId, component, componentId)
  }

  /** Whether any component uses a file. One that was downloaded without naming a component has no use. */
  async isFileUsedByUrl(siteId: string, url: string): Promise<boolean> {
    const uses = await this.#records.usesOf(await this.#records.identify(siteId, url))
    return uses.length > 0
  }

  async removeFileByUrl(siteId: string, url: string): Promise<void> {
    await this.#files.remove(await this.#records.identify(siteId, url))
  }

  /** Notes that the copy of a file has the current content, although the site may have given that a newer time. */
  async confirmCopy(siteId: string, file: ContentFile): Promise<void> {
    const wanted = await this.#records.want(siteId, ids.addressOf(file), file.timemodified)
    const entry = await this.#records.find(wanted)
    if (!entry || !isOutdated(entry, wanted)) return
    const { revision, timemodified } = wanted
    await this.#records.save(wanted.siteId, { ...entry, revision, timemodified, stale: false })
    this.#records.emit(wanted, { action: 'download', success: true })
  }

  /** Ends a component's downloads, and removes the files that no other component uses. */
  async removeFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    const hasEnded = (use: FileUse) => isUseOf(use, component, componentId)
    const cancelled = await this.#queue.cancel(siteId, hasEnded)
    const fileIds = cancelled.map(({ fileId }) => fileId)
    await this.#downloads.cancel(siteId, fileIds)
    await this.#files.removeAll(siteId, component, componentId)
  }

  /** Resolves once none of a site's downloads writes any more. */
  async cancelDownloads(siteId: string): Promise<void> {
    await this.#queue.cancel(siteId)
    await this.#downloads.cancel(siteId)
  }

  /** Ends a site's downloads, and deletes its files with all records of them. */
  async removeAllFiles(siteId: string): Promise<void> {
    await this.cancelDownloads(siteId)
    // Records first: a file that then fails to delete is simply downloaded again.
    const db = await this.getSiteDb(siteId)
    await Promise.all(fileStores.map((store) => db.removeAll(store)))
    try {
      await this.qx.$qxFS.removeDir(this.getFilepoolFolderPath(siteId)).catch(ignoreMissing)
    } finally {
      await this.#statuses.clearAllPackagesStatus(siteId)
    }
  }

  /** Marks packages as not downloaded if the disk has lost some of their files. */
  async checkFiles(siteId: string): Promise<void> {
    if (!this.qx.$qxFS.isAvailable()) return
    for (const { component, componentId } of await this.#files.findUsesOfLostFiles(siteId)) {
      const owner = [siteId, component, componentId] as const
      const status = await this.getPackageCurrentStatus(...owner)
      if (status === qxCoreDownloaded) await this.storePackageStatus(...owner, qxCoreNotDownloaded)
    }
  }

  /** Marks a file as stale, so that it is downloaded again when it is next needed. */
  async invalidateFileByUrl(siteId: string, url: string): Promise<void> {
    const file = await this.#records.identify(siteId, url)
    await this.#files.invalidate(file.siteId, [file.fileId])
  }

  invalidateFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return this.#files.invalidateAll(siteId, component, componentId)
  }

  /** Like `invalidateFilesByComponent`, but only for files of which a newer version cannot be recognised. */
  invalidateUnversionedFiles(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return this.#files.invalidateUnversioned(siteId, component, componentId)
  }

  invalidateAllFiles(siteId: string): Promise<void> {
    return this.#files.invalidateSite(siteId)
  }

  /** Deletes a site's file records, but not the files. */
  async clearFilepool(siteId: string): Promise<void> {
    await (await this.getSiteDb(siteId)).removeAll(qxFilepoolStore)
  }

  /** Migrates a site's file records from the format with the extension in the id. */
  fillMissingExtensionInFiles(siteId: string): Promise<void> {
    return this.#migration.separateExtensions(siteId)
  }

  /** Migrates the queue's items from the same old format. */
  treatExtensionInQueue(): Promise<void> {
    return this.#migration.separateExtensionsInQueue()
  }

  /**
   * Downloads a package's files now, into `dirPath` if given. If one fails, the previous status is
   * restored, and a retry fetches only what is missing. Joins a running download of the package.
   */
  downloadPackage(...request: PackageParams): Job<void, PackageProgress> {
    return this.#getPackage(false, ...request)
  }

  /** Like `downloadPackage`, but through the queue. */
  prefetchPackage(...request: PackageParams): Job<void, PackageProgress> {
    return this.#getPackage(true, ...request)
  }

  /** The download of a package that is under way, if any. */
  getPackageDownloadPromise(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Job<void, PackageProgress> | undefined {
    return this.#packages.find(siteId, component, componentId)
  }

  #getPackage(
    prefetch: boolean,
    ...[siteId, files, component, componentId, revision, timemodified, dirPath]: PackageParams
  ): Job<void, PackageProgress> {
    const request = { siteId, files, component, componentId, revision, timemodified, dirPath }
    return this.#packages.start(request, (file, path) =>
      this.#getContentFile(file, { siteId, component, componentId, path, prefetch }),
    )
  }

  #getContentFile(file: ContentFile, request: ContentFileRequest): Job<unknown, TransferProgress> {
    const { siteId, component, componentId, path, prefetch, ignoreStale } = request
    const url = ids.addressOf(file)
    const use = [component, componentId, file.timemodified, path] as const
    if (!prefetch) return this.downloadUrl(siteId, url, ignoreStale, ...use, file)
    return new Job(async (report) => {
      const wanted = await this.#records.want(siteId, url, file.timemodified, path, file)
      const owner = toUse(component, componentId)
      const entry = await this.#records.find(wanted)
      if (!(await this.#records.isCurrent(wanted, entry)))
        return this.#queue.add(wanted, owner, 0, report)
      // Queued, a package of a thousand files would be checked one after the other.
      if (owner)
        await this.#records.link(wanted, [owner]).catch(ignore('link the file to its component'))
    })
  }
}

type PackageParams = [
  siteId: string,
  files: ContentFile[],
  component: string,
  componentId?: ComponentId,
  revision?: number | string,
  timemodified?: number,
  dirPath?: string,
]

interface ContentFileRequest extends Partial<FileUse> {
  siteId: string
  path?: string
  prefetch: boolean
  ignoreStale?: boolean
}

function toUse(component?: string, componentId?: ComponentId): FileUse | undefined {
  return component ? { component, componentId: ids.fixComponentId(componentId) } : undefined
}

declare module '@/kernel/services' {
  interface Services {
    $qxFilepool: Filepool
  }
}
