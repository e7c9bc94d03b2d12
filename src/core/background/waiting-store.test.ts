/*
 * Runs `WaitingStore` against the database of a practice site, with one booted app and one
 * `replies` store shared by the tests. Each test signs in first, and mocks are undone after it.
 * The tests follow a record through reads, conditional writes and the removal of its folder, and
 * check what happens when the database fails.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import type { Site } from '@/core/sites/site'
import { promiseWorks } from '@/core/util/promises'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { qxCoreUnfinishedSavesStore } from './unfinished-saves'
import { WaitingStore } from './waiting-store'

interface Reply {
  forumid: number
  time: number
  folder?: string
  text?: string
}

/**
 * The key has two fields, so a match needs both for a lookup by key. The index has no `keyPath` of
 * its own, which lets the store use it for a match on `forumid` alone.
 */
const schema = { name: 'replies', keyPath: ['forumid', 'time'], indexes: [{ name: 'forumid' }] }
const qx = bootForTest({ modules: [...core, emulator] })
const otherSchema = { name: 'topics', keyPath: 'id' }
qx.$qxSitesFactory.registerStores([schema, otherSchema])
await qx.$qxApp.ready()
const replies = new WaitingStore<Reply>(qx, schema, { folderOf: ({ folder }) => folder })

let site: Site

beforeEach(async () => {
  site = await signIn(qx, 'student', await openPracticeSite())
})

afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * Needs a reply with a `folder`; without one the path would begin with "undefined".
 */
const attach = (reply: Reply) => qx.$qxFS.writeFile(`${replies.folder(reply)}/essay.txt`, 'Essay')
const hasFile = (reply: Reply) =>
  promiseWorks(qx.$qxFS.getFile(`${replies.folder(reply)}/essay.txt`))

test('finds records by key, by index and by any other field', async () => {
  const all = [
    { forumid: 1, time: 1, text: 'a' },
    { forumid: 1, time: 2, text: 'b' },
    { forumid: 2, time: 1, text: 'b' },
  ]
  for (const reply of all) await replies.put(reply)
  // Both key fields are given, so this reads by key. The next two reads use the `forumid` index
  // and then the whole store, filtered by `text`.
  expect(await replies.find({ forumid: 1, time: 2 })).toEqual(all[1])
  expect(await replies.list({ forumid: 1 })).toEqual([all[0], all[1]])
  expect(await replies.list({ text: 'b' })).toEqual([all[1], all[2]])
  // The key finds the second record, but its text is 'b', so the filter must still drop it.
  expect(await replies.has({ forumid: 1, time: 2, text: 'a' })).toBe(false)
})

test('a failed read is not taken for an empty store', async () => {
  site.getDb().close()
  await expect(replies.has({ forumid: 1, time: 1 })).rejects.toBeUndefined()
  await expect(replies.list()).rejects.toBeUndefined()
})

test('a save that cannot be recovered holds up no other store', async () => {
  const database = site.getDb()
  const change = { store: schema.name, put: [{ forumid: 1, time: 1 }] }
  // Leaves a save behind as if it had been interrupted. Opening the database for `replies` tries
  // to complete it before any read.
  await database.insert(qxCoreUnfinishedSavesStore, { id: 'left', change })
  const isFull = new DOMException('The disk is full.', 'QuotaExceededError')
  vi.spyOn(database, 'transact').mockRejectedValue(isFull)
  expect(await new WaitingStore(qx, otherSchema).list()).toEqual([])
  await expect(replies.list()).rejects.toBe(isFull)
  vi.restoreAllMocks()
  // The failed attempt must have kept the unfinished save, or the record would be missing here.
  expect(await replies.list()).toHaveLength(1)
})

test('every write asks for strict durability', async () => {
  const transaction = vi.spyOn(IDBDatabase.prototype, 'transaction')
  const reply = await replies.put({ forumid: 1, time: 1 })
  await replies.replaceUnchanged(reply, { ...reply, text: 'new' })
  await replies.remove(reply)
  // A transaction may name its store as a string or as a list of one; `String` turns both into
  // 'replies'.
  const writes = transaction.mock.calls.filter(
    ([name, mode]) => String(name) === 'replies' && mode === 'readwrite',
  )
  expect(writes.map(([, , options]) => options?.durability)).toEqual(['strict', 'strict', 'strict'])
})

test('a folder goes with the last record that uses it', async () => {
  const old = await replies.put({ forumid: 1, time: 1, folder: 'offline/1' })
  await attach(old)
  // The key is still [1, 1], so `put` does not count `old` as replaced and leaves the folder
  // alone.
  const edited = await replies.put({ ...old, text: 'edited' }, undefined, [old])
  // The stored text is now 'edited', so the comparison with `old` fails and both record and folder
  // stay.
  expect(await replies.removeUnchanged(old)).toBe(false)
  // The key becomes [1, 2], so the record at [1, 1] is removed. Its folder survives because
  // `moved` names the same one.
  const moved = await replies.put({ ...edited, time: 2 }, undefined, [edited])
  expect([await replies.list(), await hasFile(moved)]).toEqual([[moved], true])
  await replies.remove(moved)
  expect(await hasFile(moved)).toBe(false)
})
