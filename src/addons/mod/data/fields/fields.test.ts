/*
 * Runs the field types through the functions that read, check and apply an edit or a search, with
 * plain objects in place of a form's controls. Inputs become values to send, which are checked and
 * laid over the old content, and the result is compared with the same inputs again. The handlers
 * come from the delegate, whose types are made ready before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { dayjs } from '@/core/util/dates'
import { bootForTest } from '@/testing/boot'
import { applyValues, checkFields } from '../contents'
import { getEditDataFromForm, getSearchDataFromForm, hasEditDataChanged } from '../form'
import { findImage } from './files'
import { describePlace } from './latlong'
import type { Content, Inputs } from './types'

let qx: Services
beforeEach(async () => {
  qx = bootForTest()
  // Until this is done getPluginHandler finds no type, and a field without a handler sends nothing
  // and counts as unchanged.
  await qx.$qxaModDataFieldsDelegate.updateHandlers()
})

const fieldOf = (type: string, required = false) => ({
  id: 7,
  dataid: 1,
  name: 'F',
  type,
  required,
})
const fileOf = (filename: string) => ({ filename, fileurl: `https://site.example/9/${filename}` })
const [image, thumbnail] = [fileOf('a.png'), fileOf('thumb_a.png')]
/**
 * The thumbnail stands first, so code that took the first file instead of matching the name would
 * fail.
 */
const picture = { content: 'a.png', content1: 'Alt', files: [thumbnail, image] }
/**
 * Holds a placeholder for the file's address and a "\r\n", while a textarea element gives back the
 * real address and "\n".
 */
const html = { content: '<img src="@@PLUGINFILE@@/a.png">\r\n', files: [image] }

// "0" must count as filled, and "$&" would change if it were used as the replacement in a
// String.replace. The date is midnight UTC of that day, 17293 days of 86400 seconds.
test.each<[string, Inputs, Content]>([
  ['text', { f_7: '$&' }, { content: '$&' }],
  ['number', { f_7: '0' }, { content: '0' }],
  ['checkbox', { f_7: { red: true, green: false, blue: true } }, { content: 'red##blue' }],
  ['multimenu', { f_7: 'red###blue' }, { content: 'red##blue' }],
  ['date', { f_7: '2017-05-07' }, { content: '1494115200' }],
  ['latlong', { f_7_0: '51.5', f_7_1: '0' }, { content: '51.5', content1: '0' }],
  ['file', { f_7_file: { files: [image] } }, { content: 'a.png', files: [image] }],
  ['picture', { f_7_file: { files: [image] }, f_7_alttext: 'A' }, { content1: 'A' }],
])(
  'what is typed into a %s is shown while it waits, and is then unchanged',
  async (type, inputs, shown) => {
    // Required, so that the check below also proves that each value counts as filled.
    const fields = [fieldOf(type, true)]
    expect(await hasEditDataChanged(qx, inputs, fields, {})).toBe(true)
    const values = await getEditDataFromForm(qx, inputs, fields, {})
    expect(await checkFields(qx, fields, values)).toEqual([])
    const contents = applyValues(qx, {}, fields, values)
    expect(contents[7]).toMatchObject(shown)
    // What is now stored must equal the same inputs, or a form opened again would count as changed
    // before anyone typed.
    expect(await hasEditDataChanged(qx, inputs, fields, contents)).toBe(false)
  },
)

// Each original is filled, so toSend lets the empty values through. The picture keeps its
// alternative text, which does not make up for the missing file when the field is required.
test.each<[string, Inputs, Content]>([
  ['text', { f_7: '' }, { content: 'a' }],
  ['checkbox', { f_7: { red: false } }, { content: 'red' }],
  ['textarea', { f_7: '' }, html],
  ['latlong', { f_7_0: '', f_7_1: '' }, { content: '1', content1: '2' }],
  ['picture', { f_7_file: { files: [] }, f_7_alttext: 'Alt' }, picture],
])('a %s can be emptied, unless it is required', async (type, inputs, original) => {
  const values = await getEditDataFromForm(qx, inputs, [fieldOf(type)], { 7: original })
  expect(applyValues(qx, { 7: original }, [fieldOf(type)], values)[7]?.content).toBe('')
  expect(await checkFields(qx, [fieldOf(type)], values)).toEqual([])
  expect(await checkFields(qx, [fieldOf(type, true)], values)).toHaveLength(1)
})

// The textarea row differs from its original in address and line break until both are normalised.
// "f_70" begins with "f_7" but belongs to another field, which is why inForm compares with a "_"
// at the end.
test.each<[string, string, Inputs, Content?]>([
  ['an untouched new date', 'date', { f_7: dayjs().format('YYYY-MM-DD') }],
  ['a text with a file', 'textarea', { f_7: `<img src="${image.fileurl}">\n` }, html],
  [
    'a picture with a thumbnail',
    'picture',
    { f_7_file: { files: [image] }, f_7_alttext: 'Alt' },
    picture,
  ],
  ['a field that the template leaves out', 'text', { f_70: 'other' }, { content: 'a' }],
  ['a type that nobody handles', 'colour', { f_7: 'red' }],
])('%s is no change', async (_name, type, inputs, original) => {
  expect(await hasEditDataChanged(qx, inputs, [fieldOf(type)], { 7: original })).toBe(false)
})

test.each([
  ['a paragraph', {}, '<p>a<br>b</p>'],
  ['it came, if nobody has changed it', { 7: { content: 'a\r\nb' } }, 'a\nb'],
])('without the rich editor a text is sent as %s', async (_name, contents, sent) => {
  vi.spyOn(qx.$qxUtil, 'isRichTextEditorEnabled').mockResolvedValue(false)
  // Only the first value is the text; its format and its files follow.
  const [text] = await getEditDataFromForm(qx, { f_7: 'a\nb' }, [fieldOf('textarea')], contents)
  expect(text.value).toBe(sent)
})

// The expected values are JSON, so a text has quotes and the flag 1 has none. An empty menu adds
// no criterion, and a date adds some only if its "f_7_z" box is checked.
test.each<[string, Inputs, Record<string, string>]>([
  ['menu', { f_7: '', fn: 'Maya' }, { fn: '"Maya"' }],
  ['checkbox', { f_7: { a: true }, f_7_allreq: { 1: true } }, { f_7: '["a"]', f_7_allreq: 'true' }],
  ['date', { f_7: '2017-05-07', f_7_z: { 1: false } }, {}],
  [
    'date',
    { f_7: '2017-05-07', f_7_z: { 1: true } },
    { f_7_y: '"2017"', f_7_m: '"05"', f_7_d: '"07"', f_7_z: '1' },
  ],
])('the search in a %s with %j', (type, inputs, expected) => {
  const criteria = getSearchDataFromForm(qx, inputs, [fieldOf(type)])
  expect(Object.fromEntries(criteria.map(({ name, value }) => [name, value]))).toEqual(expected)
})

// Zero counts as north or east, and only the pair 0, 0 is taken for no place.
test.each([
  ['-12.3', '45', '12.3000°S 45.0000°E'],
  ['0', '-45', '0.0000°N 45.0000°W'],
  ['0', '0', undefined],
])('the place %s, %s reads %s', (content, content1, text) => {
  expect(describePlace({ content, content1 }, false)?.text).toBe(text)
})

test('the list prefers the thumbnail', () => {
  expect([findImage(picture, true), findImage(picture)]).toEqual([thumbnail, image])
  // Without a thumbnail, the full image serves the list too.
  expect(findImage({ ...picture, files: [image] }, true)).toBe(image)
})

test('an add-on can add a type, but not take one over', async () => {
  const { $qxaModDataFieldsDelegate: types } = qx
  const component = { render: () => null }
  expect(types.registerHandler('addon', 'text', {})).toBe(false)
  expect(types.registerHandler('addon', 'colour', {})).toBe(true)
  // The empty handler names no component, so the default name is the one that is looked up.
  types.registerComponent('qxa-mod-data-field-colour', component)
  // Registering only stores the handler; this second run puts it among those that getPluginHandler
  // finds.
  await types.updateHandlers()
  expect(types.getComponent(fieldOf('colour'))).toBe(component)
})
