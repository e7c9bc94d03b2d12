/*
 * Tests which grade wins when some were given without a connection, mainly where one for a whole
 * team meets one for a single member. The tests fill the grading form through openForm, save it
 * online or offline, and mostly let a sync send what waits. Then they read the grades on the
 * practice site, or those still waiting on the device. A form that is filled offline has been
 * opened online before.
 */
import { beforeEach, expect, test } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { readReview } from '../screens/read-grading'
import { assignOnSite, attemptOnSite, changeAssign, maya, oliver, report, survey } from '../testing'

const app = setUpActivityTests()

beforeEach(() => signIn(app.qx, 'teacher'))

const formFunction = 'mod_assign_submit_grading_form'

interface Given {
  userid: number
  grade: number
  applytoall?: boolean
  addattempt?: boolean
}

/** Opens the grading form and resolves with what "Done" does. */
async function openForm(cmid: number, { userid, grade, ...more }: Given) {
  const assign = await app.qx.$qxaModAssign.getAssignment(2, cmid)
  const { details, grading } = await readReview(app.qx, { assign, courseId: 2, submitId: userid })
  if (!grading) throw new Error('The assignment is not graded.')
  const { addAttempt: addattempt, applyToAll: applytoall, outcomes } = grading.form
  // What the test gives comes last, so it overrides the form's own choices only where it names
  // them.
  const values = {
    ...{ assignmentid: assign.id, userid, grade, addattempt, applytoall, outcomes, ...more },
    attemptnumber: details.submission.attemptnumber ?? -1,
    workflowstate: '',
    plugindata: {},
  }
  // Saving is kept apart from opening, so that a test can go offline between the two.
  return () => app.qx.$qxaModAssignSync.submitGradingForm(values, 2, grading)
}

const give = async (cmid: number, given: Given) => (await openForm(cmid, given))()

async function sync(cmid: number) {
  const { id: instance } = await assignOnSite(cmid)
  return app.qx.$qxaModAssignSync.sync({ instance, courseid: 2 })
}

const teamGrade = { grade: 2, applytoall: true }
const ownGrade = { grade: 4, applytoall: false }

test.each([
  ['another member', maya, oliver],
  ['another member, whose id is lower', oliver, maya],
  ['the same member', oliver, oliver],
])('a grade for the whole team leaves alone the later one of %s', async (_, first, second) => {
  const forms = [
    { userid: first, ...teamGrade },
    { userid: second, ...ownGrade },
  ]
  // Opens each form without saving it, while there is a connection; `give` opens it again offline.
  for (const given of forms) await openForm(survey, given)
  app.goOffline()
  for (const given of forms) await give(survey, given)
  app.goOnline()
  expect(await sync(survey)).toEqual({ updated: true, warnings: [] })
  const { grades } = await assignOnSite(survey)
  // Three of the four ids are left, and these must have the team's 2 while `second` keeps its 4.
  const others = [3, 5, 7, 11].filter((id) => id !== second)
  expect(grades[second].grade).toBe(4)
  expect(others.map((id) => grades[id].grade)).toEqual([2, 2, 2])
})

test('a grade that is given with a connection does not overtake one for the whole team', async () => {
  await openForm(survey, { userid: maya, ...teamGrade })
  app.goOffline()
  await give(survey, { userid: maya, ...teamGrade })
  app.goOnline()
  // The waiting team grade has to be sent before this one. Sent after it, the 2 for everybody
  // would replace the 4.
  expect(await give(survey, { userid: oliver, ...ownGrade })).toBe(true)
  const { grades } = await assignOnSite(survey)
  expect([grades[maya].grade, grades[oliver].grade]).toEqual([2, 4])
})

/** The team hands in again before the grade that Maya's form has given it is sent. */
async function holdBackTeamGrade() {
  await openForm(survey, { userid: maya, ...teamGrade })
  app.goOffline()
  await give(survey, { userid: maya, ...teamGrade })
  app.goOnline()
  const { id = 0, timemodified = 0 } = await attemptOnSite(survey, 0, 1)
  // The work is now 60 later than what the grader's form has read, so the sync rejects and the
  // grade goes on waiting.
  const handedIn = { status: 'submitted', timemodified: timemodified + 60 }
  await changeAssign(survey, { submissions: { [id]: handedIn } })
  await expect(sync(survey)).rejects.toBeDefined()
}

test('a grade that waits for its grader to read newer work holds up no other of the team, until the team gets a new one', async () => {
  const waiting = async () =>
    (await app.qx.$qxaModAssignOffline.grades.list()).map(({ userid }) => userid)
  await holdBackTeamGrade()
  expect(await give(survey, { userid: oliver, ...ownGrade })).toBe(true)
  expect(Object.keys((await assignOnSite(survey)).grades)).toEqual([`${oliver}`])
  expect(await waiting()).toEqual([maya])

  // This one is for the whole team again, so it takes the place of the waiting grade: the list
  // empties and the first member gets 3 instead of 2.
  expect(await give(survey, { userid: oliver, grade: 3, applytoall: true })).toBe(true)
  expect(await waiting()).toEqual([])
  expect((await assignOnSite(survey)).grades[maya].grade).toBe(3)
})

test('a grade for one member alone leaves the others theirs, although that was held back', async () => {
  await holdBackTeamGrade()
  expect(await give(survey, { userid: maya, ...ownGrade })).toBe(true)
  const { grades } = await assignOnSite(survey)
  expect([grades[maya].grade, grades[oliver].grade]).toEqual([4, 2])
})

test('another attempt is opened once, although the answer is lost', async () => {
  const { attemptnumber = 0 } = await attemptOnSite(report, oliver)
  const addattempt = true
  // Loses one answer of the form function, so `give` resolves with false although the site may
  // have acted on the request.
  await practiceSite.fault({ on: formFunction, lose: true, times: 1 })
  expect(await give(report, { userid: oliver, grade: 3, addattempt })).toBe(false)
  app.goOffline()
  // A correction of the grade, in a form that was filled before.
  await give(report, { userid: oliver, grade: 4, addattempt })
  app.goOnline()
  expect(await sync(report)).toEqual({ updated: true, warnings: [] })
  expect((await assignOnSite(report)).grades[oliver].grade).toBe(4)
  // Both saves ask for another attempt. Opening one for each would raise the number by 2.
  expect((await attemptOnSite(report, oliver)).attemptnumber).toBe(attemptnumber + 1)
})

test('the list of participants shows that a waiting grade has been sent', async () => {
  const save = await openForm(report, { userid: oliver, grade: 3 })
  app.goOffline()
  await save()
  app.goOnline()
  // The list is opened before the sync, so the label has to vanish from a screen that is already
  // showing.
  await app.qx.$qxNavigation.go('site.mod_assign-submission-list', {
    moduleid: report,
    courseid: 2,
  })
  await expect.element(shownText('Grade not synced')).toBeVisible()
  await sync(report)
  await expect.element(shownText('Grade not synced')).not.toBeInTheDocument()
  // Shows that the screen is still there, and that the label did not merely vanish along with it.
  await expect.element(button('Back')).toBeVisible()
})
