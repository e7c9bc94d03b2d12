/*
 * Pins down how the body of a site's answer turns into an answer, a refusal, a passing fault or a
 * marker, and how parameters become the texts that are sent. The tables feed bodies to the judging
 * functions for ordinary, blocking, tokenless and upload calls. Known functions are judged by
 * their shape in `answerShapes`, unknown ones by the options of the call.
 */
import { expect, test } from 'vitest'
import { Refusal, SiteFault } from '@/core/util/refusal'
import {
  judgeAjaxAnswer,
  judgeAnswer,
  judgeSyncAnswer,
  judgeUpload,
  availabilityOf,
} from './answers'
import { EmptyTextError, toCleanTexts, toTexts } from './parameters'

const refusal = (errorcode: string, message = '') => ({ exception: 'e', errorcode, message })

const groupMode = { wsfunction: 'core_group_get_activity_groupmode' }
const contents = { wsfunction: 'core_course_get_contents' }
const count = { wsfunction: 'core_message_get_unread_conversations_count' }
const mark = { wsfunction: 'core_message_mark_all_messages_as_read' }
const view = { wsfunction: 'mod_page_view_page' }
const notes = { wsfunction: 'core_notes_get_course_notes' }
const grades = { wsfunction: 'mod_scorm_get_scorms_by_courses' }
const unusable = { failureKey: 'qx.core.errorinvalidresponse' }

// These rows need `answerShapes` as the build fills it: with an empty table each function would
// fall back to 'object', and the 5 of the unread count would be unusable. Its 0 passes only
// because the shape is 'number'. A member that is null counts as missing, and a `status` counts
// only as a boolean, so 504 gives a gateway away.
test.each([
  [{ groupmode: 0 }, groupMode, { answer: { groupmode: 0 } }],
  [
    { groupmode: 0 },
    { wsfunction: 'local_mobile_core_group_get_activity_groupmode' },
    { answer: { groupmode: 0 } },
  ],
  [{ request_id: 'a1', groupmode: null }, groupMode, unusable],
  [{ message: 'Endpoint request timed out' }, groupMode, unusable],
  [[], contents, { answer: [] }],
  [[], { wsfunction: 'kelvra_course_get_contents' }, { answer: [] }],
  [{ request_id: 'a1' }, contents, unusable],
  [5, count, { answer: 5 }],
  [0, count, { answer: 0 }],
  [true, mark, { answer: true }],
  [{ status: false }, view, { answer: { status: false } }],
  [{ status: 504, title: 'Timeout' }, view, unusable],
  [{}, notes, { answer: {} }],
  [{ warnings: [] }, notes, { answer: { warnings: [] } }],
  [{ request_id: 'a1' }, notes, unusable],
  [{ warnings: [] }, grades, { answer: { warnings: [] } }],
  [{}, grades, unusable],
])('the answer %j to %j comes to %j', (body, params, verdict) => {
  expect(judgeAnswer(body, {}, params)).toEqual(verdict)
})

// Without a `wsfunction` no shape is found, so `typeExpected` decides, 'object' by default: a list
// passes, and 0 is no answer unless a number is expected. Exceptions are explained before the type
// is checked, hence the expired session despite 'boolean'. The code 'constructor' must not find an
// inherited member in the lookup tables. A refusal without a message takes its code as text.
test.each([
  [[], {}, { answer: [] }],
  [5, { typeExpected: 'number' }, { answer: 5 }],
  [0, { typeExpected: 'number' }, { answer: 0 }],
  [0, {}, { failureKey: 'qx.core.serverconnection' }],
  ['', {}, { failureKey: 'qx.core.serverconnection' }],
  [null, { responseExpected: false }, { answer: {} }],
  ['<html>', {}, { failureKey: 'qx.core.errorinvalidresponse' }],
  [true, {}, { failureKey: 'qx.core.errorinvalidresponse' }],
  [refusal('nopermissions', 'No'), {}, { failure: new Refusal('No') }],
  [refusal('invalidtoken'), { typeExpected: 'boolean' }, { failure: 'qxCoreSessionExpired' }],
  [
    refusal('accessexception', 'Invalid token - token expired - check time'),
    {},
    { failure: 'qxCoreSessionExpired' },
  ],
  [
    refusal('accessexception', 'No access'),
    {},
    { failure: new Refusal('No access', 'not-offered') },
  ],
  [refusal('sitemaintenance'), {}, { failureKey: 'qx.core.sitemaintenance' }],
  [refusal('constructor', 'Odd'), {}, { failure: new Refusal('Odd') }],
  [refusal('nopermissions'), {}, { failure: new Refusal('nopermissions') }],
  [{ debuginfo: 'x', message: 'Bad value' }, {}, { failure: 'Error. Bad value' }],
  [{ exception: 'com.x.E', message: 'GENERAL' }, {}, { failure: 'GENERAL' }],
] as const)(
  'the answer %j of an unknown function, with %j, comes to %j',
  (body, options, verdict) => {
    expect(judgeAnswer(body, options, {})).toEqual(verdict)
  },
)

test('a failed write is blamed on emoji only when there were any', () => {
  const failed = refusal('dmlwriteexception', 'Cannot write')
  // The emoji sits two levels deep, so the search has to descend into lists and records.
  expect(judgeAnswer(failed, {}, { posts: [{ text: 'Hi 👋' }] })).toEqual({
    failure: 'qxCoreUnicodeNotSupported',
  })
  // This code is one of the site's database troubles, which may pass, so the result is a
  // `SiteFault` and not a `Refusal`.
  expect(judgeAnswer(failed, {}, { posts: [{ text: 'Hi' }] })).toEqual({
    failure: new SiteFault('Cannot write'),
  })
})

test('a synchronous call fails with the text of the site', () => {
  const expired = refusal('invalidtoken', 'Invalid token')
  // `judgeAnswer` would turn this code into the marker for an expired session; here the message
  // wins, and the code serves only when there is no message.
  expect(judgeSyncAnswer(expired, {}, {})).toEqual({ failure: 'Invalid token' })
})

// A list holds one record per call, and the first one counts; a bare record refuses all calls
// together. An empty list and a page of HTML both end as an error without text or code.
test.each([
  [[{ error: false, data: { a: 1 } }], { answer: { a: 1 } }],
  [[], { error: undefined, errorcode: '' }],
  ['<html>', { error: undefined, errorcode: '' }],
  [
    { error: 'Off', errorcode: 'servicenotavailable' },
    { error: new Refusal('Off'), errorcode: 'servicenotavailable' },
  ],
  [
    [{ error: true, exception: { message: 'Unknown', errorcode: 'invalidrecord' } }],
    { error: new Refusal('Unknown'), errorcode: 'invalidrecord' },
  ],
])('the answer %j to a call without a token comes to %j', (body, verdict) => {
  expect(judgeAjaxAnswer(body)).toEqual(verdict)
})

test('an error code tells whether a function exists', () => {
  expect(['invalidrecord', 'other', ''].map(availabilityOf)).toEqual([-1, 1, 0])
})

// The status is 200 in each row, so the body alone decides. 7 is valid JSON but no record. A
// refusal inside the list needs no code, whereas an exception without one is taken for a lost
// connection, unlike in `judgeAnswer`, which passes its message on.
test.each([
  ['[{"itemid":5,"filename":"a.txt"}]', { answer: { itemid: 5, filename: 'a.txt' } }],
  ['', { failureKey: 'qx.core.serverconnection' }],
  ['<html>', { failureKey: 'qx.core.errorinvalidresponse' }],
  ['7', { failureKey: 'qx.core.errorinvalidresponse' }],
  ['{"error":"Too large","errorcode":"x"}', { failure: new Refusal('Too large') }],
  ['[{"error":"Virus found"}]', { failure: new Refusal('Virus found') }],
  ['{"exception":"e","errorcode":"x","message":"No"}', { failure: new Refusal('No') }],
  ['{"exception":"com.x.E","message":"GENERAL"}', { failureKey: 'qx.core.serverconnection' }],
])('the answer %s to an upload comes to %j', (text, verdict) => {
  expect(judgeUpload(200, text)).toEqual(verdict)
})

test('sends every value as a text and nothing for what is absent', () => {
  const sent = { id: 5, ok: true, none: null, list: [1, undefined, { a: false }], gone: undefined }
  const list = ['1']
  // Writing to index 2 leaves a hole at 1, where the sent list has its undefined: later items must
  // keep their index.
  list[2] = { a: 'false' } as never
  expect(toTexts(sent)).toEqual({ id: '5', ok: 'true', list })
  // `toEqual` treats a hole like an undefined item, so the keys show that nothing is sent for
  // index 1.
  expect(Object.keys(toTexts(sent).list as object)).toEqual(['0', '2'])
})

test('cleans texts, but does not send what would be left of an emoji alone', () => {
  expect(toCleanTexts({ text: 'Hi 👋!' })).toEqual({ text: 'Hi !' })
  // A blank text stays, because no emoji was taken out of it.
  expect(toCleanTexts({ text: ' ' })).toEqual({ text: ' ' })
  // The second emoji is a joined sequence; neither its joiner nor the spaces may count as
  // remaining text.
  expect(() => toCleanTexts({ posts: [{ text: ' 👋 👩‍🏫' }] })).toThrow(EmptyTextError)
  // With true as the second argument, the emptied text is let through instead of throwing.
  expect(toCleanTexts({ posts: [{ text: '👋' }] }, true)).toEqual({ posts: [{ text: '' }] })
})
