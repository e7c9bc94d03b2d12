import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { refuseWrite } from '@/core/util/failures'
import { uniqueArray } from '@/core/util/records'
import { hasGrade, withNewerGradebook } from '../grades'
import { hasPluginData, type WaitingGrade, type WaitingSubmission } from './offline'
import { withPlugins, type ShownSubmission } from '../plugins/plugins'
import { getSubmissionObjectFromAttempt, isSubmitted } from '../rules'
import type { Assignment, Feedback } from '../wire'

type SaveProgress = (changes: Partial<WaitingSubmission>) => Promise<void>

/** Sends the waiting records of one assignment. A conflict fails like a refusal, which gives the record up. */
export class WaitingSender {
  /** The site's submission for each record that was looked at, by user id. */
  readonly submissions = new Map<number, ShownSubmission>()

  constructor(
    private readonly qx: Services,
    private readonly assign: Assignment,
    private readonly siteId: string,
  ) {}

  async sendSubmission(waiting: WaitingSubmission, saveProgress: SaveProgress): Promise<void> {
    const { assign, siteId } = this
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const current = await this.#readSubmission(waiting.userid)
    const saves = hasPluginData(waiting) && !waiting.isSaved
    const submits = !!assign.submissiondrafts && waiting.submitted && !waiting.isSubmitted
    // The site has it all: only an answer was lost.
    if (!saves && (!submits || isSubmitted(current))) return

    const { onlinetimemodified, unconfirmed = [] } = waiting
    const isModified = (current.timemodified ?? 0) !== onlinetimemodified
    if (isModified && !unconfirmed.includes(plugins.getFingerprint(current))) {
      return this.#conflict('qxa.mod_assign.warningsubmissionmodified')
    }

    if (saves) {
      const data = await plugins.preparePluginSyncData(assign, current, waiting, siteId)
      const fingerprint = plugins.getFingerprint(current, waiting.plugindata)
      await saveProgress({ unconfirmed: uniqueArray([...unconfirmed, fingerprint]) })
      await assigns.saveSubmissionOnline(assign.id, data, siteId)
      await saveProgress({ isSaved: true })
      if (submits) {
        const { timemodified = 0 } = await this.#readSubmission(waiting.userid)
        await saveProgress({ plugindata: {}, unconfirmed: [], onlinetimemodified: timemodified })
      }
    }
    if (submits)
      await assigns.submitForGradingOnline(assign.id, !!waiting.submissionstatement, siteId)
    // A failure keeps the record: an edit based on the stale cache would count as a conflict.
    await this.#readStatus(waiting.userid)
  }

  async sendGrade(waiting: WaitingGrade): Promise<void> {
    const { assign, siteId } = this
    const { userid, timemodified } = waiting
    const { feedback } = await this.#readStatus(userid)
    const isModified = (feedback?.gradeddate || feedback?.grade?.timemodified || 0) > timemodified
    const graderId = (await this.qx.$qxSitesManager.getSite(siteId)).getUserId()
    const isOurs = feedback?.grade?.grader === graderId && hasGrade(feedback, waiting.grade)
    const write = {
      key: `grade#${assign.id}#${userid}#${timemodified}`,
      send: () =>
        isModified
          ? this.#conflict('qxa.mod_assign.warningsubmissiongrademodified')
          : this.#writeGrade(waiting, feedback),
      // After a lost answer the newer grade on the site is this one, and no conflict.
      findSent: async () => (isModified && isOurs) || undefined,
      isWaiting: () =>
        this.qx.$qxaModAssignOffline.grades.has({ assignmentid: assign.id, userid }, siteId),
    }
    await this.qx.$qxaModAssignSync.sendOnce(write, siteId)
    await this.#refreshCache(userid)
  }

  async #writeGrade(waiting: WaitingGrade, feedback?: Feedback): Promise<true> {
    const { assign, siteId } = this
    const { $qxaModAssign: assigns, $qxCourse: course, $qxGrades: grades } = this.qx
    const [items, info] = await Promise.all([
      grades.getGradeModuleItems(
        waiting.courseid,
        assign.cmid,
        waiting.userid,
        undefined,
        siteId,
        true,
      ),
      course.getModuleBasicGradeInfo(assign.cmid, siteId),
    ])
    const values = info ? withNewerGradebook(waiting, { info, items, feedback }) : waiting
    await assigns.submitGradingFormOnline(values, siteId)
    return true
  }

  #conflict(reason: string): Promise<never> {
    return refuseWrite(this.qx.$qxLang.instant(reason))
  }

  /** So that the new status can be read when the connection is gone again. */
  #refreshCache(userId: number) {
    return this.#readStatus(userId).catch(ignore('read the new status'))
  }

  #readStatus(userId: number) {
    return this.qx.$qxaModAssign.getSubmissionStatus(this.assign.id, userId, {
      siteId: this.siteId,
      cache: 'never',
    })
  }

  async #readSubmission(userId: number): Promise<ShownSubmission> {
    const { lastattempt } = await this.#readStatus(userId)
    const submission = withPlugins(
      this.assign,
      getSubmissionObjectFromAttempt(this.assign, lastattempt),
    )
    this.submissions.set(userId, submission)
    return submission
  }
}
