/*
 * Checks which received items deserve a system notification, with each case run in both time units
 * so that a wrong conversion shows up.
 */
import { expect, test } from 'vitest'
import { isNewItem, noItem } from './new-items'

const now = Date.UTC(2026, 0, 10)
const hour = 3600000

test.each([
  { name: 'a newer item', id: 8, age: hour, last: { id: 7, age: 2 * hour }, isNew: true },
  { name: 'the same id as text', id: '7', age: hour, last: { id: 7, age: 2 * hour }, isNew: false },
  { name: 'an item as old', id: 8, age: hour, last: { id: 7, age: hour }, isNew: false },
  { name: 'the first item', id: 8, age: 23 * hour, isNew: true },
  { name: 'an item of yesterday', id: 8, age: 25 * hour, isNew: false },
])('$name is new: $isNew', ({ id, age, last, isNew }) => {
  for (const [unit, divisor] of [
    ['seconds', 1000],
    ['milliseconds', 1],
  ] as const) {
    const item = { id, timecreated: (now - age) / divisor }
    // `noItem` has time 0, so without a last item only the age limit of a day decides: 23 hours
    // pass, 25 do not.
    const known = last ? { id: last.id, timecreated: (now - last.age) / divisor } : noItem
    expect(isNewItem(item, known, now, unit)).toBe(isNew)
  }
})
