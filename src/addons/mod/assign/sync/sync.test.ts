/*
 * Plays the life of a student's submission against a practice site: opened, written, kept waiting
 * or sent, broken off, changed elsewhere, and synced again. Helpers near the top do what the
 * screens do and return the work as it was read, so the moment of `open` decides which version an
 * edit counts as based on. Faults go to the practice site and have to be set before the call that
 * they should hit. The outcome is then read in up to three places: the attempt on the site, the
 * warnings, and the list of records that still wait. Request counts show whether something was
 * sent twice.
 */
import { expect, test, vi } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { pickedFile } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { qxCoreUnfinishedSavesStore } from '@/core/background/unfinished-saves'
import type { Attachment, OnlineAttachment } from '@/core/files/attachments'
import { qxaModAssignComponent } from '../constants'
import { statusBadge } from '../labels'
import { readForEditing } from '../screens/read-for-editing'
import { readSubmission } from '../screens/read-submission'
import { itemOf, type OwnWork } from './sync'
import {
  assignOnSite,
  attemptOnSite,
  changeAssign,
  listWaiting,
  maps,
  maya,
  oliver,
  report,
  saveAsTeammate,
  survey,
} from '../testing'

const app = setUpActivityTests()

const [saveFunction, submitFunction] = [
  'mod_assign_save_submission',
  'mod_assign_submit_for_grading',
]
const item = { instance: 3, courseid: 3 }
/**
 * A function rather than a constant, so that each call takes the service that `app.qx` holds at
 * that moment, also after `app.restart()`.
 */
const sync = () => app.qx.$qxaModAssignSync

/**
 * The result is a snapshot. A test that changes the site afterwards plays a form that was already
 * open, whose base is the older version. The `report` and `survey` modules are in course 2, so
 * both arguments are needed for them.
 */
async function open(moduleId = maps, courseId = item.courseid): Promise<OwnWork> {
  const assign = await app.qx.$qxaModAssign.getAssignment(courseId, moduleId)
  return readSubmission(app.qx, { assign, courseId })
}

/**
 * The instance serves as the key under which the picked files are left, and `input` names the same
 * key so that the file plug-in finds them. It can therefore stay the same for work on other
 * assignments. Resolves to true once the work was sent, and to false if it was kept waiting.
 */
async function save(work: OwnWork, files: Attachment[], text = '') {
  app.qx.$qxFileSession.setFiles(qxaModAssignComponent, item.instance, files)
  const input = { files_filemanager: item.instance, onlinetext_editor_text: text }
  return sync().saveSubmission(work, input)
}

/** Does what the edit screen does, down to deleting the picked files. */
async function write(work: OwnWork, text = '<p>Borders :-)</p>', names = ['a.txt', 'b.txt']) {
  const files = await Promise.all(names.map((name) => pickedFile(app.qx, name)))
  const isSent = await save(work, files, text)
  // The picked files are deleted even if the work still waits. A later sync thus succeeds only if
  // saving has made copies of its own.
  app.qx.$qxFileUploaderHelper.clearTmpFiles(files)
  return isSent
}

/** The files that the edit screen starts from. */
function filesOf({ assign, submission }: OwnWork): Promise<Attachment[]> {
  const plugin = submission.plugins.find(({ type }) => type === 'file')!
  return app.qx.$qxaModAssignSubmissionFileHandler.listFiles(assign, submission, plugin)
}

/**
 * Opens while online, so that the work has a real base, and writes while offline, so that it has
 * to wait. It returns online but does not sync: until the test does, site and device differ. The
 * returned work is the one from before the write.
 */
async function writeAndWait(names?: string[]) {
  const work = await open()
  app.goOffline()
  await write(work, undefined, names)
  app.goOnline()
  return work
}

async function writeAndSubmitOffline(names?: string[]) {
  const work = await writeAndWait(names)
  // The step joins the record that already waits, so the next sync has both a save and a submit
  // step to send.
  await sync().submitForGrading(work, true)
  return work
}

async function switchOff(type: string) {
  const { settings } = await assignOnSite(maps)
  // Compares the plug-in's name alone, and drops every setting under it, which leaves the site not
  // listing the plug-in as enabled.
  const configs = settings.configs.filter(({ plugin }) => plugin !== type)
  await changeAssign(maps, { settings: { configs } })
}

/**
 * Syncs first, so it fits work that still waits as well as work that has arrived. The file names
 * are fixed: a test that first writes `first.txt` also proves that the later edit has replaced it.
 */
async function expectSubmitted(text = '<p>Borders :-)</p>') {
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect(await attemptOnSite(maps)).toMatchObject({
    status: 'submitted',
    text,
    files: ['a.txt', 'b.txt'],
  })
  // A record left here would be sent again by the next run, even though the site has everything.
  expect(await listWaiting(app.qx)).toEqual([])
}

/**
 * With `lose` the site has carried out the call and its answer is missing, whereas a 502 leaves
 * nothing behind. On the device both are failures, so it has to look at the site before it sends
 * again.
 */
const breaks = [
  { on: 'upload.php', cut: true },
  { on: saveFunction, status: 502 },
  { on: saveFunction, lose: true },
  { on: submitFunction, status: 502 },
  { on: submitFunction, lose: true },
]

test.each(breaks)('work that breaks on the screen at %j ends up submitted', async (fault) => {
  let work = await open()
  await practiceSite.fault({ ...fault, times: 1 })
  const isSaved = await write(work)
  // A fault on the submit step is not met by a save. It stays armed until `submitForGrading`
  // below, which is why that resolves to false in those cases, too.
  expect(isSaved).toBe(fault.on === submitFunction)
  await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
  // After a successful save the site's time has moved on, so the step needs a base read afresh.
  // Work that still waits keeps the base that its form had.
  if (isSaved) work = await open()
  expect(await sync().submitForGrading(work, true)).toBe(false)
  await expectSubmitted()
})

test.each(breaks)(
  'waiting work that breaks at %j ends up submitted after a restart',
  async (fault) => {
    await writeAndSubmitOffline()
    await practiceSite.fault({ ...fault, times: 1 })
    await expect(sync().sync(item)).rejects.toEqual(expect.any(String))
    // Whatever was held in memory is gone now. If the first run got as far as the submit step, the
    // stored record has to show that the save is done, and the site's status whether the step is,
    // too.
    await app.restart()
    await expectSubmitted()
  },
)

test('an edit after a lost answer is no conflict with the own earlier save', async () => {
  const work = await open()
  await practiceSite.fault({ on: saveFunction, lose: true, times: 1 })
  await write(work, '<p>Borders :-)</p>', ['first.txt'])
  // Based on the same `work` as the first write, although the site's time may have changed through
  // that. The edit is free to replace `first.txt` because this device has noted the earlier
  // version as its own.
  await write(work, '<p>Better :-)</p>')
  await sync().submitForGrading(work, true)
  await expectSubmitted('<p>Better :-)</p>')
})

test('nor on a site that gets the texts without emoji', async () => {
  await practiceSite.change({ settings: { refusesEmoji: true } })
  const work = await open()
  expect(await write(work, '<p>Borders 🧭</p>', ['first.txt'])).toBe(false)
  await practiceSite.fault({ on: saveFunction, lose: true, times: 1 })
  // The site now has the first text without its emoji, while the record still has it. Versions
  // must be compared in the form in which they were sent, as `SubmissionSender` does through
  // `asSent`, or the user's own save would look like that of somebody else.
  await expect(sync().sync(item)).rejects.toBeDefined()
  await write(work, '<p>Better 🧭</p>')
  await sync().submitForGrading(work, true)
  // The emoji alone is dropped. The space before it stays, so `Better 🧭` arrives as `Better ` with
  // a blank at its end.
  await expectSubmitted('<p>Better </p>')
})

const status = 'mod_assign_get_submission_status'

/** For a site that is held up: on a busy machine it would count as silent, and the work be kept meanwhile. */
const ignoreSilence = () => vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(false)

test('files whose user leaves while they are being sent stay with the submission', async () => {
  const work = await open()
  ignoreSilence()
  await practiceSite.fault({ on: status, hold: true })
  // Counted beforehand, since `open` has already asked for the status. One request more shows that
  // the write has begun and is now held.
  const asked = (await practiceSite.requests(status)).length
  const writing = write(work)
  await expect.poll(() => practiceSite.requests(status)).toHaveLength(asked + 1)
  // The account changes in the middle of the write, which is not awaited yet. From here on,
  // anything that asked for the current site would get the teacher's.
  await signIn(app.qx, 'teacher')
  // Has to come before the next fault, since clearing would remove that as well.
  await practiceSite.clearFaults()
  await practiceSite.fault({ on: saveFunction, status: 502, times: 1 })
  expect(await writing).toBe(false)
  // The failed save must have been stored under the student's account. A sync of the signed-in
  // teacher's work alone would not send it.
  await sync().syncAll(undefined, { ignoreInterval: true })
  expect(await attemptOnSite(maps)).toMatchObject({ files: ['a.txt', 'b.txt'] })
})

test("a gateway's answer in place of the submission does not forbid to edit it", async () => {
  const { assign, courseId } = await open()
  // A success status with a body that is no submission status. Reading for the edit form has to
  // cope with it rather than take it for the site's word.
  await practiceSite.fault({ on: status, status: 200, body: { request_id: 'a1' }, times: 1 })
  expect(await readForEditing(app.qx, assign, courseId)).toMatchObject({ assign })
})

/** The connection drops as soon as the site has accepted a write. */
function dropAfter(
  method: 'saveSubmissionOnline' | 'submitForGradingOnline',
  beforeAnswer?: () => Promise<void>,
) {
  const { $qxaModAssign: assigns } = app.qx
  // Taken before the spy is set, or the replacement would call itself.
  const original = assigns[method]
  // Replaces the next call alone. Later calls reach the real method again.
  vi.spyOn(assigns, method).mockImplementationOnce(async (...args: unknown[]) => {
    // The method was read off its object, so `assigns` has to be given as `this`.
    await Reflect.apply(original, assigns, args)
    await beforeAnswer?.()
    // Set after the write, so that it hits the read by which the sender would learn the new time.
    // Set any earlier, it would hit the look at the site that comes before a save, and nothing
    // would be sent.
    await practiceSite.fault({ on: status, status: 502, times: 1 })
  })
}

test.each(['screen', 'background'])(
  'an edit after a save on the %s whose status was never read starts from that save',
  async (where) => {
    const work = await open()
    dropAfter('saveSubmissionOnline')
    if (where === 'background') app.goOffline()
    await write(work, '<p>Borders :-)</p>', ['first.txt'])
    app.goOnline()
    // The run fails although the save has arrived, since the status could not be read afterwards.
    // The record has to stay for that reason.
    if (where === 'background') await expect(sync().sync(item)).rejects.toBeDefined()
    app.goOffline()
    // Read offline, so the status is the one from before the save. The files can come only from
    // what the device has kept of its own save; without that the user would start from the older
    // version.
    const stale = await open()
    const { $qxaModAssignSubmissionFileHandler: files } = app.qx
    expect(await files.listFiles(stale.assign, stale.submission, { type: 'file' })).toMatchObject([
      { filename: 'first.txt' },
    ])
    await write(stale, '<p>Better :-)</p>')
    await sync().submitForGrading(stale, true)
    app.goOnline()
    await expectSubmitted('<p>Better :-)</p>')
  },
)

test('an edit after a save during which the application ended is no conflict', async () => {
  const database = await app.qx.$qxSitesManager.getSiteDb(app.qx.$qxSite.getId() ?? '')
  const work = await open()
  const logged: object[] = []
  dropAfter('saveSubmissionOnline', async () => {
    // Read at the moment when the site has accepted the save and the sender does not know yet.
    // This entry is all that a restart would find.
    logged.push(...(await database.getAll<object>(qxCoreUnfinishedSavesStore)))
  })
  await write(work)
  // As if the application had ended during the save: only what that had logged before its call is left.
  expect(logged).toHaveLength(1)
  // Puts the entry back, so that the edit below has to take its version from there. Otherwise the
  // version on the site would count as somebody else's.
  await database.insert(qxCoreUnfinishedSavesStore, logged[0])
  app.goOffline()
  await write(work, '<p>Better :-)</p>')
  await sync().submitForGrading(work, true)
  app.goOnline()
  await expectSubmitted('<p>Better :-)</p>')
})

test('an edit after a copy whose status was never read is no conflict', async () => {
  const assign = await app.qx.$qxaModAssign.getAssignment(2, report)
  const work = await readSubmission(app.qx, { assign, courseId: 2 })
  dropAfter('saveSubmissionOnline')
  await sync().copyPreviousAttempt(work, work.previous?.plugins ?? [])
  app.goOffline()
  // Starts from the `work` of before the copy. What the copy has put on the site is newer than
  // that, and must still be recognised as sent from here.
  await write(work, '<p>Osmosis</p>')
  app.goOnline()
  expect(await sync().sync({ instance: assign.id, courseid: 2 })).toMatchObject({ warnings: [] })
  expect(await attemptOnSite(report)).toMatchObject({ attemptnumber: 1, text: '<p>Osmosis</p>' })
})

test('a copy of the previous attempt replaces nothing that another device has written since', async () => {
  const work = await open(report, 2)
  const { id = 0, timemodified = 0 } = await attemptOnSite(report)
  // One later than the time that `work` has seen. With an equal time, a version counts as
  // unchanged.
  const written = { status: 'draft', text: '<p>Osmosis</p>', timemodified: timemodified + 1 }
  await changeAssign(report, { submissions: { [id]: written } })
  const previous = [{ type: 'onlinetext', editorfields: [{ text: 'Old' }] }]
  // The rejection is marked like a refusal by the site, so this is a final answer and no work that
  // could be sent later.
  await expect(sync().copyPreviousAttempt(work, previous)).rejects.toMatchObject({ wserror: true })
  expect(await attemptOnSite(report)).toMatchObject(written)
})

test('a copy of the previous attempt replaces no work that waits from another window', async () => {
  const work = await open(report, 2)
  app.goOffline()
  await write(work, '<p>Osmosis</p>')
  // The record stays, since nothing syncs before the copy is tried.
  app.goOnline()
  const { submissions } = app.qx.$qxaModAssignOffline
  const waiting = await submissions.list()
  dropAfter('saveSubmissionOnline')
  const previous = [{ type: 'onlinetext', editorfields: [{ text: 'Old' }] }]
  await expect(sync().copyPreviousAttempt(work, previous)).rejects.toMatch('another window')
  // The record is compared as a whole, so the refused copy must not have altered its notes of
  // progress either.
  expect(await submissions.list()).toEqual(waiting)
})

async function submitAndDrop(submissiondrafts = 1) {
  await write(await open())
  // Changed after the write, so that both callers start from the same saved work. The cached
  // assignment has to be invalidated next, or the application would go on with the old setting.
  await practiceSite.change({ assignments: { 3: { settings: { submissiondrafts } } } })
  await app.qx.$qxaModAssign.invalidateAssignmentData(item.courseid)
  const work = await open()
  // Armed last, right before the step whose status read is to fail. The helper then leaves the
  // application offline, and its callers have to go online again.
  dropAfter('submitForGradingOnline')
  await sync().submitForGrading(work, true)
  app.goOffline()
}

test('a submission whose status was never read shows as submitted, and takes no more edits', async () => {
  await submitAndDrop()
  // There is no connection, so the step can be known only from the device's own notes. Offering it
  // again would let the user edit work that is already handed in.
  expect(await open()).toMatchObject({
    canEdit: false,
    canSubmit: false,
    statusBadge: statusBadge('submitted'),
  })
  app.goOnline()
  await expectSubmitted()
  // The sync in `expectSubmitted` has found the step done on the site, and has not repeated it.
  expect(await practiceSite.requests(submitFunction)).toHaveLength(1)
})

test('without drafts, an edit after a submit whose status was never read is no conflict', async () => {
  await submitAndDrop(0)
  await write(await open(), '<p>Better :-)</p>')
  app.goOnline()
  await expectSubmitted('<p>Better :-)</p>')
})

test('an edit of waiting work that another window has sent meanwhile is no conflict', async () => {
  const { assign, courseId } = await writeAndWait()
  // The form is opened on the waiting record, which the sync below sends and deletes while the
  // form stays open.
  const edited = await readForEditing(app.qx, assign, courseId)
  await sync().sync(item)
  // Differs from the base of the form in its time, yet replaces only a version that came from this
  // very device.
  expect(await save(edited, [], '<p>Better :-)</p>')).toBe(true)
  expect(await attemptOnSite(maps)).toMatchObject({ text: '<p>Better :-)</p>' })
})

test('an edit of waiting work whose files another window has sent meanwhile loses none of them', async () => {
  const { assign, courseId } = await writeAndWait()
  const edited = await readForEditing(app.qx, assign, courseId)
  // These are the copies that belong to the waiting record. Once that is sent they are no longer
  // there to be uploaded, so the save has to be refused, or the submission would lose them.
  const files = await filesOf(edited)
  await sync().sync(item)
  await expect(save(edited, files, '<p>Better :-)</p>')).rejects.toContain('has been sent')
  expect(await listWaiting(app.qx)).toEqual([])
  expect(await attemptOnSite(maps)).toMatchObject({ files: ['a.txt', 'b.txt'] })
})

/** A grader lets the student make another attempt. */
async function reopen() {
  const { submissions } = await assignOnSite(maps)
  // Attempts are appended, so the last one of this user is the current one.
  const graded = submissions.findLast(({ userid }) => userid === maya)!
  const { id, attemptnumber, timemodified } = graded
  const opened = { id: id + 1000, attemptnumber: attemptnumber + 1, timemodified: timemodified + 1 }
  // The former attempt stays in the list beside the new one. Files belong to a submission by its
  // id, so the new attempt starts without any.
  const reopened = { ...graded, ...opened, status: 'reopened', text: '' }
  await changeAssign(maps, { submissions: [...submissions, reopened] })
  return reopened
}

test.each(['with content', 'without any'])(
  'work on an attempt that was graded meanwhile, %s, goes into the new one that its grader has opened',
  async (how) => {
    // Gives the graded attempt content of its own. `writeAndWait` then reads it afresh, so the
    // waiting work is based on exactly what was graded.
    if (how === 'with content') await write(await open())
    await writeAndWait()
    const { id } = await reopen()
    expect(await sync().sync(item)).toMatchObject({ warnings: [] })
    expect(await attemptOnSite(maps)).toMatchObject({ id, files: ['a.txt', 'b.txt'] })
  },
)

test('work that was older than the graded version does not become the next attempt', async () => {
  await writeAndWait()
  // What is graded below is this version, which the waiting work never saw. That distinguishes it
  // from the test above, where the work may go into the new attempt.
  await saveElsewhere()
  const { id } = await reopen()
  await sync().syncAll()
  expect(await attemptOnSite(maps)).toMatchObject({ id, status: 'reopened', files: [] })
  expect(await sync().getSyncWarnings(item.instance)).toHaveLength(1)
})

test('an empty submission that the site has made meanwhile is no conflict', async () => {
  await writeAndWait()
  const { id = 0, timemodified = 0 } = await attemptOnSite(maps)
  // Only the time moves on, and the submission stays untouched. `#look` in `SubmissionSender`
  // counts it as blank if the user had seen no time before; a comparison of times alone would call
  // this a conflict.
  await changeAssign(maps, { submissions: { [id]: { timemodified: timemodified + 1 } } })
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect(await attemptOnSite(maps)).toMatchObject({ text: '<p>Borders :-)</p>' })
})

test('an accepted save is not repeated when only its status was missed', async () => {
  const work = await open()
  dropAfter('saveSubmissionOnline')
  await write(work)
  await sync().submitForGrading(work, true)
  await expectSubmitted()
  expect(await practiceSite.requests(saveFunction)).toHaveLength(1)
})

test('a file that replaces a waiting one of the same name keeps that name', async () => {
  const work = await open()
  app.goOffline()
  await write(work)
  // The record already holds files with these names. If the new ones were renamed to avoid a
  // clash, `expectSubmitted` would find other names on the site.
  await write(work)
  await sync().submitForGrading(work, true)
  app.goOnline()
  await expectSubmitted()
})

/** Saves a submission from another device, by default with the same words and file names as the waiting work. */
async function saveElsewhere(text = '<p>Borders :-)</p>', files?: Attachment[]) {
  // The default `a.txt` has other content under the same name, while the words are those of the
  // waiting work. Neither text nor names tell the two versions apart.
  files ??= [await pickedFile(app.qx, 'a.txt', 'Newer'), await pickedFile(app.qx, 'b.txt')]
  // Calls the web service directly and passes by `saveSubmission`, so this device does not note
  // the version as one that it has sent.
  await app.qx.$qxaModAssign.saveSubmissionOnline(item.instance, {
    onlinetext_editor: { text, format: 1, itemid: 0 },
    files_filemanager: await app.qx.$qxFileUploader.uploadOrReuploadFiles(files),
  })
}

test.each(['never tried', 'tried in vain', 'tried in vain by an earlier version'])(
  'a file that was saved elsewhere is not taken for the waiting one of its name, which was %s',
  async (how) => {
    await writeAndSubmitOffline()
    if (how.includes('vain')) {
      await practiceSite.fault({ on: saveFunction, status: 502, times: 1 })
      await expect(sync().sync(item)).rejects.toBeDefined()
    }
    if (how.includes('version')) {
      const { submissions } = app.qx.$qxaModAssignOffline
      const [{ basedOn, ...record }] = await submissions.list()
      // The second entry has the words and file names but nothing about the content of the files.
      // It fits the version saved elsewhere just as well, and so must not be taken as proof that
      // this device sent that.
      const unconfirmed = [basedOn!, '["Borders :-)",["a.txt","b.txt"]]']
      await submissions.put({ ...record, unconfirmed, isSaved: false })
    }
    await saveElsewhere()
    await sync().syncAll()
    expect(await sync().getSyncWarnings(item.instance)).toEqual([
      expect.stringContaining('was modified in the site'),
    ])
    // The submit step was waiting, too. Carrying it out would hand in a file that the user of this
    // device has not seen.
    expect(await attemptOnSite(maps)).not.toMatchObject({ status: 'submitted' })
  },
)

test('work that has arrived is not sent again, and nobody is told that it was deleted', async () => {
  await writeAndWait()
  await practiceSite.fault({ on: saveFunction, lose: true, times: 1 })
  await expect(sync().sync(item)).rejects.toBeDefined()
  // The deadline is long past, so a second save would be refused and would lead to a warning. That
  // there is none shows that the work was recognised on the site.
  await changeAssign(maps, { settings: { cutoffdate: 1 } })
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect(await practiceSite.requests(saveFunction)).toHaveLength(1)
  expect(await listWaiting(app.qx)).toEqual([])
})

test('work that has arrived, and was continued elsewhere, is not reported as deleted', async () => {
  await writeAndWait()
  await practiceSite.fault({ on: saveFunction, lose: true, times: 1 })
  await expect(sync().sync(item)).rejects.toBeDefined()
  const names = ['a.txt', 'b.txt', 'c.txt']
  const files = await Promise.all(names.map((name) => pickedFile(app.qx, name)))
  // The files are passed explicitly, since the default `a.txt` would differ in content. Here the
  // site has the whole waiting work, plus a paragraph and `c.txt`, so deleting the record loses
  // nothing.
  await saveElsewhere('<p>Borders :-)</p><p>Rivers</p>', files)
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect(await listWaiting(app.qx)).toEqual([])
  expect(await attemptOnSite(maps)).toMatchObject({ files: names })
})

test('work that has arrived, and was removed by its user elsewhere, is not sent again', async () => {
  const clear = async () => {
    const { id = 0, timemodified = 0 } = await attemptOnSite(maps)
    const { files } = await assignOnSite(maps)
    // Files are stored apart from the submission, by its id, so they have to be removed
    // separately.
    const left = files.filter(({ area }) => !area.endsWith(`/submission_files/${id}`))
    await practiceSite.change({ files: left })
    const cleared = { status: 'new', text: '', timemodified: timemodified + 1 }
    await changeAssign(maps, { submissions: { [id]: cleared } })
  }
  await write(await open())
  // The first round gives the emptied submission a time that the user has seen. Otherwise `#look`
  // would treat it as blank after the second removal and let the work be sent again.
  await clear()
  await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
  await writeAndWait()
  await practiceSite.fault({ on: saveFunction, lose: true, times: 1 })
  await expect(sync().sync(item)).rejects.toBeDefined()
  await clear()
  await sync().syncAll()
  // The work had been sent and the site shows an untouched submission now. That reads as a removal
  // by the user, so the record goes with a warning and is not handed in once more.
  expect(await sync().getSyncWarnings(item.instance)).toHaveLength(1)
  expect(await attemptOnSite(maps)).toMatchObject({ status: 'new', files: [] })
})

test.each([
  ['file', 1, '<p>Borders</p><p>Rivers</p>'],
  ['paragraph', 2, '<p>Borders</p>'],
])(
  'the user hears that a %s is still there, which they have removed in vain, if others have added something',
  async (_, left, text) => {
    const full = '<p>Borders</p><p>Rivers</p>'
    await write(await open(), full)
    await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
    const work = await open()
    await practiceSite.fault({ on: saveFunction, status: 502, times: 1 })
    // In the first case `b.txt` is left out and the text kept; in the second, both files stay and
    // the paragraph about rivers goes. The 502 means that neither removal reaches the site.
    expect(await save(work, (await filesOf(work)).slice(0, left), text)).toBe(false)
    const names = ['a.txt', 'b.txt', 'c.txt']
    const files = names.map((name) => pickedFile(app.qx, name))
    // The site has everything that the waiting work has, and more, which looks as if the work had
    // arrived and been continued. But what the user removed is still there, so deleting the record
    // silently would hide that the removal failed.
    await saveElsewhere(`${full}<p>Roads</p>`, await Promise.all(files))
    expect((await sync().sync(item)).warnings).toHaveLength(1)
  },
)

test('a file that was kept in a save whose answer is lost is told from a newer one of its name', async () => {
  await write(await open())
  await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
  const work = await open()
  const kept = await filesOf(work)
  await practiceSite.fault({ on: saveFunction, lose: true, times: 1 })
  // The site now has all three files, with `a.txt` and `b.txt` kept from before. The device does
  // not know, and notes the version as possibly arrived.
  expect(await save(work, [...kept, await pickedFile(app.qx, 'c.txt')])).toBe(false)
  app.goOffline()
  const edited = await open()
  // Leaves out the first file, `a.txt`, which is replaced by one of the same name on the next
  // line.
  const [, ...others] = await filesOf(edited)
  const older = await pickedFile(app.qx, 'a.txt', 'On the train')
  const shown = (await app.qx.$qxaModAssignOffline.submissions.list())[0]
  await save({ ...edited, shown }, [older, ...others])
  app.goOnline()
  const final = await pickedFile(app.qx, 'a.txt', 'Final version')
  const rest = [await pickedFile(app.qx, 'b.txt'), await pickedFile(app.qx, 'c.txt')]
  // The names are again those of the save whose answer was lost, and only the content of `a.txt`
  // differs. If kept files were noted by name alone, this would pass for the device's own save,
  // and `Final version` would be overwritten.
  await saveElsewhere('', [final, ...rest])
  expect((await sync().sync(item)).warnings).toHaveLength(1)
})

test('on a site that forbids downloads, a submission keeps its files when only its text is edited', async () => {
  await write(await open())
  await practiceSite.change({ settings: { canDownload: false } })
  await signIn(app.qx, 'student')
  const files = await filesOf(await open())
  // The files cannot be fetched in order to be uploaded again, so keeping them has to work from
  // the site's own listing, here at once and below from a waiting record.
  expect(await save(await open(), files, 'Sent at once')).toBe(true)
  const work = await open()
  app.goOffline()
  await save(work, await filesOf(work), 'Sent later')
  app.goOnline()
  expect((await sync().sync(item)).warnings).toEqual([])
  expect(await attemptOnSite(maps)).toMatchObject({ text: 'Sent later', files: ['a.txt', 'b.txt'] })
  expect(await listWaiting(app.qx)).toEqual([])
})

test('after a save, the copies of kept files count as current, and those of replaced ones are gone', async () => {
  await write(await open())
  await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
  const { $qxFilepool: pool, $qxSite: site } = app.qx
  const listOnSite = async () => (await filesOf(await open())) as OnlineAttachment[]
  const siteId = site.getId() ?? ''
  const listed = await listOnSite()
  // Gives both files a copy before the save, so that the differing states at the end come from the
  // save itself.
  for (const file of listed) await pool.downloadCurrent(siteId, file)
  await save(await open(), [listed[0], await pickedFile(app.qx, 'b.txt', 'Corrected')])
  await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
  // Asks with the address and time as listed after the save. The kept file must count as current
  // under those, or it would be downloaded once more for nothing.
  const states = (await listOnSite()).map(({ fileurl = '', timemodified }) =>
    pool.getFileStateByUrl(siteId, fileurl, timemodified),
  )
  expect(await Promise.all(states)).toEqual(['downloaded', 'notdownloaded'])
})

test.each(['', 'after a save'])(
  'what a teacher has reverted to a draft is not submitted again, although the answer was lost %s',
  async (how) => {
    if (!how) await write(await open())
    await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
    const work = await open()
    app.goOffline()
    if (how) await write(work)
    // After an offline write the work is opened again, so that the step is based on what waits.
    // Without one, the snapshot is still current.
    await sync().submitForGrading(how ? await open() : work, true)
    app.goOnline()
    await practiceSite.fault({ on: submitFunction, lose: true, times: 1 })
    await expect(sync().sync(item)).rejects.toBeDefined()
    const { id = 0, timemodified = 0, status } = await attemptOnSite(maps)
    expect(status).toBe('submitted')
    // A status of draft looks as if the step had not arrived. What gives it away is the time: the
    // sender notes the submission's time before it tries the step, and a different one at the next
    // try means that something has happened since.
    const reverted = { status: 'draft', timemodified: timemodified + 1 }
    await changeAssign(maps, { submissions: { [id]: reverted } })
    // The pattern ends with the sentence, so no text or file names may follow. The site has the
    // content, and a warning that listed it would call it lost.
    expect((await sync().sync(item)).warnings).toEqual([
      expect.stringMatching(/modified in the site\.$/),
    ])
    expect(await attemptOnSite(maps)).toMatchObject({ status: 'draft', files: ['a.txt', 'b.txt'] })
  },
)

test('a submit step that a slow site has finished meanwhile is not reported as refused', async () => {
  await write(await open())
  const work = await open()
  const { $qxaModAssign: assigns } = app.qx
  const submit = assigns.submitForGradingOnline.bind(assigns)
  // The first call submits, and the second is refused because that is already done. The caller
  // sees just the refusal and has to read the status to find that the step has succeeded.
  vi.spyOn(assigns, 'submitForGradingOnline').mockImplementationOnce(async (...args) => {
    await submit(...args)
    return submit(...args)
  })
  expect(await sync().submitForGrading(work, true)).toBe(true)
})

test('a version that changes only the markup is not sent again either', async () => {
  await writeAndWait()
  const failInVain = () => expect(sync().sync(item)).rejects.toBeDefined()
  await practiceSite.fault({ on: saveFunction, lose: true, times: 2 })
  await failInVain()
  app.goOffline()
  // The words are the same and only the markup differs from what the site has by now. A comparison
  // by words alone would take this version for arrived, and the bold print would be lost.
  await write(await open(), '<p><b>Borders</b> :-)</p>')
  app.goOnline()
  await failInVain()
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  // One save for each version. The third run finds the bold one by its exact markup and sends
  // nothing.
  expect(await practiceSite.requests(saveFunction)).toHaveLength(2)
  expect(await attemptOnSite(maps)).toMatchObject({ text: '<p><b>Borders</b> :-)</p>' })
})

test('a change on the site is reported, also after a save that never arrived', async () => {
  const work = await open()
  await practiceSite.fault({ on: saveFunction, status: 502, times: 1 })
  await write(work)
  const elsewhere = { text: 'From the library', format: 1, itemid: 0 }
  // Saved past the sender, so the device has noted just its own version, which the 502 kept from
  // arriving. Having tried to save must not make it take any change for its own.
  await app.qx.$qxaModAssign.saveSubmissionOnline(item.instance, { onlinetext_editor: elsewhere })
  await sync().syncAll()
  // The record is deleted, so the warning itself has to carry the words and say where the files
  // are.
  expect(await sync().getSyncWarnings(item.instance)).toEqual([
    "Offline data of Assignment 'Compare two maps' has been deleted. The user submission was modified in the site. “Borders :-)” " +
      '<br>Your files are still on this device, in the settings under "Shared files": a.txt, b.txt.',
  ])
  expect(await attemptOnSite(maps)).toMatchObject({ text: elsewhere.text, files: [] })
  expect(await listWaiting(app.qx)).toEqual([])
})

test.each([
  ['a file is missing', 'This file is no longer on the device: a.txt.'],
  ['no plug-in takes a part', undefined],
])('work keeps waiting when %s', async (reason, failure) => {
  await writeAndSubmitOffline()
  const { submissions } = app.qx.$qxaModAssignOffline
  const [record] = await submissions.list()
  if (reason === 'a file is missing') {
    await app.qx.$qxFS.removeFile(`${submissions.folder(record)}/submission_file/a.txt`)
  } else await submissions.put({ ...record, plugindata: { ...record.plugindata, sketch: 'lines' } })
  // In the second case the rejection carries no reason at all, and `toBe(undefined)` checks
  // precisely that.
  await expect(sync().sync(item)).rejects.toBe(failure)
  // The work waits as a whole: neither the text nor the remaining file is sent ahead.
  expect(await practiceSite.requests(saveFunction)).toEqual([])
  expect(await listWaiting(app.qx)).toEqual([item])
})

test("an add-on's part that is sent under another name arrives, and only once if no answer comes", async () => {
  await writeAndWait()
  const { $qxaModAssign: assigns, $qxaModAssignOffline: offline } = app.qx
  const [record] = await offline.submissions.list()
  await offline.submissions.put({
    ...record,
    plugindata: { ...record.plugindata, sketch: 'lines' },
  })
  const { settings } = await assignOnSite(maps)
  const subtype = 'assignsubmission' as const
  const sketches = { plugin: 'sketch', subtype, name: 'enabled', value: '1' }
  await changeAssign(maps, { settings: { configs: [...settings.configs, sketches] } })
  app.qx.$qxaModAssignSubmissionDelegate.registerHandler('qxaSketch', 'sketch', {
    isEnabled: () => true,
    // The part waits as `sketch` and is sent as `sketch_editor`, so a version noted in one form
    // would not match the other. `toVersion` gets the waiting form for this reason.
    prepareSyncData: (_assign, _submission, _plugin, { plugindata }, data) =>
      (data.sketch_editor = plugindata.sketch),
  })
  // The practice site has no such plug-in.
  const send = assigns.saveSubmissionOnline.bind(assigns)
  const saving = vi.spyOn(assigns, 'saveSubmissionOnline')
  // The spy records the call with the add-on's part, which is then left out of what goes to the
  // site.
  saving.mockImplementation((id, { sketch_editor: _sketch, ...data }, siteId) =>
    send(id, data, siteId),
  )
  await practiceSite.fault({ on: saveFunction, lose: true, times: 1 })
  await expect(sync().sync(item)).rejects.toBeDefined()
  // The site's answer cannot show the sketch. That this very version was noted as sent, together
  // with the text and files that can be seen, is enough to call it arrived.
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect(saving.mock.calls).toEqual([
    [item.instance, expect.objectContaining({ sketch_editor: 'lines' }), expect.anything()],
  ])
  expect(await listWaiting(app.qx)).toEqual([])
})

test.each([
  ['file', { text: '<p>Borders :-)</p>', files: [] }, 'a.txt, b.txt'],
  ['onlinetext', { text: '', files: ['a.txt', 'b.txt'] }, '“Borders :-)”'],
])('work is sent without the part whose plug-in was switched off: %s', async (type, sent, left) => {
  await writeAndSubmitOffline()
  // Switched off after the work was stored, so the record has a part that the site no longer
  // takes. The other part must go through with its submit step.
  await switchOff(type)
  await sync().syncAll()
  expect(await attemptOnSite(maps)).toMatchObject({ status: 'submitted', ...sent })
  // The warning has to contain what was left out: the names of the files, or the words.
  expect(await sync().getSyncWarnings(item.instance)).toEqual([expect.stringContaining(left)])
  expect(await listWaiting(app.qx)).toEqual([])
})

test('no empty attempt is handed in for work whose only part was switched off', async () => {
  // Without files, the text is the only content. Once that is split off, the file part that may
  // remain is empty, and sending it would hand in nothing under the user's name.
  await writeAndSubmitOffline([])
  await switchOff('onlinetext')
  await sync().syncAll()
  expect(await practiceSite.requests(saveFunction)).toEqual([])
  expect(await sync().getSyncWarnings(item.instance)).toEqual([
    expect.stringContaining('“Borders :-)”'),
  ])
  expect(await listWaiting(app.qx)).toEqual([])
})

test('work is sent while nobody is signed in', async () => {
  await writeAndSubmitOffline()
  // No site is current from here on, so the run has to take the account from where the work is
  // stored.
  await app.qx.$qxSitesManager.logout()
  await sync().syncAll()
  expect(await attemptOnSite(maps)).toMatchObject({
    status: 'submitted',
    files: ['a.txt', 'b.txt'],
  })
})

test.each([false, true])(
  'a kept file is uploaded in its current version, also when the site hides its time: %s',
  async (hidesFileTimes) => {
    await changeAssign(maps, { hidesFileTimes })
    const fileOnSite = async () => {
      const { files } = await assignOnSite(maps)
      return files.find(({ area, name }) => area.includes('submission_files') && name === 'a.txt')!
    }
    async function saveKeepingFiles() {
      await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
      const work = await open()
      await save(work, await filesOf(work))
    }
    await write(await open())
    // Saves once with the file kept, so that the device has dealt with the older version before
    // the site gets a newer one.
    await saveKeepingFiles()
    const replaced = await fileOnSite()
    // Both content and time change while the name stays. If times are hidden, the device cannot
    // tell from the listing that an older copy is outdated.
    const newer = { source: { base64: btoa('new') }, timemodified: replaced.timemodified + 60 }
    const { files } = await assignOnSite(maps)
    await practiceSite.change({
      files: files.map((file) =>
        file.area === replaced.area && file.name === 'a.txt' ? { ...file, ...newer } : file,
      ),
    })
    await saveKeepingFiles()
    // A copy from the first round, uploaded again, would have put the old content back.
    expect((await fileOnSite()).source).toEqual(newer.source)
  },
)

test('work waits, and its user is told, while the site does not show what it would replace', async () => {
  const work = await open()
  const refuse = { errorcode: 'nopermissions', message: 'Not now.' }
  // Has no `times`, so it holds for further reads until `clearFaults`. The save itself would be
  // accepted, but it could replace something that nobody has seen, so it is not tried.
  await practiceSite.fault({ on: 'mod_assign_get_submission_status', refuse })
  expect(await write(work)).toBe(false)
  await expect(sync().sync(item)).rejects.toThrow('Not now.')
  expect(await sync().getSyncWarnings(item.instance)).toEqual([
    expect.stringContaining('still waiting to be sent'),
  ])
  expect(await practiceSite.requests(saveFunction)).toEqual([])
  await practiceSite.clearFaults()
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await attemptOnSite(maps)).files).toEqual(['a.txt', 'b.txt'])
})

test('in a team, an edit on top of waiting work does not overwrite what a teammate saved', async () => {
  const first = await open(survey, 2)
  app.goOffline()
  await save(first, [...(await filesOf(first)), await pickedFile(app.qx, 'b.txt')])
  app.goOnline()
  await saveAsTeammate(survey, 'Pond.csv', 'bo.txt')
  await app.qx.$qxaModAssign.invalidateAllSubmissionData(first.assign.id)
  const second = await open(survey, 2)
  // This form was read after the teammate's save, so by its time alone it would be up to date. Its
  // content rests on the waiting record, which did not have `bo.txt`, and so the base of that
  // first edit has to decide.
  await save(second, [...(await filesOf(second)), await pickedFile(app.qx, 'c.txt')])
  const { warnings } = await sync().sync(itemOf(second))
  expect(warnings).toEqual([expect.stringContaining('was modified in the site')])
  expect((await attemptOnSite(survey, 0, 1)).files).toEqual(['Pond.csv', 'bo.txt'])
})

test('in a team, what a teammate has saved meanwhile is replaced only by a second save', async () => {
  const work = await open(survey, 2)
  const add = async (name: string) =>
    save(work, [...(await filesOf(work)), await pickedFile(app.qx, name)])
  await saveAsTeammate(survey, 'Pond.csv', 'bo.txt')
  await expect(add('c.txt')).rejects.toThrow('was modified in the site')
  expect((await attemptOnSite(survey, 0, 1)).files).toEqual(['Pond.csv', 'bo.txt'])
  // The same call with the same outdated `work`. The refusal has told the user of the newer
  // version, so saving again counts as their decision to replace it.
  expect(await add('c.txt')).toBe(true)
  expect((await attemptOnSite(survey, 0, 1)).files).toEqual(['Pond.csv', 'c.txt'])
})

test.each([true, false])(
  'in a team, what a teammate saves during an upload stays (online: %s)',
  async (isOnline) => {
    const work = await open(survey, 2)
    const add = async () =>
      save(work, [...(await filesOf(work)), await pickedFile(app.qx, 'c.txt')])
    if (!isOnline) {
      app.goOffline()
      await add()
      app.goOnline()
    }
    ignoreSilence()
    await practiceSite.fault({ on: 'upload.php', hold: true })
    // Not awaited, since the upload is held. On the screen the conflict is a rejection, turned
    // into text at once; in a sync it is the first warning.
    const told = isOnline
      ? add().catch(String)
      : sync()
          .sync(itemOf(work))
          .then(({ warnings }) => warnings[0])
    // Waits until the upload has begun, so that the teammate's save falls between the first look
    // at the site and the save. Only a second look after the upload can notice it.
    await expect.poll(() => practiceSite.requests('upload.php')).not.toEqual([])
    await saveAsTeammate(survey, 'Pond.csv', 'bo.txt')
    await practiceSite.clearFaults()
    expect(await told).toContain('was modified in the site')
    expect((await attemptOnSite(survey, 0, 1)).files).toEqual(['Pond.csv', 'bo.txt'])
  },
)

test('what another device saves during an upload stays', async () => {
  const work = await open()
  ignoreSilence()
  await practiceSite.fault({ on: 'upload.php', hold: true })
  // The handler is attached right away, so that the rejection is not left unhandled while the test
  // waits for the upload.
  const told = write(work).catch(String)
  await expect.poll(() => practiceSite.requests('upload.php')).not.toEqual([])
  const elsewhere = { text: 'From the library', format: 1, itemid: 0 }
  await app.qx.$qxaModAssign.saveSubmissionOnline(item.instance, { onlinetext_editor: elsewhere })
  await practiceSite.clearFaults()
  expect(await told).toContain('was modified in the site')
  expect(await attemptOnSite(maps)).toMatchObject({ text: elsewhere.text, files: [] })
})

test('in a team, only what the user has seen is submitted', async () => {
  const work = await open(survey, 2)
  await saveAsTeammate(survey, 'Pond.csv')
  await expect(sync().submitForGrading(work, true)).rejects.toThrow('was modified in the site')
  expect(await attemptOnSite(survey, 0, 1)).toMatchObject({ status: 'draft' })
  // Read afresh, the work includes the teammate's version, so its user has now seen what is handed
  // in.
  expect(await sync().submitForGrading(await open(survey, 2), true)).toBe(true)
  expect(await attemptOnSite(survey, 0, 1)).toMatchObject({ status: 'submitted' })
})

test.each(['', 'offline', 'offline, between a save and its submit step'])(
  "in a team in which everybody must submit, a teammate's submission is no conflict %s",
  async (where) => {
    await changeAssign(survey, { submittedBy: {} })
    const work = await open(survey, 2)
    if (where) app.goOffline()
    if (where.includes('save')) await save(work, [await pickedFile(app.qx, 'b.txt')])
    if (where) await sync().submitForGrading(work, true)
    if (where.includes('save')) {
      app.goOnline()
      // The save arrives and the step fails, so the record has noted the time at which it was
      // tried. The teammate's step below changes that time, which elsewhere would mean that a
      // teacher has reverted the submission.
      await practiceSite.fault({ on: submitFunction, status: 502, times: 1 })
      await expect(sync().sync(itemOf(work))).rejects.toBeDefined()
    }
    const { id = 0, timemodified = 0 } = await attemptOnSite(survey, 0, 1)
    const submissions = { [id]: { timemodified: timemodified + 1 } }
    await changeAssign(survey, { submittedBy: { [id]: [oliver] }, submissions })
    app.goOnline()
    const sending = where ? sync().sync(itemOf(work)) : sync().submitForGrading(work, true)
    expect(await sending).toEqual(where ? expect.objectContaining({ warnings: [] }) : true)
    // Both members are listed, so the second step was added to the teammate's and did not replace
    // it.
    expect((await assignOnSite(survey)).submittedBy?.[id]).toEqual([oliver, maya])
  },
)

test('work that a running synchronisation sends is submitted after it', async () => {
  const work = await writeAndWait()
  await practiceSite.fault({ on: saveFunction, hold: true })
  const running = sync().sync(item)
  // The step could overtake a run that first has to find out whether the site answers again.
  await expect.poll(() => practiceSite.requests(saveFunction)).toHaveLength(1)
  // Called while the save is held, so the step has to queue behind it. Sent at once, it would
  // reach a site that does not have the work yet.
  const submitting = sync().submitForGrading(work, true)
  await practiceSite.clearFaults()
  expect(await submitting).toBe(true)
  await running
  await expectSubmitted()
})

test('work that waits for its turn to be submitted stays with its account', async () => {
  await write(await open())
  const work = await open()
  await practiceSite.fault({ on: submitFunction, status: 502, times: 1 })
  const { promise, resolve } = Promise.withResolvers<void>()
  // Occupies the queue of this assignment until `resolve` is called, so that the submit step below
  // is still waiting for its turn when the account changes.
  const earlier = sync().inTurn(item.instance, undefined, () => promise)
  const submitting = sync().submitForGrading(work, true)
  await signIn(app.qx, 'teacher')
  resolve()
  await Promise.all([earlier, submitting])
  // The list is that of the teacher by now. The step fails with the 502 and has to be stored, but
  // with the student's account.
  expect(await listWaiting(app.qx)).toEqual([])
  await sync().syncAll(undefined, { ignoreInterval: true })
  expect(await attemptOnSite(maps)).toMatchObject({ status: 'submitted' })
})

test('submitted work with a file that the site refuses can be edited, and is then submitted', async () => {
  await writeAndSubmitOffline()
  const refuse = { errorcode: 'maxbytes', message: 'Too big' }
  await practiceSite.fault({ on: 'upload.php', refuse, times: 1 })
  await expect(sync().sync(item)).rejects.toThrow('Too big')
  const work = await open()
  // The refusal makes the waiting work editable again, so that the user can replace the file. The
  // submit step is already part of the record and is not offered a second time.
  expect(work).toMatchObject({ canEdit: true, canSubmit: false })
  await write(work, '<p>Better :-)</p>')
  // No further call to submit: the new edit has to keep the step that the record had.
  await expectSubmitted('<p>Better :-)</p>')
})

test.each([
  ['offline', 0],
  ['on the screen', 0],
  ['on the screen of a student who is marked blind', 1],
])(
  'a team in which everybody must submit: the step is sent once, though its reply is lost %s',
  async (where, blindmarking) => {
    await changeAssign(survey, { submittedBy: {}, settings: { blindmarking } })
    const work = await open(survey, 2)
    if (where === 'offline') app.goOffline()
    else await practiceSite.fault({ on: submitFunction, lose: true, times: 1 })
    expect(await sync().submitForGrading(work, true)).toBe(false)
    // Offline the step was merely stored, so the reply can be lost only in the first sync, and the
    // fault is set here.
    if (where === 'offline') {
      app.goOnline()
      await practiceSite.fault({ on: submitFunction, lose: true, times: 1 })
      await expect(sync().sync(itemOf(work))).rejects.toEqual(expect.any(String))
    }
    expect(await sync().sync(itemOf(work))).toMatchObject({ warnings: [] })
    expect(await practiceSite.requests(submitFunction)).toHaveLength(1)
    // The submission stays a draft until the others have submitted, too. Its status thus cannot
    // show that this user's step has arrived; that has to be read from the members who are still
    // due, or the step would be sent twice.
    expect(await attemptOnSite(survey, 0, 1)).toMatchObject({ status: 'draft' })
    expect(await listWaiting(app.qx)).toEqual([])
  },
)
