/*
 * Pins down the edge cases of reading, rounding and writing numbers and sizes, mostly as tables of
 * input and expected result.
 */
import { expect, test } from 'vitest'
import {
  formatPixelsSize,
  formatFloat,
  roundToDecimals,
  unformatFloat,
  toPlainNumber,
} from './numbers'
import { sumFileSizes } from './sizes'

// 1.005 is stored slightly below its written value, so multiplying by 100 and rounding would give
// 1 instead of 1.01. Halves go up, also below zero: -2.5 becomes -2.
test.each([
  [1.234, 2, 1.23],
  [1.005, 2, 1.01],
  [2.5, 0, 3],
  [-2.5, 0, -2],
  ['0.125', 2, 0.13],
  [null, 2, NaN],
  ['', 2, NaN],
  [1e-7, 2, 0],
  [1e21, 2, 1e21],
])('%s with %i decimals is %s', (number, decimals, rounded) => {
  expect(roundToDecimals(number, decimals)).toBe(rounded)
})

// Blank text and null give an empty string, while false stands for undefined and for text that is
// no number.
test('numbers use the separator of the language', () => {
  const typed = ['1,5', '1 000 000', ' 7 ', '   ', 'abc', null, undefined]
  expect(typed.map((text) => unformatFloat(text, ','))).toEqual([
    1.5,
    1000,
    7,
    '',
    false,
    '',
    false,
  ])
  expect([1.5, 0, undefined].map((number) => formatFloat(number, ','))).toEqual(['1,5', '0', ''])
})

test('a CSS size without a unit is in pixels', () => {
  expect(['50%', '3px', 320, '12.7', 'wide', undefined].map(formatPixelsSize)).toEqual([
    '50%',
    '3px',
    '320px',
    '12px',
    '',
    '',
  ])
})

// A size of 0 is known; a missing one makes `total` false.
test('a sum of file sizes says whether it is complete', () => {
  expect(sumFileSizes([{ filesize: 3 }, { filesize: 0 }])).toEqual({ size: 3, total: true })
  expect(sumFileSizes([{ filesize: 3 }, {}])).toEqual({ size: 3, total: false })
})

// A comma groups digits only where three follow and the number does not begin with 0: `45,000` is
// 45000, but `2,5` and `0,125` are decimals.
test.each([
  ['45,000', true, '45000'],
  ['-1,234,567.5', true, '-1234567.5'],
  ['2,5', true, '2.5'],
  ['0,125', true, '0.125'],
  ['1,250', false, '1.250'],
  ['1.250,5', false, '1250.5'],
  ['1.250', false, '1.250'],
  ['١٬٢٥٠٫٥', true, '1250.5'],
  ['۲٫۵', false, '2.5'],
  ['－１２．５', true, '-12.5'],
  ['−３', true, '-3'],
  ['ー３', false, '-3'],
  ['10²', true, '10²'],
])('%s is typed where commas group digits: %s', (typed, commasGroup, plain) => {
  expect(toPlainNumber(typed, commasGroup)).toBe(plain)
})
