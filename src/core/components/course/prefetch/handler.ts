import { Job } from '@/kernel/job'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import { qxCoreEventOnline, qxCoreEventPackageStatusChanged } from '@/core/events'
import type { ContentFile, FileEventName } from '@/core/filepool'
import {
  addressOf,
  getPathOnSite,
  getRevisionFromFileList,
  getTimemodifiedFromFileList,
} from '@/core/filepool/ids'
import { withFreshView } from '@/core/sites/fresh-view'
import type { Handler } from '@/core/sites/handler-registry'
import { installWorker } from '@/core/ui/frames/greet-wrapper'
import { extractDownloadableFilesFromHtmlAsFakeFileObjects } from '@/core/util/html'
import { InFlight } from '@/core/util/in-flight'
import { promiseWorks } from '@/core/util/promises'
import { sumFileSizes, type DownloadSize } from '@/core/util/sizes'
import type { CourseModule, ModuleUpdates, Place } from '../types'
import { offersUpdateCheck } from './update-check'

type Awaitable<T> = T | Promise<T>

/** Which state of a module a download holds. */
export interface PackageVersion {
  revision?: number | string
  /** Seconds. */
  timemod?: number
}

/**
 * Whether the user has asked for one module alone, so that its download may ask back. "playing" is a download
 * that opens the player: whoever presses "Re-attempt quiz" need not be asked whether to begin.
 */
export type SingleDownload = boolean | 'playing'

export function versionOfFiles(files: ContentFile[]): Required<PackageVersion> {
  return { revision: getRevisionFromFileList(files), timemod: getTimemodifiedFromFileList(files) }
}

/**
 * Makes one type of module readable without a connection. As it stands it downloads a module's intro
 * files and content files as one package; an activity overrides what differs.
 */
export class ModulePrefetchHandler implements Handler {
  /** With the module's id it names the package. */
  readonly component: string = 'core_module'

  /** Whether the module's files are its `contents` in the course. */
  readonly isResource: boolean = false

  /** The names of the updates that make a download outdated. */
  readonly updatesNames: RegExp = /^.*files$/

  /** Whether a download counts as outdated without the site's update check: nothing else tells of changes. */
  protected readonly outdatedUnlessChecked: boolean = false

  readonly #downloads = new InFlight<Job<void, 'readable'>>()

  constructor(protected readonly qx: Services) {}

  isEnabled(): unknown {
    return this.qx.$qxSite.canDownloadFiles()
  }

  isDownloadable(_at: Place): Awaitable<boolean> {
    return true
  }

  /**
   * Adjusts a status; `canCheck` tells whether the site's update check stands behind it. Has to be
   * idempotent, as it is also applied to its own result.
   */
  determineStatus(status: PackageStatus, canCheck: boolean, _module: CourseModule): PackageStatus {
    const isInDoubt = this.outdatedUnlessChecked && !canCheck && status === qxCoreDownloaded
    return isInDoubt ? qxCoreOutdated : status
  }

  /** Whether the site's update check can tell that the module has changed. */
  canUseCheckUpdates(_at: Place): Awaitable<boolean> {
    return true
  }

  /** Whether the module has changed. `entry` is the update check's answer, absent if nothing has changed. */
  hasUpdates(_at: Place, entry: ModuleUpdates | undefined): Awaitable<boolean> {
    return !!entry?.updates?.some(({ name }) => this.updatesNames.test(name))
  }

  /** Downloads the files now. */
  download(at: Place): Promise<void> {
    return this.downloadOrPrefetch(at, false)
  }

  /** Downloads through the queue. */
  prefetch(at: Place, _single: SingleDownload = false): Promise<void> {
    return this.downloadOrPrefetch(at, true)
  }

  /** Whether the content files go into the package's folder, as pages that link to each other need. */
  protected hasOwnFolder(_module: CourseModule): boolean {
    return false
  }

  /** Reads what the module's screen needs beside the contents. */
  protected async readRecord(_at: Place): Promise<unknown> {
    return undefined
  }

  /** Downloads what the contents show without listing it. */
  protected async downloadBorrowedFiles(_at: Place): Promise<void> {}

  /** Downloads a module's files. With `dirPath` the content files keep their own paths below that folder. */
  downloadOrPrefetch(at: Place, prefetch: boolean, dirPath?: string): Promise<void> {
    const { $qxFilepool: pool } = this.qx
    const read = async (fresh: Place) => {
      await Promise.all([this.loadContents(fresh, true), this.readRecord(fresh)])
      const introFiles = await this.getIntroFiles(fresh)
      return { introFiles, ...(await this.getRevisionAndTimemodified(fresh, introFiles)) }
    }
    return this.#withStatus(at, async (onReadable) => {
      const { introFiles, revision, timemod } = await this.#readAnew(at, read)
      if (this.hasOwnFolder(at.module)) {
        dirPath ??= await pool.getPackageDirPathByUrl(at.site.getId(), at.module.url ?? '')
        if (prefetch) installWorker(this.qx, dirPath).catch(ignore('install the package’s worker'))
      }
      const [siteId, ...owner] = this.#packageOf(at)
      const contents = this.getContentDownloadableFiles(at.module)
      // The last step asks for the contents once more, as a package, for the pool to count it as downloaded.
      const first = dirPath ? introFiles : [...contents, ...introFiles]
      // Only one step uses the queue: a second one would wait there behind the files of a whole course.
      const [queuesFirst, queuesPackage] = [prefetch && !dirPath, prefetch && dirPath]
      const arriving = pool.downloadOrPrefetchFiles(siteId, first, queuesFirst, false, ...owner)
      // A page in a folder of its own is shown in a frame, which would miss files that arrive later.
      if (!dirPath) onReadable()
      await arriving
      if (!dirPath) await this.downloadBorrowedFiles(at)
      const request = [siteId, contents, ...owner, revision, timemod, dirPath] as const
      await (queuesPackage ? pool.prefetchPackage(...request) : pool.downloadPackage(...request))
    })
  }

  /**
   * Runs an activity's own download and keeps the package status around it. A download of the module
   * that is under way is joined. `download` gets a fresh view of the site, so that no old answer passes for a
   * new one and none is missing. It need not wait for the files.
   */
  prefetchPackage(at: Place, download: (at: Place) => Awaitable<PackageVersion>): Promise<void> {
    return this.#withStatus(at, async (onReadable) => {
      const version = await this.#readAnew(at, download, onReadable)
      const status = await this.qx.$qxFilepool.getPackageCurrentStatus(...this.#packageOf(at))
      // If the user has played before the files arrived, the download may be outdated already, and stays so.
      if (status === qxCoreDownloading) await this.setDownloaded(at, version)
    })
  }

  #readAnew<T>(at: Place, read: (at: Place) => T, onRead?: () => void): Promise<Awaited<T>> {
    return withFreshView(at.site, (site) => read({ ...at, site }), onRead)
  }

  /** Marks the package as downloading before the first read, so that any later change outdates it. */
  #withStatus(at: Place, download: (onReadable: () => void) => Promise<void>): Promise<void> {
    const { $qxApp: app, $qxLang: language } = this.qx
    const isRunning = !!this.#downloads.get(this.getUniqueId(at))
    if (!isRunning && !app.isOnline()) {
      return language.translateAndReject('qx.core.networkerrormsg')
    }
    const run = async (onReadable: () => void) => {
      try {
        await this.#expireUnversionedFiles(at).catch(ignore('expire the files of an update'))
        await this.setDownloading(at)
        await download(onReadable)
      } catch (error) {
        const isOffline = !app.isOnline()
        const status = await this.qx.$qxFilepool.getPackageCurrentStatus(...this.#packageOf(at))
        return this.setPreviousStatusAndReject(at, error).finally(() => {
          // With another status, the user has deleted the download.
          if (isOffline && status === qxCoreDownloading) this.#startAgainOnline(at)
        })
      }
    }
    return this.addOngoingDownload(at, (onReadable) =>
      this.#joinOtherWindow(at, () => run(onReadable)),
    )
  }

  /** Repeats a download once the connection is back, unless the user deletes or starts it first. */
  #startAgainOnline(at: Place) {
    const { $qxApp: app, $qxEvents: events, $qxSitesManager: sites } = this.qx
    const end = () => observers.forEach((observer) => observer.off())
    const [siteId, component, moduleId] = this.#packageOf(at)
    const observers = [
      events.on(qxCoreEventPackageStatusChanged, (change) => {
        const isOurs = change.component === component && change.componentId === moduleId
        if (isOurs && change.siteid === siteId) end()
      }),
      events.on(qxCoreEventOnline, () => {
        if (app.isNetworkAccessLimited()) return
        end()
        if (sites.isCurrentSite(siteId)) this.prefetch(at).catch(ignore('start a download again'))
      }),
    ]
  }

  /** Downloads, but not while another window does: both would write to the same files. */
  async #joinOtherWindow(at: Place, download: () => Promise<void>): Promise<void> {
    const name = `download ${this.getUniqueId(at)}`
    const isFree = await navigator.locks.request(name, { ifAvailable: true }, async (lock) => {
      if (lock) await download()
      return !!lock
    })
    if (isFree) return
    await navigator.locks.request(name, async () => {
      const status = await this.qx.$qxFilepool.getPackageCurrentStatus(...this.#packageOf(at))
      if (status !== qxCoreDownloaded) await download()
    })
  }

  /** Has files without a version downloaded again, since the pool would take any older copy for current. */
  async #expireUnversionedFiles(at: Place): Promise<void> {
    const { $qxFilepool: pool } = this.qx
    const stored = await pool.getPackageCurrentStatus(...this.#packageOf(at))
    const status = this.determineStatus(stored, offersUpdateCheck(at.site), at.module)
    if (status === qxCoreDownloaded || status === qxCoreDownloading) return
    await pool.invalidateUnversionedFiles(...this.#packageOf(at))
  }

  /** Starts a download and records it until it settles, unless one is recorded already. */
  async addOngoingDownload(
    at: Place,
    start: (onReadable: () => void) => Promise<void>,
  ): Promise<void> {
    const run = () => new Job<void, 'readable'>((report) => start(() => report('readable')))
    await this.#downloads.join(this.getUniqueId(at), run)
  }

  /**
   * Resolves once a download that was just asked for lacks nothing but files that may follow, so that a screen
   * can open meanwhile.
   */
  untilReadable(at: Place, download: Promise<void>): Promise<void> {
    const running = this.#downloads.get(this.getUniqueId(at))
    return new Promise((resolve, reject) => {
      running?.onProgress(() => resolve())
      download.then(resolve, reject)
    })
  }

  getUniqueId({ module, site }: Place): string {
    return `${site.getId()}:${this.component}#${module.id}`
  }

  /** The download of the module that is under way, the activity's own or the file pool's. */
  getOngoingDownload(at: Place): PromiseLike<void> | undefined {
    return (
      this.#downloads.get(this.getUniqueId(at)) ??
      this.qx.$qxFilepool.getPackageDownloadPromise(...this.#packageOf(at))
    )
  }

  isDownloading(at: Place): boolean {
    return !!this.getOngoingDownload(at)
  }

  setDownloading(at: Place): Promise<void> {
    return this.qx.$qxFilepool.storePackageStatus(...this.#packageOf(at), qxCoreDownloading)
  }

  setDownloaded(at: Place, { revision, timemod }: PackageVersion = {}): Promise<void> {
    const { $qxFilepool: pool } = this.qx
    return pool.storePackageStatus(...this.#packageOf(at), qxCoreDownloaded, revision, timemod)
  }

  async setPreviousStatusAndReject(at: Place, error: unknown): Promise<never> {
    await this.qx.$qxFilepool
      .setPackagePreviousStatus(...this.#packageOf(at))
      .catch(ignore('restore the package status'))
    throw error
  }

  /** Fills the module's `contents`. */
  async loadContents({ module, courseId, site }: Place, ignoreCache = false): Promise<void> {
    if (!this.isResource) return
    const { $qxCourse: courses } = this.qx
    const siteId = site.getId()
    await (ignoreCache
      ? courses.loadModuleContents(module, courseId, undefined, false, true, siteId)
      : courses.loadListedContents(module, courseId, siteId))
  }

  async getFiles(at: Place): Promise<ContentFile[]> {
    await this.loadContents(at)
    return [...(await this.getIntroFiles(at)), ...this.getContentDownloadableFiles(at.module)]
  }

  async getIntroFiles({ module }: Place): Promise<ContentFile[]> {
    return this.getIntroFilesFromInstance(module)
  }

  /**
   * The files of a module's intro. It also shows files that the site does not list with it, such as pictures
   * of the course. Those that it lists go by the URLs in the text: the file pool tells `a.jpg?time=1` from
   * `a.jpg`.
   */
  getIntroFilesFromInstance(
    module: CourseModule,
    { intro, introfiles = [] }: { intro?: string; introfiles?: ContentFile[] } = {},
  ): ContentFile[] {
    const shown = extractDownloadableFilesFromHtmlAsFakeFileObjects(
      intro || module.description || '',
    )
    const listed = new Map(introfiles.map((file) => [getPathOnSite(file), file]))
    const found = shown.map((file) => ({ ...listed.get(getPathOnSite(file)), ...file }))
    const paths = new Set(shown.map(getPathOnSite))
    return [...introfiles.filter((file) => !paths.has(getPathOnSite(file))), ...found]
  }

  getContentDownloadableFiles({ contents = [] }: CourseModule): ContentFile[] {
    return contents.filter((file) => this.isFileDownloadable(file))
  }

  isFileDownloadable(file: ContentFile): boolean {
    return file.type === 'file'
  }

  /** The file events of the module's content files. */
  async getFileEventNames(at: Place): Promise<FileEventName[]> {
    const urls = await this.#contentUrls(at)
    const siteId = at.site.getId()
    return Promise.all(urls.map((url) => this.qx.$qxFilepool.getFileEventNameByUrl(siteId, url)))
  }

  /** Like `getFileEventNames`, for the files that are queued or being downloaded. */
  async getDownloadingFilesEventNames(at: Place): Promise<FileEventName[]> {
    const { $qxFilepool: pool } = this.qx
    const siteId = at.site.getId()
    const names = (await this.#contentUrls(at)).map(async (url) =>
      (await promiseWorks(pool.isFileDownloadingByUrl(siteId, url)))
        ? [await pool.getFileEventNameByUrl(siteId, url)]
        : [],
    )
    return (await Promise.all(names)).flat()
  }

  /** The size of a module's download. Never fails: the size is unknown when the files cannot be listed. */
  getDownloadSize(at: Place): Promise<DownloadSize | number> {
    const unknown = { size: -1, total: false }
    return this.getFiles(at)
      .then(sumFileSizes)
      .catch(ignore('list the files of an activity', () => unknown))
  }

  /** The size of the downloaded files, in bytes. */
  getDownloadedSize(at: Place): Promise<number> {
    return this.qx.$qxFilepool.getFilesSizeByComponent(...this.#packageOf(at))
  }

  async getRevision(at: Place): Promise<number | string> {
    return (await this.getRevisionAndTimemodified(at)).revision
  }

  async getTimemodified(at: Place): Promise<number> {
    return (await this.getRevisionAndTimemodified(at)).timemod
  }

  /** The version of a module's contents. Entries that cannot be downloaded count, too. */
  async getRevisionAndTimemodified(
    at: Place,
    introFiles?: ContentFile[],
  ): Promise<Required<PackageVersion>> {
    await this.loadContents(at)
    const files = [...(introFiles ?? (await this.getIntroFiles(at))), ...(at.module.contents ?? [])]
    return versionOfFiles(files)
  }

  /** Expires all that a download holds, so that the next one fetches it anew. */
  async invalidateContent(at: Place): Promise<void> {
    await Promise.all([
      this.qx.$qxCourse.invalidateModule(at.module.id, at.site.getId()),
      this.qx.$qxFilepool.invalidateFilesByComponent(...this.#packageOf(at)),
    ])
  }

  /** Expires the answers that the module's status is computed from. */
  async invalidateModule({ module, site }: Place): Promise<void> {
    await this.qx.$qxCourse.invalidateModule(module.id, site.getId())
  }

  removeFiles(at: Place): Promise<void> {
    return this.qx.$qxFilepool.removeFilesByComponent(...this.#packageOf(at))
  }

  async #contentUrls(at: Place): Promise<string[]> {
    await this.loadContents(at)
    return this.getContentDownloadableFiles(at.module).map(addressOf)
  }

  #packageOf({ module, site }: Place) {
    return [site.getId(), this.component, module.id] as const
  }
}
