import { expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { makeMachine, startOn } from '@/testing/machine'
import { Synchroniser, type SyncResult } from './synchroniser'

const minute = 60000

const store = 'posts'

interface StoredPost {
  id: number
  name: string
  text?: string
}

/** Sends the posts that wait in a site's database. */
class PostSync extends Synchroniser {
  override readonly component = 'qxaModPost'
  protected override readonly moduleName = 'forum'
  readonly sendOnline = vi.fn<(post: StoredPost, siteId: string) => Promise<unknown>>(
    async () => {},
  )
  readonly clean = vi.fn(async () => {})

  syncAll(siteId?: string) {
    return this.onEachSite(siteId, (id) => this.ifNeeded(5, id, () => this.syncPosts(5, id)))
  }

  syncPosts(forumId: number, siteId?: string, ignoreBlock = false): Promise<SyncResult> {
    const sendStored = async (site: string, warnings: string[]) => {
      const updated = await this.send(site, warnings, {
        store,
        records: await this.stored(site),
        nameOf: ({ name }) => name,
        send: (post) => this.sendOnline(post, site),
        clean: this.clean,
      })
      return { warnings, updated }
    }
    return this.synchronise(forumId, siteId, sendStored, { ignoreBlock })
  }

  async stored(siteId = 'current'): Promise<StoredPost[]> {
    return (await this.qx.$qxSitesManager.getSiteDb(siteId)).getAll(store)
  }

  async keep(...posts: StoredPost[]) {
    const database = await this.qx.$qxSitesManager.getSiteDb('current')
    for (const post of posts) await database.insert(store, post)
  }
}

/** Opens the application; on a machine that is given, in one more window. */
function begin(machine = makeMachine()) {
  const qx: Services = startOn(machine)
  qx.$qxSitesFactory.registerStores([{ name: store, keyPath: 'id' }])
  vi.spyOn(qx.$qxLang, 'instant').mockImplementation((_, params) => String(params?.name ?? ''))
  return { machine, qx, sync: new PostSync(qx), clock: machine.clock }
}

const news = { id: 1, name: 'News' }
const refuse = () => Promise.reject({ error: 'Closed', wserror: true })
const lose = () => Promise.reject({ error: 'No connection', wserror: false })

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
  const { sync } = begin()
  await sync.keep(news)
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
  expect(sync.sendOnline).toHaveBeenCalledExactlyOnceWith(news, 'current')
  expect(sync.isSyncing(5)).toBe(false)
})

test('two windows of the application send a record once', async () => {
  const { machine, sync } = begin()
  const other = begin(machine).sync
  await sync.keep(news)
  const answer = Promise.withResolvers<void>()
  sync.sendOnline.mockReturnValue(answer.promise)
  const both = [sync.syncPosts(5), other.syncPosts(5)]
  await vi.waitFor(() => expect(sync.sendOnline).toHaveBeenCalled())
  answer.resolve()
  expect((await Promise.all(both)).map(({ updated }) => updated)).toEqual([true, false])
  expect(other.sendOnline).not.toHaveBeenCalled()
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
  const { qx, sync } = begin()
  await sync.keep(news)
  vi.spyOn(qx.$qxLang, 'translateAndReject').mockImplementation((key) => Promise.reject(key))
  qx.$qxSyncBlock.blockOperation('qxaModPost', 5)
  await expect(sync.syncPosts(5)).rejects.toBe('qx.core.errorsyncblocked')
  await sync.syncPosts(5, 'other')
  expect(sync.sendOnline).not.toHaveBeenCalled()
  await sync.syncPosts(5, undefined, true)
  expect(sync.sendOnline).toHaveBeenCalledOnce()
})

test('what the site took or refused is gone, what got lost on the way stays', async () => {
  const { sync } = begin()
  const [taken, refused, lost] = ['Taken', 'Refused', 'Lost'].map((name, id) => ({ id, name }))
  await sync.keep(taken, refused, lost)
  sync.sendOnline.mockImplementation(async ({ name }) => {
    if (name === 'Refused') return refuse()
    if (name === 'Lost') return lose()
  })
  await expect(sync.syncPosts(5)).rejects.toBe('No connection')
  expect(await sync.stored()).toEqual([lost])
  expect(sync.clean.mock.calls).toEqual([[taken], [refused]])
  expect(await sync.getSyncTime(5)).toBe(0)

  // Nobody has heard of the refusal yet.
  sync.sendOnline.mockResolvedValue(undefined)
  expect(await sync.syncPosts(5)).toEqual({ updated: true, warnings: ['Refused'] })
  expect(await sync.stored()).toEqual([])
  expect(await sync.syncPosts(5)).toEqual({ updated: false, warnings: [] })
})

test.each([
  ['took', async () => {}],
  ['refused', refuse],
])(
  'what the user writes anew while the site looks at it stays, when it %s the former',
  async (_, answer) => {
    const { sync } = begin()
    await sync.keep({ ...news, text: 'first' })
    sync.sendOnline.mockImplementationOnce(async (post) => {
      Object.assign(post, { attachments: 'uploaded' })
      await sync.keep({ ...news, text: 'second' })
      return answer()
    })
    expect((await sync.syncPosts(5)).warnings).toEqual([])
    expect(await sync.stored()).toEqual([{ ...news, text: 'second' }])
    expect(sync.clean).not.toHaveBeenCalled()

    sync.sendOnline.mockImplementationOnce(
      async (post) => void Object.assign(post, { attachments: 'uploaded' }),
    )
    await sync.syncPosts(5)
    expect(await sync.stored()).toEqual([])
  },
)

test('the schedule covers every stored site, each only when it is due', async () => {
  const { machine, sync } = begin()
  await sync.keep(news)
  sync.sendOnline.mockImplementation(lose)
  await sync.setSyncTime(5, 'other')
  await expect(sync.syncAll()).rejects.toBeUndefined()
  expect(sync.sendOnline).toHaveBeenCalledExactlyOnceWith(news, 'current')
  machine.isOnline = false
  await expect(sync.syncAll('current')).rejects.toBeUndefined()
  await expect(sync.syncPosts(5)).rejects.toBeUndefined()
  expect(sync.sendOnline).toHaveBeenCalledOnce()
})

test('what the schedule had to give up is told when the user comes', async () => {
  const { sync, clock } = begin()
  await sync.keep(news)
  sync.sendOnline.mockImplementation(refuse)
  await sync.syncAll()
  await clock.advance(10 * minute)
  await sync.syncAll()
  expect((await sync.syncPosts(5)).warnings).toEqual(['News'])
  expect((await sync.syncPosts(5)).warnings).toEqual([])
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
