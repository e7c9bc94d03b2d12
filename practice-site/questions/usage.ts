import { need, Refusal } from '../refusal.ts'
import { autosaveSlot, finishSlot, processSlot } from './behaviours.ts'
import type { Response } from './question-type.ts'
import { correctnessOf, isActive, maxMarkOf, startSlot, type Slot } from './slot.ts'
import type { BankQuestion } from './types/index.ts'

/** The questions of one attempt. Slot numbers count from 1. */
export interface Usage {
  id: number
  slots: Slot[]
}

/** The fields of a form, as the application sends them. */
export type FormFields = { name: string; value: string }[]

export function startUsage(id: number, behaviour: string, questions: BankQuestion[]): Usage {
  return { id, slots: questions.map((question) => startSlot(question, behaviour)) }
}

export function slotOf(usage: Usage, slot: number): Slot {
  return need(usage.slots[slot - 1], `slot ${slot}`)
}

export function prefixOf(usage: Usage, slot: number): string {
  return `q${usage.id}:${slot}_`
}

/** Saves a form and acts on its buttons. Refuses all of it when one sequence check is out of date. */
export function processAnswers(usage: Usage, data: FormFields) {
  for (const [slot, submitted] of submissionsIn(usage, data)) processSlot(slot, submitted)
  for (const { name } of data) {
    const redone = name.match(/^redoslot(\d+)$/)?.[1]
    if (redone) redo(usage, Number(redone))
  }
}

/** Keeps a form's answers without recording a step, so that its sequence checks stay valid. */
export function autosaveAnswers(usage: Usage, data: FormFields) {
  for (const [slot, submitted] of submissionsIn(usage, data)) autosaveSlot(slot, submitted)
}

/** Grades every question that is still open. */
export function finishUsage(usage: Usage) {
  usage.slots.forEach(finishSlot)
}

export function gradeManually(usage: Usage, number: number, mark: number, comment?: string) {
  const slot = slotOf(usage, number)
  const fraction = mark / maxMarkOf(slot.question)
  Object.assign(slot, { fraction, comment, state: `mangr${correctnessOf(fraction)}` })
  slot.sequencecheck++
}

/** Nothing while a question waits for a teacher. */
export function totalMark({ slots }: Usage): number | undefined {
  if (slots.some(({ state }) => state === 'needsgrading')) return undefined
  return slots.reduce((sum, { question, fraction = 0 }) => sum + fraction * maxMarkOf(question), 0)
}

export function maxTotalMark(questions: BankQuestion[]): number {
  return questions.reduce((sum, question) => sum + maxMarkOf(question), 0)
}

/** The questions that a form holds, which are those whose sequence check it has. */
function submissionsIn(usage: Usage, data: FormFields): [Slot, Response][] {
  return usage.slots.flatMap((slot, index): [Slot, Response][] => {
    const prefix = prefixOf(usage, index + 1)
    const own = data.filter(({ name }) => name.startsWith(prefix))
    const submitted: Response = Object.fromEntries(
      own.map(({ name, value }) => [name.slice(prefix.length), value]),
    )
    if (!(':sequencecheck' in submitted)) return []
    if (Number(submitted[':sequencecheck']) !== slot.sequencecheck) {
      throw new Refusal(
        'submissionoutofsequence',
        'This question has been changed elsewhere since you opened it. Your answers were not saved.',
      )
    }
    return [[slot, submitted]]
  })
}

function redo(usage: Usage, number: number) {
  const slot = slotOf(usage, number)
  if (isActive(slot)) throw new Refusal('cannotredo', 'This question is not finished yet.')
  const sequencecheck = slot.sequencecheck + 1
  usage.slots[number - 1] = { ...startSlot(slot.question, slot.behaviour), sequencecheck }
}
