import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import type { Amendments } from '@/core/sites/types'
import type { Answer } from '@/core/sites/wire'
import { decodeHTML } from '@/core/text/markup'
import { isGranted, orNone } from '@/core/util/failures'
import { allPromises, collect } from '@/core/util/promises'
import { objectToArrayOfObjects } from '@/core/util/records'
import { qxaModFeedbackComponent } from './constants'
import { toCurrentValues, type Responses } from './pages'
import { walkPages } from './walk'
import type { Attempt, CurrentValue, FeedbackRecord, PageResult } from './wire'

const keyOf = (feedbackId: number, rest: string) => `qxaModFeedback:${feedbackId}:${rest}`

/** Talks to the site about feedbacks. The form works through `$qxaModFeedbackHelper`, also offline. */
export class Feedback extends ActivityService<FeedbackRecord> {
  readonly component = qxaModFeedbackComponent
  protected override readonly needs = [
    'mod_feedback_get_feedbacks_by_courses',
    'mod_feedback_get_feedback_access_information',
  ]
  protected override readonly times = ['timeopen', 'timeclose']

  getFeedback(courseId: number, moduleId: number, how?: Reading): Promise<FeedbackRecord> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  getFeedbackById(courseId: number, id: number, how?: Reading): Promise<FeedbackRecord> {
    return this.find(courseId, 'id', id, how)
  }

  getFeedbackAccessInformation(id: number, how?: Reading) {
    const method = 'mod_feedback_get_feedback_access_information'
    const shutsOut = ({ isopen }: Answer<typeof method>) => !isopen
    return this.read(method, { feedbackid: id }, keyOf(id, 'access'), how, { shutsOut })
  }

  async getResumePage(id: number, how?: Reading): Promise<number> {
    const method = 'mod_feedback_launch_feedback'
    return Math.max((await this.#read(method, id, 'launch', how)).gopage, 0)
  }

  /** The whole form, with its page breaks. */
  async getItems(id: number, how?: Reading) {
    return (await this.#read('mod_feedback_get_items', id, 'items', how)).items
  }

  /** The items of one page. Never cached: the site leaves out those that the saved answers hide. */
  async getPageItems(feedbackid: number, page: number, siteId?: string) {
    const site = await this.site(siteId)
    return site.write('mod_feedback_get_page_items', { feedbackid, page })
  }

  async getCurrentValues(id: number, how?: Reading): Promise<CurrentValue[]> {
    const method = 'mod_feedback_get_unfinished_responses'
    const { responses } = await this.#read(method, id, 'currentvalues', how)
    // Sites may escape a text when they save it. Sent back like this, it would be escaped again.
    return responses.map(({ item, value }) => ({ item, value: decodeHTML(value) }))
  }

  /** When the unfinished answers were last saved; 0 without any. */
  async getCurrentCompletedTimeModified(id: number, how?: Reading): Promise<number> {
    const method = 'mod_feedback_get_current_completed_tmp'
    const reading = this.#read(method, id, 'completedtime:', how)
    // Without an open form, the site refuses or names none. Any other failure tells nothing, and so rejects.
    const answer = await orNone(reading, {})
    return answer.feedback?.timemodified ?? 0
  }

  /** The user's last submission. The site refuses when there is none. */
  async getLastCompleted(id: number, how?: Reading) {
    const method = 'mod_feedback_get_last_completed'
    return (await this.#read(method, id, 'completed:', how)).completed
  }

  isCompleted(id: number, how?: Reading): Promise<boolean> {
    return isGranted(this.getLastCompleted(id, how))
  }

  getAnalysis(id: number, groupid = 0, siteId?: string) {
    const data = groupid ? { groupid } : {}
    const key = `analysis:${groupid}`
    return this.#read('mod_feedback_get_analysis', id, key, { siteId }, data)
  }

  getResponsesAnalysis(id: number, groupid = 0, page = 0, siteId?: string) {
    const method = 'mod_feedback_get_responses_analysis'
    const key = `responsesanalysis:${groupid}`
    return this.#read(method, id, key, { siteId }, { groupid, page })
  }

  getNonRespondents(id: number, groupid = 0, page = 0, siteId?: string) {
    const method = 'mod_feedback_get_non_respondents'
    const key = `nonrespondents:${groupid}`
    return this.#read(method, id, key, { siteId }, { groupid, page })
  }

  /** The named and the anonymous responses of all pages. */
  getAllResponsesAnalysis(id: number, groupId: number, siteId?: string): Promise<Attempt[]> {
    return collect(this.#walkAttempts(id, groupId, siteId))
  }

  getAllNonRespondents(id: number, groupId: number, siteId?: string) {
    const pages = walkPages(
      async (page) => {
        const { users, total } = await this.getNonRespondents(id, groupId, page, siteId)
        return [[users, total]]
      },
      ({ userid }) => userid,
    )
    return collect(pages)
  }

  async getAttempt(id: number, attemptId: number, siteId?: string): Promise<Attempt> {
    for await (const attempt of this.#walkAttempts(id, 0, siteId)) {
      if (Number(attempt.id) === attemptId) return attempt
    }
    return Promise.reject()
  }

  /** Saves a page's answers. Sent forwards, the last page with anything to show submits the form. */
  async processPageOnline(
    feedbackid: number,
    page: number,
    answers: Responses,
    goPrevious: boolean,
    siteId?: string,
  ): Promise<PageResult> {
    const responses = objectToArrayOfObjects(answers, 'name', 'value')
    const data = { feedbackid, page, responses, goprevious: Number(goPrevious) }
    const savedAnswers = keyOf(feedbackid, 'currentvalues')
    /** Updates the cache: offline, the user finds what was sent or, after the last page, an empty form. */
    const amends = ({ jumpto, completed }: PageResult): Amendments => {
      if (completed) {
        const resumePage = keyOf(feedbackid, 'launch')
        return { [savedAnswers]: () => ({ responses: [] }), [resumePage]: () => ({ gopage: 0 }) }
      }
      const isRefused = jumpto === page && !goPrevious
      return isRefused ? {} : { [savedAnswers]: withAnswers(toCurrentValues(answers)) }
    }
    let result: PageResult | undefined
    try {
      result = await this.report('mod_feedback_process_page', data, siteId, { amends })
    } finally {
      // Other screens show the answers only once the form is submitted.
      if (!result || result.completed) await (await this.site(siteId)).noteChange(...this.changes)
    }
    return result
  }

  async logView(feedbackid: number, formViewed = false): Promise<void> {
    await this.report('mod_feedback_view_feedback', {
      feedbackid,
      moduleviewed: Number(formViewed),
    })
  }

  invalidateFeedbackData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  /** Invalidates all that is cached about one feedback, except the course's list. */
  invalidateFeedbackWSData(id: number, siteId?: string): Promise<void> {
    return this.invalidatePrefix(keyOf(id, ''), siteId)
  }

  /** What a screen's refresh reads again: the course's list, and a known feedback with its groups. */
  async invalidateFeedback(courseId: number, feedback?: FeedbackRecord): Promise<void> {
    await this.invalidateFeedbackData(courseId)
    if (!feedback) return
    await allPromises([
      this.invalidateFeedbackWSData(feedback.id),
      this.qx.$qxGroups.invalidateActivityGroupInfo(feedback.coursemodule),
    ])
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    const { id } = await this.getFeedback(courseId, moduleId, { siteId, cache: 'any-age' })
    await allPromises([
      this.invalidateFeedbackData(courseId, siteId),
      this.invalidateFeedbackWSData(id, siteId),
    ])
  }

  protected list(courseId: number, how?: Reading) {
    return this.readList('mod_feedback_get_feedbacks_by_courses', 'feedbacks', courseId, how)
  }

  #read<Name extends string>(method: Name, id: number, key: string, how?: Reading, more = {}) {
    return this.read(method, { feedbackid: id, ...more }, keyOf(id, key), how)
  }

  #walkAttempts(id: number, groupId: number, siteId?: string) {
    return walkPages<Attempt>(
      async (page) => {
        const answer = await this.getResponsesAnalysis(id, groupId, page, siteId)
        return [
          [answer.attempts, answer.totalattempts],
          [answer.anonattempts, answer.totalanonattempts],
        ]
      },
      (attempt) => attempt.id,
    )
  }
}

const withAnswers = (answers: CurrentValue[]) => (cached: { responses: CurrentValue[] }) => {
  const isReplaced = ({ item }: CurrentValue) => answers.some((each) => each.item === Number(item))
  return {
    ...cached,
    responses: [...cached.responses.filter((each) => !isReplaced(each)), ...answers],
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFeedback: Feedback
  }
}
