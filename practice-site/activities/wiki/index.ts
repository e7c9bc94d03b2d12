/*
 * Describes the wiki as an activity by joining its seed data, its functions and the times at which
 * its pages changed.
 */
import type { Activity } from '../activity.ts'
import { listSubwikis } from './access.ts'
import { seedWikis } from './content.ts'
import { wikiFunctions } from './functions.ts'

export const wiki: Activity = {
  type: 'wiki',
  seed: seedWikis,
  functions: wikiFunctions,
  // Covers just the subwikis that `listSubwikis` gives for this call.
  changes: (call, module) => ({
    pages: listSubwikis(call, module).flatMap(({ pages }) =>
      pages.map(({ timemodified }) => timemodified),
    ),
  }),
}
