/*
 * Checks how waiting records are sent, refused, kept or blocked, using `PostSync` as a small
 * synchroniser over a `WaitingStore`. `begin` starts one window on a simulated machine; given the
 * same machine again, it starts a second window that shares the stored data and the locks but has
 * its own mocks. Typically a test stores records with `keep`, scripts the site's answers through
 * `sendOnline`, runs `syncPosts` or `syncAll`, and then compares what was sent, what still waits
 * and which warnings are stored. Time moves through the machine's `clock`, so intervals pass
 * without real waiting.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { refuseWrite } from '@/core/util/failures'
import { Refusal } from '@/core/util/refusal'
import { makeMachine, startOn } from '@/testing/machine'
import type { Sender } from './sync-run'
import type { SyncWarning } from './sync-warnings'
import { Synchroniser, type SyncResult } from './synchroniser'
import { WaitingStore } from './waiting-store'

const minute = 60000

const schema = { name: 'posts', keyPath: 'id' }

interface StoredPost {
  id: number
  name: string
  text?: string
  thread?: number
  isSaved?: boolean
}

class PostSync extends Synchroniser {
  override readonly component = 'qxaModPost'
  protected override readonly moduleName = 'forum'
  readonly posts = new WaitingStore<StoredPost>(this.qx, schema)
  /**
   * Resolving stands for a site that takes the record, so a test scripts an answer only where it
   * wants another outcome.
   */
  readonly sendOnline = vi.fn<Sender<StoredPost>['send']>(async () => {})
  readonly onUpdated = vi.fn<(result: SyncResult) => void>()

  syncAll(siteId?: string) {
    // The scheduled path goes through the interval check, whereas a direct `syncPosts` call runs
    // whether or not the item is due.
    return this.onEachSite(siteId, (id) => this.ifNeeded(5, id, () => this.syncPosts(5, id)))
  }

  syncPosts(forumId: number, siteId?: string, ignoreBlock = false): Promise<SyncResult> {
    // The records are listed inside the work, which runs under the item's lock, so a run that had
    // to wait sees what the previous one left. `run.siteId` is the resolved id, also when the
    // caller named no site.
    return this.synchronise(
      forumId,
      siteId,
      async (run) =>
        run.send(this.posts, await this.posts.list({}, run.siteId), {
          send: this.sendOnline,
          warning: ({ name }, error) => this.deletedWarning(name, error),
          // Posts of one thread share a lane and go one after another. Posts without a thread do
          // not hold each other up: one that is lost does not stop the next.
          lane: ({ thread }) => thread,
        }),
      { ignoreBlock, onUpdated: this.onUpdated },
    )
  }

  async keep(...posts: StoredPost[]) {
    // Storing a post whose id already waits replaces it, which is how the tests imitate an edit by
    // the user.
    for (const post of posts) await this.posts.put(post)
  }

  get sentNames(): string[] {
    // The mock records a call before its outcome is known, so refused and lost sends are listed
    // here too.
    return this.sendOnline.mock.calls.map(([{ name }]) => name)
  }
}

/** Starts the application on a new machine, or in one more window of a given one. */
function begin(machine = makeMachine()) {
  const qx: Services = startOn(machine)
  qx.$qxSitesFactory.registerStores([schema])
  // A text turns into its `name` parameter, or else its `error`. The warning about a deleted post
  // named "News" is therefore just "News", which keeps the expected lists short.
  vi.spyOn(qx.$qxLang, 'instant').mockImplementation((_, params) =>
    String(params?.name ?? params?.error ?? ''),
  )
  // Rejecting with the bare key lets a test tell a blocked item from other failures without any
  // translated text.
  vi.spyOn(qx.$qxLang, 'translateAndReject').mockImplementation((key) => Promise.reject(key))
  return { machine, qx, sync: new PostSync(qx), clock: machine.clock }
}

const news = { id: 1, name: 'News' }
/**
 * With one argument the refusal is final: the record is given up with a warning and the run still
 * succeeds. With a second argument, as in later tests, the record stays and the run rejects.
 */
const refuse = () => refuseWrite('Closed')
/**
 * A lost connection leaves open whether the record arrived, so it keeps waiting. The run then
 * rejects with the `error` text, not with this object.
 */
const lose = () => Promise.reject({ error: 'No connection', wserror: false })

test('an item is due again five minutes after its last synchronisation', async () => {
  const { sync, clock } = begin()
  expect(await sync.isSyncNeeded(5)).toBe(true)
  await sync.syncPosts(5)
  // 299999 ms have passed, one less than the interval of 300000. The next advance by 1 ms reaches
  // it exactly, and the comparison includes equality.
  await clock.advance(5 * minute - 1)
  expect(await sync.isSyncNeeded(5)).toBe(false)
  expect(await sync.isSyncNeeded(5, 'other')).toBe(true)
  await clock.advance(1)
  expect(await sync.isSyncNeeded(5)).toBe(true)
  // The last synchronisation seems to lie in the future when the device's clock has been set back since.
  await sync.setSyncTime(5, undefined, Date.now() + 1440 * minute)
  expect(await sync.isSyncNeeded(5)).toBe(true)
})

test('a second caller joins the running synchronisation of the same item and site only', async () => {
  const { sync } = begin()
  await sync.keep(news)
  // None of the three calls is awaited, because `synchronise` registers its run before its first
  // pause. The second call thus finds the first under the same key, as a missing site id resolves
  // to "current".
  const first = sync.syncPosts(5)
  const joined = sync.syncPosts(5, 'current')
  const elsewhere = sync.syncPosts(5, 'other')
  expect([sync.isSyncing(5), sync.isSyncing(6)]).toEqual([true, false])
  // Comparing with `toBe` shows that both callers get the very same result object, not two equal
  // ones from two runs.
  expect(await joined).toBe(await first)
  expect(await elsewhere).not.toBe(await first)
  expect(sync.sentNames).toEqual(['News'])
  expect(sync.isSyncing(5)).toBe(false)
})

test('two windows of the application send a record once', async () => {
  const { machine, sync } = begin()
  const other = begin(machine).sync
  await sync.keep(news)
  // The map of running synchronisations belongs to one window, so the other window cannot join. It
  // waits for the shared lock instead, then lists an empty store and reports `updated: false`.
  const results = await Promise.all([sync.syncPosts(5), other.syncPosts(5)])
  expect(results.map(({ updated }) => updated)).toEqual([true, false])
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
  // The older run has ended, but the key now holds the newer one. Its clean-up compares before it
  // deletes; otherwise the newer run would vanish from the map while still working.
  expect(sync.getOngoingSync(5)).toBe(second)
  newer.reject('no')
  // Waiting must not fail because the awaited run does. The rejection still reaches whoever holds
  // `second`.
  await sync.waitForSync(5)
  expect(sync.isSyncing(5)).toBe(false)
  await expect(second).rejects.toBe('no')
})

test('a blocked item is synchronised in no window, except by the owner of the block', async () => {
  const { machine, qx, sync } = begin()
  const other = begin(machine).sync
  await sync.keep(news)
  qx.$qxSyncBlock.blockOperation('qxaModPost', 5)
  await expect(sync.syncPosts(5)).rejects.toBe('qx.core.errorsyncblocked')
  await expect(other.syncPosts(5)).rejects.toBe('qx.core.errorsyncblocked')
  await other.syncPosts(5, 'other')
  expect(await sync.posts.list()).toEqual([news])
  // The owner of the block passes `ignoreBlock`. The rejected attempts above have left the map by
  // now, so this call starts a run of its own.
  await sync.syncPosts(5, undefined, true)
  expect(sync.sentNames).toEqual(['News'])

  qx.$qxSyncBlock.unblockOperation('qxaModPost', 5)
  await sync.syncPosts(5)
  // The other window may learn of the unblocking a little later, so the call is repeated until it
  // stops rejecting.
  await vi.waitFor(() => other.syncPosts(5))
})

test('what waits for an item is sent soon after its last block has ended', () => {
  const { qx } = begin()
  const { $qxCronDelegate: cron, $qxSyncBlock: blocks } = qx
  const catchUp = vi.spyOn(cron, 'catchUpSoon').mockReturnValue()
  for (const editor of ['first', 'second']) blocks.blockOperation('qxaModPost', 5, editor)
  // The second editor still holds its block, so the item is not free yet and nothing may be
  // scheduled.
  blocks.unblockOperation('qxaModPost', 5, 'first')
  expect(catchUp).not.toHaveBeenCalled()
  blocks.unblockOperation('qxaModPost', 5, 'second')
  expect(catchUp).toHaveBeenCalledOnce()
})

test('a block stops a synchronisation that was already waiting for its turn', async () => {
  const { qx, sync } = begin()
  await sync.keep(news)
  const save = Promise.withResolvers<void>()
  void sync.inTurn(5, undefined, () => save.promise)
  // The order matters: the run passes the first check while nothing is blocked, then queues behind
  // the save. The block set next is noticed by the second check, made once the lock is held.
  const run = sync.syncPosts(5)
  qx.$qxSyncBlock.blockOperation('qxaModPost', 5)
  save.resolve()
  await expect(run).rejects.toBe('qx.core.errorsyncblocked')
  qx.$qxSyncBlock.clearAllBlocks()
  await sync.syncPosts(5)
})

test('a save and an editor wait for the synchronisation of another window', async () => {
  const { machine, sync } = begin()
  const other = begin(machine).sync
  await sync.keep(news)
  void other.syncPosts(5)
  // This window has no run of its own to wait for. `waitForSync` notices the other window's run by
  // queueing for the lock with empty work.
  const seenByEditor = sync.waitForSync(5).then(() => sync.posts.list())
  const seenBySave = sync.inTurn(5, undefined, () => sync.posts.list())
  expect([await seenByEditor, await seenBySave]).toEqual([[], []])
})

test('a run that partly fails keeps what did not arrive and still announces the rest', async () => {
  const { sync } = begin()
  const [taken, refused, lost] = ['Taken', 'Refused', 'Lost'].map((name, id) => ({ id, name }))
  await sync.keep(taken, refused, lost)
  sync.sendOnline.mockImplementation(async ({ name }) => {
    if (name === 'Refused') return refuse()
    if (name === 'Lost') return lose()
  })
  await expect(sync.syncPosts(5)).rejects.toBe('No connection')
  expect(await sync.posts.list()).toEqual([lost])
  // The time is stored after a success only, so the item stays due and the lost record is tried
  // again on schedule.
  expect(await sync.getSyncTime(5)).toBe(0)
  await expect(sync.syncPosts(5)).rejects.toBe('No connection')
  // The first run announces its result although it rejects. The second changes nothing, so it adds
  // no call.
  expect(sync.onUpdated).toHaveBeenCalledExactlyOnceWith({ updated: true, warnings: ['Refused'] })
})

// None of these is a refusal of the record itself, so giving the record up would lose the user's
// work.
test.each([
  ['a programming error', new TypeError('No x')],
  ['the text of a failed upload', 'Error connecting to the server'],
  ['a verdict on a read', new Refusal('No such forum')],
])('%s keeps the record and reaches the caller', async (_, failure) => {
  const { sync } = begin()
  await sync.keep(news)
  sync.sendOnline.mockRejectedValue(failure)
  await expect(sync.syncPosts(5)).rejects.toBe(failure)
  expect(await sync.posts.list()).toEqual([news])
})

test('the schedule names the task whose synchronisation has a programming error', async () => {
  const { qx, sync, clock } = begin()
  const error = vi.spyOn(console, 'error').mockReturnValue()
  // Registered at once, so that the console is restored even when an expectation below fails.
  onTestFinished(() => error.mockRestore())
  const fault = new TypeError('No x')
  await sync.keep(news)
  sync.sendOnline.mockRejectedValue(fault)
  qx.$qxCronDelegate.register('posts', { execute: () => sync.syncAll() })
  const isNamed = expect.stringContaining("'posts'")
  // The task runs in the background and nothing here can await it, so the clock is nudged by 0 ms
  // and the check repeated until the report appears.
  await vi.waitFor(async () => {
    await clock.advance(0)
    expect(error).toHaveBeenCalledWith(isNamed, fault)
  })
})

test('a lane goes in order, past a refusal, and stops at the first record that is lost', async () => {
  const { sync } = begin()
  const thread = ['Taken', 'Refused', 'Lost', 'Held'].map((name, id) => ({ id, name, thread: 1 }))
  await sync.keep(...thread, { id: 9, name: 'Elsewhere', thread: 2 })
  sync.sendOnline.mockImplementation(async ({ name }) => {
    if (name === 'Refused') return refuse()
    if (name === 'Lost') return lose()
  })
  await expect(sync.syncPosts(5)).rejects.toBe('No connection')
  // The lanes run side by side: "Elsewhere" goes out before the second post of thread 1. "Held" is
  // missing, because the lost post before it may not be overtaken.
  expect(sync.sentNames).toEqual(['Taken', 'Elsewhere', 'Refused', 'Lost'])
  expect(await sync.posts.list()).toEqual(thread.slice(2))
})

test('a lane goes on without a record that has left it', async () => {
  const { sync } = begin()
  const thread = ['Moved', 'Taken'].map((name, id) => ({ id, name, thread: 1 }))
  await sync.keep(...thread)
  // The post changes its thread and is then lost. Since it now belongs to lane 2, it no longer
  // holds up "Taken" in lane 1, yet the run as a whole still rejects.
  sync.sendOnline.mockImplementationOnce(async (_, saveProgress) => {
    await saveProgress({ thread: 2 })
    return lose()
  })
  await expect(sync.syncPosts(5)).rejects.toBe('No connection')
  expect(await sync.posts.list()).toEqual([{ ...thread[0], thread: 2 }])
})

test('each record is read again just before it is sent', async () => {
  const { sync } = begin()
  const thread = ['First', 'Deleted', 'Old'].map((name, id) => ({ id, name, thread: 1 }))
  await sync.keep(...thread)
  // The first send deletes the second post and edits the third, after the run has already listed
  // all three. Sending from that list would deliver a deleted post and an outdated text.
  sync.sendOnline.mockImplementationOnce(async () => {
    await sync.posts.remove(thread[1])
    await sync.keep({ ...thread[2], name: 'Edited' })
  })
  await sync.syncPosts(5)
  expect(sync.sentNames).toEqual(['First', 'Edited'])
  expect(await sync.posts.has()).toBe(false)
})

test('a record that takes two calls does not repeat the first', async () => {
  const { sync } = begin()
  await sync.keep(news, { id: 2, name: 'Smooth' })
  const save = vi.fn()
  const submit = vi.fn().mockImplementationOnce(lose)
  sync.sendOnline.mockImplementation(async ({ name, isSaved }, saveProgress) => {
    // The stored mark survives the failed run. On the second run "News" skips `save` and repeats
    // just `submit`.
    if (!isSaved) {
      save(name)
      await saveProgress({ isSaved: true })
    }
    await submit()
  })
  await expect(sync.syncPosts(5)).rejects.toBe('No connection')
  expect(await sync.posts.list()).toEqual([{ ...news, isSaved: true }])
  await sync.syncPosts(5)
  expect(save.mock.calls).toEqual([['News'], ['Smooth']])
  expect(await sync.posts.has()).toBe(false)
})

test.each([
  ['took', async () => {}],
  ['refused', refuse],
])('an edit made during the send stays, when the site %s the older version', async (_, answer) => {
  const { sync } = begin()
  await sync.keep({ ...news, text: 'first' })
  sync.sendOnline.mockImplementationOnce(async (_, saveProgress) => {
    await sync.keep({ ...news, text: 'second' })
    // Progress of the older version must not be written into the edit, which has not been saved on
    // the site. The expected record below therefore has no `isSaved`.
    await saveProgress({ isSaved: true })
    return answer()
  })
  // Even a refusal gives no warning here, as it concerned a text that the user has since replaced.
  expect((await sync.syncPosts(5)).warnings).toEqual([])
  expect(await sync.posts.list()).toEqual([{ ...news, text: 'second' }])

  // What the sender changes in its copy of a record does not count as an edit by the user.
  sync.sendOnline.mockImplementationOnce(async (post) => void (post.text = 'uploaded'))
  await sync.syncPosts(5)
  expect(await sync.posts.has()).toBe(false)
})

test('a warning is stored before its record goes, and only once', async () => {
  const { machine, sync } = begin()
  await sync.keep(news)
  sync.sendOnline.mockImplementation(refuse)
  // Imitates a window that closes between the two steps: the warning is stored, the record not yet
  // removed. In the opposite order, the user's work could disappear without a word.
  vi.spyOn(sync.posts, 'removeUnchanged').mockRejectedValueOnce('The window closed')
  await expect(sync.syncPosts(5)).rejects.toBe('The window closed')
  expect(await begin(machine).sync.getSyncWarnings(5)).toEqual(['News'])
  // The record is refused a second time, but the same warning is not added twice.
  expect(await sync.syncPosts(5)).toEqual({ updated: true, warnings: ['News'] })
})

test('a refused record stays when its warning cannot be stored', async () => {
  const { qx, sync } = begin()
  await sync.keep(news)
  sync.sendOnline.mockImplementation(refuse)
  const database = await qx.$qxSitesManager.getSiteDb('current')
  vi.spyOn(database, 'modify').mockRejectedValueOnce('Disk full')
  await expect(sync.syncPosts(5)).rejects.toBe('Disk full')
  expect(await sync.posts.list()).toEqual([news])
})

test('the schedule covers every stored site, each only when it is due', async () => {
  const { machine, sync } = begin()
  await sync.keep(news)
  await sync.posts.put({ id: 2, name: 'Not due' }, 'other')
  sync.sendOnline.mockImplementation(lose)
  // This marks the other site as just synchronised, so `syncAll` passes over its post although it
  // is waiting.
  await sync.setSyncTime(5, 'other')
  await expect(sync.syncAll()).rejects.toBe('No connection')
  machine.isOnline = false
  // Offline, the rejection carries no reason. The site is still due, since its failed run stored
  // no time.
  await expect(sync.syncAll('current')).rejects.toBeUndefined()
  await expect(sync.syncPosts(5)).rejects.toBeUndefined()
  expect(sync.sentNames).toEqual(['News'])
})

test('warnings stay, through later runs, until the user has closed what showed them', async () => {
  const { qx, sync, clock } = begin()
  const { $qxSyncWarnings: warnings } = qx
  const textsOf = (claimed: SyncWarning[]) => claimed.map(({ text }) => text)
  await sync.setSyncWarnings(5, ['Earlier'])
  await sync.keep(news)
  sync.sendOnline.mockImplementation(refuse)
  await sync.syncAll()
  // A refusal counts as a success and stores the time, so the second `syncAll` would do nothing
  // without moving past the five minutes.
  await clock.advance(10 * minute)
  await sync.syncAll()
  expect(await warnings.claim('other')).toEqual([])
  const inFrame = await warnings.claim('current')
  expect(textsOf(inFrame)).toEqual(['Earlier', 'News'])
  // Only one place at a time shows the warnings. If it closes before they are read, the next one shows them.
  expect(await warnings.claim('current', [{ component: sync.component, id: 5 }])).toEqual([])
  warnings.release(inFrame)
  const inDialog = await warnings.claim('current')
  expect(inDialog).toEqual(inFrame)
  await sync.setSyncWarnings(5, ['Earlier', 'News', 'Just now'])
  // Marking applies to the claimed warnings, not to all that are stored by now. "Just now" arrived
  // after the claim and must still be shown.
  await warnings.markSeen(inDialog)
  expect(textsOf(await warnings.claim('current'))).toEqual(['Just now'])
})

// "Gone" was given up, so its warning stands by itself. "Too large" is about a record that still
// waits, so its warning holds only as long as that record is unchanged.
test.each<[string, (sync: PostSync) => Promise<unknown>, string[]]>([
  ['waits unchanged', async () => {}, ['Gone', 'Too large']],
  ['was edited', (sync) => sync.keep({ ...news, text: 'Shorter' }), ['Gone']],
  ['was sent by a save, or discarded', (sync) => sync.posts.remove(news), ['Gone']],
])('a warning about work that %s', async (_, change, expected) => {
  const { machine, sync } = begin()
  await sync.keep(news, { id: 2, name: 'Gone' })
  sync.sendOnline.mockImplementation(({ name }) =>
    name === 'Gone' ? refuse() : refuseWrite('Too large', 'remove the file'),
  )
  for (let runs = 0; runs < 2; runs++) await expect(sync.syncPosts(5)).rejects.toThrow('Too large')
  await change(sync)
  // A new window on the same machine shows that the link between warning and record is stored, not
  // kept in memory.
  const { qx, sync: later } = begin(machine)
  expect(await later.getSyncWarnings(5)).toEqual(expected)
  const claimed = await qx.$qxSyncWarnings.claim('current')
  expect(claimed.map(({ text }) => text)).toEqual(expected)
  await qx.$qxSyncWarnings.markSeen(claimed)
  expect(await qx.$qxSyncWarnings.claim('current')).toEqual([])
})

test('work that is refused again as it was warns again only once it has changed', async () => {
  const { qx, sync } = begin()
  const { $qxSyncWarnings: warnings } = qx
  sync.sendOnline.mockImplementation(() => refuseWrite('Too large', 'remove the file'))
  const warnsAfter = async (text: string) => {
    // Storing the same text again leaves the work as it was, so the second call counts 0 new
    // warnings. A different text makes the next refusal news again.
    await sync.keep({ ...news, text })
    await expect(sync.syncPosts(5)).rejects.toThrow('Too large')
    const claimed = await warnings.claim('current')
    await warnings.markSeen(claimed)
    return claimed.length
  }
  expect(await warnsAfter('long')).toBe(1)
  expect(await warnsAfter('long')).toBe(0)
  expect(await warnsAfter('shorter')).toBe(1)
})

test('blocks count by operation and by site, and end with the site', () => {
  const { $qxSyncBlock: block } = startOn(makeMachine())
  const isBlocked = (siteId?: string) => block.isBlocked('qxaModScorm', 5, siteId)
  block.blockOperation('qxaModScorm', 5, 'play')
  block.blockOperation('qxaModScorm', 5, 'play')
  block.blockOperation('qxaModScorm', 5, 'save')
  block.blockOperation('qxaModScorm', 5, 'play', 'other')
  // One call ends "play" although it was blocked twice: blocks are kept by operation name, not
  // counted by calls. The item stays blocked because of "save".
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
