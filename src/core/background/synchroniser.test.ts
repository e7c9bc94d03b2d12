import { expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { makeMachine, startOn } from './testing'
import { Synchroniser, type SyncResult } from './synchroniser'

const minute = 60000

interface StoredPost {
  id: number
  name: string
}

/** Sends posts that wait in memory. */
class PostSync extends Synchroniser {
  override readonly component = 'qxaModPost'
  protected override readonly moduleName = 'forum'
  readonly stored = new Map<number, StoredPost>()
  readonly sendOnline = vi.fn<(post: StoredPost, siteId: string) => Promise<unknown>>()

  syncAll(siteId?: string) {
    return this.onEachSite(siteId, (id) => this.ifNeeded(5, id, () => this.syncPosts(5, id)))
  }

  syncPosts(forumId: number, siteId?: string, ignoreBlock = false): Promise<SyncResult> {
    const sendStored = async (site: string) => {
      const result: SyncResult = { warnings: [], updated: false }
      const waiting = [...this.stored.values()].map((post) => ({
        name: post.name,
        send: () => this.sendOnline(post, site),
        remove: async () => this.stored.delete(post.id),
      }))
      await this.send(result, waiting)
      return result
    }
    return this.synchronise(forumId, siteId, sendStored, { ignoreBlock })
  }
}

function begin(posts: StoredPost[] = []) {
  const machine = makeMachine()
  const qx: Services = startOn(machine)
  const sync = new PostSync(qx)
  for (const post of posts) sync.stored.set(post.id, post)
  return { machine, qx, sync, clock: machine.clock }
}

test('an item is due again five minutes after its last synchronisation', async () => {
  const { sync, clock } = begin()
  expect(await sync.isSyncNeeded(5)).toBe(true)
  await sync.syncPosts(5)
  await clock.advance(5 * minute - 1)
  expect(await sync.isSyncNeeded(5)).toBe(false)
  expect(await sync.isSyncNeeded(5, 'other')).toBe(true)
  await clock.advance(1)
  expect(await sync.isSyncNeeded(5)).toBe(true)
})

test('who asks while a synchronisation runs gets its outcome, for the same item and site only', async () => {
  const { sync } = begin([{ id: 1, name: 'News' }])
  const answer = Promise.withResolvers<void>()
  sync.sendOnline.mockReturnValue(answer.promise)
  const first = sync.syncPosts(5)
  const joined = sync.syncPosts(5, 'current')
  const elsewhere = sync.syncPosts(5, 'other')
  expect(sync.isSyncing(5)).toBe(true)
  expect(sync.isSyncing(6)).toBe(false)
  answer.resolve()
  expect(await joined).toBe(await first)
  expect(await elsewhere).not.toBe(await first)
  expect(sync.sendOnline.mock.calls.map(([, siteId]) => siteId)).toEqual(['current', 'other'])
  expect(sync.isSyncing(5)).toBe(false)
})

test('the end of an older synchronisation leaves a newer one in place', async () => {
  const { qx } = begin()
  const sync = qx.$qxSync.createChild('qxaModChoice')
  const older = Promise.withResolvers<string>()
  const newer = Promise.withResolvers<string>()
  const first = sync.addOngoingSync(5, older.promise)
  const second = sync.addOngoingSync(5, newer.promise)
  older.resolve('older')
  expect(await first).toBe('older')
  expect(sync.getOngoingSync(5)).toBe(second)
  newer.reject('no')
  await sync.waitForSync(5)
  expect(sync.isSyncing(5)).toBe(false)
  await expect(second).rejects.toBe('no')
})

test('an item is left alone while the user works on it', async () => {
  const { qx, sync } = begin([{ id: 1, name: 'News' }])
  vi.spyOn(qx.$qxLang, 'translateAndReject').mockImplementation((key) => Promise.reject(key))
  qx.$qxSyncBlock.blockOperation('qxaModPost', 5)
  await expect(sync.syncPosts(5)).rejects.toBe('qx.core.errorsyncblocked')
  expect(sync.sendOnline).not.toHaveBeenCalled()
  await sync.syncPosts(5, 'other')
  await sync.syncPosts(5, undefined, true)
  expect(sync.sendOnline).toHaveBeenCalledOnce()
})

test('what the site took or refused is gone, what got lost on the way stays', async () => {
  const posts = ['Taken', 'Refused', 'Lost'].map((name, id) => ({ id, name }))
  const { sync } = begin(posts)
  const outcomes: Record<string, () => Promise<unknown>> = {
    Taken: () => Promise.resolve(),
    Refused: () => Promise.reject({ error: 'Closed', wserror: true }),
    Lost: () => Promise.reject({ error: 'No connection', wserror: false }),
  }
  sync.sendOnline.mockImplementation(({ name }) => outcomes[name]())
  await expect(sync.syncPosts(5)).rejects.toBe('No connection')
  expect([...sync.stored.values()]).toEqual([posts[2]])
  expect(await sync.getSyncTime(5)).toBe(0)

  sync.stored.set(1, posts[1])
  outcomes.Lost = outcomes.Taken
  const warning = vi.spyOn(sync['qx'].$qxLang, 'instant').mockReturnValue('Deleted')
  expect(await sync.syncPosts(5)).toEqual({ updated: true, warnings: ['Deleted'] })
  expect(warning).toHaveBeenCalledWith(
    'qx.core.warningofflinedatadeleted',
    expect.objectContaining({ name: 'Refused', error: 'Closed' }),
  )
  expect(sync.stored.size).toBe(0)
})

test('the schedule covers every stored site, each only when it is due', async () => {
  const { machine, sync } = begin([{ id: 1, name: 'News' }])
  sync.sendOnline.mockRejectedValue({ wserror: false })
  await sync.setSyncTime(5, 'other')
  await expect(sync.syncAll()).rejects.toBeUndefined()
  expect(sync.sendOnline.mock.calls.map(([, siteId]) => siteId)).toEqual(['current'])
  machine.isOnline = false
  await expect(sync.syncAll('current')).rejects.toBeUndefined()
  expect(sync.sendOnline).toHaveBeenCalledOnce()
})

test('warnings wait for the screen that shows them', async () => {
  const { sync } = begin()
  expect(await sync.getSyncWarnings(5)).toEqual([])
  await sync.setSyncWarnings(5, ['Gone'])
  expect(await sync.getSyncWarnings(5)).toEqual(['Gone'])
  expect(await sync.getSyncWarnings(5, 'other')).toEqual([])
})

test('blocks count by operation and by site, and end with the site', () => {
  const { $qxSyncBlock: block } = startOn(makeMachine())
  const isBlocked = (siteId?: string) => block.isBlocked('qxaModScorm', 5, siteId)
  block.blockOperation('qxaModScorm', 5, 'play')
  block.blockOperation('qxaModScorm', 5, 'play')
  block.blockOperation('qxaModScorm', 5, 'save')
  block.blockOperation('qxaModScorm', 5, 'play', 'other')
  block.unblockOperation('qxaModScorm', 5, 'play')
  expect(isBlocked()).toBe(true)
  block.unblockOperation('qxaModScorm', 5, 'save')
  expect([isBlocked(), isBlocked('other')]).toEqual([false, true])
  block.blockOperation('qxaModScorm', 5)
  block.clearAllBlocks('other')
  expect([isBlocked(), isBlocked('other')]).toEqual([true, false])
  block.clearAllBlocks()
  expect(isBlocked()).toBe(false)
})
