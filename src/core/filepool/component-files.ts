import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Condition } from '@/core/database'
import { ignoreMissing } from '@/core/files/errors'
import { getFileAndDirectoryFromPath } from '@/core/files/paths'
import { completeAll, promiseWorks, settleAll } from '@/core/util/promises'
import { uniqueArray } from '@/core/util/records'
import { fixComponentId } from './ids'
import {
  qxFilepoolLinksStore,
  qxFilepoolStore,
  type FileKey,
  type Link,
  type PoolRecords,
} from './records'
import type { ComponentId, FileSummary, FileUse, PoolEntry } from './types'

/** Operations on all files of a component. Without an id, they cover all its instances. */
export class ComponentFiles {
  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
  ) {}

  async list(siteId: string, component: string, componentId?: ComponentId): Promise<FileSummary[]> {
    const fileIds = await this.#fileIds(siteId, component, componentId)
    const entries = await Promise.all(
      fileIds.map((fileId) => this.records.find({ siteId, fileId })),
    )
    return entries
      .filter((entry) => entry !== undefined)
      .map(({ url, path, extension, revision, timemodified }) => ({
        url,
        path,
        extension,
        revision,
        timemodified,
      }))
  }

  async size(siteId: string, component: string, componentId?: ComponentId): Promise<number> {
    const files = await this.list(siteId, component, componentId)
    const sizes = files.map(({ path }) =>
      this.qx.$qxFS.getFileSize(path).catch(ignore('measure a file', () => 0)),
    )
    return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
  }

  async exist(siteId: string, component: string, componentId?: ComponentId): Promise<true> {
    const fileIds = await this.#fileIds(siteId, component, componentId)
    return fileIds.length ? true : Promise.reject()
  }

  /** Removes the files that nothing else uses. */
  async removeAll(siteId: string, component: string, componentId?: ComponentId): Promise<void> {
    const fileIds = await this.#fileIds(siteId, component, componentId)
    await completeAll(
      fileIds.map(async (fileId) => {
        const file = { siteId, fileId }
        const uses = await this.records.usesOf(file)
        const ended = uses.filter((use) => isUseOf(use, component, componentId))
        await (ended.length < uses.length ? this.records.unlink(file, ended) : this.remove(file))
      }),
    )
  }

  /** Finds the uses of files that are recorded but gone from the disk, such as after a clean-up by hand. */
  async findUsesOfLostFiles(siteId: string): Promise<FileUse[]> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const entries = await db.getAll<PoolEntry>(qxFilepoolStore)
    const places = entries.map(({ fileId, path }) => ({
      fileId,
      ...getFileAndDirectoryFromPath(path),
    }))
    // One listing for a folder takes less than a question for each file.
    const lost = [...Map.groupBy(places, ({ directory }) => directory)].map(
      async ([directory, files]) => {
        const contents = this.qx.$qxFS.getDirectoryContents(directory).catch(ignoreMissing)
        const names = new Set((await contents)?.map(({ name }) => name))
        return files.filter(({ name }) => !names.has(name))
      },
    )
    const files = (await Promise.all(lost)).flat()
    return (
      await Promise.all(files.map(({ fileId }) => this.records.usesOf({ siteId, fileId })))
    ).flat()
  }

  /** Removes a file with its record and links, whoever uses it. */
  async remove(file: FileKey): Promise<void> {
    const entry = await this.records.find(file)
    const outcomes = await settleAll([this.records.forget(file), this.#removeFromDisk(file, entry)])
    const failure = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failure) return Promise.reject(failure.reason)
    this.records.emit(file, { action: 'deleted' })
  }

  /** Marks files as stale, skipping ids that have no record. */
  async invalidate(siteId: string, fileIds: string[]): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const outdated = await db.changeEach<PoolEntry>(qxFilepoolStore, fileIds, (entry) => ({
      ...entry,
      stale: true,
    }))
    for (const { fileId } of outdated) this.records.emit({ siteId, fileId }, { action: 'outdated' })
  }

  async invalidateAll(siteId: string, component: string, componentId?: ComponentId): Promise<void> {
    await this.invalidate(siteId, await this.#fileIds(siteId, component, componentId))
  }

  /** Marks those files as stale of which a newer version cannot be recognised. */
  async invalidateUnversioned(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    const fileIds = await this.#fileIds(siteId, component, componentId)
    const entries = await Promise.all(
      fileIds.map((fileId) => this.records.find({ siteId, fileId })),
    )
    const unversioned = entries.flatMap((entry) =>
      entry && isFileUpdateUnknown(entry) ? entry.fileId : [],
    )
    await this.invalidate(siteId, unversioned)
  }

  async invalidateSite(siteId: string): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const entries = await db.getAll<PoolEntry>(qxFilepoolStore)
    await this.invalidate(
      siteId,
      entries.map(({ fileId }) => fileId),
    )
  }

  async #fileIds(siteId: string, component: string, componentId?: ComponentId): Promise<string[]> {
    const condition: Condition =
      componentId === undefined
        ? ['component', '=', component]
        : ['componentAndId', '=', [component, fixComponentId(componentId)]]
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const links = await db.query<Link>(qxFilepoolLinksStore, condition)
    return uniqueArray(links.map(({ fileId }) => fileId))
  }

  /** Deletes a file from the disk, and also its copy in a package's folder. */
  async #removeFromDisk(file: FileKey, entry: PoolEntry | undefined): Promise<void> {
    if (!this.qx.$qxFS.isAvailable()) return
    const siteFolder = `${this.qx.$qxFS.getSiteFolder(file.siteId)}/`
    const paths = [this.records.poolPath(file, entry?.extension), entry?.path ?? '']
    const own = uniqueArray(paths).filter((path) => path.startsWith(siteFolder))
    await Promise.all(own.map((path) => this.qx.$qxFS.removeFile(path).catch(ignoreMissing)))
    if (entry?.path.startsWith(siteFolder)) await this.#removeEmptyFolders(file.siteId, entry.path)
  }

  /** Removes parent folders upwards; removing a non-empty one fails, which ends the loop. */
  async #removeEmptyFolders(siteId: string, path: string): Promise<void> {
    const kept = [this.qx.$qxFS.getSiteFolder(siteId), this.records.folder(siteId)]
    let { directory } = getFileAndDirectoryFromPath(path)
    while (directory && !kept.includes(directory)) {
      if (!(await promiseWorks(this.qx.$qxFS.removeFile(directory)))) return
      directory = getFileAndDirectoryFromPath(directory).directory
    }
  }
}

/** Whether a use belongs to the component and, when an id is given, to that instance of it. */
export function isUseOf(use: FileUse, component: string, componentId?: ComponentId): boolean {
  const isInstance = componentId === undefined || use.componentId === fixComponentId(componentId)
  return use.component === component && isInstance
}

/** Whether there is no way to detect a newer version of the file. */
export function isFileUpdateUnknown({
  isexternalfile,
  revision,
  timemodified,
}: PoolEntry): boolean {
  return !!isexternalfile || (!revision && !timemodified)
}
