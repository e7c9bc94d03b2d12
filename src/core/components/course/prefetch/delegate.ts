import { Job } from '@/kernel/job'
import { ignore, logFailure } from '@/kernel/log'
import { resolveObject, type HandlerSource } from '@/kernel/resolve'
import {
  qxCoreDontShowError,
  qxCoreDownloading,
  qxCoreNotDownloadable,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import type { ComponentId, ContentFile, PackageRecord } from '@/core/filepool'
import { addressOf } from '@/core/filepool/ids'
import { qxFilepoolPackagesStore } from '@/core/filepool/records'
import { HandlerRegistry } from '@/core/sites/handler-registry'
import type { Site } from '@/core/sites/site'
import { InFlight } from '@/core/util/in-flight'
import { promiseFails, settleAll } from '@/core/util/promises'
import { addDownloadSizes, type DownloadSize } from '@/core/util/sizes'
import { getSectionsModules } from '../sections'
import type { CourseModule } from '../types'
import type { ModulePrefetchHandler } from './handler'
import { completeDownloads, IncompleteDownload } from './incomplete-download'
import { cacheStatus, ModulePackage } from './module-package'
import { toPrefetchHandler, type PlainPrefetchHandler } from './from-add-on'
import { StatusCache } from './status-cache'
import {
  checkUpdates,
  invalidateUpdateCheck,
  offersUpdateCheck,
  type CourseUpdates,
  type ToCheck,
} from './update-check'

/** The downloadable modules of a list by their status, and the status of them all. */
export type ModulesStatus = Record<Exclude<PackageStatus, 'notdownloadable'>, CourseModule[]> & {
  total: number
  status: PackageStatus
}

/**
 * The prefetch handlers by module type, and every question about downloading a module. An operation
 * stays with the site that was current when it began. A type without an enabled handler is not
 * downloadable.
 */
export class CoursePrefetchDelegate extends HandlerRegistry<ModulePrefetchHandler> {
  protected override readonly kind = 'prefetch handler'

  readonly #statusCache = new StatusCache()
  readonly #runs = new InFlight<Job<void, number>>()
  readonly #checks = new InFlight<Promise<CourseUpdates>>()

  /** Answers false, and keeps the first handler, when the type has one already. */
  registerPrefetchHandler(
    _addon: string,
    moduleType: string,
    source: HandlerSource<ModulePrefetchHandler | PlainPrefetchHandler>,
  ): boolean {
    const resolve = () => resolveObject(this.qx, source, true) as PlainPrefetchHandler
    return this.register(moduleType, () => toPrefetchHandler(this.qx, resolve()))
  }

  updatePrefetchHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  getPrefetchHandlerFor(moduleType: string): ModulePrefetchHandler | undefined {
    return this.get(moduleType)
  }

  clearStatusCache() {
    this.#statusCache.clear()
  }

  invalidateModuleStatusCache(module: CourseModule) {
    const siteId = this.qx.$qxSite.getId()
    const component = this.get(module.modname)?.component
    if (siteId && component) this.#statusCache.of(siteId, component, module.id).invalidate()
  }

  /** Takes over a status that the file pool has stored for the current site. */
  updateStatusCache(component: string, componentId: ComponentId, status: PackageStatus) {
    const siteId = this.qx.$qxSite.getId()
    if (!siteId) return
    const cache = this.#statusCache.of(siteId, component, componentId)
    cache.announcements++
    cacheStatus(this.qx, siteId, cache, status)
  }

  async isModuleDownloadable(module: CourseModule, courseId: number): Promise<boolean> {
    return this.#packageOf(module, courseId)?.isDownloadable() ?? false
  }

  /** The status as the module's handler sees it. Without a `course`, no interrupted download can restart. */
  determineModuleStatus(
    module: CourseModule,
    status: PackageStatus,
    restoreDownloads = false,
    canCheck = this.canCheckUpdates(),
  ): PackageStatus {
    const { course = 0 } = module
    const found = this.#packageOf(module, course)
    return found?.adjust(status, restoreDownloads && course > 0, canCheck) ?? status
  }

  /** The status of a module's download; nothing when it cannot be had. Restarts an interrupted download. */
  async getModuleStatus(
    module: CourseModule,
    courseId: number,
    revision?: number | string,
    timemodified?: number,
    updates?: CourseUpdates | false,
  ): Promise<PackageStatus | undefined> {
    const found = this.#packageOf(module, courseId)
    return found?.getStatus({ revision, timemod: timemodified, updates }) ?? qxCoreNotDownloadable
  }

  /** The statuses of a section's modules, with one update check for all of them. */
  async getModulesStatus(
    sectionId: number,
    modules: CourseModule[],
    courseId: number,
    refresh = false,
    restoreDownloads = false,
  ): Promise<ModulesStatus> {
    const packages = this.#packagesOf(modules, courseId)
    const updates = await this.getCourseUpdatesByCourseId(courseId).catch(
      ignore('ask for the course updates', () => false as const),
    )
    const statuses = packages.map(async (found) => {
      const { at, cache } = found
      const cached = !refresh && cache.fresh('status')
      // While nobody knows whether a module can be downloaded, it counts as missing: its download says why.
      const isUndecided = !cached && (await promiseFails(found.mayDownload()))
      if (isUndecided) return { module: at.module, status: qxCoreNotDownloaded } as const
      const status = cached
        ? found.adjust(cached, restoreDownloads, !!updates && updates[at.module.id] !== false)
        : await found.getStatus({ updates })
      if (!status) return Promise.reject()
      if (status !== qxCoreNotDownloadable) {
        cache.set('sectionid', sectionId)
        found.cacheStatus(status)
      }
      return { module: at.module, status }
    })
    return this.#group(await Promise.all(statuses))
  }

  /** Goes on with the downloads that the end of the application has interrupted. */
  async resumeDownloads(): Promise<void> {
    const { $qxApp: app, $qxCourse: course, $qxFilepool: pool } = this.qx
    const site = this.#currentSite
    if (!site || !app.isOnline() || app.isNetworkAccessLimited()) return
    const packages = await site.getDb().getAll<PackageRecord>(qxFilepoolPackagesStore)
    const interrupted = packages.filter(({ status }) => status === qxCoreDownloading)
    if (interrupted.length) await this.whenLoaded()
    const resume = async ({ componentId }: PackageRecord) => {
      const module = await course.getModule(Number(componentId), undefined, undefined, true)
      const file = module.modname === 'resource' ? module.contents?.[0] : undefined
      // Rejects, and so skips, a large film: its download may have begun only because it was played.
      if (file) await pool.shouldDownloadBeforeOpen(addressOf(file), file.filesize ?? -1)
      // Asking for the status of an interrupted download restarts it.
      await this.getModuleStatus(module, module.course)
    }
    await settleAll(interrupted.map(resume))
  }

  async moduleHasUpdates(
    module: CourseModule,
    courseId: number,
    updates: CourseUpdates,
  ): Promise<boolean> {
    const found = this.#packageOf(module, courseId)
    return !!found && found.handler.hasUpdates(found.at, updates[module.id] || undefined)
  }

  /** The size of a module's download; nothing if it cannot be downloaded or measured. */
  async getModuleDownloadSize(
    module: CourseModule,
    courseId: number,
  ): Promise<DownloadSize | number | undefined> {
    return this.#packageOf(module, courseId)?.getDownloadSize() ?? 0
  }

  /** The size of those modules whose download is missing or outdated. */
  async getDownloadSize(modules: CourseModule[], courseId: number): Promise<DownloadSize> {
    const sizes = this.#packagesOf(modules, courseId).map(async (found) => {
      const status = await found.getStatus()
      if (status !== qxCoreNotDownloaded && status !== qxCoreOutdated) return []
      return [(await found.getDownloadSize()) ?? -1]
    })
    return addDownloadSizes((await Promise.all(sizes)).flat())
  }

  /** The size of a module's downloaded files, in bytes. */
  async getModuleDownloadedSize(module: CourseModule, courseId: number): Promise<number> {
    return this.#packageOf(module, courseId)?.getDownloadedSize() ?? 0
  }

  async getModuleRevision(
    module: CourseModule,
    courseId: number,
  ): Promise<number | string | undefined> {
    return this.#packageOf(module, courseId)?.getRevision() ?? Promise.reject()
  }

  async getModuleTimemodified(module: CourseModule, courseId: number): Promise<number | undefined> {
    return this.#packageOf(module, courseId)?.getTimemodified() ?? Promise.reject()
  }

  async getModuleFiles(module: CourseModule, courseId: number): Promise<ContentFile[]> {
    const found = this.#packageOf(module, courseId)
    return found ? found.handler.getFiles(found.at) : Promise.reject()
  }

  async removeModuleFiles(module: CourseModule, courseId: number): Promise<void> {
    return this.#packageOf(module, courseId)?.remove() ?? Promise.reject()
  }

  /** Has the next statuses of these modules computed from new answers of the site. */
  async invalidateModules(modules: CourseModule[], courseId: number): Promise<void> {
    await Promise.all([
      ...this.#packagesOf(modules, courseId).map((found) => found.invalidate()),
      this.qx.$qxCourse.invalidateListedContents(courseId),
      this.invalidateCourseUpdates(courseId),
    ])
  }

  async prefetchModule(module: CourseModule, courseId: number, single = false): Promise<void> {
    const found = this.#packageOf(module, courseId)
    await found?.handler.prefetch(found.at, single)
  }

  /**
   * Downloads modules and reports the id of each one that is done. Rejects with an `IncompleteDownload` once all
   * have ended. A run of the same id that is under way is joined.
   */
  prefetchAll(id: string, modules: CourseModule[], courseId: number): Job<void, number> {
    const prefetch = async (report: (moduleId: number) => void) => {
      const download = async (found: ModulePackage) => {
        const { module } = found.at
        try {
          if (await found.mayDownload()) await found.handler.prefetch(found.at)
        } catch (reason) {
          // No failure: this run has joined a download whose question the user has declined.
          if (reason === qxCoreDontShowError) return
          logFailure('Could not download a module', reason)
          throw new IncompleteDownload([{ name: module.name, reason }])
        }
        report(module.id)
      }
      await completeDownloads(this.#packagesOf(modules, courseId).map(download))
    }
    return this.#runs.join(this.#runKey(id), () => new Job(prefetch))
  }

  isBeingDownloaded(id: string): boolean {
    return !!this.#runs.get(this.#runKey(id))
  }

  canCheckUpdates(): boolean {
    return offersUpdateCheck(this.qx.$qxSite)
  }

  async canModuleUseCheckUpdates(module: CourseModule, courseId: number): Promise<boolean> {
    const found = this.#packageOf(module, courseId)
    return !!found && found.handler.canUseCheckUpdates(found.at)
  }

  /** Which of the downloaded modules have changed. Rejects, without a reason, where the site cannot check. */
  async getCourseUpdates(
    modules: CourseModule[],
    courseId: number,
    site = this.#currentSite,
  ): Promise<CourseUpdates> {
    if (!site || !offersUpdateCheck(site)) return Promise.reject()
    const key = `${site.getId()}:${courseId}#${modules.map(({ id }) => id)}`
    return this.#checks.join(key, async () => {
      const { toCheck, unchecked } = await listToCheck(this.#packagesOf(modules, courseId, site))
      return {
        ...unchecked,
        ...(toCheck.length && (await checkUpdates(this.qx, site, courseId, toCheck))),
      }
    })
  }

  /** Like `getCourseUpdates`, for a whole course. All rows and sections that ask at once share one check. */
  async getCourseUpdatesByCourseId(
    courseId: number,
    site = this.#currentSite,
  ): Promise<CourseUpdates> {
    if (!site || !offersUpdateCheck(site)) return Promise.reject()
    return this.#checks.join(`${site.getId()}:${courseId}`, async () => {
      const reading = [{ omitExpires: true }, site.getId()] as const
      const sections = await site.unlessSilent(
        this.qx.$qxCourse.getSections(courseId, false, true, ...reading),
      )
      return sections
        ? this.getCourseUpdates(getSectionsModules(sections.data), courseId, site)
        : {}
    })
  }

  async invalidateCourseUpdates(courseId: number): Promise<void> {
    await invalidateUpdateCheck(await this.qx.$qxSitesManager.getSite(), courseId)
  }

  #group(statuses: { module: CourseModule; status: PackageStatus }[]): ModulesStatus {
    const lists = { notdownloaded: [], downloaded: [], downloading: [], outdated: [] }
    const result: ModulesStatus = { ...lists, total: 0, status: qxCoreNotDownloadable }
    for (const { module, status } of statuses) {
      if (status === qxCoreNotDownloadable) continue
      result[status].push(module)
      result.total++
      result.status = this.qx.$qxFilepool.determinePackagesStatus(result.status, status)
    }
    return result
  }

  #packageOf(module: CourseModule, courseId: number, site = this.#currentSite) {
    const handler = this.get(module.modname)
    if (!handler || !site) return undefined
    const cache = this.#statusCache.of(site.getId(), handler.component, module.id)
    return new ModulePackage(this.qx, { module, courseId, site }, handler, cache)
  }

  /** The downloadable modules. One that is closed to the user is left out: the site would refuse it. */
  #packagesOf(modules: CourseModule[], courseId: number, site = this.#currentSite) {
    return modules
      .filter(({ uservisible }) => uservisible !== false)
      .flatMap((module) => this.#packageOf(module, courseId, site) ?? [])
  }

  #runKey(id: string): string {
    return `${this.#currentSite?.getId()}:${id}`
  }

  get #currentSite(): Site | undefined {
    return this.qx.$qxSitesManager.getCurrentSite()
  }
}

/** Sorts the downloaded modules into those to ask the site about and those that it cannot check. */
async function listToCheck(packages: ModulePackage[]) {
  const toCheck: ToCheck[] = []
  const unchecked: CourseUpdates = {}
  const sort = async (found: ModulePackage) => {
    const { id } = found.at.module
    const since = await found.getDownloadTime()
    if (since === undefined) return
    const canCheck = await found.handler.canUseCheckUpdates(found.at)
    if (canCheck) toCheck.push({ contextlevel: 'module', id, since })
    else unchecked[id] = false
  }
  await Promise.all(packages.map((found) => sort(found).catch(ignore('list a module to check'))))
  return { toCheck: toCheck.sort((a, b) => a.id - b.id), unchecked }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCoursePrefetchDelegate: CoursePrefetchDelegate
  }
}
