/*
 * Checks the rules for choices in tables of cases: how a waiting response changes checks and
 * counts, what sync decides when the site differs, and when students see results.
 */
import { expect, test } from 'vitest'
import { applyResponse, canStudentSeeResults, compareWithSite, finalSelection } from './rules'

/**
 * The ids are out of order on purpose: `applyResponse` has to return them as 1, 2, 3, which is the
 * order of the expected counts. Each count starts at 5, whether checked or not.
 */
const optionsWith = (...checkedIds: number[]) =>
  [3, 1, 2].map((id) => {
    const checked = checkedIds.includes(id)
    return { id, text: '', maxanswers: 9, countanswers: 5, checked, disabled: false }
  })

test.each([
  [{ deleting: false, responses: [2, 3, 99] }, [2, 3], [4, 5, 6]],
  [{ deleting: true, responses: [1, 3] }, [2], [4, 5, 5]],
  [{ deleting: true, responses: [] }, [], [4, 4, 5]],
])('the waiting response %j moves the checks and the counts', (response, checkedIds, counts) => {
  // The site starts with 1 and 2 checked. Answering [2, 3, 99] takes one from option 1, leaves 2
  // alone and adds one to 3, giving 4, 5, 6; the unknown 99 has no effect.
  const options = applyResponse(optionsWith(1, 2), response)
  expect(finalSelection(options).map(({ id }) => id)).toEqual(checkedIds)
  expect(options.map(({ countanswers }) => countanswers)).toEqual(counts)
})

test.each([
  ['has not changed', [1], [1], [], 'send'],
  ['has it already', [1], [2], [], 'done'],
  ['has what this device sent before', [1], [3], [[3]], 'send'],
  ['has an answer from another device', [1], [3], [], 'conflict'],
  ['has lost the option that was chosen', [99], [], [], 'send'],
  ['has another answer than an old record can tell', undefined, [3], [], 'send'],
])('an answer that waits, when the site %s', (_, basedOn, onSite, sent, expected) => {
  // The waiting answer is always option 2. In the row with 99, that id is no longer offered and
  // drops out of `basedOn`, which then equals the site's empty selection.
  const response = { responses: [2], deleting: false, basedOn }
  expect(compareWithSite(response, optionsWith(...onSite), sent)).toBe(expected)
})

test.each([
  [0, 'closed', true, false],
  [1, 'closed', false, false],
  [1, 'open', true, true],
  [2, 'open', true, false],
  [2, 'closed', false, true],
  [3, 'open', false, true],
] as const)('results under rule %i, %s, answered %s: %s', (rule, phase, hasAnswered, areShown) => {
  expect(canStudentSeeResults(rule, phase, hasAnswered)).toBe(areShown)
})
