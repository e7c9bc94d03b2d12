import { watch } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { PickAnswer } from '@/core/components/fileuploader/delegate'
import type { FileEntry } from '@/core/files/entries'

export const chooseSiteScreen = 'sharedfiles-choose-site'

/** The dialogs around receiving a shared file, and around picking one later. */
export class SharedFilesHelper {
  #isSearching = false
  #pick: PromiseWithResolvers<string> | undefined

  constructor(private readonly qx: Services) {}

  /** Offers one new file of the iOS inbox to the user; the next start or resume offers another. */
  async searchIOSNewSharedFiles(): Promise<void> {
    await this.qx.$qxApp.ready()
    await this.#firstScreen()
    // A search deletes marked files, so none may run while the user is deciding about one.
    if (this.#isSearching || this.#stateName.endsWith(chooseSiteScreen)) return
    this.#isSearching = true
    await this.#receive().catch(ignore('receive a shared file'))
    this.#isSearching = false
  }

  /** Moves a file into a site's folder, asking first if its name is taken, and tells the user how it went. */
  async storeSharedFileInSite(entry: FileEntry, siteId?: string): Promise<void> {
    const { $qxFS: files, $qxSharedFiles: shared, $qxUtil: util } = this.qx
    const folder = shared.getSiteSharedFilesDirPath(siteId)
    const freeName = await files.getUniqueNameInFolder(folder, entry.name)
    const name =
      freeName === entry.name ? freeName : await this.askRenameReplace(entry.name, freeName)
    try {
      await shared.storeFileInSite(entry, name, siteId)
    } catch (error) {
      util.showErrorModalDefault(error, 'qx.sharedfiles.errormovefile')
      return Promise.reject()
    } finally {
      // After a failure the file is still in the inbox, and without its mark it is offered again.
      await shared.unmarkAsTreated(entry).catch(ignore('unmark a shared file'))
    }
    util.showModal(undefined, 'qx.sharedfiles.successstorefile')
  }

  /** Asks whether to rename or replace. Resolves with the chosen name; rejects when it is closed. */
  askRenameReplace(originalName: string, newName: string): Promise<string> {
    const { promise, resolve, reject } = Promise.withResolvers<string>()
    const props = { originalName, newName, onChoose: resolve, onClose: () => reject() }
    const close = this.qx.$qxOverlays.showDialog(() => import('./ui/RenameReplace.vue'), props)
    return promise.finally(close)
  }

  async goToChooseSite(filepath: string): Promise<void> {
    this.filePickerClosed()
    const area = this.#stateName.startsWith('site.') ? 'site' : 'qx_login'
    await this.qx.$qxNavigation.go(`${area}.${chooseSiteScreen}`, { filepath })
  }

  async pickSharedFile(mimetypes?: string[]): Promise<PickAnswer> {
    this.filePickerClosed()
    const pick = (this.#pick = Promise.withResolvers<string>())
    const props = { mimetypes, onPick: pick.resolve, onClose: () => pick.reject() }
    const close = this.qx.$qxOverlays.showDialog(() => import('./ui/PickModal.vue'), props)
    const path = await pick.promise.finally(close)
    const invalid = this.qx.$qxFileUploaderHelper.isInvalidMimetype(mimetypes, path)
    return invalid ? Promise.reject(invalid) : { path, uploaded: false }
  }

  filePicked(filePath: string) {
    this.#pick?.resolve(filePath)
  }

  filePickerClosed(error?: unknown) {
    this.#pick?.reject(error)
  }

  async #receive(): Promise<void> {
    const { $qxSharedFiles: shared, $qxSitesManager: sites, $qxUtil: util } = this.qx
    const siteIds = await sites.getSitesIds()
    const entry = await shared.checkIOSNewFiles()
    if (siteIds.length > 1) return this.goToChooseSite(entry.fullPath)
    if (siteIds.length) return this.storeSharedFileInSite(entry, siteIds[0])
    util.showErrorModal('qx.sharedfiles.errorreceivefilenosites', true)
    await shared.deleteInboxFile(entry)
  }

  /** Waits for the first screen, whose opening would close the question or replace the list of accounts. */
  async #firstScreen(): Promise<void> {
    const isStarting = () => ['', 'qx_login.init'].includes(this.#stateName)
    if (isStarting()) await new Promise((resolve) => watch(isStarting, resolve, { once: true }))
  }

  get #stateName(): string {
    return this.qx.$qxNavigation.current?.target.state ?? ''
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSharedFilesHelper: SharedFilesHelper
  }
}
