import { reactive, watch } from 'vue'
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

/** A file of the site; or one that the device keeps until it can be sent there. */
export type ListedFile = ContentFile & Partial<Pick<FileEntry, 'toURL'>>

export interface SiteFileProps {
  file: ListedFile
  /** Who the file belongs to. */
  component?: string
  componentId?: ComponentId
  /** When the site's file was changed last, in seconds. */
  timemodified?: number
  /** Offers a download also when the device has the current version. */
  alwaysDownload?: boolean
  /** `false` for a file that the site does not have yet. */
  canDownload?: boolean
}

export interface FileStatus {
  /** Whether the device has a version, though perhaps an old one. */
  isDownloaded: boolean
  isOutdated: boolean
  isDownloading: boolean
  offersDownload: boolean
  /** Whether the latest download came to nothing. */
  hasFailed?: boolean
  /** The part of the download that is done, from 0 to 1. */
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

/** Follows what happens to a file of the current site for as long as its row is shown. */
export function useFileStatus(props: SiteFileProps) {
  const { $qxEvents: events, $qxFilepool: pool, $qxSite: site } = useServices()
  const siteId = site.getId() ?? ''
  const status = reactive(toStatus(qxCoreNotDownloaded, false))
  let newest = 0

  async function read() {
    const { file, timemodified, canDownload } = props
    const run = ++newest
    if (!file.filename || canDownload === false) {
      Object.assign(status, toStatus(qxCoreNotDownloaded, false))
      return
    }
    const url = addressOf(file)
    const state = await pool.getFileStateByUrl(siteId, url, timemodified).catch(() => undefined)
    if (!state || run !== newest) return
    const always = props.alwaysDownload || file.isexternalfile
    Object.assign(status, toStatus(state, site.canDownloadFiles(), always))
    if (!status.isDownloading) status.progress = undefined
    else await pool.followDownloadByUrl(siteId, url, showProgress).catch(() => {})
  }

  function showProgress({ loaded, total, lengthComputable }: TransferProgress) {
    const size = lengthComputable ? total : props.file.filesize
    if (status.isDownloading && size) status.progress = Math.min(1, loaded / size)
  }

  /** Until the pool says more. */
  function showDownloading() {
    newest++
    Object.assign(status, { isDownloading: true, offersDownload: false, hasFailed: false })
  }

  function hear(event: FileEvent) {
    status.hasFailed = event.action === 'download' && !event.success
    void read()
  }

  watch(
    () => [addressOf(props.file), props.timemodified, props.canDownload] as const,
    async ([url, , canDownload], _, onCleanup) => {
      let isFollowed = canDownload !== false
      let observer: Observer | undefined
      onCleanup(() => {
        isFollowed = false
        observer?.off()
      })
      const event = await pool.getFileEventNameByUrl(siteId, url).catch(() => undefined)
      if (event && isFollowed) observer = events.on(event, hear)
      await read()
    },
    { immediate: true },
  )
  return { siteId, status, read, showDownloading }
}
