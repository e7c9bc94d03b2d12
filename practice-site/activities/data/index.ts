/*
 * Ties the database's seed and calls together, and reports the modification times of the entries
 * this caller may see.
 */
import type { Activity } from '../activity.ts'
import { visibleEntries } from './access.ts'
import { seedDatabases } from './content.ts'
import { dataFunctions } from './functions.ts'

export const data: Activity = {
  type: 'data',
  seed: seedDatabases,
  functions: dataFunctions,
  changes: (call, module) => ({
    entries: visibleEntries(call, module).map(({ timemodified }) => timemodified),
  }),
}
