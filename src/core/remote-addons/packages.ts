import type { Services } from '@/kernel/services'
import { qxCoreDownloaded, qxCoreNotDownloaded, type PackageStatus } from '@/core/constants'
import { getRemoteAddonName, hasValidName, type RemoteAddon } from './records'

/** The component under which the file pool knows the packages. */
export const qxAddonManagerComponent = 'qxAddonManager'

const addonsFolder = 'remoteaddons'

/** Keeps the packages of each site's add-ons, unpacked and up to date. */
export class AddonPackages {
  readonly #running = new Map<string, Promise<void>>()

  constructor(private readonly qx: Services) {}

  folderOf(siteId: string, addon: RemoteAddon): string {
    const pool = this.qx.$qxFilepool.getFilepoolFolderPath(siteId)
    return `${pool}/${addonsFolder}/${getRemoteAddonName(addon)}`
  }

  storeStatus(siteId: string, addon: RemoteAddon, status: PackageStatus): Promise<void> {
    const { $qxFilepool: pool } = this.qx
    const name = getRemoteAddonName(addon)
    const { filehash } = addon
    return pool.storePackageStatus(siteId, qxAddonManagerComponent, name, status, filehash, 0)
  }

  /** Resolves when the package is in place as the site announces it. */
  async update(siteId: string, addon: RemoteAddon): Promise<void> {
    if (!hasValidName(addon)) throw new Error('The name of the add-on is not valid.')
    const folder = this.folderOf(siteId, addon)
    const running = this.#running.get(folder)
    if (running) return running
    const update = this.#update(siteId, addon, folder).finally(() => this.#running.delete(folder))
    this.#running.set(folder, update)
    return update
  }

  async #update(siteId: string, addon: RemoteAddon, folder: string): Promise<void> {
    const { $qxFilepool: pool, $qxFS: files, $qxSitesManager: sites } = this.qx
    const { fileurl, filehash } = addon
    const name = getRemoteAddonName(addon)
    const status = await pool.getPackageStatus(siteId, qxAddonManagerComponent, name, filehash, 0)
    if (status === pool.FILEDOWNLOADED) return

    const archive = await pool.downloadUrl(siteId, fileurl, false, qxAddonManagerComponent, name)
    try {
      // Nothing of a package is used before this.
      if ((await this.#digest(archive)) !== filehash.toLowerCase()) {
        throw new Error('The package is not what the site announced.')
      }
      if (!sites.isCurrentSite(siteId)) throw new Error('The user has left the site.')
      // What breaks off from here on is begun anew at the next sign-in.
      await this.storeStatus(siteId, addon, qxCoreNotDownloaded)
      await files.removeDir(folder).catch(() => {})
      await files.unzipFile(archive, folder)
      await this.storeStatus(siteId, addon, qxCoreDownloaded)
    } finally {
      await pool.removeFileByUrl(siteId, fileurl).catch(() => {})
    }
  }

  async #digest(path: string): Promise<string> {
    const { $qxFS: files } = this.qx
    const bytes = await files.readFile(path, files.FORMATARRAYBUFFER)
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
    return [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  }
}
