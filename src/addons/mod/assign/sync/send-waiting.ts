import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import type { GradeItem } from '@/core/components/grades/wire'
import { escapeHTML } from '@/core/text/markup'
import {
  isRefusal,
  isWriteFailure,
  lookUp,
  lookUpTwice,
  refuseWrite,
  textOfFailure,
  toWriteFailure,
} from '@/core/util/failures'
import { uniqueArray } from '@/core/util/records'
import {
  qxaModAssignSubmissionStatusNew,
  qxaModAssignSubmissionStatusReopened,
  qxaModAssignSubmissionStatusSubmitted,
} from '../constants'
import {
  hasReopened,
  isGradedSince,
  isOnSite,
  isReplacedSince,
  reconcile,
  toSentGrade,
  withNewerGradebook,
} from '../grades'
import {
  hasPluginData,
  isEmptyWork,
  partsOfPlugins,
  type WaitingGrade,
  type WaitingSubmission,
} from './offline'
import {
  getPluginsEnabled,
  versionOf,
  withPlugins,
  type PluginData,
  type ShownSubmission,
} from '../plugins/plugins'
import { nameParticipant } from '../participants'
import { getSubmissionObjectFromAttempt, hasUserSubmitted, isMarkedBlind } from '../rules'
import type { Assignment } from '../wire'
import { SentGrades } from './sent-grades'

type SaveProgress<R> = (changes: Partial<R>) => Promise<void>

/** Tells the user of a part that cannot be sent, and keeps its files. */
type DiscardPart = (part: WaitingSubmission, reason: string) => Promise<void>

type Graded = Pick<WaitingGrade, 'userid' | 'courseid'>

/**
 * Reads a participant's status and grade from the site and, unless their texts are unfiltered, so refreshes
 * the cache for the next form.
 */
export async function readNewGrade(
  qx: Services,
  assign: Assignment,
  graded: Graded,
  { siteId, filter }: Pick<Reading, 'siteId' | 'filter'> = {},
) {
  const how = { siteId, filter, cache: 'never', isBlind: isMarkedBlind(assign) } as const
  const [{ feedback, lastattempt }, items] = await Promise.all([
    qx.$qxaModAssign.getSubmissionStatus(assign.id, graded.userid, how),
    readGradeItems(qx, assign, graded, siteId, true),
  ])
  const { attemptnumber, status, timemodified } =
    getSubmissionObjectFromAttempt(assign, lastattempt) ?? {}
  const submittedat = status === qxaModAssignSubmissionStatusSubmitted ? timemodified : 0
  const { gradingstatus: workflowstate, submissiongroup: team } = lastattempt ?? {}
  return { feedback, items, attemptnumber, submittedat, workflowstate, team }
}

/** The participant's gradebook items of the assignment. Some have none, and some graders may not see them. */
export async function readGradeItems(
  { $qxGrades: grades }: Services,
  { cmid }: Assignment,
  { userid, courseid }: Graded,
  siteId?: string,
  ignoreCache = false,
): Promise<GradeItem[]> {
  const items = grades.getGradeModuleItems(courseid, cmid, userid, undefined, siteId, ignoreCache)
  return (await lookUp(items)) ?? []
}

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

  /** Reads the site's grade, and rejects when somebody else has given it since the form was opened. */
  async #checkGrade(given: WaitingGrade) {
    const { qx, assign, siteId } = this
    // Comments are compared.
    const look = () => readNewGrade(qx, assign, given, { siteId, filter: false })
    // A refusal that lasts, such as about somebody who has left the course, holds up no grade.
    const read: Partial<Awaited<ReturnType<typeof look>>> = (await lookUpTwice(look)) ?? {}
    const site = { ...read, items: read.items ?? [], sent: await this.#sentGrades.list(given) }
    const reconciled = reconcile(given, site)
    if (reconciled) return { site, reconciled }
    await this.#readForNextForm(given)
    return this.#conflict('qxa.mod_assign.warningsubmissiongrademodified')
  }

  /** The next form may be opened without a connection. */
  async #readForNextForm(given: WaitingGrade) {
    const { qx, assign, siteId } = this
    await readNewGrade(qx, assign, given, { siteId }).catch(ignore('read the new grade'))
  }

  /** Checks a grade for conflicts. It is then to be sent with what others have changed beside it. */
  async prepareGrade(given: WaitingGrade) {
    const { qx, assign, siteId } = this
    const [{ site, reconciled }, info] = await Promise.all([
      this.#checkGrade(given),
      lookUp(qx.$qxCourse.getModuleBasicGradeInfo(assign.cmid, siteId)),
    ])
    const values = info ? withNewerGradebook(reconciled, { ...site, info }) : reconciled
    // The form only sends the state back.
    const { workflowstate = given.workflowstate } = site
    return { site, values: { ...values, workflowstate } }
  }

  async sendGrade(
    { teamGrade, ...waiting }: WaitingGrade,
    saveProgress: SaveProgress<WaitingGrade>,
  ): Promise<void> {
    if (teamGrade) {
      let current = teamGrade
      await this.sendGrade(teamGrade, (changes) => {
        current = { ...current, ...changes }
        return saveProgress({ teamGrade: current })
      })
      await saveProgress({ teamGrade: undefined })
    }
    if (!waiting.isSaved) {
      await this.sendPrepared(waiting, await this.prepareGrade(waiting), saveProgress)
    }
    // If this fails, the record has to stay, for the same reason as above.
    await lookUp(readNewGrade(this.qx, this.assign, waiting, { siteId: this.siteId }))
  }

  /**
   * Sends a grade as `prepareGrade` has left it, unless it has arrived before. It goes on waiting when the student
   * has submitted something else since the form was opened.
   */
  async sendPrepared(
    waiting: WaitingGrade,
    { site, values }: Awaited<ReturnType<WaitingSender['prepareGrade']>>,
    saveProgress: SaveProgress<WaitingGrade>,
  ): Promise<void> {
    const account = await this.qx.$qxSitesManager.getSite(this.siteId)
    const sent = await account.asSent(toSentGrade(values, account.getUserId()))
    // The site's grade can read like this one and still be an earlier one.
    const isGiven = isGradedSince(waiting, site.feedback) && isOnSite(sent, site.feedback)
    if (!waiting.isUnconfirmed || !(isGiven || hasReopened(waiting, site))) {
      if (isReplacedSince(waiting, site)) {
        await this.#readForNextForm(waiting)
        const { qx, assign, siteId } = this
        const { courseid: courseId, userid } = waiting
        const name = await nameParticipant(qx, { assign, courseId, siteId }, userid)
        const reason = qx.$qxLang.instant('qxa.mod_assign.warningsubmissionmodified')
        // Its grader can still read the new one, and save the grade again.
        return refuseWrite(`${escapeHTML(name)}: ${reason}`, 'qx.core.warningtextrefused')
      }
      await this.#sentGrades.add(values)
      await saveProgress({ ...values, isUnconfirmed: true })
      await this.qx.$qxaModAssign.submitGradingFormOnline(values, this.siteId)
      await this.#sentGrades.settle(values)
    }
    await saveProgress({ isSaved: true })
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

  get #sentGrades() {
    return new SentGrades(this.qx, this.siteId)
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
