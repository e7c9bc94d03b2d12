/*
 * Ties the choice's seed and calls together, and reports the time its answers last changed as its
 * sign of change.
 */
import type { Activity } from '../activity.ts'
import { seedChoices } from './content.ts'
import { choiceFunctions, findChoice } from './functions.ts'

export const choice: Activity = {
  type: 'choice',
  seed: seedChoices,
  functions: choiceFunctions,
  changes: ({ state }, { instance }) => ({ answers: [findChoice(state, instance).timeanswered] }),
}
