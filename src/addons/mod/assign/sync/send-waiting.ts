import type { Services } from '@/kernel/services'
import {
  isRefusal,
  isWriteFailure,
  lookUp,
  refuseWrite,
  textOfFailure,
  toWriteFailure,
} from '@/core/util/failures'
import { uniqueArray } from '@/core/util/records'
import { qxaModAssignSubmissionStatusNew, qxaModAssignSubmissionStatusReopened } from '../constants'
import { hasPluginData, isEmptyWork, partsOfPlugins, type WaitingSubmission } from './offline'
import {
  getPluginsEnabled,
  versionOf,
  withPlugins,
  type PluginData,
  type ShownSubmission,
} from '../plugins/plugins'
import { getSubmissionObjectFromAttempt, hasUserSubmitted } from '../rules'
import type { Assignment } from '../wire'

type SaveProgress<R> = (changes: Partial<R>) => Promise<void>

/** Tells the user of a part that cannot be sent, and keeps its files. */
type DiscardPart = (part: WaitingSubmission, reason: string) => Promise<void>

/**
 * Reads what a save would replace. If the site refuses to show it, that is no refusal of the save, which waits: it
 * could replace the work of others.
 */
function readReplaced<T>(reading: Promise<T>): Promise<T | undefined> {
  const toPassing = (error: unknown) => (isRefusal(error) ? { error, wserror: false } : error)
  return lookUp(reading.catch((failure) => Promise.reject(toPassing(failure))))
}

/** The site's reason, if work waits only because the site refuses to show what it would replace. */
export function whyUnread(failure: unknown): string | undefined {
  const isUnread = isWriteFailure(failure) && !failure.wserror && isRefusal(failure.error)
  return isUnread ? textOfFailure(failure) : undefined
}

/** Passes on why a form was not saved. If the site has a newer version, it may be saved all the same. */
export function tellOfNewer({ $qxLang: language }: Services, failure: unknown): Promise<never> {
  if (!isRefusal(failure)) return Promise.reject(failure)
  const reason = textOfFailure(failure)
  return refuseWrite(language.instant('qx.core.errornewerversion', { reason }))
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
    discardPart: DiscardPart,
  ): Promise<void> {
    const { assign, siteId } = this
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const { submission, hasSubmitted } = await this.#readSubmission(waiting.userid)
    const current = submission ?? withPlugins(assign)
    const saves = hasPluginData(waiting) && !waiting.isSaved
    const submits = !!assign.submissiondrafts && waiting.submitted && !waiting.isSubmitted
    // The site has everything already: only its answer was lost.
    if (!saves && (!submits || hasSubmitted)) return

    const { unconfirmed = [] } = waiting
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const fingerprint = plugins.getFingerprint(current, await site.asSent(waiting.plugindata))
    // An attempt that a grader has opened meanwhile is empty. What may have arrived belongs to the one before.
    const isForNewAttempt =
      saves &&
      current.status === qxaModAssignSubmissionStatusReopened &&
      !unconfirmed.includes(fingerprint)
    if (!isForNewAttempt) await this.#checkForConflict(waiting, submission)

    if (saves) {
      const [taken, untaken] = this.#splitByPlugins(waiting.plugindata, current)
      if (Object.keys(untaken).length) {
        const reason = this.qx.$qxLang.instant('qxa.mod_assign.errorpartnottaken')
        // An empty attempt must not be handed in instead.
        const isNothingLeft = isEmptyWork(taken) && !isEmptyWork(untaken)
        if (isNothingLeft || !Object.keys(taken).length) return refuseWrite(reason)
        await discardPart({ ...waiting, plugindata: untaken }, reason)
        await saveProgress({ plugindata: taken })
      }
      const data = await plugins
        .preparePluginSyncData(assign, current, { ...waiting, plugindata: taken }, siteId)
        .catch(async (failure) => {
          if (isRefusal(failure) && !waiting.isRefused) await saveProgress({ isRefused: true })
          throw failure
        })
      // Teammates may have saved while the files were uploaded, such as when all come back from a field trip.
      if (assign.teamsubmission && !isForNewAttempt) await this.checkSubmission(waiting)
      await saveProgress({
        unconfirmed: uniqueArray([...unconfirmed, fingerprint]),
        isRefused: false,
      })
      await assigns.saveSubmissionOnline(assign.id, data, siteId).catch(async (failure) => {
        if (toWriteFailure(failure).advice) await saveProgress({ isRefused: true })
        throw failure
      })
      await saveProgress({ isSaved: true })
      if (submits) {
        const { submission } = await this.#readSubmission(waiting.userid)
        const onlinetimemodified = submission?.timemodified ?? 0
        // In a team somebody else may submit it before the step below arrives.
        const saved = submission ? [versionOf(submission)] : []
        await saveProgress({ plugindata: {}, unconfirmed: saved, onlinetimemodified })
      }
    }
    if (submits)
      await assigns.submitForGradingOnline(assign.id, !!waiting.submissionstatement, siteId)
    // If this fails, the record has to stay: an edit based on the stale cache would count as a conflict.
    await lookUp(this.#readStatus(waiting.userid))
  }

  /**
   * Splits off the parts whose plug-ins a teacher has switched off since. Those of an add-on stay, since it may not
   * have loaded, and so do all if the site lists no plug-ins.
   */
  #splitByPlugins(data: PluginData, { plugins }: ShownSubmission): [PluginData, PluginData] {
    const enabled = [...plugins, ...getPluginsEnabled(this.assign, 'assignsubmission')]
    const isOff = (type: string) => !!enabled.length && !enabled.some((each) => each.type === type)
    const parts = Object.entries(partsOfPlugins)
    const untaken = parts.flatMap(([type, part]) => (isOff(type) ? part : []))
    const pick = (isTaken: boolean) =>
      Object.fromEntries(
        Object.entries(data).filter(([part]) => untaken.includes(part) !== isTaken),
      )
    return [pick(true), pick(false)]
  }

  /** Rejects when the site has a submission that the user of the edit form has not seen. */
  async checkSubmission(edited: WaitingSubmission): Promise<void> {
    const { submission } = await this.#readSubmission(edited.userid)
    await this.#checkForConflict(edited, submission)
  }

  async #checkForConflict(waiting: WaitingSubmission, current?: ShownSubmission) {
    // Sites make empty submissions by themselves, such as when somebody looks at the form.
    const { status = qxaModAssignSubmissionStatusNew } = current ?? {}
    if (!current || status === qxaModAssignSubmissionStatusNew) return
    const isModified = (current.timemodified ?? 0) !== waiting.onlinetimemodified
    if (isModified && !(await this.#isKnown(waiting, current))) {
      return this.#conflict('qxa.mod_assign.warningsubmissionmodified')
    }
  }

  /**
   * Whether this device has sent what the site has, or its user has seen it. Some of what is noted is of the
   * text as it was shown, after the site's display filters.
   */
  async #isKnown({ userid, unconfirmed }: WaitingSubmission, shown: ShownSubmission) {
    if (!unconfirmed?.length) return false
    const { submission } = await this.#readSubmission(userid, false)
    const { $qxaModAssignSubmissionDelegate: plugins } = this.qx
    return [submission ?? shown, shown]
      .flatMap((each) => [plugins.getFingerprint(each), versionOf(each)])
      .some((version) => unconfirmed.includes(version))
  }

  #conflict(reason: string): Promise<never> {
    return refuseWrite(this.qx.$qxLang.instant(reason))
  }

  #readStatus(userId: number, filter?: boolean) {
    const how = { siteId: this.siteId, cache: 'never', filter } as const
    return this.qx.$qxaModAssign.getSubmissionStatus(this.assign.id, userId, how)
  }

  /** Resolves without a submission when the site does not offer the status. */
  async #readSubmission(userId: number, filter?: boolean) {
    const status = await readReplaced(this.#readStatus(userId, filter))
    if (!status) return { submission: undefined, hasSubmitted: false }
    const { lastattempt } = status
    const submission = withPlugins(
      this.assign,
      getSubmissionObjectFromAttempt(this.assign, lastattempt),
    )
    this.submissions.set(userId, submission)
    return { submission, hasSubmitted: hasUserSubmitted(userId, lastattempt) }
  }
}
