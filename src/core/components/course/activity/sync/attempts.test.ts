import { expect, test } from 'vitest'
import { decide, type Origin, type SendAttempt } from './attempts'

const form = (version: string, answer?: number) => ({ version, origin: 'form' as const, answer })
const record = (version: string, answer?: number) => ({
  version,
  origin: 'record' as const,
  answer,
})

type Case = [string, Origin, SendAttempt<number, string>[], string]

/** What is done for version "b", as text; "edit" where the site can change what it has. */
const cases: Case[] = [
  ['nothing has arrived', 'form', [form('a'), form('b')], 'send'],
  ['it has arrived itself', 'form', [form('a'), form('b', 7)], 'done 7'],
  ['an earlier version has arrived', 'form', [form('a', 7), form('b')], 'send, or edit 7'],
  ['of two earlier versions both have', 'form', [form('a', 7), form('c', 8)], 'send, or edit 8'],
  ['both have arrived', 'form', [form('a', 7), form('b', 8)], 'done 8'],
  ['it looks like an earlier version', 'form', [form('a', 7), form('b', 7)], 'send, or edit 7'],
  ['it waits, and an editor has sent a newer one', 'record', [record('b'), form('c', 8)], 'done 8'],
  ['both of these have arrived', 'record', [record('b', 7), form('c', 8)], 'done 8'],
  ['the newer one has not arrived', 'record', [record('b', 7), form('c')], 'done 7'],
  ['neither has', 'record', [record('b'), form('c')], 'send'],
  [
    'the newer one looks like an old one',
    'record',
    [record('a', 7), form('c', 7)],
    'send, or edit 7',
  ],
  [
    'it waits since the editor sent another',
    'record',
    [record('a'), record('c', 8)],
    'send, or edit 8',
  ],
]

test.each(cases)('%s, from the %s', (_, origin, attempts, expected) => {
  const steps = [false, true].map((canAmend) => {
    const step = decide({ version: 'b', origin, canAmend }, attempts)
    if (step.do === 'send') return 'send'
    return step.do === 'done' ? `done ${step.answer}` : `edit ${step.earlier}`
  })
  expect([...new Set(steps)].join(', or ')).toBe(expected)
})
