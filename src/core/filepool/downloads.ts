import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import { guessExtensionFromUrl } from '@/core/files/types'
import type { TransferProgress } from '@/core/sites/types'
import { getFileDownloadId } from './ids'
import { isOutdated, type PoolRecords } from './records'
import type { FileUse, PoolEntry, WantedFile } from './types'

type Download = Job<string, TransferProgress>

/** Brings files from the sites into the pool. No file comes twice at the same time. */
export class Downloads {
  readonly #running = new Map<string, Download>()

  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
  ) {}

  /** Answers the local address of a file, from the pool as long as that will do. */
  async obtain(
    wanted: WantedFile,
    use: FileUse | undefined,
    ignoreStale: boolean,
    report: (progress: TransferProgress) => void,
  ): Promise<string> {
    const entry = await this.records.find(wanted)
    const mayBeOld = ignoreStale || !this.qx.$qxApp.isOnline()
    const isUsable = entry && (mayBeOld || !isOutdated(entry, wanted))
    const pooled = isUsable && (await this.records.findOnDisk(entry, wanted.path))
    try {
      if (!pooled) this.records.tell(wanted, { action: 'downloading' })
      const address = pooled ? pooled.toURL() : await this.fetch(wanted, entry).onProgress(report)
      if (use) await this.records.link(wanted, [use]).catch(() => {})
      this.records.tell(wanted, { action: 'download', success: true })
      return address
    } catch (error) {
      this.records.tell(wanted, { action: 'download', success: false })
      throw error
    }
  }

  /** Downloads a file, or joins the download that is under way. `entry` is its record so far. */
  fetch(wanted: WantedFile, entry: PoolEntry | undefined): Download {
    const path = this.#target(wanted, entry)
    const id = this.#downloadId(wanted, path)
    const running = this.#running.get(id)
    if (running) return running
    const download: Download = new Job((report) =>
      this.#transfer(wanted, path, report).finally(() => this.#running.delete(id)),
    )
    this.#running.set(id, download)
    return download
  }

  /** The download of a file that is under way, if any. */
  findRunning(wanted: WantedFile, entry: PoolEntry | undefined): Download | undefined {
    return this.#running.get(this.#downloadId(wanted, this.#target(wanted, entry)))
  }

  async #transfer(
    wanted: WantedFile,
    path: string,
    report: (progress: TransferProgress) => void,
  ): Promise<string> {
    const { siteId, fileId, url, revision, timemodified, isexternalfile, repositorytype } = wanted
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const address = site.fixPluginfileURL(url)
    if (!site.canDownloadFiles() || !address) return Promise.reject()
    const file = await this.qx.$qxWS.downloadFile(address, path, !wanted.path).onProgress(report)
    const entry = {
      fileId,
      url,
      downloaded: Date.now(),
      stale: false,
      revision,
      timemodified,
      isexternalfile,
      repositorytype,
      path: file.path,
      extension: file.extension ?? '',
    }
    try {
      await this.records.save(siteId, entry)
    } catch (error) {
      // Such as for a site that was removed meanwhile: nobody would ever find the file again.
      await this.qx.$qxFS.removeFile(file.path).catch(() => {})
      throw error
    }
    return file.toURL()
  }

  #target(wanted: WantedFile, entry: PoolEntry | undefined): string {
    if (wanted.path) return wanted.path
    return this.records.poolPath(wanted, guessExtensionFromUrl(wanted.url) ?? entry?.extension)
  }

  #downloadId({ siteId, url }: WantedFile, path: string): string {
    return `${siteId}:${getFileDownloadId(url, path)}`
  }
}
