import { cloudDownloadOutline, refreshOutline } from 'ionicons/icons'
import { onScopeDispose, shallowReactive } from 'vue'
import type { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDownloaded,
  qxCoreOutdated,
  qxCoreSecondsDay,
  type PackageStatus,
} from '@/core/constants'
import type { Observer } from '@/core/events'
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
  /** Tells which call of `fillContextMenu` is the newest: only that one counts. */
  filling?: Latest
  isDestroyed?: boolean
}

/** Makes a `ModuleScreen` that ends with the calling component or row initialiser. */
export function useModuleScreen(): ModuleScreen {
  const screen = shallowReactive<ModuleScreen>({
    size: 0,
    prefetchStatusIcon: '',
    timemodified: '',
  })
  onScopeDispose(() => {
    screen.isDestroyed = true
    screen.statusObserver?.off()
  })
  return screen
}

export const statusIcons: Partial<Record<PackageStatus, string>> = {
  notdownloaded: cloudDownloadOutline,
  downloading: 'spinner',
  outdated: refreshOutline,
}

/** A time in words: how long ago within the last week, else the date. */
export function describeTime(qx: Services, seconds: number): string {
  if (seconds <= 0) return ''
  const isRecent = siteTime(qx) - seconds < 7 * qxCoreSecondsDay
  return isRecent ? qxTimeAgo(qx, seconds) : dayjs.unix(seconds).format('L')
}

export function describeDownload(
  qx: Services,
  { timemodifiedReadable, downloadtimeReadable }: ModulePrefetchInfo,
): string {
  const t = (key: string) => qx.$qxLang.instant(key)
  if (timemodifiedReadable) return qxLabelled(qx, t('qx.core.lastmodified'), timemodifiedReadable)
  if (downloadtimeReadable) return qxLabelled(qx, t('qx.core.lastdownloaded'), downloadtimeReadable)
  return t('qx.core.download')
}

/** When a module was downloaded, in seconds; 0 when nothing is on the device. */
export async function getDownloadTime(
  { $qxFilepool: pool, $qxSite: site }: Services,
  { id }: CourseModule,
  component = '',
): Promise<number> {
  const stored = await pool
    .getPackageData(site.getId() ?? '', component, id)
    .catch(ignore('read the package'))
  const isOnDisk = stored?.status === qxCoreDownloaded || stored?.status === qxCoreOutdated
  return (isOnDisk && stored.downloadtime) || 0
}
