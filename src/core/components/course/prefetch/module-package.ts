import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreNotDownloadable,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import { qxCoreEventSectionStatusChanged } from '@/core/events'
import { orNone } from '@/core/util/failures'
import type { DownloadSize } from '@/core/util/sizes'
import type { Place } from '../types'
import type { ModulePrefetchHandler, PackageVersion } from './handler'
import type { ModuleCache } from './status-cache'
import { offersUpdateCheck, type CourseUpdates } from './update-check'

/** What a caller knows already, so that it need not be asked for. */
export interface StatusHints extends PackageVersion {
  /** False when the update check cannot be used. */
  updates?: CourseUpdates | false
}

/** Caches a status. A change expires the module's other values and is announced for its section. */
export function cacheStatus(
  qx: Services,
  siteid: string,
  cache: ModuleCache,
  status: PackageStatus,
) {
  const previous = cache.stale('status')
  const hasChanged = !!previous && previous !== status
  if (hasChanged) cache.invalidate()
  cache.set('status', status)
  if (!hasChanged) return
  const sectionid = cache.stale('sectionid')
  qx.$qxEvents.trigger(qxCoreEventSectionStatusChanged, { sectionid, siteid })
}

/** One module's download, as its handler and the status cache tell it together. */
export class ModulePackage {
  constructor(
    private readonly qx: Services,
    readonly at: Place,
    readonly handler: ModulePrefetchHandler,
    readonly cache: ModuleCache,
  ) {}

  /** Whether the module can be downloaded. False if its handler fails, which is asked again next time. */
  isDownloadable(): Promise<boolean> {
    return this.mayDownload().catch(ignore('ask whether a module can be downloaded', () => false))
  }

  /** Like `isDownloadable`, but rejects while nobody knows, as after a passing failure. */
  async mayDownload(): Promise<boolean> {
    const { at, cache, handler } = this
    const ask = async () => handler.isDownloadable(at)
    return cache.fresh('downloadable') ?? cache.set('downloadable', await orNone(ask(), false))
  }

  /**
   * The status of the download, or nothing when it cannot be told. Restarts an interrupted download. A caller
   * that knows the version on the site gets no cached status, which may be older.
   */
  async getStatus(hints: StatusHints = {}): Promise<PackageStatus | undefined> {
    if (!(await this.isDownloadable())) return qxCoreNotDownloadable
    const cached = hints.revision === undefined ? this.cache.fresh('status') : undefined
    const { status, canCheck } = cached
      ? { status: cached, canCheck: offersUpdateCheck(this.at.site) }
      : await this.#computeStatus(hints)
    return status && this.adjust(status, true, canCheck)
  }

  adjust(status: PackageStatus, restoreDownloads: boolean, canCheck: boolean): PackageStatus {
    const { at, cache, handler } = this
    if (status !== qxCoreDownloading || !restoreDownloads) {
      return handler.determineStatus(status, canCheck, at.module)
    }
    if (!cache.isRestarting && !handler.isDownloading(at)) {
      this.#restart().catch(ignore('restart a download'))
    }
    return status
  }

  cacheStatus(status: PackageStatus) {
    cacheStatus(this.qx, this.at.site.getId(), this.cache, status)
  }

  /** When the module was downloaded, in seconds; nothing unless that download counts as current. */
  async getDownloadTime(): Promise<number | undefined> {
    if (!(await this.isDownloadable())) return undefined
    if ((this.cache.fresh('status') ?? qxCoreDownloaded) !== qxCoreDownloaded) return undefined
    const stored = await this.qx.$qxFilepool
      .getPackageData(...this.#key)
      .catch(ignore('read the package'))
    if (stored?.status !== qxCoreDownloaded) return undefined
    return stored.downloadtime ?? stored.timemodified ?? 0
  }

  async getDownloadSize(): Promise<DownloadSize | number | undefined> {
    if (!(await this.isDownloadable())) return undefined
    return this.cache.remember('downloadSize', () => this.handler.getDownloadSize(this.at))
  }

  async getDownloadedSize(): Promise<number> {
    if (!(await this.isDownloadable())) return 0
    const measure = () => this.handler.getDownloadedSize(this.at)
    return (await this.cache.remember('downloadedSize', measure)) ?? 0
  }

  getRevision(): Promise<number | string | undefined> {
    return this.cache.remember('revision', () => this.handler.getRevision(this.at))
  }

  getTimemodified(): Promise<number | undefined> {
    return this.cache.remember('timemodified', () => this.handler.getTimemodified(this.at))
  }

  async remove(): Promise<void> {
    try {
      await this.handler.removeFiles(this.at)
      this.cache.set('downloadedSize', 0)
    } finally {
      // Also after a failure: if one file could not be deleted, others are gone, and the rest is no download.
      await this.qx.$qxFilepool.storePackageStatus(...this.#key, qxCoreNotDownloaded)
    }
  }

  async invalidate(): Promise<void> {
    await this.handler.invalidateModule(this.at).catch(ignore('invalidate a module'))
    this.cache.invalidate()
  }

  async #restart(): Promise<void> {
    const { at, cache, handler } = this
    cache.isRestarting = true
    try {
      await handler.prefetch(at)
    } catch (error) {
      // A restart that fails before it begins, as it does offline, would leave the spinner for ever.
      if (!handler.isDownloading(at)) await handler.setPreviousStatusAndReject(at, error)
    } finally {
      cache.isRestarting = false
    }
  }

  async #computeStatus(hints: StatusHints): Promise<{ status?: PackageStatus; canCheck: boolean }> {
    const { at, cache, handler } = this
    const { announcements } = cache
    // A download or a removal that happened meanwhile knows better than this computation.
    const isOvertaken = () => cache.announcements !== announcements
    let canCheck = offersUpdateCheck(at.site)
    const stored = await this.qx.$qxFilepool.getPackageCurrentStatus(...this.#key)
    let status: PackageStatus | undefined = handler.determineStatus(stored, canCheck, at.module)
    if (status === qxCoreDownloaded) {
      const updates = hints.updates ?? (await this.#getCourseUpdates())
      const entry = updates && updates[at.module.id]
      canCheck = entry !== false
      status = await this.#judge(hints, entry, isOvertaken).catch(
        ignore('tell whether a download is outdated'),
      )
    }
    if (!status || isOvertaken()) return { status: cache.stale('status'), canCheck }
    this.cacheStatus(status)
    return { status, canCheck }
  }

  /** Compares a known version even if the site has an update check, whose answer may be cached. */
  async #judge(
    hints: StatusHints,
    entry: CourseUpdates[number] | undefined,
    isOvertaken: () => boolean,
  ): Promise<PackageStatus> {
    const comparesVersions = entry === false || hints.revision !== undefined
    const status = comparesVersions
      ? await this.#compareVersions(hints, isOvertaken)
      : qxCoreDownloaded
    return entry === false || status !== qxCoreDownloaded
      ? status
      : this.#applyUpdates(entry, isOvertaken)
  }

  #getCourseUpdates(): Promise<CourseUpdates | false> {
    const { courseId, site } = this.at
    const check = this.qx.$qxCoursePrefetchDelegate.getCourseUpdatesByCourseId(courseId, site)
    return check.catch(ignore('ask for the course updates', () => false))
  }

  async #applyUpdates(
    entry: Exclude<CourseUpdates[number], false>,
    isOvertaken: () => boolean,
  ): Promise<PackageStatus> {
    const hasUpdates = await this.handler.hasUpdates(this.at, entry)
    if (!hasUpdates || isOvertaken()) return qxCoreDownloaded
    await this.qx.$qxFilepool
      .storePackageStatus(...this.#key, qxCoreOutdated)
      .catch(ignore('store that a download is outdated'))
    return qxCoreOutdated
  }

  async #compareVersions(
    hints: PackageVersion,
    isOvertaken: () => boolean,
  ): Promise<PackageStatus> {
    const [revision, timemodified] = await Promise.all([
      hints.revision ?? this.getRevision(),
      hints.timemod ?? this.getTimemodified(),
    ])
    // The pool would read an unknown revision as 0, and call a good download outdated.
    if (revision === undefined || isOvertaken()) return qxCoreDownloaded
    return this.qx.$qxFilepool.getPackageStatus(...this.#key, revision, timemodified)
  }

  get #key() {
    return [this.at.site.getId(), this.handler.component, this.at.module.id] as const
  }
}
