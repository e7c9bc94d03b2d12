/*
 * Moves a slot from state to state as answers are saved, checked and finished. A submitted form is
 * first merged with the stored response, then recorded as a step, and only then judged, because
 * checking and closing read the slot's own response. Autosaved values stay outside the steps:
 * finishing records them, while processing a form drops them. Once a slot has left the active
 * states, none of the exported functions changes it.
 */
import type { Response } from './question-type.ts'
import {
  asksCertainty,
  awaitsTryAgain,
  correctnessOf,
  hasCheckButton,
  isActive,
  isComplete,
  isGradable,
  triesLeft,
  type Slot,
} from './slot.ts'
import { typeOf } from './types/index.ts'

/** The share of the mark that each wrong try costs. */
const penalty = 1 / 3

/** The share of the mark by certainty, from 1 to 3. */
const certaintyShares = { right: [0.5, 0.75, 1], wrong: [0, -0.25, -0.5] }

/** Applies what a form holds for one question. A step is recorded only when something changes. */
export function processSlot(slot: Slot, submitted: Response) {
  if (!isActive(slot)) return
  if (awaitsTryAgain(slot)) {
    if (submitted['-tryagain']) record(slot, { isChecked: false })
    return
  }
  // A processed form supersedes autosaved values, even when it turns out to change nothing.
  slot.autosaved = undefined
  const response = responseIn(slot, submitted)
  if (submitted['-submit'] && hasCheckButton(slot)) {
    record(slot, { response, isChecked: false })
    check(slot)
  } else if (hasChanged(slot, response)) {
    record(slot, { response, isChecked: false })
    slot.state = savedState(slot)
  }
}

export function autosaveSlot(slot: Slot, submitted: Response) {
  if (isActive(slot) && !awaitsTryAgain(slot)) slot.autosaved = responseIn(slot, submitted)
}

export function finishSlot(slot: Slot) {
  if (!isActive(slot)) return
  record(slot, { response: slot.autosaved ?? slot.response, autosaved: undefined })
  // Tested first because a description is never gradable and would otherwise end as "gaveup".
  if (slot.behaviour === 'informationitem') slot.state = 'finished'
  else if (!isGradable(slot, slot.response)) slot.state = 'gaveup'
  else if (slot.behaviour === 'manualgraded') slot.state = 'needsgrading'
  else close(slot)
}

function record(slot: Slot, changes: Partial<Slot>) {
  Object.assign(slot, changes)
  slot.sequencecheck++
}

/** A form without any of the type's fields keeps the answer; otherwise it replaces all of it. */
function responseIn({ question, response }: Slot, submitted: Response): Response {
  const fields = typeOf(question).fields(question)
  // Starting from an empty object also drops an earlier certainty, unless the form sends it again.
  const kept = fields.some((name) => name in submitted) ? {} : response
  const isAnswer = (name: string) => [...fields, '-certainty', '-seen'].includes(name)
  const sent = Object.entries(submitted).filter(([name]) => isAnswer(name))
  return { ...kept, ...Object.fromEntries(sent) }
}

/** An untouched form is no change, whatever its fields send for "nothing". */
function hasChanged(slot: Slot, response: Response): boolean {
  // A select left at "0" differs from a missing value, so while neither response is gradable, only
  // names starting with "-" are compared.
  const isAnswered = isGradable(slot, response) || isGradable(slot, slot.response)
  return Object.keys({ ...slot.response, ...response })
    .filter((name) => isAnswered || name.startsWith('-'))
    .some((name) => (slot.response[name] ?? '') !== (response[name] ?? ''))
}

function savedState(slot: Slot): string {
  if (slot.behaviour === 'informationitem') return slot.response['-seen'] ? 'complete' : 'todo'
  if (hasCheckButton(slot)) return 'todo'
  if (isComplete(slot)) return 'complete'
  return isGradable(slot, slot.response) ? 'invalid' : 'todo'
}

function gradeOf({ question, response }: Slot): number {
  return typeOf(question).grade(question, response)
}

/** The "Check" button. */
function check(slot: Slot) {
  if (!isComplete(slot)) {
    slot.state = 'invalid'
    return
  }
  const isRight = correctnessOf(gradeOf(slot)) === 'right'
  const isAdaptive = slot.behaviour.startsWith('adaptive')
  // `triesLeft` still counts the present try: with two hints it gives 3, 2 and 1, so the third
  // wrong try closes the slot.
  const mayTryAgain = slot.behaviour.startsWith('interactive') && !isRight && triesLeft(slot) > 1
  if (!isAdaptive && !mayTryAgain) return close(slot)
  // Must come before `failedTries` grows, or a try would pay for its own failure. A first try
  // worth 0.5 earns 0.5; a right second one earns 1 - 1/3 = 0.67.
  if (isAdaptive) slot.fraction = earnedShare(slot)
  if (!isRight) slot.failedTries++
  slot.isChecked = true
  slot.state = isRight ? 'complete' : 'todo'
}

function close(slot: Slot) {
  slot.fraction = earnedShare(slot)
  // Follows the bare grade, so a right answer after penalties is still "gradedright".
  slot.state = `graded${correctnessOf(gradeOf(slot))}`
}

function earnedShare(slot: Slot): number {
  const grade = gradeOf(slot)
  if (asksCertainty(slot)) {
    const certainty = Number(slot.response['-certainty'] || 1) - 1
    // A grade of 0.5 at certainty 2 earns 0.375; a grade of 0 at certainty 3 costs 0.5.
    return grade ? grade * certaintyShares.right[certainty] : certaintyShares.wrong[certainty]
  }
  const lost = slot.behaviour === 'adaptivenopenalty' ? 0 : slot.failedTries * penalty
  // The best share so far stands: if a checked try earned 0.5, closing on it gives 0.5 - 0.33 =
  // 0.17, and 0.5 is kept.
  return Math.max(grade - lost, slot.fraction ?? 0)
}
