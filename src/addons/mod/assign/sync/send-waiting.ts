import type { Services } from '@/kernel/services'
import type { GradeItem } from '@/core/components/grades/wire'
import { isRefusal, refuseWrite } from '@/core/util/failures'
import { uniqueArray } from '@/core/util/records'
import { isGradedSince, isOnSite, reconcile, toSentGrade, withNewerGradebook } from '../grades'
import { hasPluginData, type WaitingGrade, type WaitingSubmission } from './offline'
import { withPlugins, type ShownSubmission } from '../plugins/plugins'
import { getSubmissionObjectFromAttempt, hasUserSubmitted, isMarkedBlind } from '../rules'
import type { Assignment } from '../wire'

type SaveProgress<R> = (changes: Partial<R>) => Promise<void>

type Graded = Pick<WaitingGrade, 'userid' | 'courseid'>

/** Reads a participant's status and grade from the site, and so refreshes the cache for the next form. */
export async function readNewGrade(
  qx: Services,
  assign: Assignment,
  graded: Graded,
  siteId?: string,
) {
  const how = { siteId, cache: 'never', isBlind: isMarkedBlind(assign) } as const
  const [{ feedback, lastattempt }, items] = await Promise.all([
    qx.$qxaModAssign.getSubmissionStatus(assign.id, graded.userid, how),
    readGradeItems(qx, assign, graded, siteId, true),
  ])
  return { feedback, items, workflowstate: lastattempt?.gradingstatus }
}

/** The participant's gradebook items of the assignment. Some have none, and some graders may not see them. */
export function readGradeItems(
  { $qxGrades: grades }: Services,
  { cmid }: Assignment,
  { userid, courseid }: Graded,
  siteId?: string,
  ignoreCache = false,
): Promise<GradeItem[]> {
  return grades
    .getGradeModuleItems(courseid, cmid, userid, undefined, siteId, ignoreCache)
    .catch((failure) => (failure && !isRefusal(failure) ? Promise.reject(failure) : []))
}

/**
 * Sends the stored records of one assignment. A conflict rejects like a refusal by the site, upon which
 * the caller deletes the record with a warning.
 */
export class WaitingSender {
  /** The site's submissions that were read so far, by user id. */
  readonly submissions = new Map<number, ShownSubmission>()

  constructor(
    private readonly qx: Services,
    private readonly assign: Assignment,
    private readonly siteId: string,
  ) {}

  async sendSubmission(
    waiting: WaitingSubmission,
    saveProgress: SaveProgress<WaitingSubmission>,
  ): Promise<void> {
    const { assign, siteId } = this
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const { submission: current, hasSubmitted } = await this.#readSubmission(waiting.userid)
    const saves = hasPluginData(waiting) && !waiting.isSaved
    const submits = !!assign.submissiondrafts && waiting.submitted && !waiting.isSubmitted
    // The site has everything already: only its answer was lost.
    if (!saves && (!submits || hasSubmitted)) return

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
        const { submission } = await this.#readSubmission(waiting.userid)
        const onlinetimemodified = submission.timemodified ?? 0
        await saveProgress({ plugindata: {}, unconfirmed: [], onlinetimemodified })
      }
    }
    if (submits)
      await assigns.submitForGradingOnline(assign.id, !!waiting.submissionstatement, siteId)
    // If this fails, the record has to stay: an edit based on the stale cache would count as a conflict.
    await this.#readStatus(waiting.userid)
  }

  async sendGrade(waiting: WaitingGrade, saveProgress: SaveProgress<WaitingGrade>): Promise<void> {
    const { qx, assign, siteId } = this
    if (!waiting.isSaved) {
      const [site, info] = await Promise.all([
        readNewGrade(qx, assign, waiting, siteId),
        qx.$qxCourse.getModuleBasicGradeInfo(assign.cmid, siteId),
      ])
      const reconciled = reconcile(waiting, site)
      if (!reconciled) return this.#conflict('qxa.mod_assign.warningsubmissiongrademodified')
      const values = info ? withNewerGradebook(reconciled, { ...site, info }) : reconciled
      const sent = toSentGrade(values, (await qx.$qxSitesManager.getSite(siteId)).getUserId())
      // The site's grade can read like this one and still be an earlier one.
      const mayHaveArrived = waiting.isUnconfirmed && isGradedSince(waiting, site.feedback)
      if (!mayHaveArrived || !isOnSite(sent, site.feedback)) {
        const unconfirmed = [...(waiting.unconfirmed ?? []), sent]
        await saveProgress({ ...values, unconfirmed, isUnconfirmed: true })
        // The form only sends the state back, and others may have changed it since.
        const { workflowstate = waiting.workflowstate } = site
        await qx.$qxaModAssign.submitGradingFormOnline({ ...values, workflowstate }, siteId)
      }
      await saveProgress({ isSaved: true })
    }
    // If this fails, the record has to stay, for the same reason as above.
    await readNewGrade(qx, assign, waiting, siteId)
  }

  #conflict(reason: string): Promise<never> {
    return refuseWrite(this.qx.$qxLang.instant(reason))
  }

  #readStatus(userId: number) {
    return this.qx.$qxaModAssign.getSubmissionStatus(this.assign.id, userId, {
      siteId: this.siteId,
      cache: 'never',
    })
  }

  async #readSubmission(userId: number) {
    const { lastattempt } = await this.#readStatus(userId)
    const submission = withPlugins(
      this.assign,
      getSubmissionObjectFromAttempt(this.assign, lastattempt),
    )
    this.submissions.set(userId, submission)
    return { submission, hasSubmitted: hasUserSubmitted(userId, lastattempt) }
  }
}
