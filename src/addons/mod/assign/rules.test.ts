/*
 * Checks the rules for submitting, the labels of dates and rows, and how a grading form is opened,
 * merged with the gradebook and encoded. The cases are mostly tables over one fixed time, with
 * small builders that fill in the fields a rule reads, so each row shows just what differs. The
 * grading cases share one waiting grade and one scale, whose numbers return in the expected
 * results.
 */
import { expect, test } from 'vitest'
import type { GradeInfo } from '@/core/components/course/course'
import { encodeGradingForm } from './assign'
import { openGradingForm, withNewerGradebook, type SiteGrade } from './grades'
import { rowBadges, timeRemaining } from './labels'
import type { WaitingGrade } from './sync/offline'
import { canSubmitOffline, isSubmissionOpen } from './rules'
import type { AssignSettings, LastAttempt, Submission } from './wire'

/**
 * In seconds, like the dates it is compared with: 999 has passed and 1001 is still to come.
 */
const now = 1000
/**
 * A date of 0 means that none is set. Drafts are on, so submitted work is closed unless a case
 * turns them off.
 */
const settings = (given: Partial<AssignSettings> = {}) =>
  ({
    allowsubmissionsfromdate: 0,
    duedate: 0,
    cutoffdate: 0,
    submissiondrafts: 1,
    ...given,
  }) as AssignSettings
const status = (given: Partial<LastAttempt>) => ({ lastattempt: given as LastAttempt })
const submission = (status: string, timemodified = 0) => ({ status, timemodified }) as Submission
const submitted = { submission: submission('submitted') }

// The end itself still counts as open: with a cut-off of 999 and an extension to 1000, the later
// one is 1000, and 1000 is not past 1000. Without a cut-off, the extension of 1 closes nothing.
test.each<[string, Partial<AssignSettings>, Partial<LastAttempt>, boolean]>([
  ['past the due date', { duedate: 1 }, {}, true],
  ['before the start', { allowsubmissionsfromdate: 1001 }, {}, false],
  ['past the cut-off', { cutoffdate: 999 }, {}, false],
  ['past the cut-off, within an extension', { cutoffdate: 999 }, { extensionduedate: now }, true],
  ['past an extension without a cut-off', {}, { extensionduedate: 1 }, true],
  ['when locked', {}, { locked: true }, false],
  ['once submitted', {}, submitted, false],
  ['once submitted, without drafts', { submissiondrafts: 0 }, submitted, true],
])('submitting %s', (_name, assign, attempt, isOpen) => {
  expect(isSubmissionOpen(settings(assign), status(attempt), now)).toBe(isOpen)
})

test('a team that needs a group cannot submit offline without one', () => {
  const team = settings({ teamsubmission: 1, preventsubmissionnotingroup: 1 })
  // Not yet submitted and with drafts on, so the group alone decides between the two expectations.
  const teamsubmission = submission('new')
  expect(canSubmitOffline(team, status({ teamsubmission }), now)).toBe(false)
  expect(canSubmitOffline(team, status({ teamsubmission, submissiongroup: 1 }), now)).toBe(true)
})

// The due date is 500. Work of 600 is late by it, but early once an extension to 700 applies. An
// extension to 2000 has not run out at 1000, so no key is expected.
test.each<[Partial<LastAttempt>, string | undefined]>([
  [{ submissionsenabled: true }, 'overdue'],
  [{}, 'duedatereached'],
  [{ extensionduedate: 2000 }, undefined],
  [{ submission: submission('submitted', 600) }, 'submittedlate'],
  [{ submission: submission('submitted', 600), extensionduedate: 700 }, 'submittedearly'],
])('past the due date, %j reads %s', (attempt, key) => {
  expect(
    timeRemaining(settings({ duedate: 500 }), status(attempt), now)
      ?.key?.split('.')
      .at(-1),
  ).toBe(key)
})

// The last part of each text key is compared, in the order of the badges. A grade replaces the
// submission's badge, "notgraded" adds none, and a grade waiting on the device adds its own.
test.each([
  ['submitted', 'graded', false, 'graded'],
  ['new', 'notgraded', false, 'submissionstatus_new'],
  ['draft', 'inreview', false, 'submissionstatus_draft markingworkflowstateinreview'],
  ['new', undefined, true, 'submissionstatus_new gradenotsynced'],
])('a row that is %s and %s has the right badges', (own, grading, isWaiting, keys) => {
  expect(
    rowBadges(own, grading, isWaiting)
      .map(({ text }) => text.split('.').at(-1))
      .join(' '),
  ).toBe(keys)
})

const points = { grade: 10, scale: false, outcomes: false } as GradeInfo
/**
 * The user 12 and the outcome 5 return in the encoded form below. `onlinetimemodified` is the time
 * a gradebook must exceed to count as newer.
 */
const waiting: WaitingGrade = {
  assignmentid: 1,
  courseid: 2,
  userid: 12,
  grade: 3,
  attemptnumber: -1,
  addattempt: false,
  workflowstate: '',
  applytoall: true,
  outcomes: { 5: 2 },
  plugindata: { editor: { text: 'a&b', format: 1, itemid: null } },
  timemodified: 0,
  onlinetimemodified: now,
}

/**
 * Choices are numbered from 1 and read without the blanks around them: Poor is 1, Fair 2 and Good
 * 3.
 */
const scale = 'Poor, Fair ,Good'

// The gradebook's text wins when it reads as another grade, as 9.00 does over 8.5. If it is merely
// the rounded grade, as 6.67 is of 6.66667, the exact one is kept. Texts that are no points, such
// as a percentage or a letter, fall back on the given grade. With no grade at all, points open
// empty and a scale opens at 0.
test.each<[string, string, number | '', string?]>([
  ['8,50', '8.5', 8.5],
  ['9.00', '8.5', 9],
  ['0.00', '8.5', 0],
  ['6.67', '6.66667', 6.66667],
  ['7', '6.66667', 6.66667],
  ['85.00 %', '8.5', 8.5],
  ['B+', '8.5', 8.5],
  ['-', '-1.00000', ''],
  ['Fair', '3.00000', 2, scale],
  ['Good (100.00 %)', '3.00000', 3, scale],
  ['-', '3.00000', 3, scale],
  ['-', '-1.00000', 0, scale],
])('the gradebook text %s with the grade %s opens as %j', (shown, grade, expected, scale?) => {
  const info: GradeInfo = { ...points, scale: scale ?? false }
  const site = { info, items: [{ gradeformatted: shown }], feedback: { grade: { grade } } }
  expect(openGradingForm(settings(), site, true).form.grade).toBe(expected)
})

// The feedback is from 1001 and the gradebook from 1000, so 8 is expected and not 7.
test('the grade opens as it was given last, although the gradebook does not have it yet', () => {
  const items = [{ gradeformatted: '7.00', gradedategraded: now }]
  const feedback = { gradeddate: now + 1, grade: { grade: '8.00000' } }
  expect(openGradingForm(settings(), { info: points, items, feedback }, true).form.grade).toBe(8)
})

const graded = { gradedategraded: now, gradeformatted: 'Fair' }

// A grade from the very second of the submission still covers it. The status "notgraded" makes
// submitted work due although the gradebook shows a grade, and a gradebook text of "-" means that
// there is none to give.
test.each<[string, boolean, Partial<SiteGrade>, SiteGrade['items'][0]?]>([
  ['was handed in after its grade', true, { submittedat: now + 1 }],
  ['has its grade', false, { submittedat: now }],
  [
    'is not graded, unlike the attempt before it',
    true,
    { submittedat: now, gradingstatus: 'notgraded' },
  ],
  ['is not handed in', false, { submittedat: 0, gradingstatus: 'notgraded' }],
  ['gets no grade', false, { submittedat: now + 1 }, { ...graded, gradeformatted: '-' }],
])(
  'work that %s gets the grade in the form by "Done" alone: %s',
  (_, isDue, state, item = graded) => {
    // `item` falls back to `graded` in the rows that leave it out; `state` adds the submission's
    // time and status.
    const site = { info: { ...points, scale }, items: [item], ...state }
    expect(openGradingForm(settings(), site, true)).toMatchObject({ isDue })
  },
)

// The outcome is matched by its id, 7, but the form's key is the item number, 5. "Fair" gives 2
// and "-" gives 0, while a text that is not on the scale leaves the key out, so nothing is sent
// for it.
test('an outcome whose text is not on its scale is sent only when it was chosen', () => {
  const info = { ...points, outcomes: [{ id: '7', name: 'Labels', scale }] }
  const item = { outcomeid: 7, itemnumber: 5, gradedategraded: now + 1 }
  const openedWith = (gradeformatted: string) =>
    openGradingForm(settings(), { info, items: [{ ...item, gradeformatted }] }, true).form.outcomes
  expect(openedWith('Fair')).toEqual({ 5: 2 })
  expect(openedWith('-')).toEqual({ 5: 0 })
  expect(openedWith('Fair (66.67 %)')).toEqual({})
  const site = { info, items: [{ ...item, gradeformatted: 'Fair (66.67 %)' }] }
  // The gradebook is newer here, from 1001, so even the waiting choice of 2 is dropped.
  expect(withNewerGradebook(waiting, site).outcomes).toEqual({})
})

// At 1001 the gradebook's "Fair" replaces the waiting 3 by 2. At exactly 1000 it is not newer, and
// the 3 stays.
test('a waiting grade yields to a newer gradebook, and only to that', () => {
  const site = (gradedategraded: number) => ({
    info: { ...points, scale },
    items: [{ gradeformatted: 'Fair', gradedategraded }],
  })
  expect(withNewerGradebook(waiting, site(now + 1)).grade).toBe(2)
  expect(withNewerGradebook(waiting, site(now)).grade).toBe(3)
  expect(openGradingForm(settings(), site(now - 1), true, waiting)).toMatchObject({
    isWaiting: true,
    form: { grade: 3 },
  })
})

// The outer quotes and the last "&" belong to the expected text. Booleans become 0 or 1, the
// `itemid` of null is left out, and the outcome's key is made of item 5 and user 12. The "&"
// within the text must be escaped as %26, or it would end the value.
test('the grading form is a query string in a JSON string', () => {
  expect(encodeGradingForm(waiting)).toBe(
    '"grade=3&attemptnumber=-1&addattempt=0&workflowstate=&applytoall=1&outcome_5%5B12%5D=2' +
      '&editor%5Btext%5D=a%26b&editor%5Bformat%5D=1&"',
  )
})
