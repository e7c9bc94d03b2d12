import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { getFileExtension, removeExtension } from '@/core/files/mime'
import type { ComponentFiles } from './component-files'
import { getOldFileId } from './ids'
import { order, qxFilepoolQueueStore } from './queue-items'
import { qxFilepoolStore, type PoolRecords } from './records'
import type { PoolEntry, PoolFile, QueueItem } from './types'

/** Migrates the records of older versions. */
export class Migration {
  constructor(
    private readonly qx: Services,
    private readonly records: PoolRecords,
    private readonly files: ComponentFiles,
  ) {}

  /** Moves the file's extension, with which ids end in earlier versions, to a field of its own. */
  async separateExtensions(siteId: string): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const entries = await db.getAll<PoolEntry>(qxFilepoolStore)
    const old = entries.filter((entry) => entry.extension === undefined)
    await Promise.all(old.map((entry) => this.#separateExtension(siteId, entry)))
  }

  async separateExtensionsInQueue(): Promise<void> {
    const db = this.qx.$qxApp.getDB()
    const items = await db.getAll<QueueItem>(qxFilepoolQueueStore)
    for (const item of items) {
      const fileId = removeExtension(item.fileId)
      await db.insert(qxFilepoolQueueStore, order({ ...item, fileId }))
      if (fileId === item.fileId) continue
      await db.remove(qxFilepoolQueueStore, [item.siteId, item.fileId])
    }
  }

  /**
   * Moves a file from its legacy id to the current one. Resolves to its record, if there is one.
   */
  async restoreOldFile(file: PoolFile): Promise<PoolEntry | undefined> {
    const old = { ...file, fileId: removeExtension(getOldFileId(file.url)) }
    const oldEntry = await this.records.find(old)
    if (!oldEntry) return undefined
    const path = this.records.poolPath(file, oldEntry.extension)
    const entry = { ...oldEntry, fileId: file.fileId, path }
    try {
      await this.qx.$qxFS.copyFile(oldEntry.path, path)
      await this.records.save(file.siteId, entry)
      await this.records.link(file, await this.records.usesOf(old))
      await this.files.remove(old)
      return entry
    } catch (error) {
      return ignore('migrate a file')(error)
    }
  }

  async #separateExtension(siteId: string, entry: PoolEntry): Promise<void> {
    const extension = getFileExtension(entry.path)
    if (!extension) return this.records.save(siteId, { ...entry, stale: true })
    const old = { siteId, fileId: entry.fileId }
    const renamed = { siteId, fileId: removeExtension(entry.fileId) }
    await this.records.save(siteId, { ...entry, fileId: renamed.fileId, extension })
    if (renamed.fileId === old.fileId) return
    await this.records.link(renamed, await this.records.usesOf(old))
    // Deletes only the old record, and not the file, which the new record points to.
    await this.records.forget(old)
  }
}
