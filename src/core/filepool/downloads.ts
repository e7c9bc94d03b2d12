import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import { guessExtensionFromUrl } from '@/core/files/mime'
import type { DownloadedFile } from '@/core/sites/transfers'
import type { TransferProgress } from '@/core/sites/types'
import { limitTo } from '@/core/util/promises'
import { getFileDownloadId } from './ids'
import { isOutdated, type PoolRecords } from './records'
import type { FileUse, PoolEntry, WantedFile } from './types'

type Download = Job<string, TransferProgress>
type Report = (progress: TransferProgress) => void

/** Browsers open six connections to a site. Some have to be left for its other answers. */
const mostTransfers = 4

/** Brings files from the sites into the pool. No file comes twice at the same time. */
export class Downloads {
  readonly #running = new Map<string, { download: Download; revision: number }>()
  /** The latest goes first: somebody may be waiting for it, while packages take long anyway. */
  readonly #inTurn = limitTo(mostTransfers, 'latest')

  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
  ) {}

  /** Answers the local address of a file, from the pool as long as that will do. */
  async obtain(
    wanted: WantedFile,
    use: FileUse | undefined,
    ignoreStale: boolean,
    report: Report,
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
    if (running && running.revision >= wanted.revision) return running.download
    if (running) {
      // An older revision is on its way to the same place.
      return new Job(async (report) => {
        await running.download.catch(() => {})
        return this.fetch(wanted, entry).onProgress(report)
      })
    }
    const download: Download = new Job((report) =>
      this.#inTurn(() => this.#bring(wanted, path, report)).finally(() => this.#running.delete(id)),
    )
    this.#running.set(id, { download, revision: wanted.revision })
    return download
  }

  /** The download of a file that is under way, if any. */
  findRunning(wanted: WantedFile, entry: PoolEntry | undefined): Download | undefined {
    return this.#running.get(this.#downloadId(wanted, this.#target(wanted, entry)))?.download
  }

  async #bring(wanted: WantedFile, path: string, report: Report): Promise<string> {
    const { siteId, fileId, url, revision, timemodified, isexternalfile, repositorytype } = wanted
    const file = await this.#transfer(wanted, path, report)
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
      const isKnown = await this.records.find(wanted).catch(() => undefined)
      if (!isKnown) await this.qx.$qxFS.removeFile(file.path).catch(() => {})
      throw error
    }
    return file.toURL()
  }

  async #transfer(wanted: WantedFile, path: string, report: Report): Promise<DownloadedFile> {
    const address = await this.#findAddress(wanted)
    const transfer = this.qx.$qxWS.downloadFile(address, path, !wanted.path)
    // Else it might hang for minutes, even when the connection has long been back.
    const end = () => transfer.abort()
    addEventListener('offline', end)
    try {
      return await transfer.onProgress(report)
    } catch (error) {
      // Somebody may have signed in again while the old token was on its way.
      const latest = await this.#findAddress(wanted).catch(() => address)
      return latest === address ? Promise.reject(error) : this.#transfer(wanted, path, report)
    } finally {
      removeEventListener('offline', end)
    }
  }

  /** From where the site gives a file at this moment. */
  async #findAddress({ siteId, url }: WantedFile): Promise<string> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const address = site.fixPluginfileURL(url)
    return site.canDownloadFiles() && address ? address : Promise.reject()
  }

  #target(wanted: WantedFile, entry: PoolEntry | undefined): string {
    if (wanted.path) return wanted.path
    return this.records.poolPath(wanted, guessExtensionFromUrl(wanted.url) ?? entry?.extension)
  }

  #downloadId({ siteId, url }: WantedFile, path: string): string {
    return `${siteId}:${getFileDownloadId(url, path)}`
  }
}
