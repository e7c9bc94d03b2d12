/*
 * Checks what `decide` answers for version "b" after earlier attempts, once where the site cannot
 * change what it has and once where it can, and writes both outcomes as one text.
 */
import { expect, test } from 'vitest'
import { decide, type SendAttempt } from './attempts'

const sent = (version: string, answer?: number) => ({ version, answer })

type Case = [string, SendAttempt<number, string>[], string]

/** What is done for version "b", as text; "edit" where the site can change what it has. */
const cases: Case[] = [
  ['nothing has arrived', [sent('a'), sent('b')], 'send'],
  ['it has arrived itself', [sent('a'), sent('b', 7)], 'done 7'],
  ['an earlier version has arrived', [sent('a', 7), sent('b')], 'send, or edit 7'],
  ['of two earlier versions both have', [sent('a', 7), sent('c', 8)], 'send, or edit 8'],
  ['both have arrived', [sent('a', 7), sent('b', 8)], 'done 8'],
  ['it looks like an earlier version', [sent('a', 7), sent('b', 7)], 'send, or edit 7'],
]

test.each(cases)('%s', (_, attempts, expected) => {
  const steps = [false, true].map((canAmend) => {
    const step = decide({ version: 'b', canAmend }, attempts)
    if (step.do === 'send') return 'send'
    return step.do === 'done' ? `done ${step.answer}` : `edit ${step.earlier}`
  })
  // Equal outcomes merge: two sends read "send", while a send and an edit read "send, or edit 7".
  expect([...new Set(steps)].join(', or ')).toBe(expected)
})
