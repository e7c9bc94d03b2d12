import { expect, test } from 'vitest'
import { planCollisions } from './collisions'
import { evalPrerequisites } from './prerequisites'
import { ScormRuntime } from './runtime/runtime'
import { addTime } from './runtime/time'
import type { Values } from './types'
import { toValues } from './user-data'

function start(defaultdata: Values = {}) {
  const saved: Values[] = []
  const userData = { 0: { scoid: 0, userdata: {}, defaultdata } }
  const runtime = new ScormRuntime(
    { userData, mode: 'normal' },
    { save: (_, tracks) => saved.push(toValues(tracks)) > 0 },
  )
  runtime.LMSInitialize('')
  return { runtime, saved }
}

test.each([
  ['cmi.core.exit', null, '404'],
  ['cmi.core.lesson_status._children', null, '202'],
  ['cmi.core.lesson_status._count', null, '203'],
  ['cmi.core._count', null, '201'],
  ['cmi._version', '1', '402'],
  ['cmi.core.student_id', 'x', '403'],
  ['cmi.core.lesson_status', 'not attempted', '405'],
  ['cmi.objectives.0.status', 'not attempted', '0'],
  ['cmi.objectives.1.id', 'a', '201'],
  ['cmi.core.score.raw', '101', '405'],
  ['cmi.core.score.raw', '1,5', '405'],
  ['cmi.core.session_time', '0001:30:00.5', '0'],
  ['cmi.suspend_data', 'two\nlines', '0'],
])('%s with %j gives error %s', (element, value, error) => {
  const { runtime } = start()
  if (value === null) runtime.LMSGetValue(element)
  else runtime.LMSSetValue(element, value)
  expect(runtime.LMSGetLastError()).toBe(error)
})

test.each([
  [{ 'cmi.student_data.mastery_score': '80' }, 'failed'],
  [{}, 'completed'],
])('a finish under %j sends the status %s', (defaults, status) => {
  const { runtime, saved } = start(defaults)
  runtime.LMSSetValue('cmi.core.score.raw', '79.5')
  runtime.LMSSetValue('cmi.interactions.0.id', 'a')
  runtime.LMSFinish('')
  expect(saved).toEqual([
    {
      'cmi.core.lesson_status': status,
      'cmi.core.score.raw': 79.5,
      'cmi.interactions_0.id': 'a',
      'cmi.core.total_time': '00:00:00',
    },
  ])
})

test('times carry', () => expect(addTime('00:59:59.50', '00:00:00.55')).toBe('01:00:00.05'))

test('prerequisites', () => {
  const data = new Map([
    ['a', { status: 'passed' }],
    ['b', { status: 'incomplete' }],
  ])
  const scripts = ['a &amp; ~b', 'a | b & x', "b='i'", '2*{a,b}', 'x<>n']
  expect(scripts.map((script) => evalPrerequisites(script, data))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  expect(() => evalPrerequisites('a && b', data)).toThrow()
})

test('colliding attempts get room from the top down, and late ones go last or are dropped', () => {
  const attempts = [
    { attempt: 2, timecreated: 9, collision: 'diverged' as const },
    { attempt: 3, timecreated: 1, collision: 'created' as const },
    { attempt: 4, timecreated: 2 },
  ]
  expect(planCollisions(attempts, 3, false).moves.join(' ')).toBe('4,5 3,4 2,6')
  expect(planCollisions(attempts, 3, true).dropped).toEqual([2])
})
