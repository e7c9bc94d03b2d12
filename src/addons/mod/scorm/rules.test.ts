/*
 * Checks the rules of the activity that need neither a network nor a page: prerequisites,
 * collisions between attempts, the choice of attempt and mode, grades, launch addresses,
 * visibility and the learner's stored values. The tests pass plain values in and compare what
 * comes out, mostly as tables or short strings. They share no changing state, so they can run in
 * any order; the two small builders below make the SCOs and the user data.
 */
import { expect, test } from 'vitest'
import { determineAttemptAndMode, type Launch } from './attempts'
import { planCollisions } from './sync/collisions'
import { calculateScormGrade, getAttemptGrade } from './grades'
import { evalPrerequisites } from './prerequisites'
import { getAttemptState, getScoSrc, withUserData } from './toc'
import type { Values } from './types'
import {
  applyStoringRules,
  rebuildUserData,
  snapshotEquals,
  toValues,
  withTracks,
} from './player/user-data'
import type { ScoRecord } from './wire'

const status = 'cmi.core.lesson_status'
const score = 'cmi.core.score.raw'

const sco = (id: number, details: Partial<ScoRecord> = {}) =>
  ({ id, identifier: `sco${id}`, launch: 'a.htm', ...details }) as ScoRecord
/**
 * The position of an argument becomes the SCO's id, so the first one belongs to SCO 0.
 */
const dataOf = (...scos: Values[]) =>
  Object.fromEntries(scos.map((userdata, scoid) => [scoid, { scoid, userdata }]))

test('prerequisites are parsed, with "&" binding tighter than "|"', () => {
  const data = new Map([
    ['a', { status: 'passed' }],
    ['b', { status: 'incomplete' }],
  ])
  // In the second script "b & x" is false, yet "a" alone makes it true; with "|" binding tighter
  // it would be false. The set asks for two done SCOs and finds one, and "x" has no user data.
  const scripts = ['a &amp; ~b', 'a | b & x', "b='i'", '2*{a,b}', 'x<>n']
  expect(scripts.map((script) => evalPrerequisites(script, data))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  expect(() => evalPrerequisites('a && b', data)).toThrow()
})

test('colliding attempts get room from the top down, and late ones go last or are dropped', () => {
  const attempts = [
    { attempt: 2, timecreated: 9, collision: 'diverged' as const },
    { attempt: 3, timecreated: 1, collision: 'created' as const },
    { attempt: 4, timecreated: 2 },
  ]
  // Each move prints as "from,to". Attempt 4 leaves for 5 before 3 takes its place, so no move
  // lands on an occupied number. Attempt 2, the one created last, goes behind them all to 6.
  expect(planCollisions(attempts, 3, false).moves.join(' ')).toBe('4,5 3,4 2,6')
  expect(planCollisions(attempts, 3, true).dropped).toEqual([2])
})

// An incomplete attempt is continued even when a new one is asked for, and a used up maximum turns
// the request for a new one into a review.
test.each([
  // settings, mode, attempt to continue, new one asked, its status: what opens
  [{}, 'browse', 0, false, undefined, 'browse 1'],
  [{ hidebrowse: 1 }, 'browse', 0, false, undefined, 'normal 1'],
  [{}, 'normal', 2, true, 'incomplete', 'normal 2'],
  [{}, 'normal', 2, false, 'passed', 'review 2'],
  [{}, 'normal', 2, false, 'failed', 'normal 2'],
  [{}, 'normal', 2, true, 'failed', 'normal 3'],
  [{ forcenewattempt: 1 }, 'normal', 2, false, 'passed', 'normal 3'],
  [{ maxattempt: 2 }, 'normal', 2, true, 'passed', 'review 2'],
] as const)('launch %j %s %i %s %s', (scorm, mode, attempt, newAttempt, status, opens) => {
  const asked: Launch = { mode, attempt, newAttempt }
  const state = getAttemptState([{ ...sco(1), isvisible: true, status }])
  const launch = determineAttemptAndMode(scorm, asked, state)
  expect(`${launch.mode} ${launch.attempt}`).toBe(opens)
})

test('grades leave out what is no number', () => {
  const data = dataOf({ score_raw: '80', status: 'passed' }, { score_raw: '' }, { score_raw: 60 })
  const grade = (grademethod: number) => getAttemptGrade({ grademethod, scormtype: 'sco' }, data)
  // The empty score is left out rather than read as 0: the average is (80 + 60) / 2 = 70, not 140
  // / 3.
  expect([0, 1, 2, 3].map(grade)).toEqual([1, 80, 70, 140])
  // The attempts begin at 2, so the method that wants the first one finds nothing and gives -1.
  // The average of 75 and 70 is 72.5, which is rounded to 73.
  const attempts = new Map<number, number>().set(2, 75).set(3, 70)
  const overall = (whatgrade: number) => calculateScormGrade({ whatgrade }, attempts)
  expect([0, 1, 2, 3].map(overall)).toEqual([75, 73, -1, 70])
})

test.each([
  ['page.htm?a=1', '?b=2', 'folder/page.htm?a=1&b=2'],
  ['start.htm', 'endpoint=https://example.org', 'folder/start.htm?endpoint=https://example.org'],
  ['HTTPS://example.org/a', '', 'HTTPS://example.org/a'],
  ['www.example.org', '', 'http://www.example.org'],
])('%s with the parameters "%s" opens %s', (launch, value, address) => {
  const extradata = [{ element: 'parameters', value }]
  expect(getScoSrc(sco(1, { launch, extradata }), 'folder/')).toBe(address)
})

test('a SCO is hidden by the text "false", and by having no user data', () => {
  // The ids start at 0 to match the positions in dataOf; SCO 2 gets no entry there.
  const scos = withUserData([sco(0), sco(1), sco(2)], dataOf({}, { isvisible: 'false' }))
  expect(scos.map(({ isvisible }) => !!isvisible)).toEqual([true, false, false])
})

// A score of 0 counts as a score and completes the SCO, while an empty one does not. The last row
// shows that a start time is kept once it is stored.
test.each([
  [{ [score]: '50' }, status, 'incomplete', { [status]: 'completed' }],
  [{ [status]: 'incomplete' }, score, 0, { [score]: 0, [status]: 'completed' }],
  [{ [score]: '' }, status, 'incomplete', { [status]: 'incomplete' }],
  [{ 'x.start.time': 1 }, 'x.start.time', 2, {}],
])('with forced completion and %j stored, %s %j stores %j', (stored, element, value, written) => {
  expect(toValues(applyStoringRules([{ element, value }], stored, true))).toEqual(written)
})

test('a snapshot is compared as text, and only in the values of the learner', () => {
  const snapshot = dataOf({ [score]: 80, masteryscore: '50' })
  const sent = [{ scoid: 0, element: score, value: 90 }]
  // The number 80 equals the text "80", and neither the mastery score nor the entry with only a
  // visibility makes a difference.
  expect(snapshotEquals(snapshot, dataOf({ [score]: '80' }, { isvisible: 'true' }))).toBe(true)
  expect(snapshotEquals(snapshot, withTracks(snapshot, sent))).toBe(false)
  // Passing the sent tracks as well excuses the difference that they caused themselves.
  expect(snapshotEquals(snapshot, withTracks(snapshot, sent), sent)).toBe(true)
  expect(snapshotEquals(snapshot, dataOf({}))).toBe(false)
})

test('an offline attempt resumes a suspended SCO and begins the others', () => {
  const stored = { [status]: 'incomplete', 'cmi.core.exit': 'suspend', 'cmi.suspend_data': 'p3' }
  // Only SCO 1 gets tracks, so SCO 2 has to start from nothing.
  const tracks = Object.entries(stored).map(([element, value]) => ({ scoid: 1, element, value }))
  const data = rebuildUserData(tracks, [sco(1), sco(2)], { username: 'maya' })
  expect(data[1].defaultdata).toMatchObject({ ...stored, 'cmi.core.entry': 'resume' })
  expect(data[2].defaultdata).toMatchObject({
    'cmi.core.entry': 'ab-initio',
    'cmi.core.student_id': 'maya',
  })
})
