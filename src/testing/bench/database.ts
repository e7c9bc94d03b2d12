import type { Services } from '@/kernel/services'
import { compareTimes, type Benchmark } from './measure'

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

/** The application's database beside the browser's own calls for the same work. */
export function databaseBenchmarks(qx: Services): Benchmark[] {
  const measured = qx.$qxDB.getDB('bench', schema)
  const bare = openBare()
  const all = (work: (record: BenchRecord) => Promise<unknown>) => Promise.all(records.map(work))

  const insertAll = () => all((record) => measured.insert(store, record))
  const bareInsertAll = (database: IDBDatabase) => all((record) => bareInsert(database, record))
  const compare = async (
    ours: () => Promise<unknown>,
    theirs: (database: IDBDatabase) => Promise<unknown>,
  ) => {
    const database = await bare
    await Promise.all([insertAll(), bareInsertAll(database)])
    return compareTimes(ours, () => theirs(database))
  }
  const times = { limit: 1.5, unit: 'times the bare call' }
  return [
    {
      ...times,
      name: `${count} inserts`,
      measure: () => compare(insertAll, bareInsertAll),
    },
    {
      ...times,
      name: `${count} reads`,
      measure: () =>
        compare(
          () => all(({ id }) => measured.get(store, id)),
          (database) => all(({ id }) => finish(bareStore(database).get(id))),
        ),
    },
    {
      ...times,
      name: 'a query by index',
      measure: () =>
        compare(
          () => measured.whereEqual(store, 'course', 7),
          (database) => finish(bareStore(database).index('course').getAll(7)),
        ),
    },
  ]
}

async function openBare(): Promise<IDBDatabase> {
  const request = indexedDB.open('bench-bare', 1)
  request.onupgradeneeded = () =>
    request.result.createObjectStore(store, { keyPath: 'id' }).createIndex('course', 'course')
  return finish(request)
}

function bareStore(database: IDBDatabase): IDBObjectStore {
  return database.transaction(store).objectStore(store)
}

/** Done, as in the application, when the record is safe. */
function bareInsert(database: IDBDatabase, record: BenchRecord): Promise<void> {
  return new Promise((resolve, reject) => {
    const transaction = database.transaction(store, 'readwrite')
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
