import { expect, test } from 'vitest'
import { param } from './form'

test.each([
  [
    { f: 'core_x', ids: [5, 7], options: { name: 'a b' } },
    'f=core_x&ids%5B0%5D=5&ids%5B1%5D=7&options%5Bname%5D=a%20b',
  ],
  [{ a: [{ b: { c: true } }], d: -0.25 }, 'a%5B0%5D%5Bb%5D%5Bc%5D=true&d=-0.25'],
  [{ a: null, b: undefined, c: [] }, ''],
  // An omitted item of a list still leaves its separator.
  [{ a: [null, 2] }, '&a%5B1%5D=2'],
  [{ a: [2, null] }, 'a%5B0%5D=2&'],
  // A lone surrogate must not make the encoding throw.
  [{ a: 'é\ud83d' }, 'a=%C3%A9%EF%BF%BD'],
])('encodes %j', (record, encoded) => {
  expect(param(record)).toBe(encoded)
})
