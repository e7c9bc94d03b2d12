import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { StoreSchema } from '@/core/database'
import type { FileEntry } from '@/core/files/entries'
import { ignoreMissing } from '@/core/files/errors'
import { accountIdOf } from '@/core/sites/fresh-view'
import { deviceTime } from '@/core/util/times'
import { hasCredentials } from '@/core/util/urls'
import { getFileEventName, getFileId, getRevisionFromUrl, withoutToken } from './ids'
import { qxFilepoolWifiDownloadThreshold } from './limits'
import type { FileEvent, FileOptions, FileUse, PoolEntry, PoolFile, WantedFile } from './types'

export const qxFilepoolStore = 'filepool'
export const qxFilepoolLinksStore = 'files_links'
export const qxFilepoolPackagesStore = 'filepool_packages'
export const filesGivenUpStore = 'files_given_up'

const hour = 60 * 60_000

/** The folder of each site that holds its pooled files. */
export const qxFilepoolFolder = 'filepool'

export const siteStores: StoreSchema[] = [
  { name: qxFilepoolStore, keyPath: 'fileId', holdsNoWork: true },
  {
    name: qxFilepoolLinksStore,
    keyPath: ['fileId', 'component', 'componentId'],
    indexes: [
      { name: 'fileId' },
      { name: 'component' },
      { name: 'componentAndId', keyPath: ['component', 'componentId'] },
    ],
    holdsNoWork: true,
  },
  { name: qxFilepoolPackagesStore, keyPath: 'id', holdsNoWork: true },
  { name: filesGivenUpStore, keyPath: 'fileId', holdsNoWork: true },
]

/** A file whose download exceeded a limit: too large, too slow, or endless like the picture of a webcam. */
interface FileGivenUp {
  fileId: string
  maxBytes: number
  /** Milliseconds. */
  time: number
}

/** One use of one file. */
export interface Link extends FileUse {
  fileId: string
}

export type FileKey = Pick<PoolFile, 'siteId' | 'fileId'>

/** The pool's database: each site's files, their paths and the components linked to them. */
export class PoolRecords {
  constructor(private readonly qx: Services) {}

  /** Rejects when the site does not exist or has no token, and when the URL has a user name in it. */
  async identify(siteId: string, url: string): Promise<PoolFile> {
    return (await this.#locate(siteId, url)).file
  }

  /** Whether a URL is a file of the site itself. */
  async isOwn(siteId: string, url: string): Promise<boolean> {
    return (await this.#locate(siteId, url)).isOwn
  }

  async want(
    siteId: string,
    url: string,
    timemodified = 0,
    path?: string,
    { isexternalfile, repositorytype, filesize, mimetype }: FileOptions = {},
  ): Promise<WantedFile> {
    const { file, isOwn } = await this.#locate(siteId, url)
    return {
      ...file,
      timemodified,
      path: path || undefined,
      isexternalfile,
      repositorytype,
      filesize,
      mimetype,
      maxBytes: isOwn ? undefined : qxFilepoolWifiDownloadThreshold,
    }
  }

  async #locate(siteId: string, url: string): Promise<{ file: PoolFile; isOwn: boolean }> {
    if (hasCredentials(url)) return Promise.reject()
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const asked = url.split('#')[0]
    const bare = withoutToken(asked)
    const fetchable = site.fixPluginfileURL(bare)
    if (!fetchable) return Promise.reject()
    // Only the site's own files get its token. A foreign URL keeps its own token parameter.
    const isOwn = fetchable !== bare
    const address = isOwn ? withoutToken(fetchable) : asked
    const revision = getRevisionFromUrl(address)
    const file = {
      siteId: accountIdOf(site.getId()),
      fileId: getFileId(address),
      url: address,
      revision,
    }
    return { file, isOwn }
  }

  /** Fails when the site is not there. */
  async find({ siteId, fileId }: FileKey): Promise<PoolEntry | undefined> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    return db.find<PoolEntry>(qxFilepoolStore, fileId).catch(ignore('read a file’s record'))
  }

  async save(siteId: string, entry: PoolEntry): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    await db.insert(qxFilepoolStore, entry)
  }

  async link({ siteId, fileId }: FileKey, uses: FileUse[]): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    await Promise.all(uses.map((use) => db.insert(qxFilepoolLinksStore, { fileId, ...use })))
  }

  async usesOf({ siteId, fileId }: FileKey): Promise<FileUse[]> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const links = await db.whereEqual<Link>(qxFilepoolLinksStore, 'fileId', fileId)
    return links.map(({ component, componentId }) => ({ component, componentId }))
  }

  /** Removes a file's record and links, but not the file. */
  async forget(file: FileKey): Promise<void> {
    const { siteId, fileId } = file
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const unlinked = this.usesOf(file).then((uses) => this.unlink(file, uses))
    await Promise.all([db.remove(qxFilepoolStore, fileId), unlinked])
  }

  async unlink({ siteId, fileId }: FileKey, uses: FileUse[]): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const keys = uses.map(({ component, componentId }) => [fileId, component, componentId])
    await db.removeEach(qxFilepoolLinksStore, keys)
  }

  /** Holds back further downloads of the file for an hour, since each text that shows it asks for one. */
  async giveUp({ siteId, fileId }: FileKey, maxBytes: number): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const record: FileGivenUp = { fileId, maxBytes, time: deviceTime() }
    await db.insert(filesGivenUpStore, record)
  }

  /** Whether a download with this size limit, or a higher one, was given up within the last hour. */
  async isGivenUp({ siteId, fileId, maxBytes }: WantedFile): Promise<boolean> {
    if (!maxBytes) return false
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const record = await db.find<FileGivenUp>(filesGivenUpStore, fileId)
    return !!record && maxBytes <= record.maxBytes && deviceTime() - record.time < hour
  }

  folder(siteId: string): string {
    return `${this.qx.$qxFS.getSiteFolder(siteId)}/${qxFilepoolFolder}`
  }

  /** A file's default path in the pool's folder. */
  poolPath({ siteId, fileId }: FileKey, extension?: string): string {
    return `${this.folder(siteId)}/${fileId}${extension ? `.${extension}` : ''}`
  }

  /** A file's recorded path, or its default path when there is no record. */
  pathOf(file: FileKey, entry: PoolEntry | undefined): string {
    return entry?.path || this.poolPath(file, entry?.extension)
  }

  /** The file of a record, unless it is missing or at another path than the wanted one. */
  async findOnDisk(entry: PoolEntry, wantedPath = entry.path): Promise<FileEntry | undefined> {
    if (wantedPath !== entry.path) return undefined
    // Only "not found" means that the file is lost; other errors propagate.
    return this.qx.$qxFS.getFile(entry.path).catch(ignoreMissing)
  }

  /** Whether the wanted version of a file is on the device. `entry` is its record. */
  async isCurrent(wanted: WantedFile, entry: PoolEntry | undefined): Promise<boolean> {
    if (!entry || isOutdated(entry, wanted)) return false
    return !!(await this.findOnDisk(entry, wanted.path))
  }

  /**
   * The local URL of a pooled file. It changes with each download: for the same URL, a page would go on
   * showing the old image.
   */
  addressOf(file: FileEntry, entry: PoolEntry | undefined): string {
    return entry ? `${file.toURL()}?${entry.downloaded}` : file.toURL()
  }

  emit({ siteId, fileId }: FileKey, event: FileEvent) {
    this.qx.$qxEvents.trigger(getFileEventName(siteId, fileId), event)
  }
}

/** Whether the downloaded copy is stale, or older than the requested revision or time. */
export function isOutdated(
  { stale, revision = Infinity, timemodified = Infinity }: PoolEntry,
  wanted: Pick<WantedFile, 'revision' | 'timemodified'>,
): boolean {
  return stale || wanted.revision > revision || wanted.timemodified > timemodified
}
