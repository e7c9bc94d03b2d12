import { ignore } from '@/kernel/log'
import type { DBHandle, StoreChange } from '@/core/database'

export const qxCoreUnfinishedSavesStore = 'unfinished_saves'

export interface UnfinishedSave {
  id: string
  change: StoreChange
}

/** Notes how waiting work is to change if this window ends before `work` does. A later note replaces it. */
export type NoteChange = (change: StoreChange) => Promise<void>

/**
 * Runs a save with a write-ahead log. The log is no waiting work, so no screen shows it and no
 * synchronisation sends it while the save goes on. After a crash, `recoverSaves` turns it into waiting work.
 */
export function logSave<T>(database: DBHandle, work: (note: NoteChange) => Promise<T>): Promise<T> {
  const id = crypto.randomUUID()
  const store = qxCoreUnfinishedSavesStore
  database.useStrictDurability(store)
  return navigator.locks.request(lockOf(id), async () => {
    let isNoted = false
    try {
      return await work(async (change) => {
        isNoted = true
        await database.insert(store, { id, change })
      })
    } finally {
      if (isNoted) await database.remove(store, id).catch(ignore('end the log of a save'))
    }
  })
}

/**
 * Applies the notes of saves whose window has ended, which the browser tells by their released locks. Rejects
 * only if a note for the `wanted` store fails, such as on a full disk: others must not hold up that store.
 */
export async function recoverSaves(database: DBHandle, wanted: string): Promise<void> {
  const store = qxCoreUnfinishedSavesStore
  const listNotes = () => database.getAll<UnfinishedSave>(store)
  if (!(await listNotes()).length) return
  // Serialised, so that a second caller does not read the waiting work before the first has recovered it.
  await navigator.locks.request('recovery of unfinished saves', async () => {
    for (const { id } of await listNotes()) {
      await navigator.locks.request(lockOf(id), { ifAvailable: true }, async (lock) => {
        const left = lock && (await database.find<UnfinishedSave>(store, id))
        if (!left) return
        const recovery = database.transact([left.change, { store, remove: [id] }])
        await (left.change.store === wanted ? recovery : recovery.catch(ignore('recover a save')))
      })
    }
  })
}

const lockOf = (id: string) => `unfinished save ${id}`
