import {
  qxCoreDownloading,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import type { ModulesStatus } from './prefetch/delegate'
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

export function showStatus(section: SectionEntry, status: PackageStatus) {
  section.showDownload = status === qxCoreNotDownloaded
  section.showRefresh = status === qxCoreOutdated
  section.isDownloading = status === qxCoreDownloading
}

export function modulesToDownload({ outdated, notdownloaded, downloading }: ModulesStatus) {
  return [...outdated, ...notdownloaded, ...downloading]
}
