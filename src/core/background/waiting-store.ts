import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { DBHandle, StoreChange, StoreSchema } from '@/core/database'
import type { Attachment, StoredFiles } from '@/core/files/attachments'
import { ignoreMissing } from '@/core/files/errors'
import { copy, isSameJson } from '@/core/util/records'
import type { RecordPlace } from './record-version'
import { recoverSaves } from './unfinished-saves'

interface Options<R> {
  /** The folder of a record's files, relative to the site's folder. */
  folderOf?(record: R): string | undefined
  /** Converts a record of an older format on every read: a migration can fail or come late. */
  upgrade?(record: R): R
  /** The texts that the user has typed, for the warning when the record is given up. Ignores other values. */
  textsOf?(record: R): unknown[]
  /** The attachments, with their folders relative to the site's. The user keeps them when the record is given up. */
  filesOf?(record: R): { folder: string; files?: StoredFiles }[]
}

const noFiles: StoredFiles = { online: [], offline: 0 }

/**
 * One store of work that waits on the device. Writes are on disk before they resolve, and a failed
 * read rejects: it never means that nothing waits. A missing site id means the current site.
 */
export class WaitingStore<R extends object> {
  constructor(
    private readonly qx: Services,
    private readonly schema: StoreSchema,
    private readonly options: Options<R> = {},
  ) {}

  /** The records whose fields strictly equal those of `match`, in key order. */
  async list(match: Partial<R> = {}, siteId?: string): Promise<R[]> {
    const candidates = await this.#candidates(await this.#database(siteId), match)
    const wanted = Object.entries(match)
    return candidates
      .map((record) => this.#upgrade(record))
      .filter((record) => wanted.every(([field, value]) => Reflect.get(record, field) === value))
  }

  async find(match: Partial<R>, siteId?: string): Promise<R | undefined> {
    return (await this.list(match, siteId))[0]
  }

  async has(match: Partial<R> = {}, siteId?: string): Promise<boolean> {
    return (await this.list(match, siteId)).length > 0
  }

  /** What is stored under a record's key now. */
  async reread(record: R, siteId?: string): Promise<R | undefined> {
    const stored = await this.#findStored(record, siteId)
    return stored && this.#upgrade(stored)
  }

  /** Stores a record and removes those that it `replaces`, in one transaction. Then removes their folders. */
  async put(record: R, siteId = this.#currentSiteId, replaces: R[] = []): Promise<R> {
    const plain = copy(record)
    const database = await this.#database(siteId)
    const others = replaces.filter((old) => !isSameJson(this.#keyOf(old), this.#keyOf(plain)))
    if (others.length) await database.transact([this.replacement(plain, others)])
    else await database.insert(this.schema.name, plain)
    for (const old of others) await this.removeUnusedFolder(old, siteId)
    return plain
  }

  /** How the database changes when a record takes the place of others. */
  replacement(record: R, replaces: R[]): StoreChange {
    return { ...this.removal(replaces), put: [record] }
  }

  removal(records: R[]): StoreChange {
    return { store: this.schema.name, remove: records.map((old) => this.#keyOf(old)) }
  }

  /** Removes whatever is stored under a record's key, then the record's folder. */
  async remove(record: R, siteId = this.#currentSiteId): Promise<void> {
    await (await this.#database(siteId)).remove(this.schema.name, this.#keyOf(record))
    await this.removeUnusedFolder(record, siteId)
  }

  async isUnchanged(record: R, siteId?: string): Promise<boolean> {
    return isSameJson(await this.reread(record, siteId), record)
  }

  /**
   * Removes a record and its folder. Resolves to false, and keeps them, if it has changed since it was read.
   */
  async removeUnchanged(record: R, siteId = this.#currentSiteId): Promise<boolean> {
    const isRemoved = await this.#compareAndSet(record, undefined, siteId)
    if (isRemoved) await this.removeUnusedFolder(record, siteId)
    return isRemoved
  }

  /** Stores a new version, with the same key, unless the record has changed since it was read. */
  replaceUnchanged(record: R, next: R, siteId?: string): Promise<boolean> {
    return this.#compareAndSet(record, next, siteId)
  }

  /** Like `replaceUnchanged`, for a note about an attempt to send. It does not fail on a full disk. */
  noteAttempt(record: R, next: R, siteId?: string): Promise<boolean> {
    return this.#compareAndSet(record, next, siteId, 'note')
  }

  textsOf(record: R): unknown[] {
    return this.options.textsOf?.(record) ?? []
  }

  /** A record's attachments. Those that are gone from the device are left out. */
  async restoreFiles(record: R, siteId = this.#currentSiteId): Promise<Attachment[]> {
    const lists = this.options.filesOf?.(record) ?? []
    const restored = lists.map(({ folder, files = noFiles }) =>
      this.qx.$qxFileUploaderHelper.restoreAttachments(this.#pathOf(folder, siteId), files),
    )
    return (await Promise.all(restored)).flat()
  }

  placeOf(record: R): RecordPlace {
    return { store: this.schema.name, key: this.#keyOf(record) }
  }

  /** The path of a record's folder for `$qxFS`. */
  folder(record: R, siteId = this.#currentSiteId): string | undefined {
    const folder = this.options.folderOf?.(record)
    return folder ? this.#pathOf(folder, siteId) : undefined
  }

  #pathOf(folder: string, siteId: string): string {
    return `${this.qx.$qxFS.getSiteFolder(siteId)}/${folder}`
  }

  async #findStored(record: R, siteId?: string): Promise<R | undefined> {
    return (await this.#database(siteId)).find<R>(this.schema.name, this.#keyOf(record))
  }

  #upgrade(stored: R): R {
    return this.options.upgrade?.(stored) ?? stored
  }

  async #compareAndSet(
    expected: R,
    next: R | undefined,
    siteId?: string,
    how: 'modify' | 'note' = 'modify',
  ): Promise<boolean> {
    const database = await this.#database(siteId)
    const isExpected = (stored?: R) => isSameJson(stored && this.#upgrade(stored), expected)
    const before = await database[how]<R>(this.schema.name, this.#keyOf(expected), (stored) =>
      isExpected(stored) ? next : stored,
    )
    return isExpected(before)
  }

  /** Removes a record's folder unless another stored record uses it. A failure only costs space. */
  async removeUnusedFolder(record: R, siteId: string): Promise<void> {
    const folder = this.folder(record, siteId)
    if (!folder || !this.qx.$qxFS.isAvailable()) return
    const removeUnlessShared = async () => {
      const others = await this.list({}, siteId)
      if (others.some((other) => this.folder(other, siteId) === folder)) return
      await this.qx.$qxFS.removeDir(folder).catch(ignoreMissing)
    }
    await removeUnlessShared().catch(ignore(`remove the folder ${folder}`))
  }

  /** Narrows the read by the key or an index where `match` allows it. */
  async #candidates(database: DBHandle, match: Partial<R>): Promise<R[]> {
    const { name, keyPath, indexes = [] } = this.schema
    const isGiven = (field: string) =>
      ['number', 'string'].includes(typeof Reflect.get(match, field))
    if ([keyPath].flat().every(isGiven)) {
      const record = await database.find<R>(name, this.#keyOf(match))
      return record ? [record] : []
    }
    const index = indexes.find((index) => !index.keyPath && isGiven(index.name))
    if (!index) return database.getAll(name)
    return database.whereEqual(name, index.name, Reflect.get(match, index.name))
  }

  #keyOf(record: Partial<R>): unknown {
    const { keyPath } = this.schema
    const valueOf = (field: string) => Reflect.get(record, field)
    return Array.isArray(keyPath) ? keyPath.map(valueOf) : valueOf(keyPath)
  }

  async #database(siteId?: string): Promise<DBHandle> {
    const database = await this.qx.$qxSitesManager.getSiteDb(siteId || this.#currentSiteId)
    database.useStrictDurability(this.schema.name)
    await recoverSaves(database, this.schema.name)
    return database
  }

  get #currentSiteId(): string {
    return this.qx.$qxSite.getId() ?? ''
  }
}
