import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDownloading,
  qxCoreNotDownloadable,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import { allPromises } from '@/core/util/promises'
import type { ModulesStatus } from './prefetch/delegate'
import { getSectionsModules, isAllSections } from './sections'
import type { CourseSection } from './types'

/** A section with what its row shows of its download. */
export interface SectionEntry extends CourseSection {
  showDownload?: boolean
  showRefresh?: boolean
  isDownloading?: boolean
  isCalculating?: boolean
  /** The modules of the running download; 0 when none runs. */
  total?: number
  /** How many of them are done. */
  count?: number
  /** The ids of those that are not; absent while nobody follows the download. */
  dwnModuleIds?: number[]
}

export function getSectionDownloadId({ id }: Pick<CourseSection, 'id'>): string {
  return `Section-${id}`
}

/** Downloads whole sections and keeps their entries up to date; part of `$qxCourseHelper`. */
export class SectionDownloads {
  constructor(private readonly qx: Services) {}

  /** With `restoreDownloads`, a download that was left running is followed and added to `downloads`. */
  async calculateSectionStatus(
    section: SectionEntry,
    courseId: number,
    restoreDownloads = false,
    refresh = false,
    downloads?: Promise<unknown>[],
  ): Promise<ModulesStatus> {
    if (isAllSections(section)) return Promise.reject()
    const result = await this.#getStatus(section, courseId, refresh, restoreDownloads)
    if (this.#registry.isBeingDownloaded(getSectionDownloadId(section))) {
      result.status = qxCoreDownloading
    }
    showStatus(section, result.status)
    if (result.status !== qxCoreDownloading) {
      section.total = 0
    } else if (restoreDownloads) {
      const download = this.#restore(section, result, courseId)
      download.catch(ignore('finish a restored download'))
      downloads?.push(download)
    } else if (!section.dwnModuleIds) {
      section.count = 0
      section.total = modulesToDownload(result).length
    }
    return result
  }

  /** Answers the downloads that were restored. */
  async calculateSectionsStatus(
    sections: SectionEntry[],
    courseId: number,
    restoreDownloads = false,
    refresh = false,
  ): Promise<Promise<unknown>[]> {
    const downloads: Promise<unknown>[] = []
    const all = sections.find(isAllSections)
    const calculate = (section: SectionEntry) =>
      this.calculateSectionStatus(section, courseId, restoreDownloads, refresh, downloads).finally(
        () => (section.isCalculating = false),
      )
    for (const section of sections) section.isCalculating = true
    try {
      const results = await Promise.all(sections.filter((each) => each !== all).map(calculate))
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

  /** Asks the user when the download is large or of unknown size; rejects with nothing on a no. */
  async confirmDownloadSize(
    courseId: number,
    section: SectionEntry,
    sections: SectionEntry[],
  ): Promise<void> {
    const modules = getSectionsModules(isAllSections(section) ? sections : [section])
    const measuring = this.#registry.getDownloadSize(modules, courseId)
    const size = await this.qx.$qxSitesManager.forCurrentUser(measuring)
    await this.qx.$qxUtil.confirmDownloadSize(size)
  }

  /** Downloads a section. The pseudo-section downloads all others, and fails only when all have ended. */
  async prefetch(section: SectionEntry, courseId: number, sections: SectionEntry[]): Promise<void> {
    if (!isAllSections(section)) return this.prefetchSection(section, courseId, true, sections)
    section.isDownloading = true
    const download = async (each: SectionEntry) => {
      await this.prefetchSection(each, courseId, false, sections)
      await this.calculateSectionStatus(each, courseId)
    }
    await allPromises(sections.filter((each) => each !== section).map(download))
  }

  async prefetchSection(
    section: SectionEntry,
    courseId: number,
    singleDownload: boolean,
    sections: SectionEntry[],
  ): Promise<void> {
    if (isAllSections(section)) return
    section.isDownloading = true
    const result = await this.#getStatus(section, courseId).catch(ignore('get a section’s status'))
    if (!result || !modulesToDownload(result).length) {
      section.isDownloading = false
      return result ? undefined : Promise.reject()
    }
    const download = this.startOrRestorePrefetch(section, result, courseId)
    if (singleDownload) {
      // The pseudo-section has to follow.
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
    if (isAllSections(section) || section.dwnModuleIds) return true
    const modules = modulesToDownload(result)
    const dwnModuleIds = modules.map(({ id }) => id)
    Object.assign(section, { count: 0, total: modules.length, dwnModuleIds, isDownloading: true })
    try {
      await this.#registry
        .prefetchAll(getSectionDownloadId(section), modules, courseId)
        .onProgress((moduleId) => {
          section.dwnModuleIds = section.dwnModuleIds?.filter((id) => id !== moduleId)
          section.count = modules.length - (section.dwnModuleIds?.length ?? 0)
        })
    } finally {
      section.dwnModuleIds = undefined
    }
  }

  async #restore(section: SectionEntry, result: ModulesStatus, courseId: number): Promise<void> {
    const isFollowedAlready = await this.startOrRestorePrefetch(section, result, courseId)
    if (!isFollowedAlready) await this.calculateSectionStatus(section, courseId)
  }

  #getStatus(
    { id, modules = [] }: SectionEntry,
    courseId: number,
    refresh = false,
    restore = false,
  ) {
    return this.#registry.getModulesStatus(id, modules, courseId, refresh, restore)
  }

  get #registry() {
    return this.qx.$qxCoursePrefetchDelegate
  }
}

function showStatus(section: SectionEntry, status: PackageStatus) {
  section.showDownload = status === qxCoreNotDownloaded
  section.showRefresh = status === qxCoreOutdated
  section.isDownloading = status === qxCoreDownloading
}

function modulesToDownload({ outdated, notdownloaded, downloading }: ModulesStatus) {
  return [...outdated, ...notdownloaded, ...downloading]
}
