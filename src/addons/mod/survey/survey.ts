/*
 * Reads surveys and their questions from the site, sends answers, and drops cached readings that
 * have become outdated. A survey is found in its course's list, by course module or by its own id,
 * while questions have a cache key per survey. That is why the list and the questions are
 * invalidated separately. `list` also evens out `surveydone`, on which callers decide whether a
 * form is shown and whether answers have arrived.
 */
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { confirmWrite } from '@/core/util/failures'
import { withNumbers } from '@/core/util/records'
import type { SurveyAnswer, SurveyQuestion, SurveyRecord } from './wire'

export const qxaModSurveyComponent = 'qxaModSurvey'

const questionsKeyOf = (surveyId: number) => `qxaModSurvey:questions:${surveyId}`

/** Talks to the site about surveys. Screens submit through `$qxaModSurveySync`, which can wait. */
export class Survey extends ActivityService<SurveyRecord> {
  readonly component = qxaModSurveyComponent
  protected override readonly needs = [
    'mod_survey_get_questions',
    'mod_survey_get_surveys_by_courses',
    'mod_survey_submit_answers',
  ]

  getSurvey(courseId: number, moduleId: number, how?: Reading): Promise<SurveyRecord> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  getSurveyById(courseId: number, surveyId: number, how?: Reading): Promise<SurveyRecord> {
    return this.find(courseId, 'id', surveyId, how)
  }

  /** Whether the site has the user's answers. Asks it, never the cache. False for a survey that is gone. */
  async isDoneOnSite(courseId: number, surveyId: number, siteId?: string): Promise<boolean> {
    const surveys = await this.list(courseId, { siteId, cache: 'never' })
    // `list` converts `surveydone` but not the id, which may be text as well, so it is made a
    // number before the strict comparison. An empty list gives false.
    return surveys.some(({ id, surveydone }) => Number(id) === surveyId && surveydone)
  }

  getQuestions(surveyid: number, how?: Reading): Promise<SurveyQuestion[]> {
    const key = questionsKeyOf(surveyid)
    return this.readMember('mod_survey_get_questions', 'questions', { surveyid }, key, how)
  }

  async submitAnswersOnline(surveyid: number, answers: SurveyAnswer[], siteId?: string) {
    const data = { surveyid, answers }
    // A text question may be left blank, so the value of an answer can be empty.
    const preSets = { mayEmptyTexts: true }
    // A reply alone does not prove that the answers were stored; its `status` has to be looked at
    // too.
    await confirmWrite(
      await this.write('mod_survey_submit_answers', data, siteId, preSets),
      'status',
    )
  }

  async logView(surveyid: number): Promise<void> {
    await this.report('mod_survey_view_survey', { surveyid })
  }

  /**
   * Enough after a submit, which changes `surveydone` in the list but not the questions.
   */
  invalidateSurveyData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  /** Invalidates the list of the course's surveys and, given an id, the questions of that survey. */
  async invalidateSurvey(courseId: number, surveyId?: number, siteId?: string): Promise<void> {
    await this.invalidateSurveyData(courseId, siteId)
    if (surveyId) await this.invalidate([questionsKeyOf(surveyId)], siteId)
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    // The questions are cached under the survey's id, and here just the module's id is known. The
    // lookup comes before the list is invalidated; if it fails, nothing is invalidated.
    const { id } = await this.getSurvey(courseId, moduleId, { siteId })
    await this.invalidateSurvey(courseId, id, siteId)
  }

  /** The course's surveys. Some sites send `surveydone` as text. */
  protected async list(courseId: number, how?: Reading) {
    const surveys = await this.readList(
      'mod_survey_get_surveys_by_courses',
      'surveys',
      courseId,
      how,
    )
    // As text, "0" would be truthy and pass for a survey that is done.
    return surveys.map((survey) => withNumbers(survey, 'surveydone'))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModSurvey: Survey
  }
}
