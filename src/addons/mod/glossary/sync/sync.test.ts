/*
 * Runs the sending of new glossary entries against a practice site that can be told to fail, for
 * instance by cutting uploads or losing answers. The tests save an entry, often offline or under a
 * fault, then let a synchronisation run and compare what the site holds with what still waits on
 * the device. They share `yeast`, whose `timecreated` identifies it: saving it again edits the
 * waiting entry, while another `timecreated` makes a second one. Faults without `times` stay until
 * `clearFaults`.
 */
import { expect, test, vi } from 'vitest'
import type { Attachment } from '@/core/files/attachments'
import { promiseWorks, within } from '@/core/util/promises'
import { timestamp } from '@/core/util/times'
import { setUpActivityTests } from '@/testing/activity'
import { waitLimit } from '@/testing/limits'
import { pickedFile } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { qxaModGlossaryAutomSyncedEvent } from '../constants'
import { standardLists } from '../lists'
import type { WaitingEntry } from './offline'
import { add, entriesOnSite } from '../testing'

const app = setUpActivityTests()

const yeast: WaitingEntry = {
  glossaryid: 1,
  courseid: 2,
  userid: 3,
  concept: 'Yeast',
  definition: '<p>A fungus &amp; <b>one</b> cell :-)</p>',
  definitionformat: 'html',
  options: { aliases: '', categories: '' },
  timecreated: Date.now(),
}
const duplicate = /already exists/

const sync = () => app.qx.$qxaModGlossarySync
const waiting = () => app.qx.$qxaModGlossaryOffline.list()
const pickTwo = () => Promise.all(['a.txt', 'b.txt'].map((name) => pickedFile(app.qx, name)))
const readFirstPage = () => app.qx.$qxaModGlossary.getEntries(1, standardLists.letter_all, 0)
const hasFolder = (entry: WaitingEntry) =>
  promiseWorks(app.qx.$qxFS.getDir(app.qx.$qxaModGlossaryOffline.folder(entry) ?? ''))
/**
 * Checks for duplicates by default, as opposed to a bare `addEntry`. The changes are spread last,
 * so a test can also replace `timecreated` and get a separate entry.
 */
const save = (changes: Partial<WaitingEntry> = {}, files: Attachment[] = []) =>
  sync().addEntry({ ...yeast, ...changes }, files, { checkDuplicates: true })

/**
 * False means that the entry waits. The connection comes back even if the save rejects, so the
 * steps that follow can reach the site.
 */
async function saveOffline(...entry: Parameters<typeof save>) {
  app.goOffline()
  await expect(save(...entry).finally(() => app.goOnline())).resolves.toBe(false)
}

test.each([
  ['the upload', { on: 'upload.php', cut: true }],
  ['the entry', { on: add, status: 502 }],
  ['the answer', { on: add, lose: true }],
])('an edited entry that breaks at %s arrives once, with its files', async (step, fault) => {
  await saveOffline({}, await pickTwo())
  await practiceSite.fault(fault)
  const stored = await app.qx.$qxaModGlossaryOffline.restoreFiles((await waiting())[0])
  // This save is online and meets the fault, so false shows that the edited entry replaced the
  // first one and waits again.
  expect(await save({}, stored)).toBe(false)
  await app.restart()
  // The first two faults still stand after the restart, so this run has to fail. After a lost
  // answer the site has the entry already, and the run below must find it there instead of sending
  // it again.
  if (step !== 'the answer') await expect(sync().syncAll()).rejects.toEqual(expect.any(String))
  await practiceSite.clearFaults()
  await sync().syncAll()
  expect(await entriesOnSite('Yeast')).toMatchObject([{ files: ['a.txt', 'b.txt'] }])
  // The id is the one `idOf` builds: glossary 1, user 3.
  expect(await sync().getSyncWarnings('glossary#1#3')).toEqual([])
  expect(await waiting()).toEqual([])
  expect(await hasFolder(yeast)).toBe(false)
})

test('an entry with another file of that name, sent from another device, does not pass for this one', async () => {
  const pick = (content: string) => pickedFile(app.qx, 'a.txt', content)
  await practiceSite.fault({ on: add, status: 502, times: 1 })
  expect(await save({}, [await pick('From the phone')])).toBe(false)
  const draftId = await app.qx.$qxFileUploader.uploadOrReuploadFiles([await pick('Laptop')])
  // User, concept, definition and file name are those of the waiting entry, so only the file's
  // content tells the two apart. If they passed for the same entry, the phone's file would be lost
  // without a warning.
  await app.qx.$qxaModGlossary.addEntryOnline(yeast, draftId)
  const { warnings } = await sync().sync({ instance: 1, userid: 3 })
  expect(warnings).toEqual([expect.stringMatching(/has this concept already.*a\.txt/)])
})

test('an entry whose answer is lost is no duplicate of itself', async () => {
  // An old entry has a later time than the new one will get, from a server whose clock is ahead.
  const [{ id }] = (await practiceSite.state()).glossaryEntries
  await practiceSite.change({ glossaryEntries: { [id]: { timemodified: timestamp() + 60 } } })
  await practiceSite.fault({ on: add, lose: true, times: 1 })
  expect(await save()).toBe(false)
  await sync().syncAll()
  // A second request would mean that the stored entry was not recognised and the same one was sent
  // again.
  expect(await practiceSite.requests(add)).toHaveLength(1)
  expect(await waiting()).toEqual([])
})

test('an entry whose answer is lost is no duplicate on a site that only tells when entries were changed', async () => {
  // The entries now come without `timecreated`, so `searchEntry` has to take `timemodified` for
  // the time of creation.
  await practiceSite.change({ settings: { isOdd: true } })
  await practiceSite.fault({ on: add, lose: true, times: 1 })
  expect(await save()).toBe(false)
  await sync().syncAll()
  expect(await practiceSite.requests(add)).toHaveLength(1)
  expect(await waiting()).toEqual([])
})

test('an entry keeps waiting while a gateway answers for the newest entries', async () => {
  await saveOffline()
  const gateway = { status: 200, body: { request_id: 'a1' } }
  await practiceSite.fault({ on: 'get_entries_by_date', times: 1, ...gateway })
  // A TypeError from looking for `entries` in the gateway's body would be an `Error` and fail
  // here. The run has to treat the body as a failed answer, which leaves the entry for the next
  // run.
  await expect(sync().syncAll()).rejects.not.toBeInstanceOf(Error)
  await sync().syncAll()
  expect(await entriesOnSite('Yeast')).toHaveLength(1)
})

// In the second case the site's entry cannot show the difference, since `Entry` has no aliases and
// `isSameEntry` compares none.
test.each([
  ['its markup', { definition: '<p>A fungus &amp; one cell :-)</p>' }],
  ['its other words', { options: { aliases: 'Barm', categories: '' } }],
])('a change of %s that comes too late for a lost answer is reported', async (_, changes) => {
  // The site stores the first version, but the device never learns of it. The edit below therefore
  // meets an entry that is already there.
  await practiceSite.fault({ on: add, lose: true, times: 1 })
  await save()
  app.goOffline()
  await sync().addEntry({ ...yeast, ...changes }, [])
  app.goOnline()
  const { warnings } = await sync().sync({ instance: 1, userid: 3 })
  expect(warnings).toEqual([expect.stringContaining('An earlier version of this entry')])
  expect(await entriesOnSite('Yeast')).toHaveLength(1)
})

test('a changed concept takes its files along, and the old record and folder go', async () => {
  await saveOffline({}, await pickTwo())
  const [before] = await waiting()
  expect(await hasFolder(before)).toBe(true)
  // Taken as typed, this concept would lead out of the entry's folder. `getEntryFolder` turns each
  // of '../' into an underscore, so the name becomes '___yeasts'.
  await saveOffline(
    { concept: '../Yeasts' },
    await app.qx.$qxaModGlossaryOffline.restoreFiles(before),
  )
  expect(await waiting()).toMatchObject([{ concept: '../Yeasts', timecreated: yeast.timecreated }])
  expect(await hasFolder(before)).toBe(false)
  await sync().syncAll()
  expect(await entriesOnSite('../Yeasts')).toMatchObject([{ files: ['a.txt', 'b.txt'] }])
})

test('a changed concept never leaves two waiting entries, which a crash would send both', async () => {
  await saveOffline()
  const database = await app.qx.$qxSitesManager.getSiteDb()
  // The concept is part of the store's key, so an edit that changes it writes a new record and has
  // to get rid of the old one. Even if removing fails, one record must be left, whether or not the
  // save itself succeeds.
  vi.spyOn(database, 'remove').mockRejectedValue('Crash')
  await promiseWorks(saveOffline({ concept: 'Yeasts' }))
  expect(await waiting()).toHaveLength(1)
})

test('a waiting entry is not sent after its edit, although nothing was written after the answer', async () => {
  await saveOffline()
  const { $qxaModGlossary: glossaries } = app.qx
  // Taken before the spy replaces it, so that the mock can still send the entry for real.
  const { addEntryOnline } = glossaries
  const answered = Promise.withResolvers<void>()
  vi.spyOn(glossaries, 'addEntryOnline').mockImplementationOnce(async (...entry) => {
    await addEntryOnline.apply(glossaries, entry)
    answered.resolve()
    // Never settles, so the app goes down after the site has answered but before the device can
    // note the answer.
    return new Promise<never>(() => {})
  })
  // Not awaited, because the answer never gets through to this save.
  save({ concept: 'Yeasts' }).catch(() => {})
  await answered.promise
  await app.crash()
  await sync().syncAll()
  expect(await entriesOnSite('Yeasts')).toHaveLength(1)
  expect(await entriesOnSite('Yeast')).toEqual([])
  expect(await waiting()).toEqual([])
})

test('an entry whose user leaves during its save is kept, also if its concept is in use', async () => {
  await readFirstPage()
  // Read before the logout, since the store has to be asked for this site when it is no longer the
  // current one.
  const siteId = app.qx.$qxSite.getId()
  const [{ concept }] = (await practiceSite.state()).glossaryEntries
  await practiceSite.fault({ on: add, hold: true, status: 502, times: 1 })
  const saving = save({ concept })
  // The logout must fall into the middle of the save, so the request has to have reached the site
  // first. It is held there until the faults are cleared.
  await expect.poll(() => practiceSite.requests(add)).toHaveLength(1)
  await app.qx.$qxSitesManager.logout()
  await practiceSite.clearFaults()
  expect(await saving).toBe(false)
  expect(await app.qx.$qxaModGlossaryOffline.list({}, siteId)).toMatchObject([{ concept }])
})

test('offline, a concept that waits or is known from the site is refused', async () => {
  await readFirstPage()
  await saveOffline()
  app.goOffline()
  // Another `timecreated` makes this a second entry with the concept of the waiting one. 'Cell'
  // below is known only from the page read at the start.
  await expect(save({ timecreated: 1 })).rejects.toMatch(duplicate)
  await expect(save({ concept: 'Cell' }, await pickTwo())).rejects.toMatch(duplicate)
  await save({ definition: 'Edited' })
  // Concepts are compared exactly, so 'yeast' does not clash with 'Yeast'.
  await save({ concept: 'yeast', timecreated: 2 })
  await sync().addEntry({ ...yeast, timecreated: 3 }, [], { checkDuplicates: false })
  // The edit replaced the first entry. With 'yeast' and the unchecked one that makes three.
  expect(await waiting()).toHaveLength(3)
})

test('a silent site holds up no new entry with the pages of the list that the device lacks', async () => {
  await readFirstPage()
  await practiceSite.fault({ on: 'mod_glossary', hold: true })
  vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(true)
  // The search for the concept gets at most `listTimeout`, 2000 milliseconds, and without a result
  // the entry may wait.
  const saved = await within(waitLimit, save())
  vi.restoreAllMocks()
  await practiceSite.clearFaults()
  expect(saved).toBe(false)
})

test('a concept that the site escapes is known as it was typed', async () => {
  const [{ id }] = (await practiceSite.state()).glossaryEntries
  // `isConceptUsed` compares with `===`, so the concept has to be unescaped by the time it gets
  // there.
  await practiceSite.change({ glossaryEntries: { [id]: { concept: 'Bark &amp; wood' } } })
  await readFirstPage()
  app.goOffline()
  await expect(save({ concept: 'Bark & wood' })).rejects.toMatch(duplicate)
})

test('a refused file is reported; it stores no new entry, and costs no waiting one', async () => {
  const refuse = { errorcode: 'maxbytes', message: 'The file is too large.' }
  await practiceSite.fault({ on: 'upload.php', refuse })
  await expect(save({}, await pickTwo())).rejects.toThrow(/too large/)
  expect(await waiting()).toEqual([])

  await saveOffline({}, await pickTwo())
  // A refused concept costs a waiting entry its record, with a warning. A refused file must not,
  // or the other file would go too.
  await expect(sync().sync({ instance: 1, userid: 3 })).rejects.toThrow(/too large/)
  expect(await app.qx.$qxaModGlossaryOffline.restoreFiles((await waiting())[0])).toHaveLength(2)
})

test('a run that sends one entry, gives up one and keeps one shows a warning and renews the lists', async () => {
  await saveOffline({ concept: 'Cell', timecreated: 1 })
  await saveOffline({ concept: 'Algae', timecreated: 2 })
  await saveOffline({}, await pickTwo())
  await readFirstPage()
  // Only 'Yeast' has files, so the cut upload stops that entry alone. 'Cell' is refused by the
  // site, and 'Algae' gets through.
  await practiceSite.fault({ on: 'upload.php', cut: true })
  const heard = vi.fn()
  app.qx.$qxEvents.on(qxaModGlossaryAutomSyncedEvent, heard)
  await expect(sync().syncAll()).rejects.toEqual(expect.any(String))
  const warnings = [expect.stringMatching(/'Cell' has been deleted.*this concept already/)]
  // The event has to come although the run as a whole rejects, or nobody would hear of the deleted
  // entry.
  expect(heard.mock.calls).toMatchObject([[{ glossaryid: 1, userid: 3, warnings }]])
  expect(await waiting()).toMatchObject([{ concept: 'Yeast' }])
  expect((await readFirstPage()).entries.map(({ concept }) => concept)).toContain('Algae')
})

test('an entry that was sent in the background shows offline, and moves no other one away', async () => {
  const { $qxaModGlossary: glossaries } = app.qx
  const listAll = async () =>
    (await glossaries.fetchAllEntries(1, standardLists.letter_all)).map(({ concept }) => concept)
  // In the list by letter 'Algae' comes early and pushes the last entry of a page on to the next.
  // If only the first page were read again, that entry would be missing offline.
  const before = await listAll()
  await saveOffline({ concept: 'Algae' })
  await sync().syncAll()
  app.goOffline()
  expect((await listAll()).sort()).toEqual([...before, 'Algae'].sort())
  const [{ id }] = await entriesOnSite('Algae')
  // No synchronisation waits until the entry is read back.
  await expect.poll(() => glossaries.getEntry(id)).toMatchObject({ concept: 'Algae' })
})

test('a definition whose markup the site calls invalid is sent once more without it', async () => {
  const refuse = { errorcode: 'invalidparameter', message: 'Invalid parameter value detected' }
  // The first refusal goes to 'Plain', which has no markup to remove and so is not sent again. The
  // second goes to `yeast`, whose next attempt, as plain text, gets through.
  await practiceSite.fault({ on: add, refuse, times: 2 })
  await expect(save({ definition: 'Plain' })).rejects.toThrow(refuse.message)
  await save()
  expect(await entriesOnSite('Yeast')).toMatchObject([{ definition: 'A fungus & one cell :-)' }])
})
