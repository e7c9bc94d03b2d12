/*
 * Registers the forum's seed, functions and change times.
 */
import type { Activity } from '../activity.ts'
import { seedForums } from './content.ts'
import { forumFunctions } from './functions.ts'
import { visibleDiscussions } from './access.ts'

export const forum: Activity = {
  type: 'forum',
  seed: seedForums,
  functions: forumFunctions,
  // Uses only visible discussions, so posts hidden from the caller do not show up as changes.
  changes: (call, module) => ({
    discussions: visibleDiscussions(call, module).flatMap(({ posts }) =>
      posts.map(({ created }) => created),
    ),
  }),
}
