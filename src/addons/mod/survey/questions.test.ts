/*
 * Feeds small made-up questions to `formatQuestions` and checks the names, numbers, lead-ins and
 * options of the fields that come out. The second test hands the resulting fields on to
 * `initialAnswers`, so both functions are checked against the same survey.
 */
import { expect, test } from 'vitest'
import { formatQuestions, initialAnswers } from './questions'
import type { SurveyQuestion } from './wire'

const question = (id: number, details: Partial<SurveyQuestion>) => ({
  ...{ id, text: 'it rains', type: 1, parent: 0, multi: '', options: 'a,b' },
  ...details,
})
const format = (...questions: SurveyQuestion[]) =>
  formatQuestions(questions, { prefer: 'I prefer that', found: 'I found that' })

test.each([
  [1, ['1 q2 it rains']],
  [2, ['1 qP2 it rains']],
  [3, ['1 qP2 I prefer that it rains', '2 q2 I found that it rains']],
])('a sub-question of a header of type %i', (type, expected) => {
  // The header yields no field of its own, so the first section holds just what question 2 turned
  // into: one field, or two for type 3.
  const [{ fields }] = format(question(1, { type, multi: '2' }), question(2, { parent: 1 }))
  expect(fields.map(({ num, name, text }) => `${num} ${name} ${text}`)).toEqual(expected)
})

test('numbers run across headers, and single questions stand apart and are optional', () => {
  // Parent 99 matches no question here, so question 3 is treated as a single one and opens a
  // section without a header.
  const sections = format(
    question(1, { multi: '2' }),
    question(2, { parent: 1 }),
    question(3, { parent: 99, options: '<b>a</b> &amp; b,c' }),
    question(4, { type: 0, options: '' }),
    question(5, { multi: ['6'] }),
    question(6, { parent: 5 }),
  )
  const fields = sections.flatMap(({ fields }) => fields)
  expect(sections.map(({ fields }) => fields.map(({ num }) => num))).toEqual([[1], [2, 3], [4]])
  expect(initialAnswers(fields)).toEqual({ q2: '-1', q3: '0', q4: '', q6: '-1' })
  // The options are split at the commas first, then each is turned into plain text.
  expect([fields[1].options, fields[2].options]).toEqual([['a & b', 'c'], []])
})
