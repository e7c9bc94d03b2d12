/*
 * Checks the loose comparison, copying, flattening and flag parsing of the record helpers, mostly
 * through tables of edge cases. The inputs mix types on purpose, since the helpers accept numbers,
 * texts and missing values for the same field.
 */
import { reactive } from 'vue'
import { expect, test } from 'vitest'
import * as records from './records'

// With 0 levels two objects are equal before their keys are looked at. With 1 level, `a: 1` meets
// undefined and differs, while nested objects still count as equal. 0 and false differ because
// "false" parses to NaN, which leaves the strict comparison.
test.each([
  [5, '5.0', 0, true],
  [0, false, 0, false],
  [undefined, null, 0, true],
  ['a', 'a', 0, true],
  [{ a: 1 }, { b: 2 }, 0, true],
  [{ a: 1 }, { b: 2 }, 1, false],
  [{ a: 1 }, { a: '1', b: 2 }, 1, true],
  [{ a: { b: 1 } }, { a: { b: 2 } }, 1, true],
  [{ a: { b: 1 } }, { a: { b: 2 } }, 2, false],
  [{ a: () => 1 }, { a: 5 }, 1, true],
])('%j compared from the left with %j over %i levels is %s', (a, b, levels, equal) => {
  expect(records.basicLeftCompare(a, b, levels)).toBe(equal)
})

test('a copy is deep and not reactive', () => {
  const watched = reactive({ a: [{ b: 1 }] })
  const copied = records.copy(watched)
  watched.a[0].b = 2
  expect(copied).toEqual({ a: [{ b: 1 }] })
  // `structuredClone` throws on a proxy, so this also proves that no nested value stayed reactive.
  expect(() => structuredClone(copied)).not.toThrow()
})

test('records are flattened to named values', () => {
  const record = { b: { c: 2, d: [3, 4] }, a: 1 }
  const entries = records.objectToArrayOfObjects(record, 'name', 'value', true)
  expect(entries).toEqual([
    { name: 'a', value: 1 },
    { name: 'b[c]', value: 2 },
    { name: 'b[d][0]', value: 3 },
    { name: 'b[d][1]', value: 4 },
  ])
  expect(records.objectToKeyValueMap(entries, 'name', 'value')).toMatchObject({ a: 1, 'b[c]': 2 })
})

test('lists lose their duplicates and keep their order', () => {
  expect(records.uniqueArray([3, 1, 3, 2, 1])).toEqual([3, 1, 2])
  const merged = records.mergeArraysWithoutDuplicates([{ id: 1 }], [{ id: 2 }, { id: 1 }], 'id')
  expect(merged).toEqual([{ id: 1 }, { id: 2 }])
})

test('flags are read in every form in which they arrive', () => {
  const flags = [
    false,
    'false',
    0,
    '00',
    '0abc',
    true,
    'true',
    '01',
    1.9,
    undefined,
    null,
    '',
    'no',
    2,
  ]
  // `parseInt` reads leading digits only: "0abc" gives 0 and 1.9 gives 1. 2, "no" and missing
  // values are neither on nor off.
  expect(flags.filter(records.isFalseOrZero)).toEqual([false, 'false', 0, '00', '0abc'])
  expect(flags.filter(records.isTrueOrOne)).toEqual([true, 'true', '01', 1.9])
})

test('a missing value counts as an empty text', () => {
  const same = (a: object, b: object) => records.sameAtKeyMissingIsBlank({ ...a }, { ...b }, 'a')
  expect(same({}, { a: '' })).toBe(true)
  expect(same({ a: 1 }, { a: '1' })).toBe(true)
  // Only undefined becomes a blank text; null stays null and so differs from it.
  expect(same({ a: null }, {})).toBe(false)
})
