/*
 * Answers at once with the best address for a file: the copy on disk if it may be used, otherwise
 * the online URL. On a miss it also queues the file in the background, subject to the size rules,
 * so that a later lookup can find it on disk. The sizes it learns on the way are kept in memory
 * for later checks.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { ComponentFiles } from './component-files'
import { getAutomaticLimit } from './limits'
import type { Migration } from './migration'
import type { DownloadQueue } from './queue'
import { isOutdated, type PoolRecords } from './records'
import type { FileUse, WantedFile } from './types'

/**
 * Without `checkSize`, `downloadUnknown` has no effect and the limit in the wanted file applies.
 */
export interface LookupRules {
  /** Whether to skip files above the size limit. */
  checkSize: boolean
  /** Whether a file of unknown size counts as small. */
  downloadUnknown: boolean
}

/** Resolves a file's URL without waiting for a download, and queues the file for next time. */
export class LazyAddresses {
  /** Remote file sizes by URL. */
  readonly #sizes = new Map<string, number>()

  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
    private readonly files: ComponentFiles,
    private readonly queue: DownloadQueue,
    private readonly migration: Migration,
  ) {}

  async find(wanted: WantedFile, use: FileUse | undefined, rules: LookupRules): Promise<string> {
    const site = await this.qx.$qxSitesManager.getSite(wanted.siteId)
    const onlineAddress = site.fixPluginfileURL(wanted.url)
    if (!this.qx.$qxFS.isAvailable()) return onlineAddress

    const isOnline = this.qx.$qxApp.isOnline()
    const entry = (await this.records.find(wanted)) ?? (await this.migration.restoreOldFile(wanted))
    // While the site is not answering, even an outdated copy is used.
    const isUsable = !!entry && (!site.isAnswering() || !isOutdated(entry, wanted))
    const pooled = isUsable && (await this.records.findOnDisk(entry))
    if (pooled) return this.records.addressOf(pooled, entry)

    this.#fetchLater(wanted, use, rules, isUsable).catch(ignore('queue a file'))
    // Rejects only when offline with a usable record whose file is gone from disk.
    return isOnline || !isUsable ? onlineAddress : Promise.reject()
  }

  async #fetchLater(
    wanted: WantedFile,
    use: FileUse | undefined,
    { checkSize, downloadUnknown }: LookupRules,
    hasLostFile: boolean,
  ): Promise<void> {
    // Comes before the size check, so the lost file's entry is cleared even if nothing is queued.
    if (hasLostFile) await this.files.remove(wanted)
    if (checkSize && !(await this.#isSmall(wanted, downloadUnknown))) return
    // A file of unknown size can pass the check, so the limit goes along into the queue.
    const maxBytes = checkSize ? getAutomaticLimit(this.qx) : wanted.maxBytes
    await this.queue.add({ ...wanted, maxBytes }, use, 0)
  }

  /** Whether the file is small enough to download automatically. */
  async #isSmall(wanted: WantedFile, whenUnknown: boolean): Promise<boolean> {
    if (!this.qx.$qxApp.isOnline()) return false
    const size = await this.#sizeOf(wanted)
    if (size <= 0) return whenUnknown && !this.qx.$qxApp.isNetworkAccessLimited()
    // A file of 5 MB passes on an unmetered connection (20 MB) but not on a limited one (2 MB).
    return size <= getAutomaticLimit(this.qx)
  }

  async #sizeOf({ siteId, url }: WantedFile): Promise<number> {
    const known = this.#sizes.get(url)
    if (known) return known
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const size = await this.qx.$qxWS.getRemoteFileSize(site.fixPluginfileURL(url))
    // Unknown sizes are not kept, so the next lookup asks again.
    if (size > 0) this.#sizes.set(url, size)
    return size
  }
}
