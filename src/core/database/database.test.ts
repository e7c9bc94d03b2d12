/*
 * Runs the database service on IndexedDB and checks what callers rely on: which writes survive, in
 * what order they land and how failures look. Tests open a database through `openDatabase` or
 * `openWithTracks`, act on its `db` handle and read back through it. A missing record, an invalid
 * key and a closed database reject with undefined, while `insertSync` answers false. Some tests
 * replace methods of IndexedDB or the console, and these must be restored before a later test
 * runs.
 */
import { reactive } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { boot } from '@/kernel/module'
import { Log } from '@/kernel/log'
import { fillDisk } from '@/testing/full-disk'
import { Databases, type StoreSchema } from '.'

let count = 0

/**
 * The key is the pair of fields, so attempt 1 can occur once for every `scormid`. An index without
 * a `keyPath` goes by the field of its own name.
 */
const tracks: StoreSchema = {
  name: 'tracks',
  keyPath: ['scormid', 'attempt'],
  indexes: [{ name: 'attempt' }, { name: 'userAndAttempt', keyPath: ['userid', 'attempt'] }],
}

/**
 * The time and a counter make a fresh name, so no test meets another's records. Passing a name
 * opens that database again, through separately booted services and so over a connection of its
 * own.
 */
function openDatabase(stores = [tracks], name = `database-test-${Date.now()}-${count++}`) {
  const { $qxDB } = boot([{ name: 'test', services: { $qxDB: Databases, $qxLog: Log } }])
  return { databases: $qxDB, db: $qxDB.getDB(name, { stores }), name }
}

async function openWithTracks() {
  const opened = openDatabase()
  // The third record has the text '7' where others have the number, and the fourth has no
  // `userid`. The index tests depend on both, and several others on these scores.
  const records = [
    { scormid: 1, attempt: 1, userid: 7, score: 30 },
    { scormid: 1, attempt: 2, userid: 7, score: 10 },
    { scormid: 2, attempt: 1, userid: '7', score: 20 },
    { scormid: 3, attempt: 1, score: 5 },
  ]
  for (const record of records) await opened.db.insert('tracks', record)
  return { ...opened, records }
}

test('a record is read by its key, and one that is missing fails with nothing', async () => {
  const { db } = await openWithTracks()
  expect(await db.get('tracks', [1, 2])).toMatchObject({ score: 10 })
  await expect(db.get('tracks', [1, 3])).rejects.toBeUndefined()
})

test('a second record of the same key takes the place of the first', async () => {
  const { db } = await openWithTracks()
  expect(await db.insert('tracks', { scormid: 1, attempt: 2, score: 99 })).toEqual([1, 2])
  // The old record is replaced as a whole, not merged: its `userid` is gone.
  expect(await db.get('tracks', [1, 2])).toEqual({ scormid: 1, attempt: 2, score: 99 })
  expect(await db.count('tracks')).toBe(4)
})

test('overlapping read-modify-writes of one key lose no change', async () => {
  const { db, records } = await openWithTracks()
  type Track = (typeof records)[number]
  const key = [1, 1]
  const raise = () =>
    db.modify<Track>('tracks', key, (old) => old && { ...old, score: old.score + 1 })
  // Both calls start before either has finished. If reading and writing were separate steps, both
  // could read 30 and write 31; the score must be 32.
  await Promise.all([raise(), raise()])
  // Returning undefined removes the record, and the call answers the one that was removed.
  const removed = await db.modify<Track>('tracks', key, () => undefined)
  expect(removed?.score).toBe(records[0].score + 2)
  expect(await db.find('tracks', key)).toBeUndefined()
})

test('a note that a full disk does not take counts until its record has changed', async () => {
  const { db } = await openWithTracks()
  const score = (value: number) => () => ({ scormid: 1, attempt: 1, score: value })
  const scores = async () => {
    const all = await db.whereEqual<{ scormid: number; score: number }>('tracks', 'attempt', 1)
    return all.map((track) => track.score)
  }
  fillDisk()
  await db.note('tracks', [1, 1], score(31))
  // The updater must be given the noted 31, not the stored 30, to arrive at 32.
  await db.note<{ score: number }>('tracks', [1, 1], (old) => ({ ...old, score: old!.score + 1 }))
  await db.note('tracks', [9, 9], score(9))
  // The noted score appears in a search by index too. The record [9, 9] is not in this list, as
  // its attempt is 9.
  expect(await scores()).toEqual([32, 20, 5])
  expect(await db.find('tracks', [9, 9])).toMatchObject({ score: 9 })

  // Ends the full disk, so the next writes reach the store. From then on the insert and the
  // removal must count, and the older notes must not cover them.
  vi.restoreAllMocks()
  await db.insert('tracks', score(40)())
  await db.remove('tracks', [9, 9])
  expect(await scores()).toEqual([40, 20, 5])
  expect(await db.find('tracks', [9, 9])).toBeUndefined()
})

test('a transaction over two stores writes to both or to neither', async () => {
  const { db } = openDatabase([tracks, { name: 'notes', keyPath: 'id' }])
  await db.transact([
    { store: 'notes', put: [{ id: 1 }] },
    { store: 'tracks', put: [{ scormid: 1, attempt: 1 }] },
  ])
  // The last record lacks `attempt` and so has no key. Its failure must also undo the removal of
  // note 1 and the adding of note 2 in the same transaction.
  const keyless = db.transact([
    { store: 'notes', remove: [1], put: [{ id: 2 }] },
    { store: 'tracks', put: [{ scormid: 2 }] },
  ])
  await expect(keyless).rejects.toBeUndefined()
  expect(await db.getAll('notes')).toEqual([{ id: 1 }])
  expect(await db.getAll('tracks')).toEqual([{ scormid: 1, attempt: 1 }])
})

test('an empty store is an empty list, and removing what is not there is no failure', async () => {
  const { db } = openDatabase()
  expect(await db.getAll('tracks')).toEqual([])
  await db.remove('tracks', [1, 1])
  await db.removeAll('tracks')
})

test.each([null, undefined, NaN])('refuses a record whose key field is %s', async (attempt) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { db } = openDatabase()
  await expect(db.insert('tracks', { scormid: 1, attempt })).rejects.toBeUndefined()
  expect(db.insertSync('tracks', { scormid: 1, attempt })).toBe(false)
  expect(await db.count('tracks')).toBe(0)
  vi.restoreAllMocks()
})

test('stores reactive records', async () => {
  const { db } = openDatabase()
  // IndexedDB cannot clone a Vue proxy, and the objects nested in a reactive record are proxies as
  // well, so unwrapping the outer one alone would not do.
  await db.insert('tracks', reactive({ scormid: 1, attempt: 1, items: [{ id: 3 }] }))
  expect(await db.getAll('tracks')).toEqual([{ scormid: 1, attempt: 1, items: [{ id: 3 }] }])
})

test('writes arrive in the order of the calls, each as its record was then', async () => {
  const { db } = openDatabase()
  const record = { scormid: 1, attempt: 0 }
  // One object is changed between two inserts, so each call must capture it at once; otherwise
  // attempt 2 would be written twice. The reactive records must not be overtaken by the plain
  // insert or the removal behind them.
  await Promise.all([
    ...[1, 2].map((attempt) => db.insert('tracks', Object.assign(record, { attempt }))),
    db.insert('tracks', reactive({ scormid: 2, attempt: 1, text: 'older' })),
    db.insert('tracks', { scormid: 2, attempt: 1, text: 'newer' }),
    db.insert('tracks', reactive({ scormid: 3, attempt: 1 })),
    db.remove('tracks', [3, 1]),
  ])
  expect(await db.getAll('tracks')).toEqual([
    { scormid: 1, attempt: 1 },
    { scormid: 1, attempt: 2 },
    { scormid: 2, attempt: 1, text: 'newer' },
  ])
})

test('an aborted write fails with the reason', async () => {
  const { db, records } = await openWithTracks()
  // Restores the mocks even when an expectation fails, as an aborting `put` would break the tests
  // that follow.
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { put } = IDBObjectStore.prototype
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (
    this: IDBObjectStore,
    record,
  ) {
    // The real request is made first and then undone by the abort, so the write fails through its
    // transaction and not by an exception from `put`.
    const request = put.call(this, record)
    this.transaction.abort()
    // The transaction is aborted already, so `commit` would throw, unlike when a write fails later.
    this.transaction.commit = () => {}
    return request
  })
  const reason = { name: 'AbortError' }
  await expect(db.insert('tracks', { scormid: 9, attempt: 1 })).rejects.toMatchObject(reason)
  await expect(
    db.changeAll('tracks', ['attempt', '=', 2], (record) => ({ ...record })),
  ).rejects.toMatchObject(reason)
  expect(await db.getAll('tracks')).toEqual(records)
})

test('insertSync stores the record as it was at the call', async () => {
  const { db } = openDatabase()
  const record = { scormid: 1, attempt: 1, score: 1 }
  expect(db.insertSync('tracks', record)).toBe(true)
  record.score = 2
  // `insertSync` answers before the record can be read, so this tries again until `get` no longer
  // rejects.
  await vi.waitFor(async () => expect(await db.get('tracks', [1, 1])).toMatchObject({ score: 1 }))
})

test('finds records by an index over several fields', async () => {
  const { db } = await openWithTracks()
  const scores = async (value: unknown) => {
    const found = await db.whereEqual<{ score: number }>('tracks', 'userAndAttempt', value)
    return found.map(({ score }) => score)
  }
  // As keys, 7 and '7' differ, so the third record is not found.
  expect(await scores([7, 1])).toEqual([30])
  expect(await db.count('tracks', ['userAndAttempt', '=', [7, 2]])).toBe(1)
  // What cannot be a key is compared record by record.
  expect(await scores([undefined, 1])).toEqual([5])
})

test('finds records by a range, by a field without an index, and in an order', async () => {
  const { db } = await openWithTracks()
  expect(await db.where('tracks', 'attempt', '>', 1)).toHaveLength(1)
  // Without an index on `score` the records are compared one by one: 10 and 20 match, 30 is
  // excluded by the open upper bound, and 5 is too low.
  expect(await db.where('tracks', 'score', '>=', 10, '<', 30)).toHaveLength(2)
  const best = await db.query<{ score: number }>('tracks', [], 'score', true, 2)
  expect(best.map(({ score }) => score)).toEqual([30, 20])
})

test('changes a record only while it is there', async () => {
  const { db } = await openWithTracks()
  const raise = (record: { score: number }) => ({ ...record, score: record.score + 1 })
  await Promise.all([db.change('tracks', [1, 1], raise), db.change('tracks', [1, 1], raise)])
  expect(await db.get('tracks', [1, 1])).toMatchObject({ score: 32 })
  // Unlike `note`, `change` creates nothing for a missing key, so the count stays at four.
  await expect(db.change('tracks', [9, 9], raise)).rejects.toBeUndefined()
  expect(await db.count('tracks')).toBe(4)
})

test('changes every matching record and leaves the others', async () => {
  const { db } = await openWithTracks()
  await db.changeAll<{ score: number }>('tracks', ['attempt', '=', 1], (record) =>
    record.score > 10 ? { ...record, score: 0 } : record,
  )
  const scores = (await db.getAll<{ score: number }>('tracks')).map(({ score }) => score)
  // The 10 belongs to attempt 2 and is never offered to the callback; the 5 is offered but
  // returned as it was.
  expect(scores).toEqual([0, 10, 0, 5])
})

test('a closed database takes nothing more', async () => {
  const { db } = await openWithTracks()
  db.close()
  await expect(db.getAll('tracks')).rejects.toBeUndefined()
  await expect(db.query('tracks')).rejects.toBeUndefined()
  expect(db.insertSync('tracks', { scormid: 1, attempt: 1 })).toBe(false)
})

test('a newer version finds its new stores and indexes beside what was there', async () => {
  const { db, name } = await openWithTracks()
  const grown = { ...tracks, indexes: [...tracks.indexes!, { name: 'score' }] }
  // The first connection is still open, like that of another window.
  const { db: newer } = openDatabase([grown, { name: 'notes', keyPath: 'id' }], name)
  await newer.insert('notes', { id: 1 })
  expect(await newer.whereEqual('tracks', 'score', 20)).toHaveLength(1)
  // IndexedDB cannot upgrade while an older connection stays open, so the first handle has to give
  // way and still work afterwards.
  expect(await db.count('tracks')).toBe(4)
})

test('stores that a remote add-on declares later are there, beside those of another window', async () => {
  const schemas = ['notes', 'marks'].map((name) => ({ name, stores: [tracks] }))
  const { name } = openDatabase()
  const windows = schemas.map((schema) => {
    const { $qxDB } = boot([{ name: 'test', services: { $qxDB: Databases, $qxLog: Log } }])
    return { schema, db: $qxDB.getDB(name, schema) }
  })
  await Promise.all(windows.map(({ db }) => db.count('tracks')))
  const addOwnStore = async ({ schema, db }: (typeof windows)[number]) => {
    // The store is added to the schema object that `getDB` was given earlier, so the handle must
    // notice a change made after opening.
    schema.stores.push({ name: schema.name, keyPath: 'id' })
    // A read of an old store runs beside the insert that needs the new one, while the other window
    // does the same to the same database.
    await Promise.all([db.count('tracks'), db.insert(schema.name, { id: 1 })])
    return db.count(schema.name)
  }
  expect(await Promise.all(windows.map(addOwnStore))).toEqual([1, 1])
})

test('a deleted database is gone, also one that was not open', async () => {
  const { databases, db, name } = await openWithTracks()
  await databases.deleteDB(name)
  await expect(db.getAll('tracks')).rejects.toBeUndefined()
  expect(await databases.getDB(name, { stores: [tracks] }).getAll('tracks')).toEqual([])
  // These new services have never opened the database, though the earlier ones have just opened it
  // again.
  await openDatabase().databases.deleteDB(name)
  expect((await indexedDB.databases()).map((database) => database.name)).not.toContain(name)
})
