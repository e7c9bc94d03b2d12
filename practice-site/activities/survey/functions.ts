/*
 * Answers the web service calls about surveys. A user's answers are stored under their id, and the
 * presence of that key alone marks the survey as done. Submitting also completes the module and
 * moves the time that shows a change.
 */
import { now } from '../../content/dates.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { int, list, record, text } from '../../parameters.ts'
import { findById } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import type { CourseModule, SiteState } from '../../state.ts'
import { complete, defineList, defineView, describeInstance, openInstance } from '../modules.ts'
import type { Survey } from './content.ts'

export function findSurvey({ surveys }: SiteState, id: number): Survey {
  return findById(surveys, id, 'survey')
}

/**
 * Lists only the questions without a parent, for the seeded survey "1,4,7,8"; the children are
 * found through their headings. `surveydone` is 1 or 0.
 */
function describeSurvey(call: Call, module: CourseModule) {
  const { questions, answers } = findSurvey(call.state, module.instance)
  return {
    ...describeInstance(call, module),
    questions: questions.flatMap(({ id, parent }) => (parent ? [] : id)).join(','),
    surveydone: Number(call.user.id in answers),
  }
}

const submission = { surveyid: int, answers: list(record({ key: text, value: text })) }

export const surveyFunctions: Functions = {
  mod_survey_get_surveys_by_courses: defineList('survey', 'surveys', describeSurvey),

  mod_survey_get_questions: define({ surveyid: int }, (call, { surveyid }) => {
    openInstance(call, 'survey', surveyid)
    return { questions: findSurvey(call.state, surveyid).questions, warnings: [] }
  }),

  mod_survey_submit_answers: define(submission, (call, { surveyid, answers }) => {
    const module = openInstance(call, 'survey', surveyid)
    const survey = findSurvey(call.state, surveyid)
    // Checks for the key and not for its content, so an empty submission also counts, and a second
    // one is refused before anything changes.
    if (call.user.id in survey.answers) {
      throw new Refusal('alreadysubmitted', 'You have already submitted this survey.')
    }
    // If a key is sent twice, the last value stays.
    survey.answers[call.user.id] = Object.fromEntries(answers.map(({ key, value }) => [key, value]))
    survey.timeanswered = now()
    complete(module, call.user.id)
    return { status: true, warnings: [] }
  }),

  mod_survey_view_survey: defineView('survey', 'surveyid'),
}
