import { deleteDB, type IDBPDatabase, type IDBPObjectStore } from 'idb'
import type { Services } from '@/kernel/services'
import { ignore, type Logger } from '@/kernel/log'
import { settleAll } from '@/core/util/promises'
import { copy } from '@/core/util/records'
import { compare, matches, toRange, type Condition, type StoredRecord } from './conditions'
import { openDatabase, type DatabaseSchema, type StoreSchema } from './schema'

export type { Condition, DatabaseSchema, StoreSchema }

type ReadableStore = IDBPObjectStore<unknown, string[], string, 'readonly' | 'readwrite'>
type WritableStore = IDBPObjectStore<unknown, [string], string, 'readwrite'>
type Work<T> = (database: IDBPDatabase) => Promise<T> | T

/** One store's share of a transaction. Keys are removed before records are put. */
export interface StoreChange {
  store: string
  remove?: unknown[]
  put?: object[]
}

interface DatabaseOptions {
  /** Called before each write to a store that can hold work; the write waits for what it returns. */
  beforeWork?(): Promise<void> | undefined
}

/** A change that `note` keeps in memory, because a full disk has not taken it. */
interface UnstoredNote {
  /** The JSON of the stored record that the change applies to; absent if there was none. */
  replaces?: string
  record?: object
}

/** The IndexedDB errors that a correct call can get, for example because the disk is full. */
const storageFailures = ['AbortError', 'ConstraintError', 'QuotaExceededError', 'UnknownError']

/** Opens the application's databases, with one handle for each name. */
export class Databases {
  readonly #handles = new Map<string, DBHandle>()
  readonly #deleting = new Set<string>()

  constructor(private readonly qx: Services) {}

  /** The database need not be open yet: operations wait for it. */
  getDB(
    name: string,
    schema: DatabaseSchema,
    options: DatabaseOptions = {},
    forceNew = false,
  ): DBHandle {
    const known = this.#handles.get(name)
    const isUsable = known && (!known.isClosed || this.#deleting.has(name))
    if (isUsable && !forceNew) return known
    const handle = new DBHandle(name, schema, this.qx.$qxLog.getInstance('$qxDB'), options)
    this.#handles.set(name, handle)
    return handle
  }

  async deleteDB(name: string): Promise<void> {
    this.#handles.get(name)?.close()
    this.#deleting.add(name)
    await deleteDB(name).finally(() => this.#deleting.delete(name))
    this.#handles.delete(name)
  }
}

/**
 * One database. Operations reject with the error of the storage, such as that of a full disk, and otherwise
 * with nothing, as when `get` finds no record.
 */
export class DBHandle {
  #connection: Promise<IDBPDatabase> | undefined
  /** How many stores the schema had when the connection was opened. A remote add-on may add some later. */
  #storeCount = 0
  #isClosed = false
  readonly #strictStores = new Set<string>()
  /** What `note` keeps in memory, by store and key. */
  readonly #unstored = new Map<string, UnstoredNote>()

  constructor(
    private readonly name: string,
    private readonly schema: DatabaseSchema,
    private readonly log: Logger,
    private readonly options: DatabaseOptions,
  ) {
    this.#open().catch((error) => this.log.error(`Error opening database ${name}`, error))
  }

  getName(): string {
    return this.name
  }

  getType(): string {
    return 'indexeddb'
  }

  onReady(callback: () => void) {
    void this.#open().then(callback, ignore(`open the database ${this.name}`))
  }

  /** Whether the database is closed for good: by `close`, or because another window has deleted it. */
  get isClosed(): boolean {
    return this.#isClosed
  }

  close() {
    this.#isClosed = true
    void this.#connection?.then((database) => database.close()).catch(ignore('close the database'))
    this.#connection = undefined
  }

  /** From now on a write to the store resolves only once it is flushed to disk. */
  useStrictDurability(store: string) {
    this.#strictStores.add(store)
  }

  /** Whether the database has a store, which may be one that only an older version declared. */
  hasStore(store: string): Promise<boolean> {
    return this.#run('hasStore', (database) => database.objectStoreNames.contains(store))
  }

  /** Whether any store that can hold work has a record, also one that the schema does not know. */
  hasWork(): Promise<boolean> {
    return this.#run('count', async (database) => {
      const stores = [...database.objectStoreNames].filter((name) => this.#canHoldWork(name))
      if (!stores.length) return false
      const transaction = database.transaction(stores)
      const counts = stores.map((name) => transaction.objectStore(name).count())
      return (await Promise.all(counts)).some((count) => count > 0)
    })
  }

  async get<T>(store: string, key: unknown): Promise<T> {
    const found = await this.find<T>(store, key)
    return found === undefined ? Promise.reject() : found
  }

  /** Like `get`, but a missing record resolves with `undefined`: only a failed read rejects. */
  async find<T>(store: string, key: unknown): Promise<T | undefined> {
    return this.#withNote(store, key, await this.#get<T>(store, key))
  }

  getAll<T>(store: string): Promise<T[]> {
    return this.#query(store, [])
  }

  /** The keys of all records, or of those with a value in an index. */
  keys(store: string, index?: string, value?: IDBValidKey): Promise<IDBValidKey[]> {
    return this.#run('query', (database) =>
      index ? database.getAllKeysFromIndex(store, index, value) : database.getAllKeys(store),
    )
  }

  /** Calls back with every record of the store. */
  async each<T>(store: string, callback: (record: T) => void): Promise<void> {
    for (const record of await this.getAll<T>(store)) callback(record)
  }

  /** Inserts or replaces a record, and resolves with its key. */
  insert(store: string, record: object, key?: IDBValidKey): Promise<unknown> {
    // Copy now: the caller may mutate the record, and a reactive proxy cannot be cloned.
    const plain = copy(record)
    return this.#write('put', [store], async (database) => {
      const writable = this.#writable(database, store)
      return (await commit(writable, [writable.put(plain, key)]))[0]
    })
  }

  /** Inserts or replaces records in one transaction: all of them or none. */
  insertEach(store: string, records: object[]): Promise<void> {
    return this.transact([{ store, put: records }])
  }

  /** Changes several stores in one transaction: all of it happens, or nothing. */
  transact(changes: StoreChange[]): Promise<void> {
    const plain = copy(changes)
    const stores = plain.map(({ store }) => store)
    return this.#write('put', stores, async (database) => {
      const isStrict = stores.some((store) => this.#strictStores.has(store))
      const durability = isStrict ? 'strict' : 'default'
      const transaction = database.transaction(stores, 'readwrite', { durability })
      const writes: Promise<unknown>[] = []
      try {
        for (const { store, remove = [], put = [] } of plain) {
          const writable = transaction.objectStore(store)
          for (const key of remove) writes.push(writable.delete(key as IDBValidKey))
          for (const record of put) writes.push(writable.put(record))
        }
      } catch (error) {
        // An invalid key throws at once, and the writes before it would still auto-commit.
        transaction.abort()
        await settleAll([...writes, transaction.done])
        throw error
      }
      await commit({ transaction }, writes)
    })
  }

  /** Starts a write for callers that cannot wait; tells whether it was started. */
  insertSync(store: string, record: object): boolean {
    if (this.#isClosed) return false
    try {
      this.#requireKeyFields(store, record)
    } catch (error) {
      this.#report('sync put', error)
      return false
    }
    this.insert(store, record).catch(ignore(`write to ${store}`))
    return true
  }

  /** Changes a record in one transaction, and only if it exists; resolves with the new record. */
  async change<T extends object>(
    store: string,
    key: unknown,
    change: (record: T) => T,
  ): Promise<T> {
    const [changed] = await this.changeEach(store, [key], change)
    return changed ?? Promise.reject()
  }

  /** Like `change`, for several records; resolves with those that exist. */
  changeEach<T extends object>(
    store: string,
    keys: unknown[],
    change: (record: T) => T,
  ): Promise<T[]> {
    return this.#write('put', [store], async (database) => {
      const writable = this.#writable(database, store)
      const read = keys.map((key) => writable.get(key as IDBValidKey))
      const found = (await Promise.all(read)).filter((record) => record !== undefined)
      const changed = found.map((record) => copy(change(record)))
      await putAll(writable, changed)
      return changed
    })
  }

  /** Changes the matching records in one transaction; those that come back as they were are not written. */
  async changeAll<T extends object>(
    store: string,
    condition: Condition | [],
    change: (record: T) => T,
  ): Promise<void> {
    await this.#write('put', [store], async (database) => {
      const writable = this.#writable(database, store)
      const records = (await this.#select(writable, condition)) as T[]
      const changed = records.map((record) => change(record))
      await putAll(writable, copy(changed.filter((record, at) => record !== records[at])))
    })
  }

  remove(store: string, key: unknown): Promise<void> {
    return this.removeEach(store, [key])
  }

  /** Removes records in one transaction. */
  removeEach(store: string, keys: unknown[]): Promise<void> {
    for (const key of keys) this.#unstored.delete(noteIdOf(store, key))
    return this.transact([{ store, remove: keys }])
  }

  /**
   * Reads and writes one key in one transaction, and resolves with what was stored before. `undefined`
   * stands for no record on both sides; a record that comes back as it was is not written.
   */
  modify<T extends object>(
    store: string,
    key: unknown,
    change: (stored: T | undefined) => T | undefined,
  ): Promise<T | undefined> {
    return this.#write('put', [store], async (database) => {
      const writable = this.#writable(database, store)
      const stored = this.#withNote<T>(store, key, await writable.get(key as IDBValidKey))
      const next = change(stored)
      if (next === stored) return stored
      await commit<unknown>(writable, [
        next ? writable.put(copy(next)) : writable.delete(key as IDBValidKey),
      ])
      this.#unstored.delete(noteIdOf(store, key))
      return stored
    })
  }

  /**
   * Like `modify`, for a note about work that has to go on even if the disk is full. This window then keeps
   * the note in memory, until the stored record changes.
   */
  async note<T extends object>(
    store: string,
    key: unknown,
    change: (stored: T | undefined) => T | undefined,
  ): Promise<T | undefined> {
    try {
      return await this.modify(store, key, change)
    } catch (failure) {
      ignore(`store a note in ${store}`)(failure)
      const stored = await this.#get<T>(store, key)
      const noted = this.#withNote(store, key, stored)
      const note = { replaces: JSON.stringify(stored), record: copy(change(noted)) }
      this.#unstored.set(noteIdOf(store, key), note)
      return noted
    }
  }

  async removeAll(store: string): Promise<void> {
    await this.#write('clear', [store], (database) => database.clear(store))
  }

  /** The matching records, ordered by a field and cut off at a limit. */
  async query<T>(
    store: string,
    condition: Condition | [] = [],
    order?: string,
    reverse = false,
    limit = Infinity,
  ): Promise<T[]> {
    const enough = limit < Infinity && !order && !reverse ? limit : undefined
    const records = await this.#query(store, condition, enough)
    if (order) records.sort((a, b) => compare(a[order], b[order]))
    if (reverse) records.reverse()
    return records.slice(0, limit) as T[]
  }

  where<T>(store: string, ...condition: Condition): Promise<T[]> {
    return this.#query(store, condition)
  }

  /** `value` is a list of values for an index over several fields. */
  whereEqual<T>(store: string, field: string, value: unknown): Promise<T[]> {
    return this.#query(store, [field, '=', value])
  }

  async count(store: string, condition: Condition | [] = []): Promise<number> {
    if (condition.length) return (await this.#query(store, condition)).length
    return this.#run('count', (database) => database.count(store))
  }

  /** Sets fields on every matching record; the values must hold the store's key. */
  update(store: string, values: object, condition: Condition | [] = []): Promise<number> {
    const plain = copy(values)
    return this.#write('update', [store], async (database) => {
      this.#requireKeyFields(store, plain)
      const writable = this.#writable(database, store)
      const records = await this.#select(writable, condition)
      const changed = records.map((record) => ({ ...record, ...plain }))
      await putAll(writable, changed)
      return records.length
    })
  }

  #get<T>(store: string, key: unknown): Promise<T | undefined> {
    return this.#run('get', (database) => database.get(store, key as IDBValidKey))
  }

  /** The stored record, or what `note` keeps in memory in its place. */
  #withNote<T>(store: string, key: unknown, stored: T | undefined): T | undefined {
    const note = this.#unstored.size ? this.#unstored.get(noteIdOf(store, key)) : undefined
    return note && note.replaces === JSON.stringify(stored) ? (copy(note.record) as T) : stored
  }

  #writable(database: IDBPDatabase, store: string): WritableStore {
    const durability = this.#strictStores.has(store) ? 'strict' : 'default'
    return database.transaction(store, 'readwrite', { durability }).store
  }

  #query<T = StoredRecord>(
    store: string,
    condition: Condition | [],
    enough?: number,
  ): Promise<T[]> {
    const select = (database: IDBPDatabase) =>
      this.#select(database.transaction(store).store, condition, enough) as Promise<T[]>
    return this.#run('query', select)
  }

  /**
   * Opens the connection before it calls `beforeWork`, so that the transaction begins right after that:
   * whoever then looks for waiting work finds the record.
   */
  #write<T>(operation: string, stores: string[], write: Work<T>): Promise<T> {
    return this.#run(operation, (database) => {
      const { beforeWork } = this.options
      const isWork = beforeWork && stores.some((name) => this.#canHoldWork(name))
      const waiting = isWork && beforeWork()
      return waiting ? waiting.then(async () => write(await this.#open())) : write(database)
    })
  }

  #canHoldWork(store: string): boolean {
    return !this.#storeSchema(store)?.holdsNoWork
  }

  async #run<T>(operation: string, run: Work<T>): Promise<T> {
    if (this.#isClosed) return Promise.reject()
    try {
      return await run(await this.#open())
    } catch (error) {
      this.#report(operation, error)
      const isStorageFailure = error instanceof DOMException && storageFailures.includes(error.name)
      return Promise.reject(isStorageFailure ? error : undefined)
    }
  }

  #report(operation: string, error: unknown) {
    this.log.error(`Error executing function ${operation} to DB ${this.name}`)
    this.log.error(String(error))
  }

  /** The connection. Opened again if another window's upgrade has closed it, or the schema has new stores. */
  #open(): Promise<IDBPDatabase> {
    const { length: storeCount } = this.schema.stores
    if (this.#connection && this.#storeCount === storeCount) return this.#connection
    const forget = () => {
      if (this.#connection === connection) this.#connection = undefined
    }
    const connection = openDatabase(this.name, this.schema, (isDeleted) => {
      forget()
      // Opening a deleted database would create it again.
      this.#isClosed ||= isDeleted
    })
    connection.catch(forget)
    this.#storeCount = storeCount
    return (this.#connection = connection)
  }

  #requireKeyFields(store: string, record: object) {
    const schema = this.#storeSchema(store)
    if (!schema) return
    for (const field of [schema.keyPath].flat()) {
      const value = (record as StoredRecord)[field]
      if (value === undefined || value === null || Number.isNaN(value)) {
        throw new Error(`Value inserted does not have key ${field} required on store ${store}`)
      }
    }
  }

  #storeSchema(store: string): StoreSchema | undefined {
    return this.schema.stores.find(({ name }) => name === store)
  }

  async #select(
    store: ReadableStore,
    condition: Condition | [],
    enough?: number,
  ): Promise<StoredRecord[]> {
    const records = await this.#selectStored(store, condition, enough)
    if (!this.#unstored.size) return records
    const fields = [this.#storeSchema(store.name)?.keyPath ?? []].flat()
    const keyOf = (record: StoredRecord) => fields.map((field) => record[field])
    return records.map((record) => this.#withNote(store.name, keyOf(record), record) ?? record)
  }

  /** `enough` is only a hint: a scan without an index returns every match. */
  async #selectStored(
    store: ReadableStore,
    condition: Condition | [],
    enough?: number,
  ): Promise<StoredRecord[]> {
    if (!condition.length) return store.getAll()
    const index = condition[0]
    const range = toRange(condition)
    if (range && store.indexNames.contains(index)) return store.index(index).getAll(range, enough)
    const schema = this.#storeSchema(store.name)?.indexes?.find(({ name }) => name === index)
    const fields = [schema?.keyPath ?? index].flat()
    return (await store.getAll()).filter((record) => matches(record, fields, condition))
  }
}

const noteIdOf = (store: string, key: unknown) => JSON.stringify([store, key].flat())

/**
 * Commits explicitly: auto-commit needs another turn of the event loop, which a closing page does not get.
 */
async function commit<T>(
  { transaction }: { transaction: { done: Promise<void>; commit(): void } },
  writes: Promise<T>[],
): Promise<T[]> {
  const written = Promise.all([Promise.all(writes), transaction.done])
  transaction.commit()
  return (await written)[0]
}

async function putAll(store: WritableStore, records: object[]): Promise<void> {
  await Promise.all([...records.map((record) => store.put(record)), store.transaction.done])
}

declare module '@/kernel/services' {
  interface Services {
    $qxDB: Databases
  }
}
