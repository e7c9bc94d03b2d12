/*
 * Puts grades through form, save and sync against a practice site, and checks which grade the site
 * ends up with, what is reported as a conflict and what stays on the device. `openForm` reads the
 * site at once but hands back the save, so whatever a test changes between the two has happened
 * "meanwhile". `give` does both in one go, and `giveOffline` leaves the grade waiting for
 * `sync().sync(item)`. A save resolves with true once the site has taken the grade and with false
 * when the grade has to wait, and it rejects on a conflict.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { commentsField } from '../feedback/comments'
import { readReview } from '../screens/read-grading'
import {
  assignOnSite,
  attemptOnSite,
  changeAssign,
  drawing,
  listWaiting,
  oliver,
  survey,
  wei,
} from '../testing'

const app = setUpActivityTests()

beforeEach(() => signIn(app.qx, 'teacher'))

const formFunction = 'mod_assign_submit_grading_form'
const item = { instance: 1, courseid: 2 }
const valuesOf = (grade: number, comment?: string) => ({
  assignmentid: item.instance,
  userid: oliver,
  grade,
  attemptnumber: 0,
  addattempt: false,
  workflowstate: '',
  applytoall: false,
  outcomes: {},
  plugindata: comment ? { [commentsField]: { text: comment, format: 1 } } : {},
})

const sync = () => app.qx.$qxaModAssignSync
/**
 * Undefined as long as the site has no grade for this student, which some tests check for.
 */
const onSite = async () => (await assignOnSite(drawing)).grades[oliver]

/** Does what the grading form does. */
async function give(...work: Parameters<typeof openForm>) {
  return (await openForm(...work))()
}

/** Opens the grading form and fills it in. Resolves with what "Save" does. */
async function openForm(grade: number, comment?: string, outcomes = {}) {
  const assign = await app.qx.$qxaModAssign.getAssignment(item.courseid, drawing)
  const subject = { assign, courseId: item.courseid, submitId: oliver }
  const { details, grading } = await readReview(app.qx, subject)
  if (!grading) throw new Error('The assignment is not graded.')
  const workflowstate = details.attempt?.gradingstatus ?? ''
  const values = { ...valuesOf(grade, comment), workflowstate, outcomes }
  // `grading` is what the form was filled from. It is kept from the time of opening, so the save
  // compares the site with that state and not with the one at the time of saving.
  return () => sync().submitGradingForm(values, item.courseid, grading)
}

/**
 * The form is opened without a connection, too, so it is filled from the cache. A test has to read
 * the grade or open a form online before this.
 */
async function giveOffline(...work: Parameters<typeof give>) {
  app.goOffline()
  await give(...work)
  app.goOnline()
}

test.each([-86_400, -30, 0, 86_400])(
  'with a device clock that is %i seconds off, only the grade of somebody else is a conflict',
  async (seconds) => {
    // `new Date()` does not go through `Date.now`, so the replacement can read the real clock
    // without calling itself.
    vi.spyOn(Date, 'now').mockImplementation(() => new Date().getTime() + seconds * 1000)
    expect(await give(70)).toBe(true)
    await giveOffline(75)
    expect(await sync().sync(item)).toMatchObject({ warnings: [] })
    expect((await onSite()).grade).toBe(75)

    await giveOffline(76)
    // Goes past the sync service, so this device keeps no record of having sent the 80, and it
    // counts as somebody else's grade.
    await app.qx.$qxaModAssign.submitGradingFormOnline(valuesOf(80))
    // The warning names the grade that was given up, 76, and not the 80 that stays on the site.
    expect((await sync().sync(item)).warnings).toEqual([
      expect.stringMatching(/Oliver [^,]+, 76.*The submission grade was modified/),
    ])
    expect((await onSite()).grade).toBe(80)

    // The refusal of 76 has also refreshed the cache. This form therefore starts from the 80, and
    // 85 replaces it without a conflict.
    await giveOffline(85)
    await sync().sync(item)
    expect((await onSite()).grade).toBe(85)
  },
)

test('a grade from a form that the site could not fill is checked before it is sent', async () => {
  await give(70)
  await app.qx.$qxaModAssign.submitGradingFormOnline(valuesOf(80))
  // The form now falls back on the cached status, which still has the 70. The save cannot read the
  // site either, so 75 waits, and only the sync finds the 80 that was given in between.
  await practiceSite.fault({ on: 'mod_assign_get_submission_status', status: 502 })
  await give(75)
  await practiceSite.clearFaults()
  expect((await sync().sync(item)).warnings).toHaveLength(1)
  expect((await onSite()).grade).toBe(80)
})

test('the grade of somebody who may not read the gradebook is sent, also when it had to wait', async () => {
  await practiceSite.fault({ on: 'gradereport_user', refuse: { errorcode: 'nopermissions' } })
  expect(await give(70)).toBe(true)
  // Only the first attempt fails, so the sync can deliver the grade. The refused gradebook stays
  // refused throughout and must not hold up either of them.
  await practiceSite.fault({ on: formFunction, status: 502, times: 1 })
  expect(await give(75)).toBe(false)
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await onSite()).grade).toBe(75)
})

/** Takes one of its functions from the site. */
async function withdraw(missing: string) {
  const site = await app.qx.$qxSitesManager.getSite()
  // Bound before the spy takes its place. Looked up inside the replacement, `wsAvailable` would be
  // the replacement itself and call itself without end.
  const isOffered = site.wsAvailable.bind(site)
  vi.spyOn(site, 'wsAvailable').mockImplementation(
    (name, ...rest) => name !== missing && isOffered(name, ...rest),
  )
}

test.each(['', 'gradereport_user_get_grade_items'])(
  'with a connection, a grade gives way to one that somebody else has given meanwhile, also without %s',
  async (missing) => {
    await withdraw(missing)
    await give(70)
    const save = await openForm(75)
    // One second later than the grade that the form showed, since only a later grade is a
    // conflict.
    const time = ((await onSite()).time ?? 0) + 1
    await changeAssign(drawing, { grades: { [oliver]: { grade: 80, time } } })
    await expect(save()).rejects.toThrow('grade was modified')
    expect((await onSite()).grade).toBe(80)
  },
)

/** The student replaces the submission. */
async function submitAgain() {
  const { id = 0, timemodified = 0 } = await attemptOnSite(drawing, oliver)
  // Moves the submission's time past the one that the form has read, which makes the work count as
  // replaced.
  await changeAssign(drawing, { submissions: { [id]: { timemodified: timemodified + 60 } } })
}

test('who grades a submission that has been replaced meanwhile is told, and can then grade the new one', async () => {
  const save = await openForm(75)
  await submitAgain()
  await expect(save()).rejects.toThrow('submission was modified')
  expect(await onSite()).toBeUndefined()
  // The refused save has read the new submission into the cache, so this form is based on it and
  // its grade goes through.
  expect(await give(75)).toBe(true)
  expect((await onSite()).grade).toBe(75)
})

test('also who has graded it offline, whose grade waits until it is saved again', async () => {
  // This form is never saved. Opening it fills the cache from which `giveOffline` opens the next
  // one.
  await openForm(75)
  await giveOffline(75, 'Label the nucleus')
  await submitAgain()
  // Unlike a conflict with another grade, which drops the waiting one and gives a warning, this
  // rejects and keeps the record, marked as held back. Saving again replaces that record.
  await expect(sync().sync(item)).rejects.toBeDefined()
  expect(await app.qx.$qxaModAssignOffline.grades.list()).toHaveLength(1)
  expect(await onSite()).toBeUndefined()
  expect(await give(75)).toBe(true)
  expect((await onSite()).grade).toBe(75)
})

test('a grade for the whole team of a student who has left it since goes to no other team', async () => {
  const assign = await app.qx.$qxaModAssign.getAssignment(item.courseid, survey)
  const open = async () => {
    const review = await readReview(app.qx, { assign, courseId: item.courseid, submitId: wei })
    const values = { ...valuesOf(3), assignmentid: assign.id, userid: wei, applytoall: true }
    return () => sync().submitGradingForm(values, item.courseid, review.grading!)
  }
  const save = await open()
  // The form was opened for the student's old team. Sent now, the grade would reach the members of
  // the new one, who were not looked at.
  await practiceSite.change({ groups: { 1: { members: [3, wei] }, 2: { members: [6] } } })
  await expect(save()).rejects.toThrow('submission was modified')
  expect((await assignOnSite(survey)).grades).toEqual({})
  await (
    await open()
  )()
  // Number-like keys are listed in ascending order, whatever the order in which the grades were
  // stored.
  expect(Object.keys((await assignOnSite(survey)).grades)).toEqual(['3', String(wei)])
})

test('a grade keeps the workflow state that another grader has set meanwhile', async () => {
  await changeAssign(drawing, { settings: { markingworkflow: 1 } })
  await give(70)
  const save = await openForm(75)
  // Only the state changes, not the time of the grade, so there is no conflict. `prepareGrade`
  // then puts the site's state in place of the one from the form.
  await changeAssign(drawing, { grades: { [oliver]: { workflowstate: 'released' } } })
  await save()
  expect(await onSite()).toMatchObject({ grade: 75, workflowstate: 'released' })

  await giveOffline(76)
  await changeAssign(drawing, { grades: { [oliver]: { workflowstate: 'inreview' } } })
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect(await onSite()).toMatchObject({ grade: 76, workflowstate: 'inreview' })
})

test('a grade is sent as it was typed, although the gradebook has got another one meanwhile', async () => {
  await give(70)
  const save = await openForm(75)
  const time = ((await onSite()).time ?? 0) + 1
  // This changes the gradebook and not the assignment's own grade, so it is no conflict. Preparing
  // the grade may take over the newer 80, but a direct save puts the typed 75 back before sending.
  await practiceSite.change({ grades: { [drawing]: { [oliver]: { grade: 80, time } } } })
  expect(await save()).toBe(true)
  expect((await onSite()).grade).toBe(75)
})

test('a waiting grade is not undone by the release of the one before it', async () => {
  await changeAssign(drawing, { settings: { markingworkflow: 1 } })
  await give(70)
  await giveOffline(90)
  const time = ((await onSite()).time ?? 0) + 1
  // The gradebook's entry is newer than the form, but it only repeats the 70 that was given
  // before. It must not displace the waiting 90 as a really different grade would.
  await practiceSite.change({ grades: { [drawing]: { [oliver]: { grade: 70, time } } } })
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await onSite()).grade).toBe(90)
})

test('a grade whose answer was lost is neither repeated nor a conflict with its correction', async () => {
  await practiceSite.fault({ on: formFunction, lose: true, times: 1 })
  expect(await give(70, 'Good :-)')).toBe(false)
  expect(await sync().sync(item)).toEqual({ updated: true, warnings: [] })
  // The site had carried out the request and only its answer was lost. The sync finds the grade
  // there and settles the record without a second request.
  expect(await practiceSite.requests(formFunction)).toHaveLength(1)

  await practiceSite.fault({ on: formFunction, lose: true, times: 1 })
  await give(71, 'Better :-)')
  // The site has 71 by now, while this form still starts from the 70. The 71 was noted as sent
  // before its request went out, so it is recognized as this device's own and 72 may replace it.
  await giveOffline(72)
  expect(await sync().sync(item)).toEqual({ updated: true, warnings: [] })
  expect((await onSite()).grade).toBe(72)
  expect(await listWaiting(app.qx)).toEqual([])
})

test('the same grade with another comment is not taken for a grade whose answer was lost', async () => {
  // Here the request fails instead of its answer, so the 70 that the site has later is not this
  // one. The comment tells them apart.
  await practiceSite.fault({ on: formFunction, status: 502, times: 1 })
  await give(70, 'Good')
  await app.qx.$qxaModAssign.submitGradingFormOnline(valuesOf(70, 'Label the nucleus'))
  expect((await sync().sync(item)).warnings).toHaveLength(1)
  expect((await onSite()).comment).toBe('Label the nucleus')
})

test('a comment with new markup is sent again, although the old one reads the same', async () => {
  await give(70, '<p>Good</p>')
  await practiceSite.fault({ on: formFunction, status: 502, times: 1 })
  // The grade on the site reads the same as this unconfirmed one but is older, so it must not pass
  // as proof that this one has arrived.
  await give(70, '<p><b>Good</b></p>')
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await onSite()).comment).toBe('<p><b>Good</b></p>')
})

test('an outcome that is changed after a lost answer arrives', async () => {
  await practiceSite.fault({ on: formFunction, lose: true, times: 1 })
  await give(70, 'Good', { 1: 1 })
  // Saving again stores a new record that is not marked as unconfirmed. It is therefore sent
  // without asking whether it has arrived, although grade and comment match what the site has.
  await giveOffline(70, 'Good', { 1: 2 })
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await assignOnSite(drawing)).gradebook[oliver].outcomes).toEqual({ 1: 2 })
})

test("a gateway's record is no receipt on a site without the grading form", async () => {
  await withdraw(formFunction)
  const blocked = { request: { blocked: true } }
  // The status says success, but the body is not the site's answer. The save must not count as
  // accepted, so the grade waits and the sync sends it again.
  await practiceSite.fault({ on: 'mod_assign_save_grade', status: 200, body: blocked, times: 1 })
  expect(await give(70)).toBe(false)
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await onSite()).grade).toBe(70)
})

test('a grade that yields to the gradebook is no conflict when its answer is lost', async () => {
  await give(70)
  await giveOffline(75)
  const time = ((await onSite()).time ?? 0) + 1
  await practiceSite.change({ grades: { [drawing]: { [oliver]: { grade: 80, time } } } })
  await practiceSite.fault({ on: formFunction, lose: true, times: 1 })
  // The waiting 75 gives way to the newer 80 of the gradebook, and the record is stored with 80
  // before the request goes out. The next sync can so match it with the 80 on the site, where a
  // stored 75 would look like a conflict.
  await expect(sync().sync(item)).rejects.toBeDefined()
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await onSite()).grade).toBe(80)
})

test('a correction is no conflict with a grade whose new time could not be read', async () => {
  await give(60)
  await practiceSite.fault({ on: 'gradereport_user_get_grade', status: 502 })
  expect(await give(70)).toBe(false)
  await practiceSite.clearFaults()
  await giveOffline(75)
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await onSite()).grade).toBe(75)
})

test('a grade is sent although the disk has no room for it', async () => {
  const isFull = new DOMException('The disk is full.', 'QuotaExceededError')
  // Every attempt to store the grade fails, so it can only arrive if the save goes on without a
  // stored copy.
  vi.spyOn(app.qx.$qxaModAssignOffline.grades, 'put').mockRejectedValue(isFull)
  expect(await give(70)).toBe(true)
  expect((await onSite()).grade).toBe(70)
})

test('a grade that an earlier version has stored is sent', async () => {
  await give(70)
  // Has none of the times or the team that a form records, and its own time is far before that of
  // the 70. Neither may turn it into a conflict.
  const stored = { ...valuesOf(75), courseid: item.courseid, timemodified: 1 }
  await app.qx.$qxaModAssignOffline.grades.put(stored)
  expect(await sync().sync(item)).toMatchObject({ warnings: [] })
  expect((await onSite()).grade).toBe(75)
})
