/*
 * Checks the rules of the question types through the delegate, so that the registration of each
 * handler and the outcome for an unknown type are tested along with the rules. The tables share
 * one question, whose HTML matters just to the types that read it.
 */
import { expect, test } from 'vitest'
import type { Answers } from '@/core/components/question/answers'
import type { Verdict } from '@/core/components/question/delegate'
import { bootForTest } from '@/testing/boot'
import { validateUnits } from './numerical'

// Nobody signs in here: synchronisation relies on these rules whatever site is current.
const { $qxQuestionDelegate: types } = bootForTest()

/**
 * For "multianswer", the two sub-answers are the fields to fill in. The sequence check and the
 * button must not count, or { sub1_answer: false, sub2_answer: 0 } could not be complete.
 */
const twoFields = `<div><input name="q1:1_:sequencecheck"><input name="q1:1_sub1_answer">
<input name="q1:1_sub2_answer"><input type="submit" name="q1:1_check"></div>`
const question = (type: string, html = twoFields) => ({ type, html, slot: 1 })

// The verdict -1 stands for unknown. What '0' means depends on the type: in "match" it is a part
// without a choice, so { sub0: '2', sub1: '0' } is gradable but incomplete, while in "gapselect"
// it makes the response gradable.
test.each<[string, Answers, Verdict, Verdict]>([
  ['shortanswer', { answer: '0' }, true, true],
  ['shortanswer', { answer: 0 }, true, true],
  ['shortanswer', { answer: '' }, false, false],
  ['numerical', { answer: '0' }, -1, true],
  ['calculated', { answer: '12 m' }, false, true],
  ['calculatedsimple', { answer: '' }, false, false],
  ['multichoice', { choice0: false, choice1: false }, false, false],
  ['multichoice', {}, false, false],
  ['calculatedmulti', { choice0: true }, false, false],
  ['match', { sub0: '2', sub1: '0' }, false, true],
  ['randomsamatch', { sub0: '0', sub1: '' }, false, false],
  ['gapselect', { p1: '0', p2: '' }, false, true],
  ['multianswer', { sub1_answer: 'a' }, false, true],
  ['multianswer', { sub1_answer: false, sub2_answer: 0 }, true, true],
  ['multianswer', { sub1_answer: '', sub2_answer: '' }, false, false],
  ['ddwtos', { p1: '2', p2: '0' }, false, true],
  ['ddimageortext', { p1: '', p2: '0' }, false, false],
  ['ddmarker', { c1: '10,20', c2: '' }, true, true],
  ['ddmarker', { c1: '' }, false, false],
  ['ddmarker', { c1: '', '-certainty': '2', ':sequencecheck': '1' }, false, false],
  ['essay', { answer: '' }, false, false],
  ['description', {}, -1, -1],
  ['unknown', { answer: 'a' }, -1, -1],
])('%s with %j: complete %s, gradable %s', (type, answers, isComplete, isGradable) => {
  // The comparison is strict because -1 is truthy, too, and must not pass for true.
  expect(types.isCompleteResponse(question(type), answers)).toBe(isComplete)
  expect(types.isGradableResponse(question(type), answers)).toBe(isGradable)
})

// A missing field equals a blank one, and 1 equals '1', but a missing "answer" differs from '0'.
// Without a handler, even two empty responses are not the same.
test.each<[string, Answers, Answers, boolean]>([
  ['multichoice', { choice0: true, choice2: true }, { choice0: 'true' }, true],
  ['multichoice', { answer: '0' }, {}, false],
  ['match', { sub0: 1, '-certainty': '1' }, { sub0: '1', sub1: '' }, true],
  ['match', { sub0: '1', sub1: '2' }, { sub0: '1' }, false],
  ['unknown', {}, {}, false],
])('%s: %j and %j are the same: %s', (type, before, after, isSame) => {
  expect(types.isSameResponse(question(type), before, after)).toBe(isSame)
})

// A single comma is a decimal one, so '1,5' is read as 1.5, but the two in '1,234,567' separate
// thousands and are dropped. '3x10^5' becomes 3e5. '12abc34' passes because just its two ends are
// looked at.
test('a number counts as having no unit when it begins and ends like one', () => {
  const numbers = [' 12 ', '1,5', '1 000,5', '1,234,567', '3x10^5', '4E-5', ',5', '12abc34']
  const others = ['12 m', '$12', 'abc', '3x10^', '']
  expect([...numbers, ...others].filter(validateUnits)).toEqual(numbers)
})

test.each([
  ['match', 'interactive', 'interactivecountback'],
  ['gapselect', 'interactive', 'interactivecountback'],
  ['multianswer', 'interactive', 'interactivecountback'],
  ['ddmarker', 'interactive', 'interactivecountback'],
  ['multianswer', 'adaptive', 'adaptive'],
  ['randomsamatch', 'interactive', 'interactive'],
  ['essay', 'interactive', 'manualgraded'],
  ['description', 'deferredcbm', 'informationitem'],
])('%s turns %s into %s', (type, preferred, behaviour) => {
  expect(types.getBehaviourForQuestion(question(type), preferred)).toBe(behaviour)
})

test.each([
  ['shortanswer', 3, 'todo', '3', true],
  ['shortanswer', 2, 'todo', '1', false],
  ['shortanswer', 1, 'todo', undefined, false],
  ['multianswer', 2, 'todo', '1', true],
  ['multianswer', 2, 'complete', '1', false],
  ['multianswer', 3, 'todo', '2', false],
  ['description', 5, 'complete', '1', true],
  ['unknown', 1, 'todo', '1', false],
])('%s at step %s (%s) takes answers to step %s: %s', (type, sequencecheck, state, at, isValid) => {
  expect(types.validateSequenceCheck({ ...question(type), sequencecheck, state }, at)).toBe(isValid)
})

// The first HTML has both obstacles, and attachments are looked for first, so they give the
// reason.
test.each([
  ['<div id="filemanager-1"></div> /draftfile.php', 'qx.question.errorattachmentsnotsupported'],
  ['/draftfile.php', 'qx.question.errorinlinefilesnotsupported'],
  ['<textarea></textarea>', undefined],
])('an essay with %s cannot be submitted because of %s', (html, reason) => {
  expect(types.getPreventSubmitMessage(question('essay', html))).toBe(reason)
})
