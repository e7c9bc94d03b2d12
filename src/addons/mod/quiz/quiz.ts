import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import type { GradeItem } from '@/core/components/grades/wire'
import type { Site } from '@/core/sites/site'
import { siteTime } from '@/core/sites/time'
import type { Amendments, CallParams } from '@/core/sites/types'
import { roundToDecimals } from '@/core/util/numbers'
import { withNumbers } from '@/core/util/records'
import { bySlot, isAttemptFinished, openPages, type Attempt } from './attempts'
import { allPages, qxaModQuizComponent } from './constants'
import type { ReviewOptions } from './grades'
import { toFields, type PreflightData } from './online'
import {
  ATTEMPT_IN_PROGRESS,
  type AttemptAccess,
  type AttemptReview,
  type Options,
  type QuizAccess,
  type QuizQuestion,
  type QuizRecord,
} from './wire'

function cacheKey(kind: string, ...ids: (number | string)[]): string {
  return [qxaModQuizComponent, kind, ...ids].join(':')
}

/** The start of the cache keys that go on with a further id, such as that of a page. */
function cachePrefix(kind: string, id: number): string {
  return cacheKey(kind, id, '')
}

/** How to read an attempt: from the download, however old, if it is played offline, else from the site. */
export function readingFor(offline: boolean, siteId?: string): Reading {
  return { siteId, cache: offline ? 'any-age' : 'never' }
}

/** Reads quizzes and the user's attempts. `$qxaModQuizOnline` and `$qxaModQuizOffline` write. */
export class Quiz extends ActivityService<QuizRecord> {
  readonly component = qxaModQuizComponent
  protected override readonly contributesTo = ['grades', 'completion', 'timeline']
  protected override readonly needs = ['mod_quiz_get_attempt_review']

  getQuiz(courseId: number, moduleId: number, how?: Reading): Promise<QuizRecord> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  getQuizById(courseId: number, quizId: number, how?: Reading): Promise<QuizRecord> {
    return this.find(courseId, 'id', quizId, how)
  }

  /** The user's attempts, oldest first, previews included. */
  async getUserAttempts(quizid: number, how?: Reading): Promise<Attempt[]> {
    const userid = await this.userId(how?.siteId)
    const data = { quizid, userid, status: 'all', includepreviews: 1 }
    const key = cacheKey('userAttempts', quizid, userid)
    // Serves a cached list, but asks the site, too: another device may have begun or ended an attempt.
    const preSets = { shutsOut: JSON.stringify }
    return this.readMember('mod_quiz_get_user_attempts', 'attempts', data, key, how, preSets)
  }

  /** How the cached list of attempts changes when a submission has ended one. */
  withState(site: Site, quizId: number, attemptId: number, state: string): Amendments {
    if (state === ATTEMPT_IN_PROGRESS) return {}
    const timefinish = isAttemptFinished(state) ? siteTime(this.qx, site) : 0
    const amend = (each: Attempt) => (each.id === attemptId ? { ...each, state, timefinish } : each)
    const amendList = ({ attempts }: { attempts: Attempt[] }) => ({
      attempts: attempts.map(amend),
    })
    return { [cacheKey('userAttempts', quizId, site.getUserId())]: amendList }
  }

  getQuizAccessInformation(quizid: number, how?: Reading) {
    const key = cacheKey('quizAccessInformation', quizid)
    const shutsOut = ({ preventaccessreasons }: QuizAccess) => preventaccessreasons.length > 0
    return this.read('mod_quiz_get_quiz_access_information', { quizid }, key, how, { shutsOut })
  }

  /** What the access rules say about an attempt or, with the id 0, about a new one. */
  async getAttemptAccessInformation(quizid: number, attemptid: number, how?: Reading) {
    const key = cacheKey('attemptAccessInformation', quizid, attemptid)
    const method = 'mod_quiz_get_attempt_access_information'
    const shutsOut = ({ isfinished, preventnewattemptreasons }: AttemptAccess) =>
      isfinished || preventnewattemptreasons.length > 0
    const access = await this.read(method, { quizid, attemptid }, key, how, { shutsOut })
    return withNumbers(access, 'endtime')
  }

  /** The attempt with the end that the site has set for it. */
  async withEndTime(attempt: Attempt, how?: Reading): Promise<Attempt> {
    const access = await this.getAttemptAccessInformation(attempt.quiz, attempt.id, how)
    return { ...attempt, endtime: access.endtime ?? 0 }
  }

  getQuizRequiredQtypes(quizid: number, how?: Reading): Promise<string[]> {
    const key = cacheKey('quizRequiredQtypes', quizid)
    const method = 'mod_quiz_get_quiz_required_qtypes'
    return this.readMember(method, 'questiontypes', { quizid }, key, how)
  }

  async getCombinedReviewOptions(quizid: number, how?: Reading): Promise<ReviewOptions> {
    const userid = await this.userId(how?.siteId)
    const key = cacheKey('combinedReviewOptions', quizid, userid)
    const method = 'mod_quiz_get_combined_review_options'
    const answer = await this.read(method, { quizid, userid }, key, how)
    const byName = (list: Options) => Object.fromEntries(list.map((o) => [o.name, o.value]))
    return { someoptions: byName(answer.someoptions), alloptions: byName(answer.alloptions) }
  }

  async getUserBestGrade(quizid: number, how?: Reading) {
    const userid = await this.userId(how?.siteId)
    const key = cacheKey('userBestGrade', quizid, userid)
    return this.read('mod_quiz_get_user_best_grade', { quizid, userid }, key, how)
  }

  /** The overall feedback, as HTML. */
  async getFeedbackForGrade(quizid: number, exact: number, how?: Reading): Promise<string> {
    // A grade that was calculated here may be 84.99999999999999, and miss the feedback for 85.
    const grade = roundToDecimals(exact, 5)
    const key = cacheKey('feedbackForGrade', quizid, grade)
    const method = 'mod_quiz_get_quiz_feedback_for_grade'
    return (await this.read(method, { quizid, grade }, key, how)).feedbacktext ?? ''
  }

  /** The user's grade in the gradebook. Rejects when that has no item for the quiz. */
  async getGradeFromGradebook(quiz: QuizRecord, how: Reading = {}): Promise<GradeItem> {
    const [item] = await this.qx.$qxGrades.getGradeModuleItems(
      quiz.course,
      quiz.coursemodule,
      undefined,
      undefined,
      how.siteId,
      how.cache === 'never',
    )
    return item
  }

  getAttemptData(attemptid: number, page: number, preflight: PreflightData, how?: Reading) {
    const key = cacheKey('attemptData', attemptid, page)
    const method = 'mod_quiz_get_attempt_data'
    return this.#readAttempt(method, { attemptid, page }, preflight, key, how)
  }

  /** The questions of these pages by slot, but for the pages that a sequential attempt has passed. */
  async getAllQuestionsData(
    quiz: QuizRecord,
    attempt: Attempt,
    preflight: PreflightData,
    pages?: number[],
    how?: Reading,
  ): Promise<Map<number, QuizQuestion>> {
    const read = (page: number) => this.getAttemptData(attempt.id, page, preflight, how)
    const answers = await Promise.all(openPages(quiz, attempt, pages).map(read))
    return bySlot(answers.flatMap(({ questions }) => questions))
  }

  async getAttemptSummary(attemptid: number, preflight: PreflightData, how?: Reading) {
    const key = cacheKey('attemptSummary', attemptid)
    const method = 'mod_quiz_get_attempt_summary'
    return (await this.#readAttempt(method, { attemptid }, preflight, key, how)).questions
  }

  getAttemptReview(attemptid: number, page = allPages, how?: Reading): Promise<AttemptReview> {
    const key = cacheKey('attemptReview', attemptid, page)
    return this.read('mod_quiz_get_attempt_review', { attemptid, page }, key, how)
  }

  getUnsupportedQuestions(types: string[]): string[] {
    const { $qxQuestionDelegate: registry } = this.qx
    return types.filter((type) => type !== 'random' && !registry.isQuestionSupported(type))
  }

  getUnsupportedRules(rules: string[]): string[] {
    const { $qxaModQuizAccessRulesDelegate: registry } = this.qx
    return rules.filter((rule) => !registry.isAccessRuleSupported(rule))
  }

  async logViewQuiz(quizid: number): Promise<void> {
    await this.report('mod_quiz_view_quiz', { quizid })
  }

  /** Reports the view of a page, which also makes it the attempt's current one on the site. */
  async logViewAttempt(attemptid: number, page: number, preflight: PreflightData, siteId?: string) {
    const data = { attemptid, page, preflightdata: toFields(preflight, true) }
    await this.report('mod_quiz_view_attempt', data, siteId)
  }

  async logViewAttemptSummary(attemptid: number, preflight: PreflightData, siteId?: string) {
    const data = { attemptid, preflightdata: toFields(preflight, true) }
    await this.report('mod_quiz_view_attempt_summary', data, siteId)
  }

  async logViewAttemptReview(attemptid: number): Promise<void> {
    await this.report('mod_quiz_view_attempt_review', { attemptid })
  }

  /** Invalidates the list of the course's quizzes. */
  invalidateQuizData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  async invalidateUserAttemptsForUser(quizId: number, siteId?: string): Promise<void> {
    await this.invalidate([cacheKey('userAttempts', quizId, await this.userId(siteId))], siteId)
  }

  /** Invalidates all about a quiz and one of its attempts, except the quiz's own record. */
  async invalidateAllQuizData(
    quizId: number,
    courseId: number,
    attemptId?: number,
    siteId?: string,
  ): Promise<void> {
    const keys = [cacheKey('quizAccessInformation', quizId), cacheKey('quizRequiredQtypes', quizId)]
    const prefixes = [
      'attemptAccessInformation',
      'combinedReviewOptions',
      'feedbackForGrade',
      'userAttempts',
      'userBestGrade',
    ].map((kind) => cachePrefix(kind, quizId))
    if (attemptId) {
      keys.push(cacheKey('attemptSummary', attemptId))
      prefixes.push(cachePrefix('attemptData', attemptId), cachePrefix('attemptReview', attemptId))
    }
    await Promise.all([
      this.invalidate(keys, siteId),
      ...prefixes.map((prefix) => this.invalidatePrefix(prefix, siteId)),
      this.qx.$qxGrades.invalidateGradeModuleItems(courseId, undefined, undefined, siteId),
    ])
  }

  /** What a screen refreshes: the course's quizzes and, given their ids, a quiz and an attempt. */
  async invalidateQuiz(courseId: number, quizId?: number, attemptId?: number): Promise<void> {
    await this.invalidateQuizData(courseId)
    if (quizId) await this.invalidateAllQuizData(quizId, courseId, attemptId)
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    const { id } = await this.getQuiz(courseId, moduleId, { siteId })
    const attempts = await this.getUserAttempts(id, { siteId })
    await this.invalidateAllQuizData(id, courseId, attempts.at(-1)?.id, siteId)
  }

  protected async list(courseId: number, how?: Reading) {
    const method = 'mod_quiz_get_quizzes_by_courses'
    const quizzes = await this.readList(method, 'quizzes', courseId, how)
    return quizzes.map((quiz) => withNumbers(quiz, 'timelimit', 'timeclose', 'graceperiod'))
  }

  /** Sorts the preflight data, a part of the cache id: in another order, no download would be found. */
  #readAttempt<Name extends string>(
    method: Name,
    data: CallParams,
    preflight: PreflightData,
    key: string,
    how?: Reading,
  ) {
    const preflightdata = toFields(preflight, true)
    const hasPassword = 'quizpassword' in preflight
    const preSets = {
      hasPassword,
      // Offline, finds a download even if the access rules, and with them the preflight data, have changed.
      getEmergencyCacheUsingCacheKey: !hasPassword,
    }
    return this.read(method, { ...data, preflightdata }, key, how, preSets)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModQuiz: Quiz
  }
}
