/*
 * Checks which accounts a look reports as possibly holding work: an account found empty gets a
 * note and is skipped until something is written to it again. Each test makes one machine, and
 * each window opened on it shares the machine's storage. Most tests look once so that the note
 * exists, then write to the account "other" in some way and look again, often from a fresh window
 * that holds no locks of its own.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import type { StoreSchema } from '@/core/database'
import { makeMachine, startOn, type TestMachine } from '@/testing/machine'
import { logSave } from './unfinished-saves'
import { WaitingStore } from './waiting-store'

const notes: StoreSchema = { name: 'notes', keyPath: 'id' }
const drafts: StoreSchema = { name: 'drafts', keyPath: 'id' }
/**
 * A write to this store must leave the note in place, which the first test relies on.
 */
const answers: StoreSchema = { name: 'answers', keyPath: 'id', holdsNoWork: true }

/** One window. Its user is in the account "current"; the account "other" is closed. */
function open(machine: TestMachine, stores = [notes, answers]): Services {
  const qx = startOn(machine)
  qx.$qxSitesFactory.registerStores(stores)
  return qx
}

const list = (qx: Services) => qx.$qxIdleAccounts.listOthers()
const databaseOf = (qx: Services) => qx.$qxSitesManager.getSiteDb('other')

/** What the browser does with the locks of a window that closes or crashes. */
async function endWindows() {
  const { held = [] } = await navigator.locks.query()
  const names = held.flatMap(({ name = '' }) =>
    /^(waiting work|unfinished)/.test(name) ? name : [],
  )
  // Stealing takes a lock from its holder at once, and the empty callback lets go of it again. The
  // holder's request rejects, so its IdleAccounts drops the use and would ask for a new lock at
  // the next write.
  for (const name of names) await navigator.locks.request(name, { steal: true }, () => {})
}

afterEach(async () => {
  vi.restoreAllMocks()
  // Lock names contain the account but not the machine. A lock left over from one test would make
  // the next one report "other" as having work.
  await endWindows()
})

test('an account in which nothing waits is looked into once, until it has work again', async () => {
  const machine = makeMachine()
  const qx = open(machine)
  const store = new WaitingStore<{ id: number }>(qx, notes)
  expect(await list(qx)).toEqual(['current'])

  const later = open(machine)
  const openings = vi.spyOn(later.$qxSitesManager, 'getSiteDb')
  await (await databaseOf(qx)).insert('answers', { id: 1 })
  expect(await list(later)).toEqual(['current'])
  // Only the manager of the second window is spied on, so the insert through the first window does
  // not count.
  expect(openings).not.toHaveBeenCalled()

  await store.put({ id: 1 }, 'other')
  expect(await list(later)).toEqual(['current', 'other'])
  await store.remove({ id: 1 }, 'other')
  // Asks the window that wrote, because a look gives up its own shared lock first. In the other
  // window that lock would still count as possible work.
  expect(await list(qx)).toEqual(['current'])
})

test.each<[string, (qx: Services, machine: TestMachine) => Promise<unknown>]>([
  [
    'in a store of an add-on',
    async (_, machine) => {
      // The window that looks at the end does not register "drafts", so a look must also count
      // stores unknown to it.
      const database = await databaseOf(open(machine, [drafts]))
      await database.insert('drafts', { id: 1 })
    },
  ],
  [
    'in the log of a save that a crash has ended',
    async (qx) => {
      const isLogged = Promise.withResolvers<void>()
      const save = logSave(await databaseOf(qx), async (note) => {
        await note({ store: 'notes', put: [{ id: 1 }] })
        isLogged.resolve()
        // Never resolves, so the save stays unfinished after its note is logged.
        await new Promise(() => {})
      })
      // Nobody awaits the save, so a rejection would otherwise be reported as unhandled.
      save.catch(() => {})
      await isLogged.promise
    },
  ],
  [
    'by a window that has crashed since',
    async (qx) => {
      await (await databaseOf(qx)).insert('notes', { id: 1 })
    },
  ],
  [
    'after a full disk had not let go of the note',
    async (qx) => {
      const database = await databaseOf(qx)
      // Makes the removal of the note fail. The failed use must be dropped, or the second insert
      // would get the same rejected promise again.
      const full = vi.spyOn(IDBObjectStore.prototype, 'delete').mockImplementation(() => {
        throw new DOMException('The disk is full.', 'QuotaExceededError')
      })
      await expect(database.insert('notes', { id: 1 })).rejects.toThrow('The disk is full.')
      full.mockRestore()
      await database.insert('notes', { id: 1 })
    },
  ],
])('work is found that was stored %s', async (_, store) => {
  const machine = makeMachine()
  const window = open(machine)
  // This look writes the note that the stored work must then undo.
  expect(await list(window)).toEqual(['current'])
  await store(window, machine)
  // Without this, a lock still held would be enough to report the account, and the stored work
  // itself would not be tested.
  await endWindows()
  expect(await list(open(machine))).toEqual(['current', 'other'])
})

test('work of an earlier version, which knew no notes, is found', async () => {
  const machine = makeMachine()
  // Writes with plain IndexedDB, so no window announces the work, and the store is one that no
  // window registers.
  const old = indexedDB.open(`${machine.storage}-other`)
  old.onupgradeneeded = () => {
    old.result.createObjectStore('old_notes', { keyPath: 'id' }).put({ id: 1 })
  }
  await new Promise((resolve) => (old.onsuccess = resolve))
  // An open connection would block a later upgrade of the database.
  old.result.close()
  expect(await list(open(machine))).toEqual(['current', 'other'])
})

test('an account that cannot be read may have work', async () => {
  const qx = open(makeMachine())
  // The look fails before it can write a note, and a failure counts as possible work.
  vi.spyOn(qx.$qxSitesManager, 'getSiteDb').mockRejectedValue('No storage')
  expect(await list(qx)).toEqual(['current', 'other'])
})

test.each(['this window', 'another'])('work that %s writes during a look is found', async (who) => {
  const machine = makeMachine()
  const qx = open(machine)
  const looking = await databaseOf(qx)
  const writing = who === 'another' ? await databaseOf(open(machine)) : looking
  // Kept from before the spy, so that the replacement can still call the real method.
  const { hasWork } = looking
  let write: Promise<unknown> | undefined
  // Works only if the look gets this same database object. The replacement runs while the look
  // holds the exclusive lock.
  vi.spyOn(looking, 'hasWork').mockImplementationOnce(async () => {
    const answer = await hasWork.call(looking)
    // Not awaited here: the write waits for the shared lock, which is free only after this
    // callback has returned, so both would wait forever.
    write = writing.insert('notes', { id: 1 })
    // By then the write would be over, if nothing held it up.
    for (let reads = 0; reads < 20; reads++) await looking.getAll('notes')
    return answer
  })
  await list(qx)
  await write
  // The first look answered from before the write and may have left a note; the write must have
  // removed it once it got its lock.
  expect(await list(qx)).toEqual(['current', 'other'])
})
