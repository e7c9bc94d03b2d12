import { cloudDownloadOutline, refreshOutline } from 'ionicons/icons'
import { onScopeDispose, shallowReactive } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDownloaded,
  qxCoreNotDownloadable,
  qxCoreOutdated,
  qxCoreSecondsDay,
  type PackageStatus,
} from '@/core/constants'
import { qxCoreEventPackageStatusChanged, type Observer } from '@/core/events'
import { siteTime } from '@/core/sites/time'
import { qxLabelled, qxTimeAgo } from '@/core/ui/filters'
import { dayjs } from '@/core/util/dates'
import type { CourseModule } from './types'

/** Times are in seconds, and 0 when unknown. */
export interface ModulePrefetchInfo {
  /** Bytes on disk. */
  size: number
  sizeReadable: string
  timemodified: number
  timemodifiedReadable: string
  downloadtime: number
  downloadtimeReadable: string
  status?: PackageStatus
  statusIcon: string
}

/** A row or screen that shows a module's download. The fields are those of an activity's menu. */
export interface ModuleScreen {
  /** The size on disk as text; 0 when nothing is there. */
  size: string | 0
  /** The icon of the download entry, or "spinner". */
  prefetchStatusIcon: string
  /** The text of the download entry; empty when there is nothing to download. */
  timemodified: string
  statusObserver?: Observer
  readonly filling: Latest
  isDestroyed: boolean
}

/** Makes one that ends with the calling component or row initialiser. */
export function useModuleScreen(): ModuleScreen {
  const screen = shallowReactive<ModuleScreen>({
    size: 0,
    prefetchStatusIcon: '',
    timemodified: '',
    filling: new Latest(),
    isDestroyed: false,
  })
  onScopeDispose(() => {
    screen.isDestroyed = true
    screen.statusObserver?.off()
  })
  return screen
}

const statusIcons: Partial<Record<PackageStatus, string>> = {
  notdownloaded: cloudDownloadOutline,
  downloading: 'spinner',
  outdated: refreshOutline,
}

/**
 * Downloads and removes single modules for the user; part of `$qxCourseHelper`. A failure is shown
 * here and then rejects with nothing, as a declined question does.
 */
export class ModuleDownloads {
  constructor(private readonly qx: Services) {}

  async getModulePrefetchInfo(
    module: CourseModule,
    courseId: number,
    invalidateCache = false,
    component?: string,
  ): Promise<ModulePrefetchInfo> {
    const registry = this.qx.$qxCoursePrefetchDelegate
    if (invalidateCache) registry.invalidateModuleStatusCache(module)
    const [size, timemodified = 0, status, downloadtime] = await Promise.all([
      registry.getModuleDownloadedSize(module, courseId),
      registry.getModuleTimemodified(module, courseId),
      registry.getModuleStatus(module, courseId),
      this.#getDownloadTime(module, component),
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
      const isLatest = screen.filling.begin()
      const info = await this.getModulePrefetchInfo(module, courseId, invalidate, component)
      if (!isLatest()) return
      screen.size = info.size > 0 ? info.sizeReadable : 0
      screen.prefetchStatusIcon = info.statusIcon
      if (info.status !== qxCoreNotDownloadable) screen.timemodified = this.#describeDownload(info)
    }
    if (component && !screen.isDestroyed) {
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
    const { $qxCoursePrefetchDelegate: registry, $qxSitesManager: sites, $qxUtil: util } = this.qx
    const icon = screen.prefetchStatusIcon
    screen.prefetchStatusIcon = 'spinner'
    try {
      const measuring = registry.getModuleDownloadSize(module, courseId)
      await util.confirmDownloadSize((await sites.forCurrentUser(measuring)) ?? -1)
      await registry
        .prefetchModule(module, courseId, true)
        .catch((error) => this.#reportFailure(screen, error))
    } catch (failure) {
      ignore('download the module')(failure)
      screen.prefetchStatusIcon = icon
      return Promise.reject()
    }
  }

  async confirmAndRemove(module: CourseModule, courseId: number): Promise<void> {
    const { $qxCoursePrefetchDelegate: registry, $qxLang: language, $qxUtil: util } = this.qx
    await util.confirmDelete(language.instant('qx.course.confirmdeletemodulefiles'))
    const remove = () => registry.removeModuleFiles(module, courseId)
    if (!(await util.perform(remove, 'qx.core.errordeletefile'))) return Promise.reject()
  }

  /** Nobody wants to hear of a screen that they have left. */
  async #reportFailure(screen: ModuleScreen, error: unknown): Promise<void> {
    if (screen.isDestroyed) return
    this.qx.$qxUtil.showErrorModalDefault(error, 'qx.core.errordownloading')
    return Promise.reject()
  }

  async #getDownloadTime(module: CourseModule, component = ''): Promise<number> {
    const { $qxFilepool: pool, $qxSite: site } = this.qx
    const stored = await pool
      .getPackageData(site.getId() ?? '', component, module.id)
      .catch(ignore('read the package'))
    const isOnDisk = stored?.status === qxCoreDownloaded || stored?.status === qxCoreOutdated
    return (isOnDisk && stored.downloadtime) || 0
  }

  #describeDownload({ timemodifiedReadable, downloadtimeReadable }: ModulePrefetchInfo): string {
    const t = (key: string) => this.qx.$qxLang.instant(key)
    const labelled = (key: string, time: string) => qxLabelled(this.qx, t(key), time)
    if (timemodifiedReadable) return labelled('qx.core.lastmodified', timemodifiedReadable)
    if (downloadtimeReadable) return labelled('qx.core.lastdownloaded', downloadtimeReadable)
    return t('qx.core.download')
  }
}

/** How long ago within the last week, else the date. */
function describeTime(qx: Services, seconds: number): string {
  if (seconds <= 0) return ''
  const isRecent = siteTime(qx) - seconds < 7 * qxCoreSecondsDay
  return isRecent ? qxTimeAgo(qx, seconds) : dayjs.unix(seconds).format('L')
}
