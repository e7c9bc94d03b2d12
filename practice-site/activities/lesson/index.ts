/*
 * Registers the lesson activity with the handlers for playing and for reports.
 */
import type { Activity } from '../activity.ts'
import { findLesson, retakesOf } from './access.ts'
import { seedLessons } from './seed.ts'
import { lessonFunctions } from './functions.ts'
import { reportFunctions } from './reports.ts'

export const lesson: Activity = {
  type: 'lesson',
  seed: seedLessons,
  functions: { ...lessonFunctions, ...reportFunctions },
  // Covers the caller's own retakes, finished or not, and gives the times at which questions were
  // answered and content pages seen.
  changes({ state, user }, { instance }) {
    const retakes = retakesOf(findLesson(state, instance), user.id)
    return {
      questionattempts: retakes.flatMap(({ attempts }) => attempts.map(({ timeseen }) => timeseen)),
      pagesviewed: retakes.flatMap(({ views }) => views.map(({ timeseen }) => timeseen)),
    }
  },
}
