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
import type { TransferProgress } from '@/core/sites/types'
import { allPromises } from '@/core/util/promises'
import { ComponentFiles, isFileUpdateUnknown } from './component-files'
import { Downloads } from './downloads'
import * as ids from './ids'
import { LazyAddresses, qxFilepoolDownloadThreshold } from './lazy-addresses'
import { Migration } from './migration'
import { PackageDownloads } from './package-download'
import { PackageStatuses } from './package-status'
import { DownloadQueue } from './queue'
import { PoolRecords, isOutdated, qxFilepoolStore } from './records'
import type {
  ComponentId,
  ContentFile,
  FileEventName,
  FileOptions,
  FileSummary,
  FileUse,
  PackageProgress,
} from './types'

/**
 * Keeps the files of every site for use without a connection, and knows which components use them.
 * Files go by their address, whatever token it carries; a missing component id stands for all
 * instances where files are listed. What cannot be had for want of a file system, a file or a record
 * rejects with nothing.
 */
export class Filepool extends PackageStatuses {
  readonly getFileDownloadId = ids.getFileDownloadId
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
  readonly #packages = new PackageDownloads(this)

  constructor(qx: Services) {
    super(qx)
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
  }

  /** The event that tells what happens to a file. */
  async getFileEventNameByUrl(siteId: string, url: string): Promise<FileEventName> {
    const file = await this.#records.identify(siteId, url)
    return ids.getFileEventName(file.siteId, file.fileId)
  }

  getFilepoolFolderPath(siteId: string): string {
    return this.#records.folder(siteId)
  }

  /** Where the file of an address lies, or would lie when it is not there. */
  async getFilePathByUrl(siteId: string, url: string): Promise<string> {
    const file = await this.#records.identify(siteId, url)
    return this.#records.pathOf(file, await this.#records.find(file))
  }

  /** The folder that the unpacked package of an address has to itself. */
  async getPackageDirPathByUrl(siteId: string, url: string): Promise<string> {
    const file = await this.#records.identify(siteId, url)
    return this.#records.poolPath({ ...file, fileId: ids.getOldFileId(file.url) })
  }

  getSiteDb(siteId: string): Promise<DBHandle> {
    return this.qx.$qxSitesManager.getSiteDb(siteId)
  }

  /**
   * Answers the file's local address, after downloading it when it is missing or, unless `ignoreStale`
   * is set, outdated. Without a connection an outdated one will do.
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

  async getFileStateByUrl(
    siteId: string,
    url: string,
    timemodified = 0,
    filePath?: string,
  ): Promise<Exclude<PackageStatus, 'notdownloadable'>> {
    const wanted = await this.#records.want(siteId, url, timemodified, filePath)
    if (await this.#queue.isUnderWay(wanted)) return qxCoreDownloading
    const entry = await this.#records.find(wanted)
    if (!entry) return qxCoreNotDownloaded
    return isOutdated(entry, wanted) ? qxCoreOutdated : qxCoreDownloaded
  }

  /** Resolves while the file is queued or being downloaded, else rejects with nothing. */
  async isFileDownloadingByUrl(siteId: string, url: string): Promise<void> {
    const wanted = await this.#records.want(siteId, url)
    if (!(await this.#queue.isUnderWay(wanted))) return Promise.reject()
  }

  /** Tells how far a download is that waits or is under way, whoever has asked for it. */
  async followDownloadByUrl(
    siteId: string,
    url: string,
    listener: (progress: TransferProgress) => void,
  ): Promise<void> {
    await this.#queue.follow(await this.#records.want(siteId, url), listener)
  }

  /** The local address of a file in the pool. */
  async getInternalUrlByUrl(siteId: string, url: string): Promise<string> {
    return (await this.qx.$qxFS.getFile(await this.getFilePathByUrl(siteId, url))).toURL()
  }

  /** The local address of the folder that bears the id of an address's file. */
  async getDirectoryUrlByUrl(siteId: string, url: string): Promise<string> {
    const file = await this.#records.identify(siteId, url)
    return (await this.qx.$qxFS.getDir(this.#records.poolPath(file))).toURL()
  }

  /** The local address of a package's own folder. */
  async getPackageDirUrlByUrl(siteId: string, url: string): Promise<string> {
    return (await this.qx.$qxFS.getDir(await this.getPackageDirPathByUrl(siteId, url))).toURL()
  }

  /**
   * Resolves when a file should be downloaded before it is opened; rejects with nothing when the site
   * should rather play it. A negative size is an unknown one.
   */
  async shouldDownloadBeforeOpen(url: string, size: number): Promise<void> {
    const isSmall = size >= 0 && size <= qxFilepoolDownloadThreshold
    if (isSmall || this.qx.$qxApp.isDesktop()) return
    const type = await this.qx.$qxUtil.getMimeTypeFromUrl(url)
    if (/video|audio/.test(type)) return Promise.reject()
  }

  /**
   * The address from which an element gets its file: the local one when there is a current copy, else
   * the online one. The file is queued for the next time then, as far as its size and the connection
   * allow; a file of unknown size only with `downloadUnknown`.
   */
  getSrcByUrl(...request: Parameters<Filepool['getUrlByUrl']>): Promise<string> {
    return this.getUrlByUrl(...request)
  }

  /** The same for what is opened or linked. */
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
    const place = url.match(/#.*$/)?.[0] ?? ''
    return address + place
  }

  /**
   * Queues a file. Settles when the queue has dealt with it, which may be much later when there is no
   * connection. The first of the queue is the one with the highest priority.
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
      await this.#queue.add(wanted, toUse(component, componentId), priority, report)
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

  /** Queues files or downloads them now. Settles when all have; rejects when any failed. */
  downloadOrPrefetchFiles(
    siteId: string,
    files: ContentFile[],
    prefetch: boolean,
    ignoreStale = false,
    component?: string,
    componentId?: ComponentId,
  ): Promise<void> {
    const request = { siteId, component, componentId, prefetch, ignoreStale }
    const arrived = allPromises(files.map((file) => this.#getContentFile(file, request)))
    // Not everybody who asks for files waits for them.
    arrived.catch(() => {})
    return arrived
  }

  /** Starts the queue when it can work and does not yet. */
  checkQueueProcessing() {
    this.#queue.start()
  }

  getFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<FileSummary[]> {
    return this.#files.list(siteId, component, componentId)
  }

  /** Bytes on disk. */
  getFilesSizeByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<number> {
    return this.#files.size(siteId, component, componentId)
  }

  /** Resolves true when there is any, else rejects with nothing. */
  componentHasFiles(siteId: string, component: string, componentId?: ComponentId): Promise<true> {
    return this.#files.exist(siteId, component, componentId)
  }

  async removeFileByUrl(siteId: string, url: string): Promise<void> {
    await this.#files.remove(await this.#records.identify(siteId, url))
  }

  /** Removes also what other components use too. */
  removeFilesByComponent(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    return this.#files.removeAll(siteId, component, componentId)
  }

  /** Has a file count as outdated, so that it is downloaded again when it is next needed. */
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

  invalidateAllFiles(siteId: string): Promise<void> {
    return this.#files.invalidateSite(siteId)
  }

  /** Forgets every file of a site; the files themselves stay. */
  async clearFilepool(siteId: string): Promise<void> {
    await (await this.getSiteDb(siteId)).removeAll(qxFilepoolStore)
  }

  /** Brings what an older version stored of a site's files into today's form. */
  fillMissingExtensionInFiles(siteId: string): Promise<void> {
    return this.#migration.separateExtensions(siteId)
  }

  /** The same for the queue. */
  treatExtensionInQueue(): Promise<void> {
    return this.#migration.separateExtensionsInQueue()
  }

  /**
   * Downloads every file of a package now, into a folder of its own when `dirPath` names one. When a
   * file fails, the package goes back to its earlier status; the next try needs only what is missing.
   * A download of the package that is under way is joined.
   */
  downloadPackage(...request: PackageParams): Job<void, PackageProgress> {
    return this.#getPackage(false, ...request)
  }

  /** The same through the queue. */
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
    return prefetch
      ? this.addToQueueByUrl(siteId, url, ...use, 0, file)
      : this.downloadUrl(siteId, url, ignoreStale, ...use, file)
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
