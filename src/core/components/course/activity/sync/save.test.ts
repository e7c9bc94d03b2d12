/*
 * Saves essays against a practice site whose connection breaks, hangs or refuses, and checks what
 * has arrived there and what still waits on the device. Many tests first put work among what waits
 * with `keep`, then set a fault on the site or stub a service, and run `handIn`, `sync` or
 * `syncAll`. The outcome is read from both ends: `namesOnSite` for the site, `waitingNames`, the
 * records or the folder for the device. Where a test needs two things to overlap, a held request
 * or an unsettled promise fixes the order, and the steps must stay in that order.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { qxCoreUnfinishedSavesStore } from '@/core/background/unfinished-saves'
import { promiseWorks, within } from '@/core/util/promises'
import { setUpActivityTests } from '@/testing/activity'
import { waitLimit } from '@/testing/limits'
import { pickedFile } from '@/testing/picked-file'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { wordsFor } from '@/core/util/failures'
import { essay, handInFunction, type EssaySync } from '../testing'

const app = setUpActivityTests([essay])

const item = { instance: 1 }
/**
 * Looked up through `app.qx` on each call, so that a test never holds on to a service from before
 * a restart.
 */
const sync = () => app.qx.$qxInjector.get('$qxaModEssaySync') as EssaySync
const pick = (...names: string[]) => Promise.all(names.map((name) => pickedFile(app.qx, name)))
const waitingNames = async () => (await sync().waitingFiles()).map(({ name }) => name)
const folder = () => `${app.qx.$qxFS.getSiteFolder(app.qx.$qxSite.getId() ?? '')}/essays/1`
/**
 * The message is matched again in the warnings that some tests expect, so a change of its text has
 * to be made there too.
 */
const refuse = { errorcode: 'closed', message: 'Too late.' }

/**
 * Sorted, so that expectations do not depend on the order in which the site lists its files. Files
 * in other areas do not count as handed in.
 */
async function namesOnSite(site = practiceSite) {
  const { files } = await site.state()
  const handedIn = files.filter(({ area, name }) => /private/.test(area) && /\.essay$/.test(name))
  return handedIn.map(({ name }) => name).sort()
}

/**
 * `always` makes the work wait although the site could be reached. It goes to instance 1, the one
 * that `item` and `folder` stand for.
 */
async function keep(...names: string[]) {
  await sync().handIn(await pick(...names), 'always')
}

/** Each breaks the next attempt at one of its steps. */
const breaks = {
  'the first upload': () => practiceSite.fault({ on: 'upload.php', cut: true, times: 1 }),
  // The fault with `cut: false` spares one upload, so that the break comes when one of the two
  // files has already reached the site.
  async 'the second upload'() {
    await practiceSite.fault({ on: 'upload.php', cut: true, times: 2 })
    await practiceSite.fault({ on: 'upload.php', cut: false, times: 1 })
  },
  'the write': () => practiceSite.fault({ on: handInFunction, status: 502, times: 1 }),
}

test.each(Object.entries(breaks))(
  'after a break at %s, on saving and in the background, the work arrives once and whole',
  async (_, breakNext) => {
    const files = await pick('a.essay', 'b.essay')
    await breakNext()
    expect(await sync().handIn(files)).toEqual({ sent: false })
    // Without the picked originals, the later runs can send only the copies that the save has
    // stored in the record's folder.
    app.qx.$qxFileUploaderHelper.clearTmpFiles(files)
    await app.restart()
    await breakNext()
    // The second break hits the background run. It has to reject with a failure that can be put
    // into words, and must leave the work for the next run.
    await expect(sync().syncAll()).rejects.toSatisfy((failure) => !!wordsFor(failure))
    await app.restart()
    await sync().syncAll()
    expect(await namesOnSite()).toEqual(['a.essay', 'b.essay'])
    expect(await sync().essays.list()).toEqual([])
    // Reading the folder rejects because it is gone: nothing may stay behind once the record has
    // been removed.
    await expect(app.qx.$qxFS.getDirectoryContents(folder())).rejects.toBeDefined()
  },
)

// The site refuses the first two, and waiting would not change that. The third is a lost
// connection, after which work would normally wait, but `never` forbids it, so the form has to get
// the failure.
test.each([
  ['a refused write', { on: handInFunction, refuse }, undefined],
  ['a refused file', { on: 'upload.php', refuse }, undefined],
  ['a failure where nothing may wait', { on: 'upload.php', cut: true }, 'never'],
] as const)('%s rejects and changes nothing on the device', async (_, fault, waits) => {
  await keep('old.essay')
  await practiceSite.fault(fault)
  const [picked] = await pick('new.essay')
  await expect(sync().handIn([picked], waits)).rejects.toSatisfy((failure) => !!wordsFor(failure))
  expect(await waitingNames()).toEqual(['old.essay'])
  // A picked file contains its own name. It must still be readable after the failure, so that the
  // user can try again from the same form.
  expect(await app.qx.$qxFS.readFile(picked.fullPath)).toBe('new.essay')
})

// With 1, `send` resolves late: the work has arrived, so discarding it rejects with "no longer
// waits". With 0, `send` rejects: the record is still there, the discard removes it, and the
// synchronisation behind it finds nothing to send.
test.each([
  ['arrives late', 1, 'no longer waits'],
  ['is lost', 0, undefined],
])(
  'a form does not wait for a silent site, and nobody discards or sends the work before it %s',
  async (_, answer, reason) => {
    const { $qxWS: transport, $qxCronDelegate: cron } = app.qx
    // The stub keeps a catch-up from starting by itself, so that only the calls in this test
    // compete for the item.
    const catchUpSoon = vi.spyOn(cron, 'catchUpSoon').mockReturnValue()
    const isSilent = vi.spyOn(transport, 'isSilent').mockReturnValue(true)
    // Stays open until the test settles it, which keeps the attempt running after the form has got
    // its answer.
    const ending = Promise.withResolvers<number>()
    const send = vi.fn(() => ending.promise)
    const { essays } = sync()
    const save = {
      store: essays,
      replaces: { id: 1 },
      send,
      toRecord: () => ({ id: 1, files: { online: [], offline: 0 } }),
    }
    expect(await sync().sendOrKeep(item, save)).toEqual({ sent: false })
    const [shown] = await essays.list()
    const discarding = sync().discard(item, essays, shown)
    // The expectation is attached before the attempt ends, so that a rejection of `discarding` is
    // handled as soon as it comes.
    const outcome = reason
      ? expect(discarding).rejects.toMatch(reason)
      : expect(discarding).resolves.toBeUndefined()
    const syncing = sync().sync(item)
    // Both the discard and the synchronisation have been called by now, yet the record is
    // untouched: they wait until the attempt has ended.
    expect(await essays.list()).toEqual([shown])
    isSilent.mockRestore()
    if (answer) ending.resolve(answer)
    else ending.reject('No answer')
    await outcome
    await syncing
    expect(await essays.list()).toEqual([])
    // `send` is a stub that never reaches the site, so a request here could only come from a
    // synchronisation sending the same work a second time.
    expect(await practiceSite.requests(handInFunction)).toEqual([])
    expect(send).toHaveBeenCalledOnce()
    if (!answer) expect(catchUpSoon).toHaveBeenCalled()
  },
)

test('a synchronisation that waits for a silent site holds up no save', async () => {
  await keep('old.essay')
  const isSilent = vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(true)
  await practiceSite.fault({ hold: true })
  // Counted beforehand, so that the poll below goes on only once the synchronisation has a request
  // of its own held at the site.
  const before = (await practiceSite.requests()).length
  const syncing = promiseWorks(sync().sync(item))
  await expect.poll(async () => (await practiceSite.requests()).length).toBeGreaterThan(before)
  // Resolves only if the synchronisation has given up its turn. Otherwise this line would wait for
  // the held site.
  await sync().inTurn(item.instance, undefined, () => {})
  isSilent.mockRestore()
  await practiceSite.clearFaults()
  // On a slow machine the run has given up on the silent site by now.
  if (!(await syncing)) await sync().sync(item)
  expect(await namesOnSite()).toEqual(['old.essay'])
})

test('work that has to follow other work is kept as soon as the site is silent', async () => {
  await keep('old.essay')
  vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(true)
  await practiceSite.fault({ hold: true })
  // `follows` puts this save behind `old.essay`, which cannot leave while the site holds each
  // request. The time limit turns an endless wait into a failed test.
  const saving = sync().sendOrKeep(item, {
    store: sync().essays,
    follows: () => true,
    send: () => Promise.reject(),
    toRecord: () => ({ id: 2, files: { online: [], offline: 0 } }),
  })
  expect(await within(waitLimit, saving)).toEqual({ sent: false })
})

test('work waits after a failure that would be shown in its form, if its user has left', async () => {
  await practiceSite.fault({ on: handInFunction, hold: true, refuse, times: 1 })
  const saving = sync().handIn(await pick('a.essay'))
  // The request has to be at the site before the logout, and the refusal may be released only
  // after it. In any other order the user would still be there to see the failure, and the save
  // would reject.
  await expect.poll(() => practiceSite.requests(handInFunction)).toHaveLength(1)
  await app.qx.$qxSitesManager.logout()
  await practiceSite.clearFaults()
  expect(await saving).toEqual({ sent: false })
  await sync().syncAll()
  expect(await namesOnSite()).toEqual(['a.essay'])
})

// The number is how many uploads the site has seen when the application ends: 1 if the save has
// its turn and hangs at the write, 0 if it is still queued behind `earlier`.
test.each([
  ['during the attempt to send it', 1],
  ['while a synchronisation keeps it from being sent', 0],
])('work outlasts the end of the application %s', async (_, uploads) => {
  await keep('old.essay')
  await practiceSite.fault({ on: handInFunction, hold: true })
  // Once the site counts as silent, the save would put its work among what waits.
  vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(false)
  const earlier = Promise.withResolvers<void>()
  if (!uploads) void sync().inTurn(item.instance, undefined, () => earlier.promise)
  const saving = sync()
    .handIn(await pick('new.essay'))
    .catch(() => {})
  const database = await app.qx.$qxSitesManager.getSiteDb()
  const logged = () => database.getAll(qxCoreUnfinishedSavesStore)
  // Rejects while no such lock is held, which makes `waitFor` try again.
  const findLock = async () => {
    const { held = [] } = await navigator.locks.query()
    return held.find(({ name }) => name?.startsWith('unfinished save'))?.name ?? Promise.reject()
  }
  const name = await vi.waitFor(findLock)
  // The end may come only when the copies of both essays are in the folder and the save is logged.
  // Earlier, there would be nothing to restore.
  await vi.waitFor(async () => {
    expect(await app.qx.$qxFS.getDirectoryContents(folder())).toHaveLength(2)
    expect(await practiceSite.requests('upload.php')).toHaveLength(uploads)
    expect(await logged()).toHaveLength(1)
  })
  // While the new work is on its way, neither a screen nor another window sees it.
  expect(await waitingNames()).toEqual(['old.essay'])
  // Takes the lock away, as the browser does when a window ends.
  await navigator.locks.request(name, { steal: true }, () => {})
  // At a start many read at once, and none may take the work for missing.
  const reads = await Promise.all([waitingNames(), waitingNames(), waitingNames()])
  expect(reads).toEqual([['new.essay'], ['new.essay'], ['new.essay']])
  await practiceSite.clearFaults()
  earlier.resolve()
  await saving
})

test('work that has arrived does not wait again if the application ends before its log is closed', async () => {
  const database = await app.qx.$qxSitesManager.getSiteDb()
  // Taken before the spy replaces it, since the stub still needs the real method for the other
  // stores.
  const { remove } = database
  vi.spyOn(database, 'remove').mockImplementation((store, key) =>
    store === qxCoreUnfinishedSavesStore
      ? Promise.reject('Crash')
      : remove.call(database, store, key),
  )
  expect(await sync().handIn(await pick('new.essay'))).toMatchObject({ sent: true })
  await app.restart()
  // The log entry could not be deleted, but by then it holds only the removal noted on arrival, so
  // the restart brings no record back.
  expect(await sync().essays.list()).toEqual([])
})

test('a save replaces only waiting work that its form has shown', async () => {
  await keep('other.essay')
  const shown = await sync().essays.find({ id: 1 })
  const files = await pick('mine.essay')
  // With `always` the save would only be stored, with `if-needed` it would be sent first. Neither
  // may overwrite work that the form did not know about.
  for (const waits of ['always', 'if-needed'] as const) {
    await expect(sync().handIn(files, waits, 1, 'nothing')).rejects.toMatch('another window')
    expect(await waitingNames()).toEqual(['other.essay'])
  }
  // The same save passes once it names the waiting record as shown: each field matches, so
  // `other.essay` is replaced and never sent.
  expect(await sync().handIn(files, 'if-needed', 1, shown)).toMatchObject({ sent: true })
  expect(await namesOnSite()).toEqual(['mine.essay'])
})

test('what a hiccup has kept is sent again soon, not with the next periodic task', async () => {
  const catchUpSoon = vi.spyOn(app.qx.$qxCronDelegate, 'catchUpSoon')
  await practiceSite.fault({ on: handInFunction, status: 503, times: 1 })
  expect(await sync().handIn(await pick('a.essay'))).toEqual({ sent: false })
  expect(catchUpSoon).toHaveBeenCalled()
})

test('an edit drops the unwanted files only once its record is written, and goes when sent', async () => {
  await keep('kept.essay', 'dropped.essay')
  const edited = [(await sync().waitingFiles())[0], ...(await pick('added.essay'))]
  app.goOffline()
  vi.spyOn(sync().essays, 'put').mockRejectedValueOnce('Disk full')
  await expect(sync().handIn(edited)).rejects.toBe('Disk full')
  // The write of the record failed, so the old record still names `dropped.essay`. Had the files
  // been pruned first, it would point to a missing one.
  expect(await waitingNames()).toEqual(['kept.essay', 'dropped.essay'])

  await sync().handIn(edited)
  // `kept.essay` and `added.essay` are left. The dropped file went after the record had been
  // written.
  expect(await app.qx.$qxFS.getDirectoryContents(folder())).toHaveLength(2)
  app.goOnline()
  expect(await sync().handIn(await sync().waitingFiles())).toMatchObject({ sent: true })
  expect(await namesOnSite()).toHaveLength(2)
  expect(await sync().essays.list()).toEqual([])
})

test('a save waits for the running synchronisation, which leaves the newer work alone', async () => {
  await keep('first.essay')
  // The delay keeps the first write under way while the second save comes in and has to queue.
  await practiceSite.fault({ on: handInFunction, delay: 200 })
  await Promise.all([sync().sync(item), keep('second.essay')])
  expect(await namesOnSite()).toEqual(['first.essay'])
  expect(await waitingNames()).toEqual(['second.essay'])
})

test('an unreadable folder and a lost file keep the record, and the user hears of the file', async () => {
  await keep('a.essay', 'b.essay')
  // A folder that cannot be read for the moment must not pass for one whose files are lost, so the
  // run stops with the error itself.
  vi.spyOn(app.qx.$qxFS, 'getDirectoryContents').mockRejectedValueOnce('Busy')
  await expect(sync().sync(item)).rejects.toBe('Busy')
  await app.qx.$qxFS.removeFile(`${folder()}/a.essay`)
  await expect(sync().sync(item)).rejects.toMatch('a.essay')
  // Nothing was uploaded, not even `b.essay`: the work is not sent in part when one of its files
  // is lost.
  expect(await practiceSite.requests('upload.php')).toEqual([])
  expect(await sync().getSyncWarnings(1)).toEqual([expect.stringMatching(/waiting.*a\.essay/)])
  await sync().handIn(await sync().waitingFiles())
  expect(await namesOnSite()).toEqual(['b.essay'])
  expect(await sync().getSyncWarnings(1)).toEqual([])
})

test('a file refused in the background keeps the work, and the user is told', async () => {
  await keep('a.essay')
  await practiceSite.fault({ on: 'upload.php', refuse })
  await expect(sync().sync(item)).rejects.toThrow(refuse.message)
  // The warning has to outlast a restart, since the user may open the activity only later.
  await app.restart()
  expect(await waitingNames()).toEqual(['a.essay'])
  expect(await sync().getSyncWarnings(1)).toEqual([
    expect.stringMatching(/one of its files.*Too late/),
  ])
})

test('the files of refused work join the shared files, and can be attached once more', async () => {
  const shared = app.qx.$qxSharedFiles.getSiteSharedFilesDirPath()
  // A file that is already shared shows that the refused ones are added to the folder and do not
  // replace its content.
  await app.qx.$qxFS.writeFile(`${shared}/map.essay`, 'The way')
  await keep('a.essay')
  await practiceSite.fault({ on: handInFunction, refuse, times: 1 })
  // Unlike a refused file, a refused write does not make the run reject: it resolves with a
  // warning that tells where the files went.
  const { warnings } = await sync().sync(item)
  expect(warnings).toEqual([expect.stringMatching(/Too late.* "Shared files": a\.essay/)])
  await app.qx.$qxNavigation.go('site.qx_settings')
  await button('Shared files').click()
  for (const name of ['map.essay', 'a.essay']) await expect.element(shownText(name)).toBeVisible()
  // Not awaited yet: the promise settles only after the clicks in the dialog below.
  const picked = app.qx.$qxFileUploaderHelper.selectFile(-1, true)
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Shared files' }).click()
  await dialog.getByText('a.essay').click()
  await sync().handIn([await picked])
  expect(await namesOnSite()).toEqual(['a.essay'])
})

test('the periodic task sends the work of every account while nobody is signed in', async () => {
  const other = await openPracticeSite()
  await keep('here.essay')
  await signIn(app.qx, 'teacher', other)
  await keep('there.essay')
  await app.qx.$qxSitesManager.logout()
  await sync().syncAll()
  expect(await namesOnSite()).toEqual(['here.essay'])
  expect(await namesOnSite(other)).toEqual(['there.essay'])
})

test('the schedule skips an item that was synchronised a moment ago', async () => {
  // Nothing waits yet. This run only marks instance 1 as just synchronised, so `syncAll` passes
  // over `early.essay` and sends the work of instance 2.
  await sync().sync(item)
  await keep('early.essay')
  await sync().handIn(await pick('due.essay'), 'always', 2)
  await sync().syncAll()
  expect(await namesOnSite()).toEqual(['due.essay'])
})

test('the periodic task clears files without a record, but not those of a running save', async () => {
  const { $qxFS: files } = app.qx
  const stored = Promise.withResolvers<void>()
  const mayGoOn = Promise.withResolvers<void>()
  const saving = sync().sendOrKeep(item, {
    store: sync().essays,
    waits: 'always',
    send: () => Promise.reject(),
    async toRecord(copyFiles) {
      // The files are copied but no record names them yet. The save is held at this point, where
      // its folder looks just like an abandoned one.
      const record = { id: 1, files: await copyFiles('essays/1', await pick('a.essay')) }
      stored.resolve()
      await mayGoOn.promise
      return record
    },
  })
  await stored.promise
  await sync().syncAll()
  mayGoOn.resolve()
  await saving
  // The added 0 turns `essays/1` into `essays/10`, a folder that belongs to no record and no
  // running save.
  const orphan = `${folder()}0/orphan.essay`
  await files.writeFile(orphan, 'Stored just before a crash')

  await sync().syncAll()
  expect(await namesOnSite()).toEqual(['a.essay'])
  await expect(files.getFile(orphan)).rejects.toBeDefined()
})

test('the periodic task clears no files while it cannot tell whether work waits', async () => {
  const { $qxFS: files } = app.qx
  const path = `${folder()}/a.essay`
  await files.writeFile(path, 'Perhaps still needed')
  // The first listing finds nothing and each later one fails. The empty list alone must not be
  // enough to delete the file.
  vi.spyOn(sync().essays, 'list').mockResolvedValueOnce([]).mockRejectedValue(undefined)
  await sync().syncAll()
  await expect(files.getFile(path)).resolves.toBeDefined()
})
