/*
 * Joins the seed data with the read and write functions of assignments, and gives the times by
 * which changes to submissions and to the caller's grade can be noticed.
 */
import type { Activity } from '../activity.ts'
import { seedAssignments } from './content.ts'
import { readFunctions } from './reads.ts'
import { findAssign } from './records.ts'
import { writeFunctions } from './writes.ts'

export const assign: Activity = {
  type: 'assign',
  seed: seedAssignments,
  functions: { ...readFunctions, ...writeFunctions },
  changes({ state, user }, { instance }) {
    const { submissions, grades } = findAssign(state, instance)
    const own = submissions.filter(
      ({ userid, status }) => status !== 'new' && [0, user.id].includes(userid),
    )
    // Without a grade the time is 0.
    return {
      submissions: own.map(({ timemodified }) => timemodified),
      grades: [grades[user.id]?.time ?? 0],
    }
  },
}
