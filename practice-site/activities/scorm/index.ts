/*
 * Connects SCORM packages to the practice site; tracks stored by any user move the time that
 * `changes` reports.
 */
import type { Activity } from '../activity.ts'
import { seedScorms } from './content.ts'
import { findScorm, scormFunctions } from './functions.ts'

export const scorm: Activity = {
  type: 'scorm',
  seed: seedScorms,
  functions: scormFunctions,
  changes: ({ state }, { instance }) => ({ tracks: [findScorm(state, instance).timetracked] }),
}
