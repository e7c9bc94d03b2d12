/*
 * Sits between the course screens and the prefetch delegate: it turns module statuses and running
 * downloads into the fields that section rows and activity menus show. For a section, a status is
 * read first, the modules to download are derived from it, and progress is then written onto the
 * section object itself, where `dwnModuleIds` marks a download that is already being counted.
 * Menus work the same way through a `ModuleScreen`, which package status events refresh. Apart
 * from one flag, state lives in the sections, modules and screens that callers pass in, so these
 * are changed in place.
 */
import { ref } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { Params } from '@/kernel/navigation/states'
import type { Services } from '@/kernel/services'
import { qxCoreDownloading, qxCoreNotDownloadable, type PackageStatus } from '@/core/constants'
import { qxCoreEventPackageStatusChanged } from '@/core/events'
import type { DownloadSize } from '@/core/util/sizes'
import {
  describeDownload,
  describeTime,
  getDownloadTime,
  statusIcons,
  type ModulePrefetchInfo,
  type ModuleScreen,
} from './module-downloads'
import { findTarget } from './module-navigation'
import { tapRow } from './module-row'
import type { ModulesStatus } from './prefetch/delegate'
import type { ModulePrefetchHandler } from './prefetch/handler'
import { completeDownloads } from './prefetch/incomplete-download'
import { toPrefetchHandler, type PlainPrefetchHandler } from './prefetch/from-add-on'
import {
  getSectionDownloadId,
  modulesToDownload,
  showStatus,
  type SectionEntry,
} from './section-row'
import { getSectionsModules, isAllSections, sectionHasContent } from './sections'
import type { CompletionStatuses, CourseModule, CourseSection } from './types'

/**
 * What course screens, activities and links do with sections and modules. Where the user is asked or told
 * something, this rejects without a reason if they have declined, or have seen the failure already.
 */
export class CourseHelper {
  readonly getSectionDownloadId = getSectionDownloadId
  readonly getSectionsModules = getSectionsModules
  readonly sectionHasContent = sectionHasContent

  /**
   * Belongs to the service and not to a course, so it outlives the screens; the course module's
   * logout listener sets it back to false.
   */
  readonly #isDownloadSectionsEnabled = ref(false)

  constructor(private readonly qx: Services) {}

  /** Whether sections show their download buttons. One reactive flag for all courses. */
  isDownloadSectionsEnabled(): boolean {
    return this.#isDownloadSectionsEnabled.value
  }

  setDownloadSectionsEnabled(isEnabled: boolean): boolean {
    return (this.#isDownloadSectionsEnabled.value = isEnabled)
  }

  /**
   * Prepares the modules of these sections for their rows, and opens the one with `moduleId`. Answers
   * whether any section has content.
   */
  addContentHandlerControllerForSectionModules(
    sections: (CourseSection | undefined)[],
    courseId: number,
    moduleId?: number | string | null,
    completionStatuses?: CompletionStatuses | false,
  ): boolean {
    // Changes the modules in place: `_controller` receives an initialiser, which fills a row only
    // when it is run later, or at once by `tapRow`.
    const { $qxCourseDelegate: delegate } = this.qx
    // Missing entries must go first, because `sectionHasContent` is given a real section.
    const shown = sections.filter((section) => section !== undefined).filter(sectionHasContent)
    for (const { id: sectionId, modules = [] } of shown) {
      for (const module of modules) {
        const { id, modname } = module
        // With `false` or no statuses a module keeps what it had. With statuses, a module that
        // they do not list loses its old one.
        if (completionStatuses) module.completionstatus = completionStatuses[id]
        const row = delegate.getContentHandlerControllerFor(modname, module, courseId, sectionId)
        module._controller = row
        // The id may come as text from a link: '42' becomes 42 and matches. A missing id becomes
        // NaN, which equals nothing, so no module opens. A module without `uservisible` counts as
        // visible; only an explicit false blocks the tap.
        if (id === Number(moduleId) && module.uservisible !== false) tapRow(row)
      }
    }
    // Says nothing about `moduleId`: the answer is true even if that module was not among the
    // sections.
    return shown.length > 0
  }

  async getModuleCourseIdByInstance(
    instanceId: number,
    moduleType: string,
    siteId?: string,
  ): Promise<number> {
    const { $qxCourse: course, $qxUtil: util } = this.qx
    try {
      return (await course.getModuleBasicInfoByInstance(instanceId, moduleType, siteId)).course
    } catch (error) {
      // The user sees the error here, so the rejection carries no reason and a caller has nothing
      // left to show.
      util.showErrorModalDefault(error, 'qx.course.errorgetmodule')
      return Promise.reject()
    }
  }

  /** Opens the module's course, which then opens the module. */
  async navigateToModule(
    moduleId: number,
    siteId?: string,
    courseId?: number,
    sectionId?: number,
  ): Promise<void> {
    const { $qxNavigation: navigation, $qxSitesManager: sites, $qxUtil: util } = this.qx
    // Filled by `find`. It stays undefined when the module has no screen to open, and the method
    // then resolves without navigating.
    let redirect: Params | undefined
    const find = async () => {
      const site = await sites.getSite(siteId)
      const target = await findTarget(this.qx, site, moduleId, courseId, sectionId)
      redirect = target && { siteid: site.getId(), ...target }
    }
    if (!(await util.perform(find, 'qx.course.errorgetmodule'))) return Promise.reject()
    // Outside of `perform`, whose loading overlay would stay while an open editor asks whether to leave.
    if (redirect) await navigation.go('redirect', redirect)
  }

  /** Updates a section's download status. With `restoreDownloads`, follows one that is still running. */
  async calculateSectionStatus(
    section: SectionEntry,
    courseId: number,
    restoreDownloads = false,
    refresh = false,
    downloads?: Promise<unknown>[],
  ): Promise<ModulesStatus> {
    // "All sections" has no status of its own; `calculateSectionsStatus` folds it from the others.
    if (isAllSections(section)) return Promise.reject()
    const result = await this.#getStatus(section, courseId, refresh, restoreDownloads)
    // A run under this section's id outweighs the statuses of its modules, since those whose own
    // download has not begun still report another one.
    if (this.#registry.isBeingDownloaded(getSectionDownloadId(section))) {
      result.status = qxCoreDownloading
    }
    showStatus(section, result.status)
    if (result.status !== qxCoreDownloading) {
      section.total = 0
    } else if (restoreDownloads) {
      // Not awaited, so the status is returned while the download goes on. The `catch` only keeps
      // a failure from going unhandled: the promise in `downloads` is the original one and still
      // rejects for whoever waits for it.
      const download = this.#restore(section, result, courseId)
      download.catch(ignore('finish a restored download'))
      downloads?.push(download)
    } else if (!section.dwnModuleIds) {
      // The download runs but nobody counts it for this section object, so the row starts at 0 of
      // all open modules. When `dwnModuleIds` is set, `startOrRestorePrefetch` keeps the numbers
      // and they must not be reset.
      section.count = 0
      section.total = modulesToDownload(result).length
    }
    return result
  }

  /** Updates the status of all sections. Resolves with the running downloads that it follows again. */
  async calculateSectionsStatus(
    sections: SectionEntry[],
    courseId: number,
    restoreDownloads = false,
    refresh = false,
  ): Promise<Promise<unknown>[]> {
    // Shared by all the calls below, each of which may add its download. The caller gets the
    // promises inside an array, as a bare promise would be awaited along with the result.
    const downloads: Promise<unknown>[] = []
    const all = sections.find(isAllSections)
    const calculate = (section: SectionEntry) =>
      this.calculateSectionStatus(section, courseId, restoreDownloads, refresh, downloads).finally(
        () => (section.isCalculating = false),
      )
    for (const section of sections) section.isCalculating = true
    try {
      // One failed section rejects the whole call and leaves the status of "All sections" as it
      // was. The remaining calculations still run on and clear their own `isCalculating`.
      const results = await Promise.all(sections.filter((each) => each !== all).map(calculate))
      // Starts from "not downloadable", which is therefore also the result when there is no other
      // section.
      const status = results.reduce<PackageStatus>(
        (folded, { status }) => this.qx.$qxFilepool.determinePackagesStatus(folded, status),
        qxCoreNotDownloadable,
      )
      if (all) showStatus(all, status)
      return downloads
    } finally {
      if (all) all.isCalculating = false
    }
  }

  /** Asks before a download that is large or of unknown size. Rejects, without a reason, on a no. */
  async confirmDownloadSize(
    courseId: number,
    section: SectionEntry,
    sections: SectionEntry[],
  ): Promise<void> {
    // For "All sections" the modules of the whole list are measured. Those already downloaded and
    // up to date add nothing, and one that cannot be measured enters the sum as -1.
    const modules = getSectionsModules(isAllSections(section) ? sections : [section])
    const measuring = this.#registry.getDownloadSize(modules, courseId)
    const size = await this.qx.$qxSitesManager.forCurrentUser(measuring)
    await this.qx.$qxUtil.confirmDownloadSize(size)
  }

  /** Downloads a section. "All sections" downloads all others, and fails only when all have ended. */
  async prefetch(section: SectionEntry, courseId: number, sections: SectionEntry[]): Promise<void> {
    if (!isAllSections(section)) return this.prefetchSection(section, courseId, true, sections)
    section.isDownloading = true
    // The status is read again only after a section has succeeded; a rejection skips that step and
    // goes to `completeDownloads`. Passing false keeps each section from recalculating the entire
    // list.
    const download = async (each: SectionEntry) => {
      await this.prefetchSection(each, courseId, false, sections)
      await this.calculateSectionStatus(each, courseId)
    }
    await completeDownloads(sections.filter((each) => each !== section).map(download))
  }

  async prefetchSection(
    section: SectionEntry,
    courseId: number,
    singleDownload: boolean,
    sections: SectionEntry[],
  ): Promise<void> {
    if (isAllSections(section)) return
    // Set before the first wait, so the section shows as busy while its status is still being
    // fetched.
    section.isDownloading = true
    const result = await this.#getStatus(section, courseId).catch(ignore('get a section’s status'))
    // Two cases end here: no result means that the status could not be read and rejects, while a
    // result without open modules resolves, as there is nothing to do.
    if (!result || !modulesToDownload(result).length) {
      section.isDownloading = false
      return result ? undefined : Promise.reject()
    }
    // Runs without a pause up to the call of `prefetchAll`, so `dwnModuleIds` is set before the
    // recalculation below begins, which then leaves the counts alone. Awaiting it here would delay
    // that recalculation until the download had ended.
    const download = this.startOrRestorePrefetch(section, result, courseId)
    if (singleDownload) {
      // Updates the status of "All sections", which depends on this section's.
      this.calculateSectionsStatus(sections, courseId).catch(ignore('get the sections’ statuses'))
    }
    await download
  }

  /** Starts or joins a section's download and counts its modules. True when there was nothing to start. */
  async startOrRestorePrefetch(
    section: SectionEntry,
    result: ModulesStatus,
    courseId: number,
  ): Promise<true | undefined> {
    // `dwnModuleIds` doubles as a lock: while it is set, another call is counting this section,
    // and a second one would reset its progress.
    if (isAllSections(section) || section.dwnModuleIds) return true
    const modules = modulesToDownload(result)
    const dwnModuleIds = modules.map(({ id }) => id)
    // Written before anything is awaited, so that a second call cannot slip past the check above.
    Object.assign(section, { count: 0, total: modules.length, dwnModuleIds, isDownloading: true })
    try {
      // Joins a run of the same id, if there is one. With modules 4, 7 and 9, a report of 7 leaves
      // [4, 9] and the count becomes 3 - 2 = 1. Counting what remains makes a repeated report
      // harmless. Failed modules are not reported, so the count can end below the total.
      await this.#registry
        .prefetchAll(getSectionDownloadId(section), modules, courseId)
        .onProgress((moduleId) => {
          section.dwnModuleIds = section.dwnModuleIds?.filter((id) => id !== moduleId)
          section.count = modules.length - (section.dwnModuleIds?.length ?? 0)
        })
    } finally {
      // Releases the lock after a failure too; otherwise the section could not be downloaded
      // again.
      section.dwnModuleIds = undefined
    }
  }

  async #restore(section: SectionEntry, result: ModulesStatus, courseId: number): Promise<void> {
    const isFollowedAlready = await this.startOrRestorePrefetch(section, result, courseId)
    // Whoever was following already looks after the final status. A failed download rejects before
    // this line, so the status is then not read again.
    if (!isFollowedAlready) await this.calculateSectionStatus(section, courseId)
  }

  /**
   * `refresh` passes over cached statuses, whereas `restore` matters only for a status that does
   * come from the cache.
   */
  #getStatus(
    { id, modules = [] }: SectionEntry,
    courseId: number,
    refresh = false,
    restore = false,
  ) {
    return this.#registry.getModulesStatus(id, modules, courseId, refresh, restore)
  }

  async getModulePrefetchInfo(
    module: CourseModule,
    courseId: number,
    invalidateCache = false,
    component?: string,
  ): Promise<ModulePrefetchInfo> {
    const registry = this.#registry
    // Has to come before the reads below, which could otherwise be answered with the old status.
    if (invalidateCache) registry.invalidateModuleStatusCache(module)
    // One failure rejects them all. That includes a module type without an enabled handler, for
    // which `getModuleTimemodified` rejects, although the size would be 0. An undefined
    // modification time becomes 0 and is shown as empty text.
    const [size, timemodified = 0, status, downloadtime] = await Promise.all([
      registry.getModuleDownloadedSize(module, courseId),
      registry.getModuleTimemodified(module, courseId),
      registry.getModuleStatus(module, courseId),
      getDownloadTime(this.qx, module, component),
    ])
    return {
      size,
      sizeReadable: this.qx.$qxText.bytesToSize(size, 2),
      timemodified,
      timemodifiedReadable: describeTime(this.qx, timemodified),
      downloadtime,
      downloadtimeReadable: describeTime(this.qx, downloadtime),
      status,
      statusIcon: (status && statusIcons[status]) ?? '',
    }
  }

  /** Fills a screen's menu fields and, given the component, keeps them up to date. */
  async fillContextMenu(
    screen: ModuleScreen,
    module: CourseModule,
    courseId: number,
    invalidateCache = false,
    component?: string,
  ): Promise<void> {
    const { $qxEvents: events, $qxSite: site } = this.qx
    const fill = async (invalidate: boolean) => {
      // Fillings can overlap, as each status event starts one. The check after the wait drops the
      // answer of an older call that arrives late.
      const isLatest = (screen.filling ??= new Latest()).begin()
      const info = await this.getModulePrefetchInfo(module, courseId, invalidate, component)
      if (!isLatest()) return
      screen.size = info.size > 0 ? info.sizeReadable : 0
      screen.prefetchStatusIcon = info.statusIcon
      // Leaves `timemodified` as it is: still empty on a new screen, which is how the menu knows
      // that there is nothing to download.
      if (info.status === qxCoreNotDownloadable) return
      screen.timemodified = describeDownload(this.qx, info)
    }
    // A screen that has ended has already switched its observer off, so one added now would stay
    // subscribed.
    if (component && !screen.isDestroyed) {
      // Subscribes once per screen, however often the menu is filled; later calls keep the first
      // listener with the module and course it captured. It is set up before the first filling, so
      // a change in the meantime is not lost.
      screen.statusObserver ??= events.on(qxCoreEventPackageStatusChanged, (change) => {
        const isOurs = change.component === component && change.componentId === module.id
        if (isOurs && change.siteid === site.getId()) fill(false).catch(ignore('update the menu'))
      })
    }
    await fill(invalidateCache)
  }

  /** The menu's download entry. After a success the status events bring the icon up to date. */
  async contextMenuPrefetch(
    screen: ModuleScreen,
    module: CourseModule,
    courseId: number,
  ): Promise<void> {
    const icon = screen.prefetchStatusIcon
    screen.prefetchStatusIcon = 'spinner'
    try {
      const measuring = this.#registry.getModuleDownloadSize(module, courseId)
      // A size that cannot be measured becomes -1, the same mark for unknown that the prefetch
      // delegate uses.
      const size = (await this.qx.$qxSitesManager.forCurrentUser(measuring)) ?? -1
      const handler = this.#registry.getPrefetchHandlerFor(module.modname)
      if (handler) await this.prefetchModule(screen, handler, module, size, false, courseId)
    } catch (failure) {
      ignore('download the module')(failure)
      // Reached after a declined question as well as a failed download. No status event need
      // follow either of them, so the icon from before the spinner is put back by hand.
      screen.prefetchStatusIcon = icon
      return Promise.reject()
    }
  }

  /**
   * Downloads a module at the user's request, after asking about its size. `refresh` invalidates an earlier
   * download first. Nobody wants to hear of a failure on a screen that they have left.
   */
  async prefetchModule(
    screen: Pick<ModuleScreen, 'isDestroyed'>,
    source: ModulePrefetchHandler | PlainPrefetchHandler,
    module: CourseModule,
    size: DownloadSize | number,
    refresh: boolean,
    courseId: number,
  ): Promise<void> {
    const { $qxSitesManager: sites, $qxUtil: util } = this.qx
    // Fixed before the question is asked, so the invalidation and the download both use the same
    // site, however long the answer takes.
    const at = { module, courseId, site: await sites.getSite() }
    const handler = toPrefetchHandler(this.qx, source)
    // Rejects on a no, and stands before the invalidation so that declining leaves the earlier
    // download untouched.
    await util.confirmDownloadSize(size)
    // A failed invalidation does not stop the download.
    if (refresh) await handler.invalidateContent(at).catch(ignore('invalidate the module'))
    // On a screen that has been left, a failure resolves like a success. Otherwise the error is
    // shown once and the rejection stays empty.
    await handler.prefetch(at, true).catch((error) => {
      if (screen.isDestroyed) return undefined
      util.showErrorModalDefault(error, 'qx.core.errordownloading')
      return Promise.reject()
    })
  }

  async confirmAndRemove(module: CourseModule, courseId: number): Promise<void> {
    const { $qxCoursePrefetchDelegate: registry, $qxLang: language, $qxUtil: util } = this.qx
    await util.confirmDelete(language.instant('qx.course.confirmdeletemodulefiles'))
    // Also rejects for a module type without an enabled handler, which `perform` then handles like
    // any other failed removal.
    const remove = () => registry.removeModuleFiles(module, courseId)
    if (!(await util.perform(remove, 'qx.core.errordeletefile'))) return Promise.reject()
  }

  get #registry() {
    return this.qx.$qxCoursePrefetchDelegate
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCourseHelper: CourseHelper
  }
}
