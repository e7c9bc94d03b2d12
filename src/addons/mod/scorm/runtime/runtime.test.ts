/*
 * Plays the part of a package against the runtime, with a mocked host in place of saving and
 * launching. The tests call the LMS functions in the order a package would, then look at the
 * answer, the last error and the tracks that reached the host. Between them they cover the error
 * codes, the session's order of calls, what a commit sends, the status and total time at a finish,
 * resuming, and autocommit.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Values } from '../types'
import { toValues } from '../player/user-data'
import { ScormRuntime, type RuntimeHost, type RuntimeSetup } from './runtime'
import { addTime } from './time'

/**
 * Returns a runtime whose SCO 2 is already initialised, so a test that calls LMSInitialize first
 * gets a refusal, and the session goes on.
 */
function start(setup: Partial<RuntimeSetup> = {}, defaultdata: Values = {}, userdata: Values = {}) {
  const host = { save: vi.fn<RuntimeHost['save']>(() => true), launch: vi.fn() }
  const userData = { 2: { scoid: 2, userdata, defaultdata } }
  const runtime = new ScormRuntime({ userData, mode: 'normal', ...setup }, host)
  runtime.loadSco(2)
  runtime.LMSInitialize('')
  // One object for each save, in order, so index 1 is the second save.
  const saved = () => host.save.mock.calls.map(([, tracks]) => toValues(tracks))
  return { runtime, saved, ...host }
}

// Every row gets a new runtime with empty arrays. That is why index 1 is refused with 201: index 0
// has to be written first.
test.each([
  // A value of null stands for a read.
  ['', null, '201'],
  ['cmi.core.exit', null, '404'],
  ['cmi.core.lesson_status._children', null, '202'],
  ['cmi.core.lesson_status._count', null, '203'],
  ['cmi.core._count', null, '201'],
  ['cmi.unknown', 'x', '201'],
  ['cmi._version', '1', '402'],
  ['cmi.core.student_id', 'x', '403'],
  ['cmi.core.lesson_status', 'not attempted', '405'],
  ['cmi.objectives.0.status', 'not attempted', '0'],
  ['cmi.objectives.1.id', 'a', '201'],
  ['cmi.objectives.0.id', 'a b', '405'],
  ['cmi.interactions.0.objectives.1.id', 'a', '201'],
  ['cmi.interactions.0.time', '12:60:00', '405'],
  ['cmi.core.score.raw', '', '0'],
  ['cmi.core.score.raw', '101', '405'],
  ['cmi.core.score.raw', '1,5', '405'],
  ['cmi.student_preference.text', '-2', '405'],
  ['cmi.core.session_time', '0001:30:00.5', '0'],
  ['cmi.core.session_time', '00:30:00,5', '405'],
  ['cmi.suspend_data', 'two\nlines', '0'],
  ['cmi.core.lesson_location', 'x'.repeat(256), '405'],
])('%s with %j gives error %s', (element, value, error) => {
  const { runtime } = start()
  if (value === null) runtime.LMSGetValue(element)
  else expect(runtime.LMSSetValue(element, value)).toBe(String(error === '0'))
  expect(runtime.LMSGetLastError()).toBe(error)
})

test('calls out of turn are refused, and a failed save answers "false"', () => {
  const { runtime, save } = start()
  // The call under test is the argument, so it has run by the time its error is read.
  const withError = (answer: string) => `${answer} ${runtime.LMSGetLastError()}`
  expect(withError(runtime.LMSInitialize(''))).toBe('false 101')
  expect(withError(runtime.LMSCommit('now'))).toBe('false 201')
  save.mockReturnValue(false)
  expect(withError(runtime.LMSFinish(''))).toBe('false 101')
  // The finish has ended the session although its save failed, so reads give 301 and the SCO can
  // be initialised again.
  expect(withError(runtime.LMSGetValue('cmi._version'))).toBe(' 301')
  expect(withError(runtime.LMSInitialize(''))).toBe('true 0')
})

test('stored arrays are counted in any order, and a commit sends only what has changed', () => {
  const stored = { 'cmi.interactions_10.id': 'k', 'cmi.interactions_2.id': 'c' }
  const { runtime, saved } = start({}, { 'cmi.comments': 'a', 'cmi.suspend_data': 's' }, stored)
  // The highest index, 10, decides the count, not the number of stored entries.
  expect(runtime.LMSGetValue('cmi.interactions._count')).toBe('11')
  runtime.LMSCommit('')
  runtime.LMSSetValue('cmi.comments', 'b')
  runtime.LMSSetValue('cmi.suspend_data', 's')
  runtime.LMSSetValue('cmi.core.session_time', '00:01:00')
  runtime.LMSSetValue('nav.event', 'continue')
  runtime.LMSCommit('')
  // The new comment is appended to the old one. The suspend data was set to the value it had, and
  // neither the session time nor the navigation request is sent by a commit.
  expect(saved()[1]).toEqual({ 'cmi.comments': 'ab' })
})

// 79.5 is below the mastery score of 80, hence "failed". Without a mastery score the untouched
// status simply becomes "completed".
test.each([
  [{ 'cmi.student_data.mastery_score': '80' }, 'failed'],
  [{}, 'completed'],
])('a finish under %j sends the status %s', (defaults, status) => {
  const { runtime, saved } = start({}, defaults)
  runtime.LMSSetValue('cmi.core.score.raw', '79.5')
  runtime.LMSSetValue('cmi.interactions.0.id', 'a')
  runtime.LMSFinish('')
  expect(saved()).toEqual([
    {
      'cmi.core.lesson_status': status,
      'cmi.core.score.raw': 79.5,
      'cmi.interactions_0.id': 'a',
      'cmi.core.total_time': '00:00:00',
    },
  ])
})

// The first sitting uses the session that start has opened. The second one adds its 2 minutes to
// the 10 that the runtime remembers, as the user data in the setup is not reloaded.
test('a SCO that is launched again in one play resumes, and its times add up', () => {
  const { runtime, saved } = start()
  const sit = (time: string) => {
    runtime.LMSInitialize('')
    const entry = runtime.LMSGetValue('cmi.core.entry')
    runtime.LMSSetValue('cmi.core.exit', 'suspend')
    runtime.LMSSetValue('cmi.core.session_time', time)
    runtime.LMSFinish('')
    return [entry, saved().at(-1)?.['cmi.core.total_time']]
  }
  expect(sit('00:10:00')).toEqual(['', '00:10:00'])
  expect(sit('00:02:00')).toEqual(['resume', '00:12:00'])
})

test('a SCO that is left suspended without a status or a finish resumes in the same play', () => {
  const { runtime } = start()
  runtime.LMSSetValue('cmi.suspend_data', 'page 7')
  runtime.LMSSetValue('cmi.core.exit', 'suspend')
  // No LMSFinish came before, so ending the page has to close the session itself.
  runtime.endPage()
  runtime.LMSInitialize('')
  expect(runtime.LMSGetValue('cmi.core.entry')).toBe('resume')
})

// 59.50 and 0.55 seconds make 60.05, which carries into the minutes and from there into the hours.
test('times carry', () => expect(addTime('00:59:59.50', '00:00:00.55')).toBe('01:00:00.05'))

test('autocommit saves a minute after a change, but not once the page has ended', () => {
  // The fake clock has to be in place before the first write, which starts the timer. Restoring it
  // through onTestFinished also works when an expectation fails.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { runtime, save } = start({ autocommit: true })
  const track = { element: 'cmi.core.lesson_location', value: 'one' }
  runtime.LMSSetValue(track.element, track.value)
  expect(save).not.toHaveBeenCalled()
  vi.advanceTimersByTime(60000)
  expect(save).toHaveBeenCalledExactlyOnceWith(2, expect.arrayContaining([track]))
  runtime.LMSSetValue(track.element, 'two')
  runtime.endPage()
  // The second save comes from endPage, which also cancels the timer that the second write had
  // started.
  expect(save).toHaveBeenCalledTimes(2)
  expect(vi.getTimerCount()).toBe(0)
})

// The package makes no navigation request here, so the setting alone decides.
test.each([
  [true, [['next']]],
  [false, []],
])('with auto %s a finished SCO launches %j', (auto, launches) => {
  const { runtime, launch } = start({ auto })
  runtime.LMSFinish('')
  expect(launch.mock.calls).toEqual(launches)
})
