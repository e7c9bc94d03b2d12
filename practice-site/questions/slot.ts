import type { Response } from './question-type.ts'
import { typeOf, type BankQuestion } from './types/index.ts'

/** One question within an attempt. Plain data, so that it can be part of the site's state. */
export interface Slot {
  question: BankQuestion
  behaviour: string
  state: string
  /** The number of recorded steps. Answers must name the step that they follow. */
  sequencecheck: number
  /** With the behaviour's "-certainty" or "-seen". */
  response: Response
  /** Shown in place of `response`, but not yet a step. */
  autosaved?: Response
  /** The share of the mark, once there is one. */
  fraction?: number
  /** How often a wrong response has been checked. */
  failedTries: number
  /** Whether the present response has been checked and may still be improved. */
  isChecked?: boolean
  comment?: string
}

export function startSlot(question: BankQuestion, preferredBehaviour: string): Slot {
  const behaviour = typeOf(question).behaviour?.(preferredBehaviour) ?? preferredBehaviour
  return { question, behaviour, state: 'todo', sequencecheck: 1, response: {}, failedTries: 0 }
}

export function isActive({ state }: Slot): boolean {
  return ['todo', 'invalid', 'complete'].includes(state)
}

export function maxMarkOf({ type, mark = 1 }: BankQuestion): number {
  return type === 'description' ? 0 : mark
}

export const asksCertainty = ({ behaviour }: Slot) => behaviour.endsWith('cbm')

export const hasCheckButton = ({ behaviour }: Slot) =>
  /^(adaptive|immediate|interactive)/.test(behaviour)

/** An interactive question is locked from a wrong try until "Try again" is pressed. */
export function awaitsTryAgain(slot: Slot): boolean {
  return slot.behaviour.startsWith('interactive') && isActive(slot) && !!slot.isChecked
}

export function triesLeft({ question, failedTries }: Slot): number {
  return (question.hints?.length ?? 0) + 1 - failedTries
}

export function isGradable({ question }: Slot, response: Response): boolean {
  const type = typeOf(question)
  return (type.isGradable ?? type.isComplete)(question, response)
}

export function isComplete(slot: Slot): boolean {
  const { question, response } = slot
  const lacksCertainty = asksCertainty(slot) && !response['-certainty']
  return typeOf(question).isComplete(question, response) && !lacksCertainty
}

export function correctnessOf(fraction: number): 'wrong' | 'partial' | 'right' {
  if (fraction < 0.001) return 'wrong'
  return fraction > 0.999 ? 'right' : 'partial'
}
