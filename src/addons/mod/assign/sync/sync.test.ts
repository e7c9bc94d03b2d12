import { expect, test, vi } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { pickedFile } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { timestamp } from '@/core/util/times'
import { qxaModAssignComponent } from '../constants'
import { statusBadge } from '../labels'
import { getSubmissionPluginAttachments } from '../plugins/plugins'
import { readSubmission } from '../screens/read-submission'
import type { OwnWork } from './sync'
import { assignOnSite, attemptOnSite, drawing, listWaiting, maps, oliver, report } from '../testing'

const app = setUpActivityTests()

const [save, submit] = ['mod_assign_save_submission', 'mod_assign_submit_for_grading']
const item = { instance: 3, courseid: 3 }
const sync = () => app.qx.$qxaModAssignSync

async function open(): Promise<OwnWork> {
  const assign = await app.qx.$qxaModAssign.getAssignment(item.courseid, maps)
  return readSubmission(app.qx, { assign, courseId: item.courseid })
}

/** Does what the edit screen does, down to deleting the picked files. */
async function write(work: OwnWork, text = '<p>Borders</p>', names = ['a.txt', 'b.txt']) {
  const files = await Promise.all(names.map((name) => pickedFile(app.qx, name)))
  app.qx.$qxFileSession.setFiles(qxaModAssignComponent, item.instance, files)
  const isSent = await sync().saveSubmission(work, {
    files_filemanager: item.instance,
    onlinetext_editor_text: text,
  })
  app.qx.$qxFileUploaderHelper.clearTmpFiles(files)
  return isSent
}

async function writeAndSubmitOffline() {
  const work = await open()
  app.goOffline()
  await write(work)
  await sync().submitForGrading(work, true)
  app.goOnline()
  return work
}

async function expectSubmitted(text = '<p>Borders</p>') {
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect(await attemptOnSite(maps)).toMatchObject({
    status: 'submitted',
    text,
    files: ['a.txt', 'b.txt'],
  })
  expect(await listWaiting(app.qx)).toEqual([])
}

const breaks = [
  { on: 'upload.php', cut: true },
  { on: save, status: 502 },
  { on: save, lose: true },
  { on: submit, status: 502 },
  { on: submit, lose: true },
]

test.each(breaks)('work that breaks on the screen at %j ends up submitted', async (fault) => {
  let work = await open()
  await practiceSite.fault({ ...fault, times: 1 })
  const isSaved = await write(work)
  expect(isSaved).toBe(fault.on === submit)
  await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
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
    await app.restart()
    await expectSubmitted()
  },
)

test('an edit after a lost answer is no conflict with the own earlier save', async () => {
  const work = await open()
  await practiceSite.fault({ on: save, lose: true, times: 1 })
  await write(work, '<p>Borders</p>', ['first.txt'])
  await write(work, '<p>Better</p>')
  await sync().submitForGrading(work, true)
  await expectSubmitted('<p>Better</p>')
})

const status = 'mod_assign_get_submission_status'

/** The connection drops as soon as the site has accepted a write. */
function dropAfter(method: 'saveSubmissionOnline' | 'submitForGradingOnline') {
  const { $qxaModAssign: assigns } = app.qx
  const original = assigns[method]
  vi.spyOn(assigns, method).mockImplementationOnce(async (...args: unknown[]) => {
    await Reflect.apply(original, assigns, args)
    await practiceSite.fault({ on: status, status: 502, times: 1 })
  })
}

test.each(['screen', 'background'])(
  'an edit after a save on the %s whose status was never read starts from that save',
  async (where) => {
    const work = await open()
    dropAfter('saveSubmissionOnline')
    if (where === 'background') app.goOffline()
    await write(work, '<p>Borders</p>', ['first.txt'])
    app.goOnline()
    if (where === 'background') await expect(sync().sync(item)).rejects.toBeDefined()
    app.goOffline()
    const stale = await open()
    const { $qxaModAssignSubmissionFileHandler: files } = app.qx
    expect(await files.listFiles(stale.assign, stale.submission, { type: 'file' })).toMatchObject([
      { filename: 'first.txt' },
    ])
    await write(stale, '<p>Better</p>')
    await sync().submitForGrading(stale, true)
    app.goOnline()
    await expectSubmitted('<p>Better</p>')
  },
)

test('an edit after a copy whose status was never read is no conflict', async () => {
  const assign = await app.qx.$qxaModAssign.getAssignment(2, report)
  const work = await readSubmission(app.qx, { assign, courseId: 2 })
  dropAfter('saveSubmissionOnline')
  await sync().copyPreviousAttempt(work, work.previous?.plugins ?? [])
  app.goOffline()
  await write(work, '<p>Osmosis</p>')
  app.goOnline()
  expect(await sync().sync({ instance: assign.id, courseid: 2 })).toMatchObject({ warnings: [] })
  expect(await attemptOnSite(report)).toMatchObject({ attemptnumber: 1, text: '<p>Osmosis</p>' })
})

async function submitAndDrop(submissiondrafts = 1) {
  await write(await open())
  await practiceSite.change({ assignments: { 3: { settings: { submissiondrafts } } } })
  await app.qx.$qxaModAssign.invalidateAssignmentData(item.courseid)
  const work = await open()
  dropAfter('submitForGradingOnline')
  await sync().submitForGrading(work, true)
  app.goOffline()
}

test('a submission whose status was never read shows as submitted, and takes no more edits', async () => {
  await submitAndDrop()
  expect(await open()).toMatchObject({
    canEdit: false,
    canSubmit: false,
    statusBadge: statusBadge('submitted'),
  })
  app.goOnline()
  await expectSubmitted()
  expect(await practiceSite.requests(submit)).toHaveLength(1)
})

test('without drafts, an edit after a submit whose status was never read is no conflict', async () => {
  await submitAndDrop(0)
  await write(await open(), '<p>Better</p>')
  app.goOnline()
  await expectSubmitted('<p>Better</p>')
})

test('an accepted save is not repeated when only its status was missed', async () => {
  const work = await open()
  dropAfter('saveSubmissionOnline')
  await write(work)
  await sync().submitForGrading(work, true)
  await expectSubmitted()
  expect(await practiceSite.requests(save)).toHaveLength(1)
})

test('a file that replaces a waiting one of the same name keeps that name', async () => {
  const work = await open()
  app.goOffline()
  await write(work)
  await write(work)
  await sync().submitForGrading(work, true)
  app.goOnline()
  await expectSubmitted()
})

test('a change on the site is reported, also after a save that never arrived', async () => {
  const work = await open()
  await practiceSite.fault({ on: save, status: 502, times: 1 })
  await write(work)
  const elsewhere = { text: 'From the library', format: 1, itemid: 0 }
  await app.qx.$qxaModAssign.saveSubmissionOnline(item.instance, { onlinetext_editor: elsewhere })
  await sync().syncAll()
  expect(await sync().takeSyncWarnings(item.instance)).toEqual([
    "Offline data of Assignment 'Compare two maps' has been deleted. The user submission was modified in the site.",
  ])
  expect(await attemptOnSite(maps)).toMatchObject({ text: elsewhere.text, files: [] })
  expect(await listWaiting(app.qx)).toEqual([])
})

test.each(['a file is missing', 'no plug-in takes a part'])(
  'work keeps waiting when %s',
  async (reason) => {
    await writeAndSubmitOffline()
    const { submissions } = app.qx.$qxaModAssignOffline
    const [record] = await submissions.list()
    if (reason === 'a file is missing') {
      await app.qx.$qxFS.removeFile(`${submissions.folder(record)}/submission_file/a.txt`)
    } else
      await submissions.put({ ...record, plugindata: { ...record.plugindata, sketch: 'lines' } })
    await expect(sync().sync(item)).rejects.toBeUndefined()
    expect(await practiceSite.requests(save)).toEqual([])
    expect(await listWaiting(app.qx)).toEqual([item])
  },
)

test('work is sent while nobody is signed in', async () => {
  await writeAndSubmitOffline()
  await app.qx.$qxSitesManager.logout()
  await sync().syncAll()
  expect(await attemptOnSite(maps)).toMatchObject({
    status: 'submitted',
    files: ['a.txt', 'b.txt'],
  })
})

const grade = {
  assignmentid: 1,
  courseid: 2,
  userid: oliver,
  grade: 70,
  attemptnumber: 0,
  addattempt: false,
  workflowstate: '',
  applytoall: false,
  outcomes: {},
  plugindata: {},
}

async function storeGrade() {
  await signIn(app.qx, 'teacher')
  await app.qx.$qxaModAssignOffline.grades.put({ ...grade, timemodified: timestamp() - 60 })
}

const syncGrades = () => sync().sync({ instance: 1, courseid: 2 })

test('a grade whose answer was lost is no conflict with itself', async () => {
  await storeGrade()
  await practiceSite.fault({ on: 'mod_assign_submit_grading_form', lose: true, times: 1 })
  await expect(syncGrades()).rejects.toEqual(expect.any(String))
  expect(await syncGrades()).toEqual({ updated: true, warnings: [] })
  expect((await assignOnSite(drawing)).grades[oliver].grade).toBe(70)
})

test('a waiting grade yields to a later one on the site, with a warning', async () => {
  await storeGrade()
  await app.qx.$qxaModAssign.submitGradingFormOnline({ ...grade, grade: 80 })
  expect((await syncGrades()).warnings).toEqual([
    expect.stringContaining('The submission grade was modified'),
  ])
  expect((await assignOnSite(drawing)).grades[oliver].grade).toBe(80)
})

test('a kept file is uploaded in its current version, not in an older downloaded one', async () => {
  async function saveKeepingFiles() {
    await app.qx.$qxaModAssign.invalidateAllSubmissionData(item.instance)
    const work = await open()
    const kept = work.submission.plugins.flatMap(getSubmissionPluginAttachments)
    app.qx.$qxFileSession.setFiles(qxaModAssignComponent, item.instance, kept)
    app.goOffline()
    await sync().saveSubmission(work, {
      files_filemanager: item.instance,
      onlinetext_editor_text: '',
    })
    app.goOnline()
    await sync().sync(item)
  }
  const isSubmitted = ({ area, name }: { area: string; name: string }) =>
    area.includes('submission_files') && name === 'a.txt'
  await write(await open())
  await saveKeepingFiles()
  const newer = { source: { base64: btoa('new') }, timemodified: timestamp() + 60 }
  const { files } = await practiceSite.state()
  await practiceSite.change({
    files: files.map((file) => (isSubmitted(file) ? { ...file, ...newer } : file)),
  })
  await saveKeepingFiles()
  expect((await practiceSite.state()).files.find(isSubmitted)?.source).toEqual(newer.source)
})
