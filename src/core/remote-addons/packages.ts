/*
 * Downloads the ZIP package of an add-on, compares its SHA-256 with the announced hash and unpacks
 * it into a folder of the site's file pool. `update` checks the names, joins calls for the same
 * folder and takes a lock before the private `#update` does the work. The stored package status,
 * kept together with the hash, tells whether anything needs doing. It is set to not downloaded
 * before the folder changes, and to downloaded only after unpacking.
 */
import { ExpectedError, ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreDownloaded, qxCoreNotDownloaded, type PackageStatus } from '@/core/constants'
import { InFlight } from '@/core/util/in-flight'
import { getRemoteAddonName, hasValidName, type RemoteAddon } from './records'

/** The file pool component of the packages. */
export const qxAddonManagerComponent = 'qxAddonManager'

const addonsFolder = 'remoteaddons'

/** Keeps the packages of each site's add-ons, unpacked and up to date. */
export class AddonPackages {
  readonly #running = new InFlight<Promise<void>>()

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

  /** Resolves when the unpacked package matches the site's hash. */
  async update(siteId: string, addon: RemoteAddon): Promise<void> {
    // Has to come before `folderOf`, because both names become part of a path that is later
    // removed and unpacked into. A name with a slash, such as `a/b`, is refused.
    if (!hasValidName(addon)) throw new ExpectedError('The name of the add-on is not valid.')
    const folder = this.folderOf(siteId, addon)
    // Under a lock, since another window would unpack into the same folder.
    const update = () => this.#update(siteId, addon, folder)
    // The status is read only once the lock is held, so a window that had to wait can find the
    // other's finished work and skip the download.
    return this.#running.join(folder, () => navigator.locks.request(`download ${folder}`, update))
  }

  async #update(siteId: string, addon: RemoteAddon, folder: string): Promise<void> {
    const { $qxFilepool: pool, $qxFS: files, $qxSitesManager: sites } = this.qx
    const { fileurl, filehash } = addon
    const name = getRemoteAddonName(addon)
    const status = await pool.getPackageStatus(siteId, qxAddonManagerComponent, name, filehash, 0)
    if (status === pool.FILEDOWNLOADED) return

    const archive = await pool.downloadUrl(siteId, fileurl, false, qxAddonManagerComponent, name)
    try {
      // Verify the hash before anything of the package is used.
      if ((await this.#digest(archive)) !== filehash.toLowerCase()) {
        throw new ExpectedError('The package is not what the site announced.')
      }
      // The user may have left during the download. This check precedes the first change, so the
      // old folder and its status then stay as they were.
      if (!sites.isCurrentSite(siteId)) throw new ExpectedError('The user has left the site.')
      // If unpacking is interrupted, the next login starts over.
      await this.storeStatus(siteId, addon, qxCoreNotDownloaded)
      // Unpacking over the old folder would keep files that the new package no longer has. A
      // failed removal does not stop the update.
      await files.removeDir(folder).catch(ignore('remove the old add-on folder'))
      await files.unzipFile(archive, folder)
      await this.storeStatus(siteId, addon, qxCoreDownloaded)
    } finally {
      await pool.removeFileByUrl(siteId, fileurl).catch(ignore('remove the add-on archive'))
    }
  }

  async #digest(path: string): Promise<string> {
    const { $qxFS: files } = this.qx
    const bytes = await files.readFile(path, files.FORMATARRAYBUFFER)
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
    // Each byte gives two digits, so 10 becomes `0a`. Without the padding the text would be too
    // short to equal the announced hash.
    return [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  }
}
