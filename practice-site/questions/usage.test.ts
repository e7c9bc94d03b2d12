/*
 * Plays attempts through from start to marking by submitting forms, and checks totals, sequence
 * checks and states. formOf gives each field the prefix of its slot and adds the sequence check,
 * without which the slot would be skipped as not being in the form.
 */
import { expect, test } from 'vitest'
import * as site from './index.ts'

const { bank } = site

function formOf(usage: site.Usage, slot: number, fields: Record<string, string>): site.FormFields {
  // Reads the sequence check at the time of the call, so a form built before a later save becomes
  // outdated.
  const all = { ':sequencecheck': String(site.slotOf(usage, slot).sequencecheck), ...fields }
  const prefix = site.prefixOf(usage, slot)
  return Object.entries(all).map(([name, value]) => ({ name: prefix + name, value }))
}

test('the right responses earn every mark, once the essays have been graded', () => {
  const questions: site.BankQuestion[] = Object.values(bank)
  const usage = site.startUsage(1, 'deferredfeedback', questions)
  const forms = questions.flatMap((question, index) =>
    formOf(usage, index + 1, site.typeOf(question).rightResponse(question)),
  )
  site.processAnswers(usage, forms)
  site.finishUsage(usage)
  // The essays still wait for a teacher, so there is no total yet.
  expect(site.totalMark(usage)).toBeUndefined()

  questions.forEach(({ type, mark = 1 }, index) => {
    if (type === 'essay') site.gradeManually(usage, index + 1, mark)
  })
  expect(site.totalMark(usage)).toBe(site.maxTotalMark(questions))
})

test('a form with one outdated sequence check is refused whole', () => {
  const usage = site.startUsage(1, 'deferredfeedback', [bank.pigment, bank.chromosomes])
  // Has to be built before the next line saves the same slot and raises its sequence check.
  const outdated = formOf(usage, 2, { answer: '23' })
  site.processAnswers(usage, formOf(usage, 2, { answer: '46' }))
  const form = [...formOf(usage, 1, { answer: 'green' }), ...outdated]
  expect(() => site.processAnswers(usage, form)).toThrow(/changed elsewhere/)
  // Slot 1 had a valid check and came first, yet it stays empty as well.
  expect(usage.slots.map(({ response }) => response)).toEqual([{}, { answer: '46' }])
})

test('neither an untouched form nor an auto-save is a step, but the auto-save is graded', () => {
  const usage = site.startUsage(1, 'deferredfeedback', [bank.plantParts])
  site.processAnswers(usage, formOf(usage, 1, { choice0: 'false', choice1: 'false' }))
  site.autosaveAnswers(usage, formOf(usage, 1, { choice0: 'false', choice1: 'true' }))
  expect(usage.slots[0]).toMatchObject({ sequencecheck: 1, state: 'todo' })
  site.finishUsage(usage)
  expect(usage.slots[0]).toMatchObject({ state: 'gradedpartial', fraction: 0.5 })
})
