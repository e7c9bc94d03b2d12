import { isPlatform } from '@ionic/vue'
import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { storeFiles } from '@/core/components/fileuploader/stored-files'
import type { Attachment } from '@/core/files/attachments'
import type { Entry, FileEntry } from '@/core/files/entries'
import { concatenatePaths } from '@/core/files/paths'
import { escapeHTML } from '@/core/text/markup'

/** Marks the inbox files that are being handled, by the MD5 of their name. */
export const qxSharedFilesStore = 'shared_files'
export const qxSharedFilesFolder = 'sharedfiles'
export const qxSharedFilesEventFileShared = 'file_shared'

/** Where iOS puts the files that other apps share with this one. */
const inbox = 'Inbox'

/**
 * The iOS inbox, and the folder of each site to which received files are moved. On every platform, that
 * folder also has the files of work that was given up.
 */
export class SharedFiles {
  constructor(private readonly qx: Services) {}

  /** Marks one new inbox file and resolves with it; rejects with nothing when there is none. */
  async checkIOSNewFiles(): Promise<FileEntry> {
    const entries = await this.qx.$qxFS.getDirectoryContents(inbox)
    const fresh: FileEntry[] = []
    for (const entry of entries.filter((entry) => entry.isFile)) {
      const isTreated = await this.#db.find(qxSharedFilesStore, md5(entry.name))
      if (isTreated) await this.deleteInboxFile(entry)
      else fresh.push(entry)
    }
    if (!fresh.length) return Promise.reject()
    await this.#db.insert(qxSharedFilesStore, { id: md5(fresh[0].name) })
    return fresh[0]
  }

  async deleteInboxFile(entry: FileEntry): Promise<void> {
    await this.qx.$qxFS.removeFileByFileEntry(entry).catch(ignore('delete an inbox file'))
    await this.unmarkAsTreated(entry)
  }

  /** Removes the mark of an inbox file, so that the next search offers it again. */
  async unmarkAsTreated(entry: FileEntry): Promise<void> {
    await this.#db.remove(qxSharedFilesStore, md5(entry.name))
  }

  /** A site's shared files; with a list of types, without those known to be of another type. Never fails. */
  async getSiteSharedFiles(siteId?: string, path?: string, mimetypes?: string[]): Promise<Entry[]> {
    const folder = concatenatePaths(this.getSiteSharedFilesDirPath(siteId), path)
    const listing = this.qx.$qxFS.getDirectoryContents(folder)
    const entries = (await listing.catch(ignore('list the shared files'))) ?? []
    const { $qxFileUploaderHelper: uploader } = this.qx
    return entries.filter(
      (entry) => !entry.isFile || !uploader.isInvalidMimetype(mimetypes, entry.name),
    )
  }

  getSiteSharedFilesDirPath(siteId = this.qx.$qxSite.getId() ?? ''): string {
    return concatenatePaths(this.qx.$qxFS.getSiteFolder(siteId), qxSharedFilesFolder)
  }

  /** Moves a file into a site's folder, replacing one of the same name. */
  async storeFileInSite(entry: FileEntry, newName?: string, siteId = this.qx.$qxSite.getId()) {
    if (!entry || !siteId) return Promise.reject()
    const name = newName || entry.name
    const target = concatenatePaths(this.getSiteSharedFilesDirPath(siteId), name)
    const stored = await this.qx.$qxFS.moveFile(entry.fullPath, target)
    this.qx.$qxEvents.trigger(qxSharedFilesEventFileShared, { siteid: siteId, name })
    return stored
  }

  /**
   * Copies the attachments of work that is given up, which may exist nowhere else. Resolves with where they are, as
   * HTML, or with nothing if all of them are on the site.
   */
  async keepUnsent(attachments: Attachment[], siteid: string): Promise<string | undefined> {
    const { $qxEvents: events, $qxLang: language } = this.qx
    const folder = this.getSiteSharedFilesDirPath(siteid)
    const { names = [] } = await storeFiles(this.qx, folder, attachments)
    if (!names.length) return undefined
    for (const name of names)
      events.triggerEverywhere(qxSharedFilesEventFileShared, { siteid, name })
    const place = language.instant('qx.sharedfiles.sharedfiles')
    const params = { place, names: escapeHTML(names.join(', ')) }
    return language.instant('qx.sharedfiles.unsentfileskept', params)
  }

  /**
   * Whether the user can choose shared files: on iOS always, since other apps can add some, and elsewhere if
   * there are any.
   */
  async areOffered(): Promise<boolean> {
    return isPlatform('ios') || (await this.getSiteSharedFiles()).length > 0
  }

  get #db() {
    return this.qx.$qxApp.getDB()
  }
}

declare module '@/core/events' {
  interface EventMap {
    [qxSharedFilesEventFileShared]: { siteid: string; name: string }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSharedFiles: SharedFiles
  }
}
