/*
 * Checks how useLoadedInput merges a new load with the user's edits: a table covers records, which
 * merge member by member, and a second test covers an array and markSaved. Each new load needs a
 * nextTick before the value is compared, as the watcher has not run until then.
 */
import { nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import { useLoadedInput } from './loaded-input'

const form = (grade: string, team = true, outcomes: Record<string, number> = {}) => ({
  grade,
  team,
  outcomes,
})

test.each([
  ['nothing, and follows the site', form('5'), form('7', false), form('7', false)],
  ['one field, and keeps that alone', form('6'), form('7', false), form('6', false)],
  [
    'a part that had no value',
    form('5', true, { 3: 1 }),
    form('5', true, { 4: 2 }),
    form('5', true, { 3: 1, 4: 2 }),
  ],
  ['what the site now has too', form('7'), form('7'), form('7')],
])('the user changes %s', async (_, edited, next, expected) => {
  // With 5/true loaded, 6/true edited and 7/false next, the grade was edited and stays 6, while
  // team was untouched and becomes false.
  const loaded = ref(form('5'))
  const input = useLoadedInput(() => loaded.value)
  input.value.value = edited
  loaded.value = next
  await nextTick()
  expect(input.value.value).toEqual(expected)
})

test('a list is one value; once saved, it follows the site again', async () => {
  const loaded = ref<number[] | undefined>()
  const { value, isChanged, markSaved } = useLoadedInput(() => loaded.value)
  loaded.value = [1]
  await nextTick()
  expect([value.value, isChanged.value]).toEqual([[1], false])
  // An array is no record, so [2] stays whole beside the new [1, 3] and still counts as a change.
  value.value = [2]
  loaded.value = [1, 3]
  await nextTick()
  expect([value.value, isChanged.value]).toEqual([[2], true])
  markSaved()
  expect(isChanged.value).toBe(false)
  loaded.value = []
  await nextTick()
  expect(value.value).toEqual([])
})
