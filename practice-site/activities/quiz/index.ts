/*
 * Connects the quiz to the practice site; a change shows as the modification times of the attempts
 * that attemptsOf gives.
 */
import type { Activity } from '../activity.ts'
import { attemptsOf } from './attempts.ts'
import { seedQuizzes } from './content.ts'
import { quizFunctions } from './functions.ts'

export const quiz: Activity = {
  type: 'quiz',
  seed: seedQuizzes,
  functions: quizFunctions,
  changes: (call, { instance }) => ({
    attempts: attemptsOf(call, instance).map(({ timemodified }) => timemodified),
  }),
}
