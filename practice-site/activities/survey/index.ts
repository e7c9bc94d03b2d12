/*
 * Connects surveys to the practice site; an answer from any user moves the time that `changes`
 * reports.
 */
import type { Activity } from '../activity.ts'
import { seedSurveys } from './content.ts'
import { findSurvey, surveyFunctions } from './functions.ts'

export const survey: Activity = {
  type: 'survey',
  seed: seedSurveys,
  functions: surveyFunctions,
  changes: ({ state }, { instance }) => ({ answers: [findSurvey(state, instance).timeanswered] }),
}
