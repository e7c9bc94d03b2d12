/*
 * Joins the seeds and functions of the feedback into one activity. Its changes report the times of
 * everyone's submissions, but only the caller's own unfinished attempt.
 */
import type { Activity } from '../activity.ts'
import { findFeedback } from './access.ts'
import { seedFeedbacks } from './content.ts'
import { formFunctions } from './form.ts'
import { reportFunctions } from './reports.ts'

export const feedback: Activity = {
  type: 'feedback',
  seed: seedFeedbacks,
  functions: { ...formFunctions, ...reportFunctions },
  changes({ state, user }, { instance }) {
    const { submissions, unfinished } = findFeedback(state, instance)
    const own = unfinished[user.id]
    return {
      attemptsfinished: submissions.map(({ timemodified }) => timemodified),
      attemptsunfinished: own ? [own.timemodified] : [],
    }
  },
}
