/*
 * Runs the file pool against a practice site: files really travel, are recorded in the database
 * and land on disk, while each test sets the faults it needs. One booted app serves all tests, and
 * `beforeEach` signs in the account whose `siteId` the helpers and tests share, so the tests must
 * run one after another. A typical test sets a fault, starts a request, waits until the site has
 * seen it, changes something, lifts the fault and then checks states, events and the number of
 * requests. That order matters: a change made before the request has arrived would test another
 * case.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Job } from '@/kernel/job'
import {
  qxCoreEventOnlineStatusChanged,
  qxCoreEventPackageStatusChanged,
  qxCoreEventQueueEmpty,
} from '@/core/events'
import { TransferError } from '@/core/files/errors'
import type { TransferProgress } from '@/core/sites/types'
import { bootForTest } from '@/testing/boot'
import { Filepool } from './filepool'
import { getOldFileId, getRevisionFromUrl } from './ids'
import { qxFilepoolQueueStore } from './queue-items'
import { qxFilepoolLinksStore, qxFilepoolStore } from './records'
import { follow, signInStudent, type Student } from './testing'

const component = 'qxaModPage'

/**
 * Booted once for all tests, so what the pool keeps in memory outlives a test. A transfer left
 * running by one test can still be there in the next.
 */
const qx = bootForTest()
await qx.$qxApp.ready()
const { $qxFilepool: pool, $qxFS: files } = qx

/**
 * Resolves at the next such event, not when the queue is already empty. It therefore has to be
 * called before the step that starts the queue, or the event may be missed and the test hangs.
 */
const queueIsEmpty = () =>
  new Promise<void>((resolve) => {
    // The callback reads `observer` when the event comes, which has to be after `on` has returned.
    // Switching it off there makes each call listen for a single event.
    const observer = qx.$qxEvents.on(qxCoreEventQueueEmpty, () => {
      observer.off()
      resolve()
    })
  })

// The tests start the queue themselves, so its automatic first run has to be over.
await queueIsEmpty()

/**
 * Set anew before each test. The helpers below read both variables when they are called, so they
 * work with the account of the current test.
 */
let student: Student
let siteId: string

beforeEach(async () => {
  // This event comes seconds after the browser's, and would start the queue during a later test.
  const trigger = qx.$qxEvents.trigger.bind(qx.$qxEvents)
  // The original was bound before the spy took its place, so passing an event on does not call the
  // spy again. With the status event held back, tests resume the queue through
  // `checkQueueProcessing` or the browser's own `online` event.
  vi.spyOn(qx.$qxEvents, 'trigger').mockImplementation((...event) => {
    if (event[0] !== qxCoreEventOnlineStatusChanged) trigger(...event)
  })
  student = await signInStudent(qx)
  siteId = student.siteId
})

// Some tests stay offline or keep a mocked clock until their end and rely on this to undo it.
afterEach(() => {
  vi.restoreAllMocks()
})

/** An account's queue holds a Web Lock for as long as it runs. */
const queueHasStopped = () => navigator.locks.request(`${qxFilepoolQueueStore}:${siteId}`, () => {})

/**
 * Changes the app's answer, not the connection, so a transfer under way goes on. Tests that want
 * it to end also dispatch the browser's `offline` event, on which `Downloads` aborts it. The spy
 * is returned so that a test can go online again with `mockRestore`.
 */
function goOffline() {
  return vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
}

test('concurrent requests for a file share one download and its progress', async () => {
  const { fileurl } = student.file('cells.jpg')
  // The queue joins the download once it has its Web Lock, which a busy browser may grant seconds late.
  await student.practice.fault({ on: 'cells.jpg', speed: 8000 })
  // One listener for each way in: a direct download, a queued one, and one that merely follows
  // what is running.
  const events = [vi.fn(), vi.fn(), vi.fn()]
  const first = pool.downloadUrl(siteId, fileurl).onProgress(events[0])
  // Progress proves that the transfer is under way, so the queued request that follows has
  // something to join. Without this wait either of them could be the one that starts it.
  await vi.waitFor(() => expect(events[0]).toHaveBeenCalled())
  const second = pool.addToQueueByUrl(siteId, fileurl).onProgress(events[1])
  await vi.waitFor(() => expect(events[1]).toHaveBeenCalled())
  await pool.followDownloadByUrl(siteId, fileurl, events[2])
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('downloading')

  await second
  const { size } = await files.getMetadataFromPath(await first)
  for (const listener of events) {
    // Joining late must not cost a listener the final report, in which `loaded` equals `total`.
    expect(listener).toHaveBeenLastCalledWith({ loaded: size, total: size, lengthComputable: true })
  }
  // The state would be the same after two downloads; the site's count is what shows that the
  // transfer was shared.
  expect(await student.downloadsOf('cells.jpg')).toBe(1)
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('downloaded')
})

test('the pool and the queue survive a change of token', async () => {
  const [pooled, waiting] = [student.file('pond.jpg'), student.file('cells.jpg')]
  await pool.downloadUrl(siteId, pooled.fileurl)
  const offline = goOffline()
  const arrived = pool.addToQueueByUrl(siteId, waiting.fileurl)
  // The call rejects until the file is in the queue, so retrying it waits for that. The token must
  // change while the item is waiting.
  await vi.waitFor(() => pool.isFileDownloadingByUrl(siteId, waiting.fileurl))

  await student.practice.expireTokens()
  offline.mockRestore()
  const { token } = await student.practice.signIn()
  await qx.$qxSitesManager.updateSiteTokenBySiteId(siteId, token)
  pool.checkQueueProcessing()
  await arrived
  // Has to be answered from the pool although the address now carries another token. The count of
  // 1 below shows that the file is found regardless of its token.
  await pool.downloadUrl(siteId, pooled.fileurl)

  expect(await student.downloadsOf('pond.jpg')).toBe(1)
  // The pattern cuts everything up to the last slash, which leaves `pond.jpg?forcedownload=1`. A
  // token stored with the URL would remain at its end and fail the comparison.
  const entries = await (await pool.getSiteDb(siteId)).getAll<{ url: string }>(qxFilepoolStore)
  expect(entries.map(({ url }) => url.replace(/.*\//, '')).sort()).toEqual([
    'cells.jpg?forcedownload=1',
    'pond.jpg?forcedownload=1',
  ])
})

/**
 * Exchanges the token of the same account and does nothing else. A queue that has paused for a
 * login also needs the `updateSiteInfo` call that its test makes.
 */
async function signInAgain() {
  const { token } = await student.practice.signIn()
  await qx.$qxSitesManager.updateSiteTokenBySiteId(siteId, token)
}

test('a download is retried when the token is renewed during it', async () => {
  // The held request keeps the old token while the new one is stored. When it fails, `#transfer`
  // looks up the address again, sees that it differs from the one it used, and starts over instead
  // of passing the error on.
  await student.practice.fault({ on: 'pond.jpg', hold: true })
  const arrived = pool.downloadUrl(siteId, student.file('pond.jpg').fileurl)
  await vi.waitFor(async () => expect(await student.downloadsOf('pond.jpg')).toBe(1))
  await student.practice.expireTokens()
  await signInAgain()
  await student.practice.clearFaults()
  await arrived
})

test('a queued file survives a login during the check of its expired token', async () => {
  const checks = async () => (await student.practice.requests('core_site_get_info')).length
  // Signing in may itself have asked for the site's information, so the test counts from here.
  const before = await checks()
  await student.practice.expireTokens()
  await student.practice.fault({ on: 'core_site_get_info', hold: true })
  const arrived = pool.addToQueueByUrl(siteId, student.file('cells.jpg').fileurl)
  // One more request means that the refused download has led to a check of the account, which the
  // fault now holds. The login falls into exactly that gap. `#transfer` compares the addresses
  // before it throws what the check found, so the new token wins and the file is fetched again.
  await expect.poll(checks).toBe(before + 1)
  await signInAgain()
  await student.practice.clearFaults()
  await arrived
})

test('an expired token pauses the queue until the next login; a refused file just fails', async () => {
  await student.practice.expireTokens()
  // The event also comes when the queue pauses, so it marks the end of this run although both
  // files are still waiting.
  const paused = queueIsEmpty()
  const waiting = ['cells.jpg', 'pond.mp3'].map((name) =>
    pool.addToQueueByUrl(siteId, student.file(name).fileurl),
  )
  await paused
  // The first refusal stopped the run, so the second file was not even asked for with the expired
  // token.
  expect(await student.downloadsOf('pond.mp3')).toBe(0)
  await signInAgain()
  await qx.$qxSitesManager.updateSiteInfo(siteId)
  await Promise.all(waiting)

  // Now the account is in order and the site answers the check, so the 403 concerns this file
  // alone. Its promise rejects instead of waiting for a login.
  await student.practice.fault({ on: 'Checklist.pdf', status: 403 })
  const refused = pool.addToQueueByUrl(siteId, student.file('Checklist.pdf').fileurl)
  await expect(refused).rejects.toBeUndefined()
})

test('an interrupted download resumes when the connection returns', async () => {
  const { fileurl } = student.file('cells.jpg')
  // `times: 1` slows the first request alone, so that it can be interrupted but the second one
  // finishes quickly.
  await student.practice.fault({ on: 'cells.jpg', speed: 1000, times: 1 })
  const events = await follow(qx, siteId, fileurl)
  const arrived = pool.addToQueueByUrl(siteId, fileurl)
  await vi.waitFor(async () => expect(await student.downloadsOf('cells.jpg')).toBe(1))
  // The app must count as offline before the event aborts the transfer; otherwise the queue could
  // take the abort for something else and go on at once.
  const offline = goOffline()
  dispatchEvent(new Event('offline'))
  // The lock becomes free when the interrupted run has ended, so the check below starts a new run
  // rather than meeting the old one.
  await queueHasStopped()
  offline.mockRestore()
  pool.checkQueueProcessing()
  await arrived
  // To a listener the interruption is invisible: one start, one success and no `failed` in
  // between.
  expect(events).toEqual(['downloading', 'download'])
})

test('the queue resumes after a connection loss too short for the status event', async () => {
  const { fileurl } = student.file('cells.jpg')
  await student.practice.fault({ on: 'cells.jpg', speed: 1000, times: 1 })
  const arrived = pool.addToQueueByUrl(siteId, fileurl)
  await vi.waitFor(async () => expect(await student.downloadsOf('cells.jpg')).toBe(1))
  const offline = goOffline()
  dispatchEvent(new Event('offline'))
  await queueHasStopped()
  offline.mockRestore()
  // Nothing calls `checkQueueProcessing` here, and `beforeEach` holds back the app's status event.
  // The browser's event alone has to wake the queue.
  dispatchEvent(new Event('online'))
  await arrived
})

test('a newer revision does not join the download of an older one', async () => {
  const { fileurl } = student.file('Checklist.pdf')
  // The number in the path is the revision. Both addresses lead to the same file in the pool, so
  // the two downloads would write to the same path.
  const newer = fileurl.replace('/content/4/', '/content/5/')
  await student.practice.fault({ on: 'Checklist.pdf', delay: 300, times: 1 })
  const first = pool.downloadUrl(siteId, fileurl)
  await vi.waitFor(async () => expect(await student.downloadsOf('Checklist.pdf')).toBe(1))
  // Revision 4 is running when both requests for 5 arrive, so both wait for it. Then one of them
  // starts a download and the other joins it, as 5 is not older than 5. That makes two requests
  // for three calls.
  await Promise.all([first, pool.downloadUrl(siteId, newer), pool.downloadUrl(siteId, newer)])
  expect(await pool.getFileStateByUrl(siteId, newer)).toBe('downloaded')
  expect(await student.downloadsOf('Checklist.pdf')).toBe(2)
})

test('an outdated file is downloaded again, but is used as it is offline', async () => {
  const { fileurl } = student.file('pond.jpg')
  const get = () => pool.downloadUrl(siteId, fileurl)
  await get()
  await pool.invalidateFileByUrl(siteId, fileurl)
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('outdated')

  const offline = goOffline()
  const events = await follow(qx, siteId, fileurl)
  await get()
  // A stale copy is good enough offline, so `obtain` reports success without a `downloading`
  // before it.
  expect(events).toEqual(['download'])
  offline.mockRestore()
  await get()
  expect(events.slice(1)).toEqual(['downloading', 'download'])
  expect(await student.downloadsOf('pond.jpg')).toBe(2)
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('downloaded')
  // The URL alone cannot tell that the file has changed, but a later time (in seconds) can.
  expect(await pool.getFileStateByUrl(siteId, fileurl, 5)).toBe('outdated')
})

// The failures are compared in part: a missing file brings the HTTP status along, while a broken
// connection has just the code -1.
test.each([
  ['is missing', { status: 404 }, { code: 1, http_status: 404 }],
  ['breaks off', { cut: true }, { code: -1 }],
])('a download that %s leaves the copy that was there', async (_how, fault, failure) => {
  const { fileurl } = student.file('pond.jpg')
  const address = await pool.downloadUrl(siteId, fileurl)
  const { size } = await files.getMetadataFromPath(address)
  await student.practice.fault({ on: 'pond.jpg', ...fault })
  const events = await follow(qx, siteId, fileurl)
  // The last argument, a modification time of 5, makes the pooled copy outdated. Without it the
  // copy would be returned and the fault would never be met.
  await expect(pool.downloadUrl(siteId, fileurl, false, component, 1, 5)).rejects.toMatchObject(
    failure,
  )
  expect(events).toEqual(['downloading', 'failed'])
  // The record is saved after a complete transfer, so a failure leaves both the old file and its
  // record. Asked without the newer time, the state is still `downloaded`.
  expect((await files.getMetadataFromPath(address)).size).toBe(size)
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('downloaded')
})

test('a file missing from the disk is downloaded again, however it is requested', async () => {
  const { fileurl } = student.file('pond.jpg')
  // Deletes the file and leaves its record, so the pool has to notice the loss by looking at the
  // disk.
  const remove = async () => files.removeFile(await pool.getFilePathByUrl(siteId, fileurl))
  await pool.downloadUrl(siteId, fileurl)
  await remove()
  await pool.downloadUrl(siteId, fileurl)
  await remove()
  await pool.addToQueueByUrl(siteId, fileurl)
  // One for the first download and one after each of the two removals, direct and queued.
  expect(await student.downloadsOf('pond.jpg')).toBe(3)

  await remove()
  const offline = goOffline()
  // With neither a copy nor a connection there is no URL to give.
  await expect(pool.getUrlByUrl(siteId, fileurl)).rejects.toBeUndefined()
  offline.mockRestore()
  // Online, the caller gets the site's address at once. The request also has the file fetched, so
  // that later calls come to return the local URL.
  expect(await pool.getUrlByUrl(siteId, fileurl)).toMatch(/^http.*token=/)
  await vi.waitFor(async () => {
    expect(await pool.getUrlByUrl(siteId, fileurl)).toBe(
      await pool.getInternalUrlByUrl(siteId, fileurl),
    )
  })
})

test('an outdated file is shown for as long as its site does not answer', async () => {
  const { fileurl } = student.file('pond.jpg')
  const copy = await pool.downloadUrl(siteId, fileurl)
  await pool.invalidateFileByUrl(siteId, fileurl)
  const site = await qx.$qxSitesManager.getSite(siteId)
  await student.practice.fault({ on: 'core_site_get_info', status: 502 })
  // Through this failure the app learns that the site does not answer. A stale file is then shown
  // from the pool instead of from an address that would not load.
  await expect(site.fetchSiteInfo()).rejects.toBeDefined()
  expect(await pool.getUrlByUrl(siteId, fileurl)).toBe(copy)
  await student.practice.clearFaults()
  await site.fetchSiteInfo()
  expect(await pool.getUrlByUrl(siteId, fileurl)).toMatch(/^http.*token=/)
})

test('a file system error does not discard a pooled file', async () => {
  const { fileurl } = student.file('pond.jpg')
  const address = await pool.downloadUrl(siteId, fileurl)
  // An error other than a missing file says nothing about whether the copy exists. It has to reach
  // the caller, and the record must stay.
  vi.spyOn(files, 'getFile').mockRejectedValueOnce(new Error('Not now'))
  await expect(pool.getUrlByUrl(siteId, fileurl)).rejects.toThrow('Not now')
  // Offline the pool is the only source, so the call below would reject if the error had cost the
  // file its record.
  goOffline()
  expect(await pool.getUrlByUrl(siteId, fileurl)).toBe(address)
})

test('the queue stops when it cannot dequeue a finished item', async () => {
  const { fileurl } = student.file('pond.jpg')
  // The file arrives, but its item cannot be deleted and would be found again. A run that carried
  // on would handle it without end, hence the single attempt expected below.
  const remove = vi.spyOn(qx.$qxApp.getDB(), 'remove').mockRejectedValue(undefined)
  await pool.addToQueueByUrl(siteId, fileurl)
  await queueHasStopped()
  expect(remove).toHaveBeenCalledTimes(1)
  remove.mockRestore()
  // The item is still stored, so the next run finds it, and this time it can be removed.
  const empty = queueIsEmpty()
  pool.checkQueueProcessing()
  await empty
})

test('the queue downloads by priority and continues after a failure', async () => {
  const names = ['Checklist.pdf', 'cells.jpg', 'pond.jpg', 'Lost homework.pdf']
  const offline = goOffline()
  const outcomes = Promise.allSettled(
    names.map((name, priority) =>
      pool.addToQueueByUrl(siteId, student.file(name).fileurl, component, 1, 0, '', priority),
    ),
  )
  // Queues a waiting file again, which must raise its priority from 1 to 9 without a second
  // download. The id `12abc` is reduced to 12, under which the file is looked up at the end.
  const again = pool.addToQueueByUrl(
    siteId,
    student.file('cells.jpg').fileurl,
    component,
    '12abc',
    0,
    '',
    9,
  )
  // All files must be queued before the queue starts, or the order would depend on which one was
  // stored first.
  for (const name of names) {
    await vi.waitFor(() => pool.isFileDownloadingByUrl(siteId, student.file(name).fileurl))
  }
  offline.mockRestore()
  const empty = queueIsEmpty()
  pool.checkQueueProcessing()
  await Promise.all([outcomes, again, empty])

  expect((await outcomes).map(({ status }) => status)).toEqual([
    'fulfilled',
    'fulfilled',
    'fulfilled',
    'rejected',
  ])
  // Strips the path and the query, so that `…/Lost%20homework.pdf?…` becomes `Lost homework.pdf`.
  const asked = (await student.practice.requests('pluginfile')).map(({ address }) =>
    decodeURIComponent(address.replace(/.*\/|\?.*/g, '')),
  )
  // Highest first: 9, 3, 2, 0. The missing file comes second and does not stop the two after it.
  expect(asked).toEqual(['cells.jpg', 'Lost homework.pdf', 'pond.jpg', 'Checklist.pdf'])
  // Four files were queued for instance 1, but the missing one leaves no link. The request with id
  // 12 adds its own link to `cells.jpg`.
  expect(await pool.getFilesByComponent(siteId, component, 1)).toHaveLength(3)
  expect(await pool.getFilesByComponent(siteId, component, 12)).toHaveLength(1)
})

test('an urgent file comes next also while the queue works', async () => {
  const add = (name: string, priority = 0) =>
    pool.addToQueueByUrl(siteId, student.file(name).fileurl, component, 1, 0, '', priority)
  // Keeps the queue busy with its first file, so the urgent one arrives in the middle of a run.
  await student.practice.fault({ on: 'Checklist.pdf', hold: true })
  const waiting = ['Checklist.pdf', 'pond.mp3', 'pond.jpg'].map((name) => add(name))
  await vi.waitFor(async () => expect(await student.downloadsOf('Checklist.pdf')).toBe(1))
  const urgent = add('cells.jpg', 1)
  // The hold may end once the urgent file is known to the pool; released earlier, the queue could
  // already have picked the next file.
  await expect
    .poll(() => pool.getFileStateByUrl(siteId, student.file('cells.jpg').fileurl))
    .toBe('downloading')
  await student.practice.clearFaults()
  await Promise.all([urgent, ...waiting])
  const requests = await student.practice.requests('pluginfile')
  const names = requests
    .filter(({ method }) => method === 'GET')
    .map(({ address }) => address.match(/([^/]+)\?/)?.[1])
  expect(names).toEqual(['Checklist.pdf', 'cells.jpg', 'pond.mp3', 'pond.jpg'])
})

test('an aborted download waits for the next start of the queue', async () => {
  const { fileurl } = student.file('pond.jpg')
  // Stands in for one transfer that ends as if aborted. As it replaces the call itself, the site
  // sees no request, which explains the count of 0 below.
  const aborted = new Job<never, TransferProgress>(() =>
    Promise.reject(new TransferError(TransferError.ABORT_ERR)),
  )
  vi.spyOn(qx.$qxWS, 'downloadFile').mockReturnValueOnce(aborted)
  await expect(pool.addToQueueByUrl(siteId, fileurl)).rejects.toBeUndefined()
  // The caller has been told of a failure, yet the item is still queued: this call would reject
  // otherwise.
  await pool.isFileDownloadingByUrl(siteId, fileurl)
  expect(await student.downloadsOf('pond.jpg')).toBe(0)

  const empty = queueIsEmpty()
  pool.checkQueueProcessing()
  await empty
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('downloaded')
})

test('a file queued just as the queue runs empty is still downloaded', async () => {
  const db = qx.$qxApp.getDB()
  // Taken before the spy is set, since the replacement needs the real query.
  const query = db.query.bind(db)
  const late = Promise.withResolvers<void>()
  vi.spyOn(db, 'query').mockImplementation(async (...request) => {
    const found = await query(...request)
    // The file is added after the query has found nothing but before the queue learns of it, so
    // the queue acts on an answer that is already out of date. Resolving with the promise of the
    // added file means that `late.promise` settles when that file does.
    if (!found.length) late.resolve(pool.addToQueueByUrl(siteId, student.file('pond.jpg').fileurl))
    return found as never[]
  })
  await pool.addToQueueByUrl(siteId, student.file('Checklist.pdf').fileurl)
  await late.promise
  expect(await student.downloadsOf('pond.jpg')).toBe(1)
})

test('a request made during the download of the same file is not lost', async () => {
  const { fileurl } = student.file('pond.jpg')
  // The second request wants the file at a path of its own, so the transfer that is running for
  // the pool's usual path does not satisfy it.
  const path = `${pool.getFilepoolFolderPath(siteId)}/package/pond.jpg`
  await student.practice.fault({ on: 'pond.jpg', delay: 200, times: 1 })
  const first = pool.addToQueueByUrl(siteId, fileurl, component, 1)
  await vi.waitFor(async () => expect(await student.downloadsOf('pond.jpg')).toBe(1))
  await Promise.all([first, pool.addToQueueByUrl(siteId, fileurl, component, 2, 0, path)])
  expect((await files.getMetadataFromPath(path)).size).toBeGreaterThan(1000)
  // The later request must leave its file at the requested path and its link, even though it came
  // while the same URL was being handled.
  expect(await pool.getFilesByComponent(siteId, component, 2)).toMatchObject([{ path }])
})

test('a package that lacks a file keeps its earlier status until a try completes it', async () => {
  const list = ['Checklist.pdf', 'pond.mp3', 'cells.jpg'].map(student.file)
  const events: string[] = []
  const observer = qx.$qxEvents.on(
    qxCoreEventPackageStatusChanged,
    ({ siteid, componentId, status }) => {
      if (siteid === siteId) events.push(`${componentId} ${status}`)
    },
  )
  await student.practice.fault({ on: 'pond.mp3', status: 503, times: 1 })
  const failed = pool.downloadPackage(siteId, list, component, '7')
  // The ids `'7'` and 7 name the same package, and whoever asks gets the very promise that the
  // download returned.
  expect(pool.getPackageDownloadPromise(siteId, component, 7)).toBe(failed)
  await expect(failed).rejects.toBeUndefined()
  expect(await pool.getPackageStatus(siteId, component, 7)).toBe('notdownloaded')

  await pool.prefetchPackage(siteId, list, component, 7)
  // The second try fetches just what is missing: the two files that had arrived stay at one
  // request, and the failed one has two.
  expect(
    await Promise.all(['Checklist.pdf', 'cells.jpg', 'pond.mp3'].map(student.downloadsOf)),
  ).toEqual([1, 1, 2])
  const { timemodified } = list[0]
  // The package was stored with revision 4. Asking with 5 does not just answer `outdated` but also
  // changes the stored status, as the last event in the list shows.
  expect(await pool.getPackageStatus(siteId, component, 7, 4, timemodified)).toBe('downloaded')
  expect(await pool.getPackageStatus(siteId, component, 7, 5, timemodified)).toBe('outdated')
  await vi.waitFor(() => {
    expect(events).toEqual([
      '7 downloading',
      '7 notdownloaded',
      '7 downloading',
      '7 downloaded',
      '7 outdated',
    ])
  })
  observer.off()
})

// A file that the site no longer has would keep a package incomplete for good, so one 404 is
// tolerated. When every file is missing there is nothing to show, and the package does not count
// as downloaded. `pluginfile` is part of each file's address and so hits them all.
test.each([
  ['one of its files', 'downloaded', 'pond.mp3'],
  ['all of its files', 'notdownloaded', 'pluginfile'],
])('a package of which the site has lost %s is then %s', async (_, status, on) => {
  const list = ['Checklist.pdf', 'pond.mp3'].map(student.file)
  await student.practice.fault({ on, status: 404 })
  await pool.prefetchPackage(siteId, list, component, 7).catch(() => {})
  expect(await pool.getPackageCurrentStatus(siteId, component, 7)).toBe(status)
})

test.each([
  ['an expired token', (site: Student['practice']) => site.expireTokens()],
  [
    'maintenance',
    (site: Student['practice']) => site.change({ settings: { maintenance: 'Back at noon' } }),
  ],
])('a package that %s has interrupted is not complete', async (_, interrupt) => {
  const { practice, file } = student
  await practice.fault({ on: 'pond.mp3', hold: true })
  // The expectation is attached now and awaited later. A rejection that came during the steps in
  // between would otherwise count as unhandled.
  const ended = expect(
    pool.downloadPackage(siteId, [file('peas.csv'), file('pond.mp3')], component, 7),
  ).rejects.toBeUndefined()
  const isThere = () => pool.getFileStateByUrl(siteId, file('peas.csv').fileurl)
  // One file has to be complete before the interruption, since a partly filled package is the case
  // that could be mistaken for a finished one.
  await expect.poll(isThere).toBe('downloaded')
  await interrupt(practice)
  await practice.clearFaults()
  await ended
  // Unlike a 404, a refusal during maintenance or with an expired token does not say that the file
  // is gone, so it must not be forgiven.
  expect(await pool.getPackageCurrentStatus(siteId, component, 7)).toBe('notdownloaded')
})

test('the files of a downloaded package do not enter the queue again, but their new use is noted', async () => {
  const list = ['Checklist.pdf', 'cells.jpg'].map(student.file)
  await pool.downloadPackage(siteId, list, component, 7)
  // Queue items are stored in the app's database and links in the site's. The spy therefore sees
  // queued files but not the new links.
  const queue = vi.spyOn(qx.$qxApp.getDB(), 'insert')
  await pool.prefetchPackage(siteId, list, component, 8)
  expect(queue).not.toHaveBeenCalled()
  expect(await pool.getFilesByComponent(siteId, component, 8)).toHaveLength(2)
})

test('removing a package also removes its folder', async () => {
  const { file } = student
  const list = [file('Sheet 1.pdf'), file('peas.csv')]
  const folder = await pool.getPackageDirPathByUrl(
    siteId,
    `${student.practice.url}/mod/folder/view.php?id=124`,
  )
  const progress = vi.fn()
  await pool.downloadPackage(siteId, list, component, 3, 0, 0, folder).onProgress(progress)
  // A file of another instance, outside the package's folder, which has to survive the removal.
  await pool.downloadUrl(siteId, file('pond.jpg').fileurl, false, component, 4)
  expect((await files.getFile(`${folder}/Genes/Sheet 1.pdf`)).isFile).toBe(true)
  // The sum over the component's files, the size of the folder and the last progress report must
  // agree.
  const size = await pool.getFilesSizeByComponent(siteId, component, 3)
  expect(size).toBe(await files.getDirectorySize(folder))
  expect(progress).toHaveBeenLastCalledWith(expect.objectContaining({ loaded: size }))

  const events = await follow(qx, siteId, list[0].fileurl)
  // One file is already gone when the removal starts. Its absence must not make the removal fail.
  await files.removeFile(`${folder}/Data/peas.csv`)
  await pool.removeFilesByComponent(siteId, component, 3)
  expect(events).toEqual(['deleted'])
  // Once the files are deleted, their empty parent folders go too, from `Genes` and `Data`
  // upwards. The climb ends at the pool's own folder, which is kept.
  const left = await files.getDirectoryContents(pool.getFilepoolFolderPath(siteId))
  expect(left.map(({ name }) => name)).toEqual([expect.stringMatching(/^pond_/)])
  await expect(pool.componentHasFiles(siteId, component, 3)).rejects.toBeUndefined()
  // Without an id the question covers all instances, and instance 4 still has its file.
  expect(await pool.componentHasFiles(siteId, component)).toBe(true)
})

test('a file that another component uses stays when one lets go of it', async () => {
  const { fileurl } = student.file('pond.jpg')
  await pool.downloadUrl(siteId, fileurl, false, component, 1)
  await pool.downloadUrl(siteId, fileurl, false, 'qxaModForum', 1)
  // The file has two uses and one of them ends, so just that link is removed. The later call ends
  // the last use, and then the file goes as well.
  await pool.removeFilesByComponent(siteId, component, 1)
  await expect(pool.componentHasFiles(siteId, component, 1)).rejects.toBeUndefined()
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('downloaded')
  await pool.removeFilesByComponent(siteId, 'qxaModForum')
  expect(await pool.getFileStateByUrl(siteId, fileurl)).toBe('notdownloaded')
})

test('a queued file still comes for the component that is left, and for it alone', async () => {
  const { fileurl } = student.file('pond.jpg')
  await student.practice.fault({ on: 'pond.jpg', hold: true })
  const queued = [component, 'qxaModForum'].map((user) =>
    pool.addToQueueByUrl(siteId, fileurl, user, 1),
  )
  await vi.waitFor(async () => expect(await student.downloadsOf('pond.jpg')).toBe(1))
  // Comes while both requests wait for the same transfer. It may take away one component's claim
  // but not the download that the other still needs; both promises resolve.
  await pool.removeFilesByComponent(siteId, component, 1)
  await student.practice.clearFaults()
  await Promise.all(queued)
  expect(await pool.componentHasFiles(siteId, 'qxaModForum', 1)).toBe(true)
  await expect(pool.componentHasFiles(siteId, component, 1)).rejects.toBeUndefined()
})

test.each([
  ['a site', () => pool.removeAllFiles(siteId)],
  ['a package', () => pool.removeFilesByComponent(siteId, component, 5)],
])('deleting the files of %s ends its downloads', async (_of, remove) => {
  const list = ['Checklist.pdf', 'pond.mp3', 'cells.jpg'].map(student.file)
  await student.practice.fault({ on: 'pond.mp3', hold: true })
  const ended = expect(pool.prefetchPackage(siteId, list, component, 5)).rejects.toBeUndefined()
  // At this moment one file is being held, so the removal meets a package in the middle of its
  // download.
  await vi.waitFor(async () => expect(await student.downloadsOf('pond.mp3')).toBe(1))
  await remove()
  await ended
  expect(await pool.getPackageCurrentStatus(siteId, component, 5)).toBe('notdownloaded')

  const db = await pool.getSiteDb(siteId)
  // No record, link or file may appear after the removal, not even from a transfer that was about
  // to finish.
  expect(await db.count(qxFilepoolStore)).toBe(0)
  expect(await db.count(qxFilepoolLinksStore)).toBe(0)
  const folder = pool.getFilepoolFolderPath(siteId)
  expect(await files.getDirectorySize(folder).catch(() => 0)).toBe(0)

  await student.practice.clearFaults()
  // Ending the downloads leaves no lasting mark: the same package can be fetched again.
  await pool.prefetchPackage(siteId, list, component, 5)
  expect(await pool.getPackageCurrentStatus(siteId, component, 5)).toBe('downloaded')
})

test('a package of which the disk has lost a file does not count as downloaded', async () => {
  const list = ['Checklist.pdf', 'cells.jpg'].map(student.file)
  await pool.downloadPackage(siteId, list, component, 1)
  await pool.downloadPackage(siteId, [list[0]], component, 2)
  // Takes away a file that package 1 uses and package 2 does not.
  await files.removeFile(await pool.getFilePathByUrl(siteId, list[1].fileurl))
  expect(await pool.getFileStateByUrl(siteId, list[1].fileurl)).toBe('notdownloaded')
  // The file's own state follows the disk at once, but a package's status is stored. This check
  // carries the loss over to the packages that use the file, and to no others.
  await pool.checkFiles(siteId)
  expect(await pool.getPackageCurrentStatus(siteId, component, 1)).toBe('notdownloaded')
  expect(await pool.getPackageCurrentStatus(siteId, component, 2)).toBe('downloaded')
})

test('a page in place of a file leaves the copy that was there', async () => {
  const listed = student.file('Checklist.pdf')
  const get = () =>
    pool.downloadUrl(siteId, listed.fileurl, false, component, 1, 0, undefined, listed)
  const { size } = await files.getMetadataFromPath(await get())
  await pool.invalidateFileByUrl(siteId, listed.fileurl)
  const page = '<title>Hotel Wi-Fi</title><p>Accept our terms</p>'
  await student.practice.fault({ on: 'Checklist.pdf', status: 200, page })
  await expect(get()).rejects.toMatchObject({ code: TransferError.NO_ANSWER })
  expect(
    (await files.getMetadataFromPath(await pool.getFilePathByUrl(siteId, listed.fileurl))).size,
  ).toBe(size)
  // The old copy stays but remains stale, so the next request tries the site again.
  expect(await pool.getFileStateByUrl(siteId, listed.fileurl)).toBe('outdated')
})

test('a new version of a file has a new local URL', async () => {
  const { fileurl } = student.file('pond.jpg')
  const first = await pool.downloadUrl(siteId, fileurl)
  expect(await pool.getUrlByUrl(siteId, fileurl)).toBe(first)
  await pool.invalidateFileByUrl(siteId, fileurl)
  const image = new Image()
  image.src = await pool.downloadUrl(siteId, fileurl)
  // The new version is written to the same path. Were the URL the same too, the browser could go
  // on showing the picture it had loaded before.
  expect(image.src).not.toBe(first)
  // Whatever makes the URL different must not keep it from loading.
  await image.decode()
})

test('a slow site holds up no other account', async () => {
  const other = await signInStudent(qx)
  await student.practice.fault({ on: 'pluginfile', hold: true })
  // An account gets four transfers at a time for each host. These five and the queued one fill
  // that share and leave some waiting.
  const names = ['pond.jpg', 'cells.jpg', 'Checklist.pdf', 'pond.mp3', 'peas.csv']
  const slow = names.map((name) => pool.downloadUrl(siteId, student.file(name).fileurl))
  const queued = pool.addToQueueByUrl(siteId, student.file('Sheet 1.pdf').fileurl)
  await vi.waitFor(async () => expect(await student.downloadsOf('pond.mp3')).toBe(1))
  // Has to finish while everything of the first account is still held; if the accounts shared a
  // limit or a queue, this line would hang.
  await pool.addToQueueByUrl(other.siteId, other.file('pond.jpg').fileurl)
  await student.practice.clearFaults()
  await Promise.all([...slow, queued])
})

test('a refused file does not pause the queue while the site fails', async () => {
  await student.practice.fault({ on: 'pond.jpg', status: 403 })
  // With this fault the check after the 403 cannot tell whether the account is at fault. The queue
  // must not wait for a login on that ground, so the next file still arrives.
  await student.practice.fault({ on: 'core_site_get_info', status: 503 })
  await expect(
    pool.addToQueueByUrl(siteId, student.file('pond.jpg').fileurl),
  ).rejects.toBeUndefined()
  await pool.addToQueueByUrl(siteId, student.file('cells.jpg').fileurl)
})

test('a package cannot write outside its folder', async () => {
  const folder = `${pool.getFilepoolFolderPath(siteId)}/package`
  // Three ways to climb out of the folder: in the name, in the path, and with a backslash.
  const names = [
    { filename: '../other/pond.jpg' },
    { filepath: '/../other/' },
    { filename: '..\\pond.jpg' },
  ]
  for (const [id, name] of names.entries()) {
    const list = [{ ...student.file('pond.jpg'), ...name }]
    await expect(
      pool.downloadPackage(siteId, list, component, id, 0, 0, folder),
    ).rejects.toBeUndefined()
  }
  // The names are checked before the site is asked for anything.
  expect(await student.downloadsOf('pond.jpg')).toBe(0)
})

const megabyte = 1024 * 1024

// On a limited network 2 MB is queued and 3 MB is not; otherwise 3 MB is and 21 MB is not. A size
// of -1 means unknown, and such a file is queued only if the caller allows it and the network is
// not limited.
test.each([
  { size: 2 * megabyte, isLimited: true, isQueued: true },
  { size: 3 * megabyte, isLimited: true, isQueued: false },
  { size: 3 * megabyte, isLimited: false, isQueued: true },
  { size: 21 * megabyte, isLimited: false, isQueued: false },
  { size: -1, isLimited: false, isQueued: false },
  { size: -1, isLimited: false, downloadUnknown: true, isQueued: true },
  { size: -1, isLimited: true, downloadUnknown: true, isQueued: false },
])('a file is shown online and queued when it is small: %o', async (how) => {
  const { fileurl } = student.file('pond.jpg')
  const asked = vi.spyOn(qx.$qxWS, 'getRemoteFileSize').mockResolvedValue(how.size)
  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockReturnValue(how.isLimited)
  // The fragment is no part of the file, but it has to come back at the end of whichever URL is
  // returned.
  const look = () =>
    pool.getSrcByUrl(siteId, `${fileurl}#top`, component, 1, 0, true, how.downloadUnknown)
  expect(await look()).toMatch(/^http.*token=.*#top$/)
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
  if (how.isQueued)
    await vi.waitFor(async () => expect(await look()).toMatch(/^filesystem:.*#top$/))
  else await expect(pool.isFileDownloadingByUrl(siteId, fileurl)).rejects.toBeUndefined()
  // A known size is remembered, so looking again does not ask the site again.
  if (how.size > 0) expect(asked).toHaveBeenCalledTimes(1)
})

test('a file in a text that never ends is given up once, also after a restart', async () => {
  const endless = student.file('Lecture (200 MB).dat').fileurl
  vi.spyOn(qx.$qxWS, 'getRemoteFileSize').mockResolvedValue(-1)
  const show = () => pool.getSrcByUrl(siteId, endless, component, 1, 0, true, true)
  const events = await follow(qx, siteId, endless)
  await show()
  // Without a size to judge by, the download starts and is stopped when it exceeds its limit.
  await vi.waitFor(() => expect(events).toEqual(['downloading', 'failed']))
  await pool.addToQueueByUrl(siteId, student.file('pond.jpg').fileurl)

  // A new pool starts with nothing in memory, so it can know of the failure only from what was
  // stored.
  await new Filepool(qx).getSrcByUrl(siteId, endless, component, 1, 0, true, true)
  // The second attempt also reports its start and its failure, which makes four events, but it
  // ends before a request is sent, as the count below shows.
  await vi.waitFor(() => expect(events).toHaveLength(4))
  expect(await student.downloadsOf('Lecture (200 MB).dat')).toBe(1)
})

test('a page that may be the login page of a network is asked for again, but not for ever, and replaces no copy while the site is out of reach', async () => {
  const url = `${student.practice.url}/pluginfile.php/1/index.html`
  const says = (text: string) =>
    student.practice.fault({ on: 'index.html', status: 200, page: text })
  const readCopy = async () => files.readFile(await pool.getFilePathByUrl(siteId, url))
  const read = async () => {
    await pool.downloadUrl(siteId, url)
    return readCopy()
  }
  const [login, page] = ['<!doctype html><p>Accept our terms', '<!doctype html><p>Grasses']
  // A page that is in doubt is saved as stale, so each round asks the site again. The real page
  // thus replaces the login page as soon as it is served.
  for (const text of [login, login, page]) {
    await student.practice.clearFaults()
    await says(text)
    expect(await read()).toBe(text)
  }
  await student.practice.clearFaults()
  await says(login)
  // Now the site's own information is replaced as well, so the check during the transfer finds no
  // site behind the network, and the earlier copy stays.
  await student.practice.fault({ on: 'core_site_get_info', status: 200, page: login })
  await expect(read()).rejects.toMatchObject({ code: TransferError.NO_ANSWER })
  expect(await readCopy()).toBe(page)

  await student.practice.clearFaults()
  await says(page)
  const now = Date.now()
  // Doubt lasts 60 minutes, so 61 are enough. The first read still downloads, as the record is
  // stale. The size is unchanged, so the doubt keeps its old start and the record is saved as no
  // longer stale; the second read then needs no request.
  vi.spyOn(Date, 'now').mockReturnValue(now + 61 * 60_000)
  await read()
  const requests = await student.downloadsOf('index.html')
  expect(await read()).toBe(page)
  expect(await student.downloadsOf('index.html')).toBe(requests)
})

test('a file from elsewhere has a limit, whoever asks for it, and lets those of the site pass', async () => {
  const { token } = await student.practice.signIn()
  const { fileurl } = student.file('Lecture (200 MB).dat')
  // Both names reach the same server, but a different host makes the file foreign to the site. The
  // address brings its own token, so that the server delivers it.
  const foreign = `${fileurl.replace('127.0.0.1', 'localhost')}&token=${token}`
  const offline = goOffline()
  // Filled in the order in which the requests settle, not in which they were made.
  const outcomes: string[] = []
  const settled = [foreign, student.file('pond.jpg').fileurl].map(async (url) => {
    const [outcome] = await Promise.allSettled([pool.addToQueueByUrl(siteId, url)])
    outcomes.push(outcome.status)
  })
  await vi.waitFor(async () =>
    expect(await qx.$qxApp.getDB().count(qxFilepoolQueueStore)).toBe(settled.length),
  )
  offline.mockRestore()
  pool.checkQueueProcessing()
  await Promise.all(settled)
  // The foreign file was queued first, yet the site's file finishes before it is given up.
  expect(outcomes).toEqual(['fulfilled', 'rejected'])
  // The failure is remembered for direct requests too, so this one rejects without asking the
  // server a second time.
  await expect(pool.downloadUrl(siteId, foreign)).rejects.toBeUndefined()
  expect(await student.downloadsOf('Lecture (200 MB).dat')).toBe(1)
})

test('a file from elsewhere comes beside the queue, and no download waits for it', async () => {
  await student.practice.fault({ on: '.jpg', hold: true })
  void pool.addToQueueByUrl(siteId, student.file('pond.jpg').fileurl)
  // If it began later, it would count among the downloads of the next test.
  await expect.poll(() => student.downloadsOf('pond.jpg')).toBe(1)
  const foreign = student.file('cells.jpg').fileurl.replace('127.0.0.1', 'localhost')
  // Returns although the foreign file is held, so queuing it does not mean waiting for it.
  await pool.addFilesToQueueByUrl(siteId, [{ fileurl: foreign }], component, 1)
  // The queue is still busy with the held `pond.jpg`, so this request must have gone out beside
  // it.
  await expect.poll(() => student.downloadsOf('cells.jpg')).toBe(1)
})

test('downloads do not wait until a large folder is queued', async () => {
  const insert = vi.spyOn(qx.$qxApp.getDB(), 'insert')
  const { fileurl } = student.file('pond.jpg')
  const queuedBefore: number[] = []
  const firstDownload = Promise.withResolvers<never>()
  const download = vi.spyOn(qx.$qxWS, 'downloadFile').mockImplementation(() => {
    // Notes how many files had been stored when each download began.
    queuedBefore.push(insert.mock.calls.length)
    return new Job(() => firstDownload.promise)
  })
  const files = Array.from({ length: 50 }, (_, i) => fileurl.replace('pond', `pond${i}`))
  const add = (url: string) => pool.addToQueueByUrl(siteId, url)
  const first = add(files[0])
  // Else a busy browser might grant the queue its Web Lock only when all files are queued.
  await vi.waitFor(() => expect(download).toHaveBeenCalled())
  const others = files.slice(1).map(add)
  // All the mocked downloads share this promise. Rejecting it ends the first one and makes the
  // later ones fail at once, so the queue runs through the rest.
  firstDownload.reject()
  await Promise.allSettled([first, ...others])
  expect(download).toHaveBeenCalledTimes(50)
  // The second download began before half of the 50 files were stored. A queue that waited for all
  // of them would show 50 here.
  expect(queuedBefore[1]).toBeLessThan(25)
})

// The kind of file counts as well as its size: at 9 MB a song is not downloaded first but a book
// is. A film is when its size is 0, but not when it is unknown.
test.each([
  ['film.webm', 0, 'resolved'],
  ['film.webm', -1, 'rejected'],
  ['song.mp3', 9 * megabyte, 'rejected'],
  ['book.pdf', 9 * megabyte, 'resolved'],
])('%s of %i bytes, downloaded before it is opened: %s', async (name, size, expected) => {
  const download = pool.shouldDownloadBeforeOpen(`https://school.org/${name}`, size)
  expect(
    await download.then(
      () => 'resolved',
      () => 'rejected',
    ),
  ).toBe(expected)
})

test('a pooled video is seekable', async () => {
  const film = document.createElement('video')
  film.src = await pool.downloadUrl(siteId, student.file('paramecium.webm').fileurl)
  await new Promise((resolve, reject) => {
    film.onloadeddata = resolve
    film.onerror = () => reject(film.error)
  })
  // A range that reaches past the first second shows that the browser can move about in the local
  // file. The steps below then jump to the middle and check that playback really stands there.
  expect(film.seekable.end(0)).toBeGreaterThan(1)
  film.currentTime = film.duration / 2
  await new Promise((resolve) => (film.onseeked = resolve))
  expect(film.currentTime).toBeCloseTo(film.duration / 2, 1)
})

test('files of older versions are migrated', async () => {
  const { fileurl } = student.file('pond.jpg')
  const db = await pool.getSiteDb(siteId)
  const oldId = getOldFileId(fileurl)
  const oldPath = `${pool.getFilepoolFolderPath(siteId)}/${oldId}`
  await files.writeFile(oldPath, 'an old picture')
  // A record as it was once stored: under the old id, with a path that has no ending and no
  // `extension` field.
  await db.insert(qxFilepoolStore, {
    fileId: oldId,
    url: fileurl,
    path: oldPath,
    revision: getRevisionFromUrl(fileurl),
    timemodified: 0,
  })
  await db.insert(qxFilepoolLinksStore, { fileId: oldId, component, componentId: 1 })

  await pool.fillMissingExtensionInFiles(siteId)
  // Run twice on purpose, since a second pass over migrated files must change nothing.
  await pool.fillMissingExtensionInFiles(siteId)
  expect(await files.readFile(await pool.getUrlByUrl(siteId, fileurl))).toBe('an old picture')
  const path = await pool.getFilePathByUrl(siteId, fileurl)
  // The link was stored under the old id, so finding the file through its component shows that the
  // link has moved along.
  expect(await pool.getFilesByComponent(siteId, component, 1)).toMatchObject([
    { path, extension: 'jpg' },
  ])
  // A single entry means that the old file was renamed and not left beside a copy.
  expect(await files.getDirectoryContents(pool.getFilepoolFolderPath(siteId))).toHaveLength(1)
})

test('a download that outlasts its account leaves nothing behind', async () => {
  await student.practice.fault({ on: 'pond.jpg', hold: true })
  const ended = expect(
    pool.addToQueueByUrl(siteId, student.file('pond.jpg').fileurl),
  ).rejects.toBeUndefined()
  await vi.waitFor(async () => expect(await student.downloadsOf('pond.jpg')).toBe(1))
  await qx.$qxSitesManager.deleteSite(siteId)
  await student.practice.clearFaults()
  await ended
  // Code 1 stands for something that is not found. A transfer that finished late and wrote its
  // file would have brought the site's folder back.
  await expect(files.getDir(files.getSiteFolder(siteId))).rejects.toMatchObject({ code: 1 })
})
