/*
 * Checks custom profile fields from the drawn input to the value that the site gets. `send` mounts
 * a field as a sign-up does, waits for its input, fills it if asked to, and lets the delegate
 * collect the data from the same model; a field with nothing to send gives undefined. Other tests
 * call the date helpers directly, or register a handler of their own in the `qx` that is booted
 * anew before each test.
 */
import { h, reactive } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import type { FieldModel, ProfileFieldProps } from '@/core/components/user/fields'
import QxUserProfileField from '@/core/components/user/ui/QxUserProfileField.vue'
import type { ProfileField } from '@/core/components/user/wire'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { dateInputOf, formatStoredDate } from './datetime'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

/** What the sign-up sends for a field once its input has been shown, and perhaps filled in. */
async function send(settings: ProfileField, typed?: string, model: FieldModel = reactive({})) {
  const field = { shortname: 'x', name: 'Field', ...settings }
  mountForTest(qx, () => h(QxUserProfileField, { field, model, signup: true, edit: true }))
  const input = page.getByLabelText('Field')
  // The input's component comes from a dynamic import, so it is not there right after mounting. A
  // locked field has to pass as well: signing up leaves it editable.
  await expect.element(input).toBeEnabled()
  if (typed) await input.fill(typed)
  const data = await qx.$qxUserProfileFieldsDelegate.getDataForFields([field], true, 'email', model)
  return data[0]?.value
}

const seconds = (date: Date) => date.getTime() / 1000

// Without a default, a checkbox or menu sends nothing, but a text field sends an empty string.
// Months count from 0 in `Date`, so `new Date(2000, 6, 1)` is local midnight on July 1, which a
// bare date has to match in any time zone.
test.each<[ProfileField, string | undefined, unknown]>([
  [{ datatype: 'checkbox', defaultdata: null }, undefined, undefined],
  [{ datatype: 'checkbox', defaultdata: '0' }, undefined, 0],
  [{ datatype: 'checkbox', defaultdata: '1', locked: 1 }, undefined, 1],
  [{ datatype: 'menu', param1: 'a\r\nb' }, undefined, undefined],
  [{ datatype: 'menu', param1: 'a\r\nb', defaultdata: 'b' }, undefined, 'b'],
  [{ datatype: 'text', defaultdata: null }, undefined, ''],
  [{ datatype: 'text', param2: 'many' }, '<b>Old</b> school', 'Old school'],
  [{ datatype: 'datetime' }, undefined, undefined],
  [{ datatype: 'datetime' }, '2000-07-01', seconds(new Date(2000, 6, 1))],
  [{ datatype: 'datetime', param3: '1' }, '2000-07-01T09:30', seconds(new Date(2000, 6, 1, 9, 30))],
])('%j, filled with %s, sends %s', async (field, typed, value) => {
  expect(await send(field, typed)).toBe(value)
})

test.each([
  [true, undefined, ''],
  [false, undefined, ''],
  [true, 'Ponds <b>and</b> moss', 'Ponds <b>and</b> moss'],
  [false, 'Ponds\nand moss', '<p>Ponds<br>and moss</p>'],
])('a text area (rich: %s) keeps %j and sends it as %j', async (isRich, earlier, text) => {
  vi.spyOn(qx.$qxUtil, 'isRichTextEditorEnabled').mockResolvedValue(isRich)
  // The key is `profile_field_` plus the short name `x` that `send` gives the field. The format is
  // left out here, and is sent as 1.
  const model = reactive(earlier ? { profile_field_x: { text: earlier } } : {})
  expect(await send({ datatype: 'textarea', defaultdata: null }, undefined, model)).toBe(
    JSON.stringify({ text, format: 1 }),
  )
})

// A date before 1970 is a negative number and still shown; only 0 counts as never set.
test.each([
  [seconds(new Date(1965, 3, 18)), 'April 18, 1965'],
  [seconds(new Date(2007, 3, 18, 9, 30)), 'April 18, 2007 9:30 AM'],
  [0, undefined],
])('the stored date %i is shown as %s', (value, shown) => {
  expect(formatStoredDate(String(value), 'LLL')).toBe(shown)
})

test('the years of a date field limit its input', () => {
  const years = { param1: '1990', param2: '2010' }
  expect(dateInputOf(years)).toEqual({ type: 'date', min: '1990-01-01', max: '2010-12-31' })
  // A year of `0` sets no limit: `min` is then undefined, which `toEqual` treats like a missing
  // key.
  expect(dateInputOf({ ...years, param1: '0', param3: '1' })).toEqual({
    type: 'datetime-local',
    max: '2010-12-31T23:59:59',
  })
})

test('a field of an add-on is drawn by the component that its handler names', () => {
  const { $qxUserProfileFieldsDelegate: types } = qx
  types.registerHandler('test', 'stars', { getDirectiveName: () => 'test-stars' })
  types.components.set('test-stars', ({ field }: ProfileFieldProps) =>
    h('p', `${field.value} stars`),
  )
  const field = { type: 'stars', name: 'Rating', value: '3' }
  const host = mountForTest(qx, () => h(QxUserProfileField, { field, signup: true }))
  expect(host.textContent).toBe('3 stars')
})

// The value 0 is sent although it is falsy, while `empty` has no entry in the model and is left
// out.
test("a type without its own data sends the model's value; an unknown type sends nothing", async () => {
  const { $qxUserProfileFieldsDelegate: types } = qx
  types.registerHandler('test', 'stars', { getDirectiveName: () => '' })
  const fields = [
    { type: 'stars', shortname: 'a' },
    { type: 'stars', shortname: 'empty' },
    { type: 'unknown', shortname: 'a' },
  ]
  expect(await types.getDataForFields(fields, true, 'email', { profile_field_a: 0 })).toEqual([
    { type: 'stars', name: 'profile_field_a', value: 0 },
  ])
})
