/*
 * Registers the glossary activity and reports the modification times of the entries that
 * visibleEntries gives for the caller as its changes.
 */
import type { Activity } from '../activity.ts'
import { seedGlossaries } from './content.ts'
import { visibleEntries } from './describe.ts'
import { glossaryFunctions } from './functions.ts'

export const glossary: Activity = {
  type: 'glossary',
  seed: seedGlossaries,
  functions: glossaryFunctions,
  changes: (call, module) => ({
    entries: visibleEntries(call, module).map(({ timemodified }) => timemodified),
  }),
}
