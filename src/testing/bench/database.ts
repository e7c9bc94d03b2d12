/*
 * Times inserts, reads and an indexed query of the services' database against plain IndexedDB
 * calls on the same 5000 records. Loading the module opens and fills both databases, so the
 * exported functions find the records in place. Each returns a median ratio of times: 2 means
 * twice as long as plain IndexedDB.
 */
import { core } from '@/core'
import { bootForTest } from '../boot'
import { compareTimes } from './measure'

const count = 5000
const store = 'records'
const schema = {
  stores: [{ name: store, keyPath: 'id', indexes: [{ name: 'course' }] }],
}

interface BenchRecord {
  id: number
  course: number
  name: string
  details: { visible: boolean; tags: string[] }
}

const records: BenchRecord[] = Array.from({ length: count }, (_, id) => ({
  id,
  course: id % 50,
  name: `Record ${id}`,
  details: { visible: true, tags: ['one', 'two'] },
}))

const measured = bootForTest({ modules: core }).$qxDB.getDB('bench', schema)
const bare = await openBare()

const forAll = (work: (record: BenchRecord) => Promise<unknown>) => Promise.all(records.map(work))
const insertAll = () => forAll((record) => measured.insert(store, record))
const bareInsertAll = () => forAll((record) => bareInsert(bare, record))

await Promise.all([insertAll(), bareInsertAll()])

export const compareInserts = () => compareTimes(insertAll, bareInsertAll)

export const compareReads = () =>
  compareTimes(
    () => forAll(({ id }) => measured.get(store, id)),
    () => forAll(({ id }) => finish(bareStore(bare).get(id))),
  )

/**
 * `course` is `id % 50`, so course 7 matches ids 7, 57, … 4957: 100 of the 5000 records.
 */
export const compareQueries = () =>
  compareTimes(
    () => measured.whereEqual(store, 'course', 7),
    () => finish(bareStore(bare).index('course').getAll(7)),
  )

async function openBare(): Promise<IDBDatabase> {
  const request = indexedDB.open('bench-bare', 1)
  // Stores can be created only during an upgrade. That happens when the database is new; a later
  // open at version 1 finds the store and index in place.
  request.onupgradeneeded = () =>
    request.result.createObjectStore(store, { keyPath: 'id' }).createIndex('course', 'course')
  return finish(request)
}

function bareStore(database: IDBDatabase): IDBObjectStore {
  return database.transaction(store).objectStore(store)
}

/** Resolves when the transaction has committed, as the application's insert does. */
function bareInsert(database: IDBDatabase, record: BenchRecord): Promise<void> {
  return new Promise((resolve, reject) => {
    const transaction = database.transaction(store, 'readwrite')
    // `put` replaces the record with the same id, so repeated rounds neither fail on the key nor
    // enlarge the store.
    transaction.objectStore(store).put(record)
    transaction.oncomplete = () => resolve()
    transaction.onerror = () => reject(transaction.error)
  })
}

function finish<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
