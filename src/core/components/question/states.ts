/**
 * Turns a state name into its wording key, CSS class and active flag, using one table for both
 * checking and lookup. For example, `gaveup` gives `notanswered`, `qx-question-notanswered` and
 * `finished: true`.
 */
export interface QuestionState {
  name: StateName
  class: string
  /** The end of its language key, after "qx.question.". */
  status: string
  /** Whether the question can still be answered. */
  active: boolean
  finished: boolean
}

/**
 * Membership in this table is what makes a state active; a state added to `statuses` alone counts
 * as finished.
 */
const activeStatuses = {
  todo: 'notyetanswered',
  invalid: 'invalidanswer',
  complete: 'answersaved',
  unknown: 'unknown',
}

const statuses = {
  ...activeStatuses,
  needsgrading: 'requiresgrading',
  finished: 'complete',
  gaveup: 'notanswered',
  gradedwrong: 'incorrect',
  gradedpartial: 'partiallycorrect',
  gradedright: 'correct',
  mangrwrong: 'incorrect',
  mangrpartial: 'partiallycorrect',
  mangrright: 'correct',
}

export type StateName = keyof typeof statuses

export function getState(name: StateName): QuestionState
export function getState(name: string | undefined): QuestionState | undefined
export function getState(name = ''): QuestionState | undefined {
  if (!isStateName(name)) return undefined
  const status = statuses[name]
  const active = name in activeStatuses
  return { name, class: `qx-question-${status}`, status, active, finished: !active }
}

function isStateName(name: string): name is StateName {
  // Own keys only, so that an inherited name such as "toString" is no state.
  return Object.hasOwn(statuses, name)
}
