import { reactive, watch } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import {
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import type { Observer } from '@/core/events'
import type { ComponentId, ContentFile, FileEvent } from '@/core/filepool'
import type { FileEntry } from '@/core/files/entries'
import type { TransferProgress } from '@/core/sites/types'

/** A file of the site, or a local one that is waiting to be uploaded. */
export type ListedFile = ContentFile & Partial<Pick<FileEntry, 'toURL'>>

export interface SiteFileProps {
  file: ListedFile
  /** The owner of the file in the file pool. */
  component?: string
  componentId?: ComponentId
  /** The file's modification time on the site, in seconds; by default the one that its record tells. */
  timemodified?: number
  /** Offers a download also when the device has the current version. */
  alwaysDownload?: boolean
  /** `false` for a file that the site does not have yet. */
  canDownload?: boolean
}

export interface FileStatus {
  /** Whether a local copy exists, possibly an outdated one. */
  isDownloaded: boolean
  isOutdated: boolean
  isDownloading: boolean
  offersDownload: boolean
  /** Whether the last download failed. */
  hasFailed?: boolean
  /** From 0 to 1. */
  progress?: number
}

export function toStatus(
  state: PackageStatus,
  mayDownload: boolean,
  alwaysDownload = false,
): FileStatus {
  const isOutdated = state === qxCoreOutdated
  const isCurrent = state === qxCoreDownloaded
  const isDownloading = state === qxCoreDownloading
  return {
    isDownloaded: isCurrent || isOutdated,
    isOutdated,
    isDownloading: isDownloading && mayDownload,
    offersDownload: mayDownload && !isDownloading && (!isCurrent || alwaysDownload),
  }
}

export function addressOf({ fileurl, url }: ContentFile): string {
  return fileurl || url || ''
}

/** The file's modification time. Many files keep their URL when they are replaced, so only the time tells. */
export function timeOf({ timemodified, file }: SiteFileProps): number | undefined {
  return timemodified ?? file.timemodified
}

/** Tracks the file pool status of a file of the current site while its row is mounted. */
export function useFileStatus(props: SiteFileProps) {
  const { $qxEvents: events, $qxFilepool: pool, $qxSite: site } = useServices()
  const siteId = site.getId() ?? ''
  const status = reactive(toStatus(qxCoreNotDownloaded, false))
  const latest = new Latest()

  async function read() {
    const { file, canDownload } = props
    const isCurrent = latest.begin()
    if (!file.filename || canDownload === false) {
      Object.assign(status, toStatus(qxCoreNotDownloaded, false))
      return
    }
    const url = addressOf(file)
    const state = await pool
      .getFileStateByUrl(siteId, url, timeOf(props))
      .catch(ignore('read the file state'))
    if (!state || !isCurrent()) return
    const always = props.alwaysDownload || file.isexternalfile
    Object.assign(status, toStatus(state, site.canDownloadFiles(), always))
    if (!status.isDownloading) status.progress = undefined
    else
      await pool.followDownloadByUrl(siteId, url, showProgress).catch(ignore('follow the download'))
  }

  function showProgress({ loaded, total, lengthComputable }: TransferProgress) {
    const size = lengthComputable ? total : props.file.filesize
    if (status.isDownloading && size) status.progress = Math.min(1, loaded / size)
  }

  /** An optimistic update, until the next `read`. */
  function showDownloading() {
    latest.cancel()
    Object.assign(status, { isDownloading: true, offersDownload: false, hasFailed: false })
  }

  function onFileEvent(event: FileEvent) {
    status.hasFailed = event.action === 'download' && !event.success
    void read()
  }

  watch(
    () => [addressOf(props.file), timeOf(props), props.canDownload] as const,
    async ([url, , canDownload], _, onCleanup) => {
      let isFollowed = canDownload !== false
      let observer: Observer | undefined
      onCleanup(() => {
        isFollowed = false
        observer?.off()
      })
      const event = await pool.getFileEventNameByUrl(siteId, url).catch(ignore('observe the file'))
      if (event && isFollowed) observer = events.on(event, onFileEvent)
      await read()
    },
    { immediate: true },
  )
  return { siteId, status, read, showDownloading }
}
