/*
 * Runs `readAnswerCell` on one cell for each kind of control, and on a cell without any.
 */
import { expect, test } from 'vitest'
import { readAnswerCell } from './report'

test.each([
  [
    '<input type="button" value="Begin" disabled> <b>Next</b>',
    { buttonText: 'Begin', content: '<b>Next</b>' },
  ],
  [
    '<input type="checkbox" name="answer[1]" checked disabled> <i class="highlight">Frond</i>',
    { checked: true, highlight: true, content: '<i class="highlight">Frond</i>' },
  ],
  ['<input type="text" value="7.5" disabled>', { value: '7.5' }],
  [
    'Oak <select disabled><option>Cone</option><option selected>Acorn</option></select>',
    { value: 'Acorn', content: 'Oak' },
  ],
  ['<p>An essay</p>', { content: '<p>An essay</p>' }],
])('the answer in the cell %s is found by its control', (html, answer) => {
  // `toMatchObject` ignores further properties, so each case lists just those that matter to it;
  // the checkbox case, for instance, leaves out `isCheckbox`.
  expect(readAnswerCell(html)).toMatchObject(answer)
})
