import { openDB, type IDBPDatabase } from 'idb'
import type { Logger } from '@/kernel/log'

export interface IndexSchema {
  /** The name that queries use; also the field, unless `keyPath` names others. */
  name: string
  keyPath?: string | string[]
}

export interface StoreSchema {
  name: string
  keyPath: string | string[]
  indexes?: IndexSchema[]
  /**
   * Nothing in it waits for the site. As long as all other stores of an account are empty, no synchronisation
   * looks into its database.
   */
  holdsNoWork?: boolean
}

export interface DatabaseSchema {
  stores: StoreSchema[]
}

/** An index on each of these fields, named after it. */
export function indexesOn(...fields: string[]): IndexSchema[] {
  return fields.map((name) => ({ name }))
}

/** Adds a store unless it is incomplete or its name is taken. */
export function addStore({ stores }: DatabaseSchema, store: StoreSchema, log: Logger) {
  const { name, keyPath } = store
  const isKnown = stores.some((known) => known.name === name)
  if (!name) log.error('Error: store name is undefined.')
  else if (!keyPath?.length) log.error(`Error: store ${name} keyPath is invalid.`)
  else if (isKnown) log.error(`Error: store ${name} is already defined.`)
  else stores.push(store)
}

/**
 * Opens a database that has at least the wanted stores and indexes. There is no schema version:
 * the database's own version is raised only when something is missing, and nothing is ever dropped.
 * `onClose` hears when another window upgrades or deletes the database.
 */
export async function openDatabase(
  name: string,
  { stores }: DatabaseSchema,
  onClose: (isDeleted: boolean) => void,
): Promise<IDBPDatabase> {
  const closeOnVersionChange = {
    blocking: (_current: number, _blocked: number | null, event: IDBVersionChangeEvent) => {
      ;(event.target as IDBDatabase).close()
      onClose(event.newVersion === null)
    },
    terminated: () => onClose(false),
  }
  for (;;) {
    const database = await openDB(name, undefined, closeOnVersionChange)
    if (hasAll(database, stores)) return database
    const version = database.version + 1
    database.close()
    try {
      const upgraded = await openDB(name, version, {
        ...closeOnVersionChange,
        upgrade: (database, _old, _new, transaction) => {
          for (const store of stores) addMissing(database, transaction, store)
        },
      })
      if (hasAll(upgraded, stores)) return upgraded
      // Another window has just taken this version for stores of its own.
      upgraded.close()
    } catch (error) {
      const isUpgradedElsewhere = error instanceof DOMException && error.name === 'VersionError'
      if (!isUpgradedElsewhere) throw error
    }
  }
}

function hasAll(database: IDBPDatabase, stores: StoreSchema[]): boolean {
  if (!stores.length) return true
  if (!stores.every(({ name }) => database.objectStoreNames.contains(name))) return false
  const transaction = database.transaction(stores.map(({ name }) => name))
  return stores.every(({ name, indexes = [] }) => {
    const { indexNames } = transaction.objectStore(name)
    return indexes.every((index) => indexNames.contains(index.name))
  })
}

function addMissing(
  database: IDBPDatabase,
  transaction: { objectStore(name: string): unknown },
  { name, keyPath, indexes = [] }: StoreSchema,
) {
  const store = (
    database.objectStoreNames.contains(name)
      ? transaction.objectStore(name)
      : database.createObjectStore(name, { keyPath })
  ) as IDBObjectStore
  for (const index of indexes) {
    if (!store.indexNames.contains(index.name)) {
      store.createIndex(index.name, index.keyPath ?? index.name)
    }
  }
}
