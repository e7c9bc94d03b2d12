import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { ModuleContent } from '@/core/components/course/types'
import {
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import {
  addressOf,
  getRevisionFromFileList,
  getTimemodifiedFromFileList,
} from '@/core/filepool/ids'
import { isOnlineAddress } from '@/core/files/addresses'
import { ignoreMissing } from '@/core/files/errors'
import type { Site } from '@/core/sites/site'
import { promiseWorks } from '@/core/util/promises'
import { shouldOpenInBrowser, withoutDownloadParams } from './display'

/** The first file of a resource, which is downloaded as a package of its own when it is needed. */
export class MainFile {
  constructor(
    private readonly qx: Services,
    private readonly site: Site,
    private readonly file: ModuleContent,
    private readonly owner: [component: string, moduleId: number],
  ) {}

  /** Where to read the file: a local URL, after a download if need be, or the site's for streaming. */
  async locate(): Promise<{ path: string; status?: PackageStatus }> {
    const { $qxFilepool: pool, $qxFS: files } = this.qx
    if (!files.isAvailable()) return { path: this.#onlineUrl() }
    const status = await pool.getPackageStatus(this.site.getId(), ...this.owner, ...this.#version())
    return { path: await this.#findPath(status), status }
  }

  async open(): Promise<void> {
    const { $qxLang: language, $qxSitesManager: sites, $qxUtil: util } = this.qx
    if (shouldOpenInBrowser(this.file)) return this.#openCloudDocument()
    const { path, status } = await sites.forCurrentUser(this.locate())
    if (!isOnlineAddress(path)) return util.openFile(path)
    try {
      await util.openOnlineFile(path)
    } catch (error) {
      if (!status) throw error
      logFailure('Could not open an online file', error)
      if (status === qxCoreDownloading) {
        return language.translateAndReject('qx.core.erroropenfiledownloading')
      }
      if (status === qxCoreNotDownloaded) await this.#download()
      await util.openFile(await this.#localUrl())
    }
  }

  async #findPath(status: PackageStatus): Promise<string> {
    const { $qxApp: app, $qxFilepool: pool } = this.qx
    if (status === qxCoreDownloaded) {
      // If the disk has lost the copy, goes on as if the file had not been downloaded.
      const copy = await this.#localUrl().catch(ignoreMissing)
      if (copy) return copy
    }
    // Opens the copy even if it is outdated: offline, a download would take the same copy, and only mark it
    // as up to date.
    if (!app.isOnline() || (status === qxCoreOutdated && !this.site.isAnswering())) {
      return status === qxCoreNotDownloaded ? Promise.reject() : this.#localUrl()
    }
    if (status === qxCoreDownloading && !app.isDesktop()) return this.#onlineUrl()
    const size = this.file.filesize ?? -1
    if (await promiseWorks(pool.shouldDownloadBeforeOpen(this.#onlineUrl(), size))) {
      return this.#downloadLatest()
    }
    if (!app.isNetworkAccessLimited()) this.#download().catch(ignore('download a resource'))
    return this.#onlineUrl()
  }

  async #openCloudDocument(): Promise<void> {
    const { $qxApp: app, $qxFS: files, $qxLang: language, $qxUtil: util } = this.qx
    if (!app.isOnline()) {
      return this.#localUrl()
        .then(util.openFile)
        .catch(
          ignore('open the downloaded document', () =>
            language.translateAndReject('qx.core.networkerrormsg'),
          ),
        )
    }
    await this.site.openInBrowserWithAutoLoginIfSameSite(
      withoutDownloadParams(addressOf(this.file)),
    )
    if (files.isAvailable()) this.#download().catch(ignore('download a resource'))
  }

  /** Downloads the latest version. Resolves to the older copy if that does not arrive. */
  async #downloadLatest(): Promise<string> {
    try {
      await this.#download()
    } catch (failure) {
      return this.#localUrl().catch(ignore('find an older copy', () => Promise.reject(failure)))
    }
    return this.#localUrl()
  }

  async #download(): Promise<void> {
    const { $qxFilepool: pool } = this.qx
    const siteId = this.site.getId()
    await pool.downloadPackage(siteId, [this.file], ...this.owner, ...this.#version())
  }

  #version() {
    return [getRevisionFromFileList([this.file]), getTimemodifiedFromFileList([this.file])] as const
  }

  #onlineUrl(): string {
    return this.site.fixPluginfileURL(addressOf(this.file))
  }

  #localUrl(): Promise<string> {
    return this.qx.$qxFilepool.getInternalUrlByUrl(this.site.getId(), addressOf(this.file))
  }
}
