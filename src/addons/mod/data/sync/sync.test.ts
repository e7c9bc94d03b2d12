/*
 * These tests drive adding, editing, approving and deleting an entry against a practice site, with
 * lost answers, refusals, crashes and changes by others in between. A change made without a
 * connection, or whose sending failed, is stored as a waiting action, and `sync` later replays it
 * against what the site then shows. Two promises run through the cases: nothing is sent twice, and
 * nothing that somebody else wrote is overwritten unnoticed. They are checked from the site's
 * entries, the actions still waiting and the warnings. The order of steps matters: an entry is
 * often read first so that its digest is known, and faults are set just before the request they
 * should hit.
 */
import { expect, test, vi } from 'vitest'
import { timestamp } from '@/core/util/times'
import { setUpActivityTests } from '@/testing/activity'
import { pickedFile } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { qxaModDataEventAutomSynced } from '../constants'
import { readEntry } from '../entries'
import type { EditValue } from '../fields/types'
import { readFields, readPage } from '../screens/read'
import {
  becomeTeacher,
  entriesOnSite,
  fieldIds,
  formWith,
  frog,
  modules,
  tadpole,
  targetOf,
} from '../testing'
import type { Field } from '../wire'
import { addEntry, approveEntry, deleteEntry, editEntry, restoreEntry } from './writes'
import { digestOf } from './find-sent'

const app = setUpActivityTests()
/**
 * Negative, because `syncEntry` takes an entry for a local one by `entryid < 0`. Tests that need a
 * second local entry use `localId - 1`.
 */
const localId = -Date.now()
const target = (entryid = localId) => targetOf(app.qx, entryid)
const sync = () => app.qx.$qxaModDataSync.sync({ instance: 1 })
/**
 * Lists the waiting actions of every entry, not just of the one under test, so `[]` means that
 * nothing at all is left to send.
 */
const waiting = async () =>
  (await app.qx.$qxaModDataOffline.actions.list()).map(({ action }) => action)
/**
 * Both parts of a place, with values that are refused. With a connection the save fails at once;
 * offline they are stored, and the objection comes only with the sync.
 */
const offThePlanet = ['0', '1'].map((subfield) => ({
  fieldid: fieldIds.place,
  subfield,
  value: '999',
}))

/**
 * The first form is built while there is still a connection and its result is dropped. The change
 * then builds its own form offline, from what the app already has.
 */
async function offline(change: () => Promise<unknown>) {
  await formWith(app.qx, '')
  app.goOffline()
  await change()
  app.goOnline()
}

/**
 * The last argument is the group, 0 for none. The result is the entry's id, which is still
 * `localId` if the entry has to wait.
 */
const add = async (species: string, ...more: EditValue[]) =>
  addEntry(app.qx, target(), await formWith(app.qx, species, ...more), 0)
const edit = async (entryid: number, species: string, ...more: EditValue[]) =>
  editEntry(app.qx, target(entryid), await formWith(app.qx, species, ...more))

/**
 * Two calls with different `content` give files that share a name, so a test can tell whether the
 * bytes are compared or just the name.
 */
async function photo(content?: string, name = 'eel.png'): Promise<EditValue> {
  const files = [await pickedFile(app.qx, name, content)]
  return { fieldid: fieldIds.photo, subfield: 'file', files }
}

test('an entry with a picture, added, approved and edited offline, arrives in order after a restart', async () => {
  await becomeTeacher()
  await offline(async () => {
    await add('Eal')
    await approveEntry(app.qx, target(), true)
    // This edit has to end up in the waiting "add". `sendLocalEntry` sends just the "add", and an
    // action with fields is not moved to the new id, so a separate edit would be discarded with a
    // warning.
    await edit(localId, 'Eel', await photo())
  })
  app.goOffline()
  await app.restart()
  app.goOnline()
  const heard = vi.fn()
  app.qx.$qxEvents.on(qxaModDataEventAutomSynced, heard)

  expect(await sync()).toEqual({ warnings: [], updated: true })
  const [eel] = await entriesOnSite('Eel')
  expect(eel).toMatchObject({
    approved: true,
    contents: { [fieldIds.photo]: { content: 'eel.png' } },
  })
  // Both ids are needed: a screen that still shows the entry under its local id learns from this
  // event which id it has now.
  expect(heard.mock.calls[0][0]).toMatchObject({ entryid: eel.id, offlineentryid: localId })
  expect(await waiting()).toEqual([])
  // Database 1 has its own folder for waiting files. It goes with the database's last action, so
  // reading it must fail, not give an empty list.
  const folder = `${app.qx.$qxFS.getSiteFolder(target().siteId)}/offlinedatabase/1`
  await expect(app.qx.$qxFS.getDirectoryContents(folder)).rejects.toBeDefined()
})

// In the first case the approval has been moved to the new id before it fails, so the next run
// finds it there. In the second the site's entry no longer has the digest that the approval was
// based on, and is accepted only because the journal knows the edit as this device's own.
test.each([
  ['added', () => add('Eel'), localId],
  ['edited', () => edit(tadpole, 'Eel'), tadpole],
])(
  'an approval that fails after its entry was %s is sent by the next run',
  async (_how, save, id) => {
    await becomeTeacher()
    await offline(async () => {
      await save()
      await approveEntry(app.qx, target(id), true)
    })
    // Makes the actions a minute old, so that they are older than the entry that the site is about to get.
    const { actions } = app.qx.$qxaModDataOffline
    for (const each of await actions.list()) {
      await actions.put({ ...each, timemodified: each.timemodified - 60_000 })
    }
    await practiceSite.fault({ on: 'mod_data_approve_entry', status: 502 })
    await expect(sync()).rejects.toBeDefined()
    await practiceSite.clearFaults()
    expect((await sync()).warnings).toEqual([])
    expect(await entriesOnSite('Eel')).toMatchObject([{ approved: true }])
  },
)

test('an entry whose answer is lost waits with its file, and is not added twice', async () => {
  // With `lose`, the site carries out the request but the app gets no answer. The app cannot know
  // that the entry exists, so it keeps the "add" and returns the local id.
  await practiceSite.fault({ on: 'mod_data_add_entry', lose: true })
  expect(await add('Eel', await photo())).toBe(localId)
  // A list of files is stored as JSON text, so the name is looked for inside a string.
  expect((await app.qx.$qxaModDataOffline.actions.list())[0].fields).toContainEqual(
    expect.objectContaining({ subfield: 'file', value: expect.stringContaining('eel.png') }),
  )
  await practiceSite.clearFaults()
  await sync()
  expect(await entriesOnSite('Eel')).toHaveLength(1)
  expect(await waiting()).toEqual([])
})

/**
 * Hits one request only, so that the following sync gets its answers without `clearFaults`.
 */
const loseAnswer = (on: string) => practiceSite.fault({ on, lose: true, times: 1 })
const notes = (value: string) => ({ fieldid: fieldIds.notes, value })
const isSpecies = ({ fieldid }: { fieldid: number }) => fieldid === fieldIds.species

// The frog's time is 60 seconds ahead, so the new entry is not the latest one. A search that
// looked only there would miss it and add a second Eel.
test('an added entry is recognised although the site has changed another one "later"', async () => {
  // Another entry has a later time than the new one will get, from a server whose clock is ahead.
  await practiceSite.change({ dataEntries: { [frog]: { timemodified: timestamp() + 60 } } })
  await loseAnswer('mod_data_add_entry')
  await add('Eel')
  await sync()
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

test('an added entry is recognised without its deleted field, and with its file renamed', async () => {
  await loseAnswer('mod_data_add_entry')
  await add('Eel', notes('thin'), await photo(undefined, "Ann's eel.png"))
  const [{ id }] = await entriesOnSite('Eel')
  // The site has dropped the apostrophe from the file's name, and the note is gone together with
  // its field. The entry must still count as the one that was sent, or it would be added again.
  const contents = { [fieldIds.photo]: { content: 'Anns eel.png' }, [fieldIds.notes]: null }
  await practiceSite.change({
    dataEntries: { [id]: { contents } },
    databases: { 1: { fields: { [fieldIds.notes]: null } } },
  })
  await sync()
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

test('an added entry is recognised although the site escapes what was typed', async () => {
  await loseAnswer('mod_data_add_entry')
  await add('What is <b>?')
  const [{ id }] = await entriesOnSite('What is <b>?')
  const contents = { [fieldIds.species]: { content: 'What is &lt;b&gt;?' } }
  await practiceSite.change({ dataEntries: { [id]: { contents } } })
  await sync()
  // One escaped entry and no unescaped one: the sync took the changed entry for its own. Had it
  // not, a second entry with the typed text would stand beside it.
  expect(await entriesOnSite('What is &lt;b&gt;?')).toHaveLength(1)
  expect(await entriesOnSite('What is <b>?')).toEqual([])
})

// `syncEntry` reads an entry back after sending it. Without that read, the cache could still show
// the tadpole as it was before its edit.
test('entries that were sent in the background show offline as they were sent', async () => {
  await offline(async () => {
    await add('Eel')
    await edit(tadpole, 'Froglet')
  })
  await sync()
  app.goOffline()
  const [{ id }] = await entriesOnSite('Eel')
  const known = await Promise.all(
    [id, tadpole].map((entryid) => app.qx.$qxaModData.getKnownEntry(1, entryid)),
  )
  const species = known.map(({ contents }) => contents.find(isSpecies)?.content)
  expect(species).toEqual(['Eel', 'Froglet'])
})

// In the second case the words are the same and just the bold tags differ. A comparison by words
// alone would take the edit for what has already arrived, and lose it.
test.each([
  ['its words', 'Elver', 'thin'],
  ['only its markup', 'Eel', '<b>thin</b>'],
])('an edit of %s after a lost answer changes the entry that arrived', async (_, name, text) => {
  const before = (await practiceSite.state()).dataEntries.length
  await loseAnswer('mod_data_add_entry')
  await add('Eel', notes('thin'))
  await offline(() => edit(localId, name, notes(text)))
  expect((await sync()).warnings).toEqual([])
  // Entries from before the test are cut off. Matching against a list of one also checks the
  // length, so a second added entry would fail here.
  const added = (await practiceSite.state()).dataEntries.slice(before)
  expect(added).toMatchObject([
    { contents: { [fieldIds.species]: { content: name }, [fieldIds.notes]: { content: text } } },
  ])
})

test('a waiting entry that a crash has left does not overwrite its edit on the site', async () => {
  await offline(() => add('Eel'))
  // The app ends in the middle of sending the edit, while the older values may still be stored as
  // waiting. The next run must neither send "Eel" over "Elver" nor add it as an entry of its own.
  await app.endDuring(() => edit(localId, 'Elver'))
  await sync()
  expect(await entriesOnSite('Elver')).toHaveLength(1)
  expect(await entriesOnSite('Eel')).toEqual([])
  expect(await waiting()).toEqual([])
})

// "old" and "new" are both three characters long and the file is eel.png both times, so only the
// content tells them apart. The edit finds the entry that arrived and amends it, which makes
// exactly one update request.
test('a file swapped after a lost answer arrives, although its name and size are the same', async () => {
  await loseAnswer('mod_data_add_entry')
  await add('Eel', await photo('old'))
  await edit(localId, 'Eel', await photo('new'))
  expect(await practiceSite.requests('mod_data_update_entry')).toHaveLength(1)
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

// The second Eel never reaches the site, but the first one looks just like it. Searching for an
// earlier version of the second must not find the first, or the edit would turn it into "Elver"
// and leave one entry instead of two.
test('an edited entry never overwrites another one that reads like its first version', async () => {
  await add('Eel')
  await practiceSite.fault({ on: 'mod_data_add_entry', status: 502, times: 1 })
  await addEntry(app.qx, target(localId - 1), await formWith(app.qx, 'Eel'), 0)
  await edit(localId - 1, 'Elver')
  expect(await entriesOnSite('Eel')).toHaveLength(1)
  expect(await entriesOnSite('Elver')).toHaveLength(1)
})

test('an edit whose answer is lost ends without a warning, although the database has closed since', async () => {
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await loseAnswer('mod_data_update_entry')
  await edit(tadpole, 'Eel', await photo())
  const refuse = { errorcode: 'notopenyet', message: 'This activity is closed.' }
  // This refusal has no limit, so sending the edit again would end in a warning. `sendChanges`
  // avoids that by comparing the values with the version that the entry shows, and skips an edit
  // that has arrived.
  await practiceSite.fault({ on: 'mod_data_update_entry', refuse })
  expect((await sync()).warnings).toEqual([])
  expect(await waiting()).toEqual([])
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

// The deletion still waits although the site has carried it out. `sendChanges` sees that the entry
// is gone and counts its actions as sent, instead of reporting the missing entry as a conflict.
test('a deletion whose answer is lost ends without a warning', async () => {
  await loseAnswer('mod_data_delete_entry')
  await deleteEntry(app.qx, target(tadpole))
  expect(await sync()).toEqual({ warnings: [], updated: true })
  expect(await waiting()).toEqual([])
})

// The device does not know that the approval arrived. If the two waiting actions simply cancelled
// out, nothing would be sent and the entry would stay approved.
test('an approval whose answer is lost does not cancel out with its opposite', async () => {
  await becomeTeacher()
  await loseAnswer('mod_data_approve_entry')
  await approveEntry(app.qx, target(tadpole), true)
  await offline(() => approveEntry(app.qx, target(tadpole), false))
  await sync()
  expect(await entriesOnSite('Toad tadpole')).toMatchObject([{ approved: false }])
})

test('a refused save leaves what waited as it was', async () => {
  await offline(() => add('Eel'))
  await expect(edit(localId, 'Eel', ...offThePlanet)).rejects.toMatchObject({
    fieldnotifications: [{ fieldname: 'Place' }],
  })
  // The refusal of uploads lasts through the sync below. That sync succeeds only if the refused
  // picture was not stored with the waiting entry, which has no file of its own.
  await practiceSite.fault({
    on: 'upload.php',
    refuse: { errorcode: 'maxbytes', message: 'Too big' },
  })
  await expect(edit(localId, 'Eel', await photo())).rejects.toThrow('Too big')
  await sync()
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

// The approval must survive too. Since `run.send` fails, `sendLocalEntry` does not get as far as
// discarding the entry's other actions, and once the corrected entry is accepted, the approval
// moves to its new id.
test('an entry whose values the site objects to waits for its correction', async () => {
  await becomeTeacher()
  await offline(async () => {
    await add('Eel', ...offThePlanet)
    await approveEntry(app.qx, target(), true)
  })
  await expect(sync()).rejects.toBeDefined()
  // `Objection` puts the field's name before the site's text, which is how "Place: " gets into the
  // warning.
  expect(await app.qx.$qxaModDataSync.getSyncWarnings(1)).toEqual([
    expect.stringMatching(/still waiting .* Place: These are not/),
  ])
  expect(await waiting()).toEqual(['add', 'approve'])
  await edit(localId, 'Eel')
  await sync()
  expect(await entriesOnSite('Eel')).toMatchObject([{ approved: true }])
})

/** As if the teacher had written a note on the entry. */
async function writeElsewhere(text: string) {
  // The change goes to the site directly and never through the app's journal, so the app has no
  // record of it as its own version.
  const contents = { [fieldIds.notes]: { content: text } }
  await practiceSite.change({ dataEntries: { [tadpole]: { contents } } })
}

test.each([
  ['reached the site', () => {}],
  ['reached it without an answer', () => loseAnswer('mod_data_update_entry')],
  ['was lost on its way', () => practiceSite.fault({ on: 'update_entry', cut: true })],
])(
  'an edit is edited again offline after it %s, although the clock is behind',
  async (_, breakNext) => {
    // The real function is kept because the mock replaces `Date.now` itself; calling that from
    // within would never end. With the clock 30 seconds behind, a comparison of the device's times
    // with the site's would mislead, so conflicts have to be found by digest.
    const now = Date.now
    vi.spyOn(Date, 'now').mockImplementation(() => now() - 30_000)
    await app.qx.$qxaModData.getEntry(1, tadpole)
    await breakNext()
    await edit(tadpole, 'Eel')
    await practiceSite.clearFaults()
    await offline(() => edit(tadpole, 'Elver'))
    expect((await sync()).warnings).toEqual([])
    expect(await entriesOnSite('Elver')).toHaveLength(1)
  },
)

/**
 * Has the same word as the waiting note, "Thin", so just the picture shows that somebody else has
 * edited the entry.
 */
const picture = 'Thin <img src="frog.jpg">'

test.each([
  ['while it waits', 'Look again', writeElsewhere],
  ['after its answer was lost', 'Look again', editAfterLostAnswer],
  ['after its answer was lost, which adds only a picture', picture, editAfterLostAnswer],
])('an edit gives way to one that somebody else makes %s', async (_, text, change) => {
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await offline(async () => edit(tadpole, '<b>Eel', notes('Thin'), await photo()))
  await change(text)
  // The warning quotes what is given up, so that the user can enter it again. The species is plain
  // text and therefore has its `<` escaped. The `s` flag lets the pattern run across line breaks.
  expect((await sync()).warnings).toEqual([
    expect.stringMatching(/modified on the site.*“&lt;b&gt;Eel.*Thin.*: eel\.png/s),
  ])
  const [entry] = (await practiceSite.state()).dataEntries.filter(({ id }) => id === tadpole)
  expect(entry.contents[fieldIds.notes]?.content).toBe(text)
})

/**
 * Needs an edit that already waits. The sync delivers it but loses the answer, then somebody else
 * writes, then the user edits once more: the last edit starts from a version that the site no
 * longer shows.
 */
async function editAfterLostAnswer(text: string) {
  await loseAnswer('mod_data_update_entry')
  await expect(sync()).rejects.toBeDefined()
  await writeElsewhere(text)
  await offline(async () => edit(tadpole, '<b>Eels', notes('Thin'), await photo()))
}

test.each([
  ['edit', () => edit(tadpole, 'Eel', notes('Thin'))],
  ['deletion', () => deleteEntry(app.qx, target(tadpole))],
])('with a connection, the %s gives way to what somebody else has edited', async (_, change) => {
  // This read gives the app the digest that the change is based on. Without a digest,
  // `findChanges` reports a conflict only for an entry that is gone or a kept file that was
  // removed.
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await writeElsewhere('Look again')
  await expect(change()).rejects.toThrow('modified on the site')
  const [entry] = await entriesOnSite('Toad tadpole')
  expect(entry.contents[fieldIds.notes]?.content).toBe('Look again')
})

test('a deletion gives way also when the edit that the screen shows has just been given up', async () => {
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await offline(() => edit(tadpole, 'Eel', notes('Thin')))
  await writeElsewhere('Look again')
  const database = await app.qx.$qxaModData.getDatabase(2, modules.species)
  // Read while the edit still waits, so `seen` belongs to the screen from before the sync gave the
  // edit up. The deletion must be judged by that, not by what the site shows afterwards.
  const shown = await readEntry(app.qx, database, [], tadpole, { isEditing: true })
  await sync()
  const deletion = deleteEntry(app.qx, { ...target(tadpole), seen: shown.entry.seen })
  await expect(deletion).rejects.toThrow('modified on the site')
})

// "Eel" was once sent by this device, but has since been replaced by "Elver", which was read back.
// Going back to it is therefore somebody else's change, and the old version must not count as own.
test('an edit gives way to one of its earlier versions, which was set back elsewhere', async () => {
  await edit(tadpole, 'Eel')
  await edit(tadpole, 'Elver')
  await offline(() => edit(tadpole, 'Elver', notes('Thin')))
  const contents = { [fieldIds.species]: { content: 'Eel' } }
  await practiceSite.change({ dataEntries: { [tadpole]: { contents } } })
  expect((await sync()).warnings).toEqual([expect.stringContaining('modified on the site')])
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

// The second read is the one after the write. When it fails, `update` rejects and the edit stays
// waiting, which is why the entry shows "Eel" offline although the cache is outdated.
test('an edit that was sent, but not read back, is what the next one starts from', async () => {
  const database = await app.qx.$qxaModData.getDatabase(2, modules.species)
  const fields = await readFields(app.qx, 1)
  await app.qx.$qxaModData.getEntry(1, tadpole)
  // The first read looks for changes by others.
  await practiceSite.fault({ on: 'mod_data_get_entry', status: 502, every: 2, times: 1 })
  await edit(tadpole, 'Eel')
  app.goOffline()
  const { entry } = await readEntry(app.qx, database, fields, tadpole, { isEditing: true })
  expect(entry.contents[fieldIds.species]?.content).toBe('Eel')
})

test('an entry keeps its picture when it is edited on a site that forbids downloads', async () => {
  await practiceSite.change({ settings: { canDownload: false } })
  await app.qx.$qxSitesManager.updateSiteInfo(target().siteId)
  await becomeTeacher()
  const { contents } = await app.qx.$qxaModData.getEntry(1, frog)
  // A file of the site, not a picked one. As the value has no other files, `upload` leaves it out
  // of the edit altogether, and the site keeps what is not mentioned.
  const files = contents.find(({ fieldid }) => fieldid === fieldIds.photo)?.files?.slice(0, 1)
  await edit(frog, 'Eel', { fieldid: fieldIds.photo, subfield: 'file', files })
  const [eel] = await entriesOnSite('Eel')
  expect(eel.contents[fieldIds.photo]?.content).toBe(files?.[0].filename)
})

test('an edit that keeps a picture which somebody else has removed arrives without it', async () => {
  await becomeTeacher()
  const entry = await app.qx.$qxaModData.getEntry(1, frog)
  const { files } = entry.contents.find(({ fieldid }) => fieldid === fieldIds.photo) ?? {}
  // Both saves below use this same digest and the same removed file. The first is stopped so that
  // the user hears of the change; repeating it means that the user wants to go on.
  const opened = { ...target(frog), seen: digestOf(entry) }
  const kept = { fieldid: fieldIds.photo, subfield: 'file', files: files?.slice(0, 1) }
  const save = async () => editEntry(app.qx, opened, await formWith(app.qx, 'Eel', kept))
  const state = await practiceSite.state()
  await practiceSite.change({
    files: state.files.filter(({ name }) => name !== files?.[0].filename),
    dataEntries: { [frog]: { contents: { [fieldIds.photo]: null } } },
  })
  await expect(save()).rejects.toThrow('your version replaces')
  await save()
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

test('after an edit, the copy of a file that it has kept counts as current', async () => {
  await becomeTeacher()
  const { $qxaModData: databases, $qxFilepool: pool } = app.qx
  const listFiles = async () => {
    const { contents } = await databases.getEntry(1, frog, { cache: 'never' })
    return contents.find(({ fieldid }) => fieldid === fieldIds.photo)?.files?.slice(0, 1) ?? []
  }
  const files = await listFiles()
  const { siteId } = target()
  await pool.downloadCurrent(siteId, files[0])
  await edit(frog, 'Eel', { fieldid: fieldIds.photo, subfield: 'file', files })
  const [{ fileurl = '', timemodified }] = await listFiles()
  // Makes sure that the edit gave the file a later time. Otherwise the next check would hold even
  // if the pool had learned nothing of the new time.
  expect(timemodified).toBeGreaterThan(files[0].timemodified ?? 0)
  expect(await pool.getFileStateByUrl(siteId, fileurl, timemodified)).toBe('downloaded')
})

test('a picture that somebody else adds is not taken for part of an earlier edit', async () => {
  await edit(tadpole, 'Eel', notes('Thin'))
  await offline(() => edit(tadpole, '<b>Eels', notes('Thin')))
  // The word is still "Thin" and the `alt` is empty, so the picture alone has to give the change
  // away.
  await writeElsewhere('<img src="eel.png" alt="">Thin')
  expect((await sync()).warnings).toEqual([expect.stringContaining('modified on the site')])
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

test('a picture that was saved elsewhere is not taken for the waiting one of its name', async () => {
  await practiceSite.fault({ on: 'mod_data_update_entry', status: 502, times: 1 })
  await edit(tadpole, 'Eel', await photo('old'))
  const { files = [] } = await photo('new')
  // Repeats the waiting edit without the journal, as another device would: same species, same file
  // name, same length, different bytes. The failed attempt has noted its own version, which must
  // not be matched with this one.
  const draftId = await app.qx.$qxaModDataSync.files().upload(files)
  await app.qx.$qxaModData.editEntryOnline(tadpole, [
    { fieldid: fieldIds.species, subfield: '', value: '"Eel"' },
    { fieldid: fieldIds.photo, subfield: 'file', value: String(draftId) },
  ])
  expect((await sync()).warnings).toEqual([expect.stringContaining('modified on the site')])
})

// Unlike the case without a waiting edit, the change does not reject. The waiting edit is given up
// with one warning, and nothing stays behind to be sent later.
test.each([
  ['edit', () => edit(tadpole, '<b>Eels', notes('Thin'))],
  ['deletion', () => deleteEntry(app.qx, target(tadpole))],
])('with a connection, the %s of an entry whose edit waits gives way too', async (_, change) => {
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await offline(() => edit(tadpole, 'Eel', notes('Thin')))
  await writeElsewhere('Look again')
  await change()
  const [entry] = (await practiceSite.state()).dataEntries.filter(({ id }) => id === tadpole)
  expect(entry?.contents[fieldIds.notes]?.content).toBe('Look again')
  expect(await app.qx.$qxaModDataSync.getSyncWarnings(1)).toHaveLength(1)
  expect(await waiting()).toEqual([])
})

test.each([
  ['was only read in a list', async () => {}],
  [
    'has come from this device together with its approval',
    async () => {
      await becomeTeacher()
      await offline(async () => {
        await add('Eel')
        await approveEntry(app.qx, target(), true)
      })
      await practiceSite.fault({ on: 'mod_data_approve_entry', status: 502 })
      await expect(sync()).rejects.toBeDefined()
      await practiceSite.clearFaults()
    },
  ],
])('a deletion gives way to an edit by somebody else, if the entry %s', async (_, prepare) => {
  await prepare()
  // "Eel" exists only in the second case and then comes first in the list; in the first case the
  // tadpole is taken.
  const [entry] = (await entriesOnSite('Eel')).concat(await entriesOnSite('Toad tadpole'))
  const database = await app.qx.$qxaModData.getDatabase(2, modules.species)
  const query = { groupid: 0, sort: `${fieldIds.species}`, order: 'DESC', page: 0 } as const
  const { entries } = await readPage(app.qx, database, await readFields(app.qx, 1), query)
  // The digest comes from the list, as the entry was never opened. It has to be good enough to
  // notice a later change.
  const seen = entries.find(({ id }) => id === entry.id)?.seen
  await offline(() => deleteEntry(app.qx, { ...target(entry.id), seen }))
  const contents = { [fieldIds.notes]: { content: 'Look again' } }
  await practiceSite.change({ dataEntries: { [entry.id]: { contents } } })
  expect((await sync()).warnings).toEqual([expect.stringContaining('modified on the site')])
  expect(await waiting()).toEqual([])
})

test('a refused read of the entry is no conflict, and an entry that is gone is one', async () => {
  await offline(() => edit(tadpole, 'Eel'))
  const refuse = { errorcode: 'nopermissions', message: 'Not now' }
  // Only the first read is refused. `findChanges` then asks whether the entry is really gone, and
  // as it is not, the edit is sent.
  await practiceSite.fault({ on: 'mod_data_get_entry', refuse, times: 1 })
  expect((await sync()).warnings).toEqual([])
  expect(await entriesOnSite('Eel')).toHaveLength(1)

  await deleteEntry(app.qx, target(tadpole))
  await offline(() => edit(tadpole, '<b>Eels'))
  expect((await sync()).warnings).toEqual([expect.stringContaining('modified on the site')])
})

// The outcome that the user wanted is already there, so the deletion must neither reject nor leave
// an action waiting.
test('an entry that somebody else has deleted is deleted without an error', async () => {
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await practiceSite.change({ dataEntries: { [tadpole]: null } })
  await deleteEntry(app.qx, target(tadpole))
  expect(await waiting()).toEqual([])
})

// The site's list of fields must not influence the verdict on the entry. The added field is not
// required, as the edit has no value for it and could otherwise be refused.
test.each([
  [
    'adds',
    (fields: Field[]) => [...fields, { ...fields[0], id: 99, name: 'Weight', required: false }],
  ],
  ['deletes', (fields: Field[]) => fields.filter(({ id }) => id !== fieldIds.notes)],
])('a field that the teacher %s meanwhile is no reason to give an edit up', async (_, change) => {
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await offline(() => edit(tadpole, 'Eel'))
  const { databases } = await practiceSite.state()
  await practiceSite.change({ databases: { 1: { fields: change(databases[1].fields) } } })
  expect((await sync()).warnings).toEqual([])
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

// The file has an address but is not among the entry's files on the site. `keepsRemovedFile` makes
// a conflict of it; otherwise each run would try in vain to fetch it.
test('an edit that keeps a file which the site no longer has does not wait for ever', async () => {
  const files = [{ filename: 'gone.png', fileurl: `${practiceSite.url}/gone.png` }]
  await offline(() => edit(tadpole, 'Eel', { fieldid: fieldIds.photo, subfield: 'file', files }))
  expect((await sync()).warnings).toEqual([expect.stringContaining('modified on the site')])
  expect(await waiting()).toEqual([])
})

// A failure of the device says nothing about the site's opinion. It must come out of the sync
// unchanged and not lead to the entry being discarded.
test('an entry keeps waiting while its files cannot be read', async () => {
  await offline(async () => add('Eel', await photo()))
  vi.spyOn(app.qx.$qxFS, 'getDirectoryContents').mockRejectedValue('Disk error')
  await expect(sync()).rejects.toBe('Disk error')
  expect(await waiting()).toEqual(['add'])
})

// The local id has no entry any more. An action stored under it would have nothing to apply to, so
// all three changes are rejected and nothing is left waiting.
test('an entry that was sent meanwhile is not reported as deleted or approved', async () => {
  await offline(() => add('Eel'))
  await sync()
  await expect(deleteEntry(app.qx, target())).rejects.toContain('in the meantime')
  await expect(approveEntry(app.qx, target(), true)).rejects.toContain('in the meantime')
  await expect(edit(localId, 'Elver')).rejects.toContain('no longer waits')
  expect(await waiting()).toEqual([])
})

test('a change supersedes its opposite, and a deletion all the rest', async () => {
  await offline(async () => {
    await add('Eel')
    await deleteEntry(app.qx, target())
    await approveEntry(app.qx, target(tadpole), true)
    await approveEntry(app.qx, target(tadpole), false)
    // The added entry has left no trace: its deletion removed the "add" and did not wait itself,
    // as the site never knew the entry.
    expect(await waiting()).toEqual(['disapprove'])
    await edit(tadpole, 'Eel')
    await deleteEntry(app.qx, target(tadpole))
  })
  expect(await waiting()).toEqual(['delete'])
  await sync()
  expect(await entriesOnSite('Toad tadpole')).toEqual([])
})

// The deletion has replaced the edit but keeps it in `replaced`. The picture must outlast that
// time as well, or the edit would come back without its file.
test('taking back a deletion brings back the edit before it, with its file', async () => {
  await app.qx.$qxaModData.getEntry(1, tadpole)
  await offline(async () => {
    await edit(tadpole, 'Eel', await photo())
    await deleteEntry(app.qx, target(tadpole))
    await restoreEntry(app.qx, target(tadpole))
  })
  expect((await sync()).warnings).toEqual([])
  expect(await entriesOnSite('Eel')).toMatchObject([
    { contents: { [fieldIds.photo]: { content: 'eel.png' } } },
  ])
})

test('a new entry whose file is refused holds back no other entry', async () => {
  await becomeTeacher()
  // Fails the request that adds the entry, once, after the picture was uploaded. In the sync it is
  // then the upload that is refused, which makes the run reject while the other entry's approval
  // still gets through.
  await practiceSite.fault({ on: 'mod_data_add_entry', status: 502, times: 1 })
  await add('Eel', await photo())
  const refuse = { errorcode: 'maxbytes', message: 'Too big' }
  await practiceSite.fault({ on: 'upload.php', refuse })
  await approveEntry(app.qx, target(tadpole), true)
  await expect(sync()).rejects.toBeDefined()
  expect(await waiting()).toEqual(['add'])
  expect(await entriesOnSite('Toad tadpole')).toMatchObject([{ approved: true }])
})
