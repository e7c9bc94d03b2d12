import { Job } from '@/kernel/job'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventPasswordChangeForced,
  qxCoreEventSessionExpired,
  qxCoreEventSitePolicyNotAgreed,
  qxCoreEventUserNotFullySetup,
} from '@/core/events'
import { TransferError } from '@/core/files/errors'
import { guessExtensionFromUrl } from '@/core/files/mime'
import type { DownloadedFile } from '@/core/sites/calls/transfers'
import type { TransferProgress } from '@/core/sites/types'
import { InFlight } from '@/core/util/in-flight'
import { limitTo, promiseWorks, settleAll } from '@/core/util/promises'
import { deviceTime } from '@/core/util/times'
import { getFileDownloadId } from './ids'
import { maxLimitedDuration, qxFilepoolDownloadThreshold } from './limits'
import { isOutdated, type PoolRecords } from './records'
import type { FileUse, PoolEntry, WantedFile } from './types'

/** Milliseconds after which an HTML file of unchanged size is not taken for a Wi-Fi login page any more. */
const doubtDuration = 60 * 60_000

type Download = Job<string, TransferProgress>
type Report = (progress: TransferProgress) => void

const httpForbidden = 403

/** Triggered when a site refuses everything to an account until its user has done something. */
const accountEvents = [
  qxCoreEventPasswordChangeForced,
  qxCoreEventSessionExpired,
  qxCoreEventSitePolicyNotAgreed,
  qxCoreEventUserNotFullySetup,
] as const

/** Browsers allow six connections per host; leave some for web services, and for pictures beside films. */
const [maxTransfers, maxLargeTransfers] = [4, 2]

/** Downloads files into the pool, deduplicating concurrent requests. */
export class Downloads {
  readonly #running = new Map<
    string,
    { download: Download } & Pick<WantedFile, 'siteId' | 'fileId' | 'revision' | 'maxBytes'>
  >()
  /**
   * The limits on transfers, one for each account, host and size class. The newest request goes first, as a
   * user may be waiting for it, while packages take long anyway.
   */
  readonly #limits = new Map<string, ReturnType<typeof limitTo>>()
  readonly #obstacles = new InFlight<Promise<TransferError | undefined>>()

  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
  ) {}

  /** Resolves to a file's local URL, downloading it unless the pooled copy is usable. */
  async obtain(
    wanted: WantedFile,
    use: FileUse | undefined,
    ignoreStale: boolean,
    report?: Report,
  ): Promise<string> {
    const entry = await this.records.find(wanted)
    const mayBeOld = ignoreStale || !this.qx.$qxApp.isOnline()
    const isUsable = entry && (mayBeOld || !isOutdated(entry, wanted))
    const pooled = isUsable && (await this.records.findOnDisk(entry, wanted.path))
    try {
      if (!pooled) this.records.emit(wanted, { action: 'downloading' })
      const address = pooled
        ? this.records.addressOf(pooled, entry)
        : await this.fetch(wanted, entry).onProgress(report)
      if (use)
        await this.records.link(wanted, [use]).catch(ignore('link the file to its component'))
      this.records.emit(wanted, { action: 'download', success: true })
      return address
    } catch (error) {
      this.records.emit(wanted, { action: 'download', success: false })
      throw error
    }
  }

  /** Downloads a file, or joins the download that is under way. `entry` is its record so far. */
  fetch(wanted: WantedFile, entry: PoolEntry | undefined): Download {
    const path = this.#target(wanted, entry)
    const id = this.#downloadId(wanted, path)
    const running = this.#running.get(id)
    if (running && running.revision >= wanted.revision) {
      if (wanted.maxBytes || !running.maxBytes) return running.download
      // The running download may be given up for its size, which must not fail this one.
      return new Job((report) =>
        running.download
          .onProgress(report)
          .catch(() => this.fetch(wanted, entry).onProgress(report)),
      )
    }
    if (running) {
      // Waits, since an older revision is being written to the same path.
      return new Job(async (report) => {
        await running.download.catch(ignore('download the older revision'))
        return this.fetch(wanted, entry).onProgress(report)
      })
    }
    const download: Download = new Job((report, signal) =>
      this.#inTurn(wanted, () =>
        this.#downloadAndSave(wanted, entry, path, report, signal),
      ).finally(() => this.#running.delete(id)),
    )
    const { siteId, fileId, revision, maxBytes } = wanted
    this.#running.set(id, { download, siteId, fileId, revision, maxBytes })
    return download
  }

  /** Ends a site's downloads, by default all of them. Resolves once none of them writes any more. */
  async cancel(siteId: string, fileIds?: string[]): Promise<void> {
    const ended = [...this.#running.values()].filter(
      (running) => running.siteId === siteId && (fileIds?.includes(running.fileId) ?? true),
    )
    for (const { download } of ended) download.abort()
    await settleAll(ended.map(({ download }) => download))
  }

  /** The download of a file that is under way, if any. */
  findRunning(wanted: WantedFile, entry: PoolEntry | undefined): Download | undefined {
    return this.#running.get(this.#downloadId(wanted, this.#target(wanted, entry)))?.download
  }

  #inTurn<T>({ siteId, url, filesize = 0 }: WantedFile, transfer: () => Promise<T>): Promise<T> {
    // Each host has its own limit, so that a server that is gone holds up no file of the site.
    const host = `${siteId}:${url.split('/')[2]}`
    const limited = () => this.#limit(host, maxTransfers)(transfer)
    const isLarge = filesize > qxFilepoolDownloadThreshold
    return isLarge ? this.#limit(`${host}:large`, maxLargeTransfers)(limited) : limited()
  }

  #limit(key: string, count: number) {
    const limit = this.#limits.get(key) ?? limitTo(count, 'latest')
    this.#limits.set(key, limit)
    return limit
  }

  async #downloadAndSave(
    wanted: WantedFile,
    earlier: PoolEntry | undefined,
    path: string,
    report: Report,
    signal: AbortSignal,
  ): Promise<string> {
    if (signal.aborted) throw new TransferError(TransferError.ABORT_ERR)
    if (await this.records.isGivenUp(wanted)) return Promise.reject()
    const { siteId, fileId, url, revision, timemodified, isexternalfile, repositorytype } = wanted
    const file = await this.#transfer(wanted, path, report, signal)
    const doubt = file.isDoubtful ? judgeDoubt(file.size, earlier) : undefined
    const entry = {
      fileId,
      url,
      downloaded: deviceTime(),
      // A file that may be a network's login page is downloaded again whenever it is opened.
      stale: !!doubt && deviceTime() - doubt.since < doubtDuration,
      doubt,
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
      // If the account was deleted meanwhile, nothing refers to the new file, so it is removed, too.
      const isKnown = await this.records.find(wanted).catch(ignore('find the site'))
      if (!isKnown)
        await this.qx.$qxFS.removeFile(file.path).catch(ignore('remove an orphaned file'))
      throw error
    }
    return this.records.addressOf(file, entry)
  }

  async #transfer(
    wanted: WantedFile,
    path: string,
    report: Report,
    signal: AbortSignal,
  ): Promise<DownloadedFile> {
    const address = await this.#findAddress(wanted)
    // While a network shows its login page, the site cannot answer.
    const checkSite = async () => {
      const obstacle = await this.#askForObstacle(wanted.siteId)
      if (obstacle) throw obstacle
    }
    const transfer = this.qx.$qxWS.downloadFile(address, path, !wanted.path, wanted, checkSite)
    // Without a connection the request could hang for minutes, even after the connection is back.
    const end = () => transfer.abort()
    addEventListener('offline', end)
    signal.addEventListener('abort', end)
    const { maxBytes = Infinity } = wanted
    let isExceeded = false
    const stop = () => {
      isExceeded = true
      transfer.abort()
    }
    const timer = wanted.maxBytes ? setTimeout(stop, maxLimitedDuration) : undefined
    transfer.onProgress(({ loaded, total }) => Math.max(loaded, total) > maxBytes && stop())
    try {
      return await transfer.onProgress(report)
    } catch (error) {
      if (isExceeded) {
        await this.records
          .giveUp(wanted, maxBytes)
          .catch(ignore('note that a download was given up'))
        return Promise.reject()
      }
      const { http_status } = (error ?? {}) as Partial<TransferError>
      const { siteId } = wanted
      const obstacle = http_status === httpForbidden && (await this.#askForObstacle(siteId))
      // Retry if the token was renewed meanwhile.
      const latest = await this.#findAddress(wanted).catch(
        ignore('renew the address of a download', () => address),
      )
      if (latest !== address) return this.#transfer(wanted, path, report, signal)
      throw obstacle || error
    } finally {
      clearTimeout(timer)
      removeEventListener('offline', end)
      signal.removeEventListener('abort', end)
    }
  }

  #askForObstacle(siteId: string) {
    return this.#obstacles.join(siteId, () => this.#findObstacle(siteId))
  }

  /**
   * Finds out whether a site refuses only a file, or the account, or everybody, as during maintenance. Asking
   * for the state of the account also prompts its user to sign in again, if need be.
   */
  async #findObstacle(siteId: string): Promise<TransferError | undefined> {
    let needsUser = false
    const observers = accountEvents.map((event) =>
      this.qx.$qxEvents.on(event, (data) => {
        needsUser ||= (typeof data === 'string' ? data : data.siteid) === siteId
      }),
    )
    const site = await this.qx.$qxSitesManager.getSite(siteId).catch(ignore('find the site'))
    const isAnswering = !!site && (await promiseWorks(site.fetchSiteInfo()))
    for (const observer of observers) observer.off()
    if (needsUser) return new TransferError(TransferError.ACCOUNT_ERR)
    return isAnswering ? undefined : new TransferError(TransferError.NO_ANSWER)
  }

  /** The download URL with the current token. */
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

function judgeDoubt(size: number, earlier: PoolEntry | undefined): PoolEntry['doubt'] {
  return earlier?.doubt?.size === size ? earlier.doubt : { size, since: deviceTime() }
}
