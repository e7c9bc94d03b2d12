import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { refuseForNewer, type Save, type Shown } from '@/core/components/course/activity/sync/save'
import type { Reading } from '@/core/components/course/activity/service'
import type { GradeItem } from '@/core/components/grades/wire'
import { siteTime } from '@/core/sites/time'
import { escapeHTML } from '@/core/text/markup'
import { isRefusal, lookUp, orNone, refuseWrite, textOfFailure } from '@/core/util/failures'
import {
  hasReopened,
  isGradedSince,
  isOnSite,
  isReplacedSince,
  reconcile,
  scaleItems,
  toSentGrade,
  withNewerGradebook,
} from '../grades'
import { nameParticipant } from '../participants'
import { getSubmissionObjectFromAttempt, isMarkedBlind, submittedAt } from '../rules'
import type { Assignment } from '../wire'
import { addToWaiting, mustPrecede } from './grade-order'
import type { GradeBase, GradingValues, WaitingGrade } from './offline'
import { listSentGrades, sentKeyOf } from './sent-grades'

type SaveProgress = (changes: Partial<WaitingGrade>) => Promise<void>

type Graded = Pick<WaitingGrade, 'userid' | 'courseid'>

/** What a grading form was filled from. */
export interface OpenedGrade extends GradeBase {
  /** A refused save has told the user of a newer grade, which the next save replaces, or of a newer submission. */
  isOutdated?: boolean
  /** Others of the team have grades of their own, so an earlier one for the whole team is not sent any more. */
  sparesTeam?: boolean
  shown?: Shown<WaitingGrade>
}

/**
 * Reads a participant's status and grade from the site. Unless the texts are unfiltered, this also refreshes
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
  const submission = getSubmissionObjectFromAttempt(assign, lastattempt)
  const { gradingstatus: workflowstate, submissiongroup: team } = lastattempt ?? {}
  return {
    feedback,
    items,
    attemptnumber: submission?.attemptnumber,
    submittedat: submittedAt(submission),
    workflowstate,
    team,
  }
}

/** The participant's gradebook items of the assignment; empty if there are none, or the grader sees none. */
export async function readGradeItems(
  { $qxGrades: grades }: Services,
  { cmid }: Assignment,
  { userid, courseid }: Graded,
  siteId?: string,
  ignoreCache = false,
): Promise<GradeItem[]> {
  const items = grades.getGradeModuleItems(courseid, cmid, userid, undefined, siteId, ignoreCache)
  return orNone(items, [])
}

/** A grade from its form as it is sent, or stored for later on sites that list grade items. */
export async function toSave(
  qx: Services,
  values: GradingValues,
  courseid: number,
  opened: OpenedGrade,
  siteId: string,
): Promise<Save<WaitingGrade, void>> {
  const { onlinetimemodified, onlinegradedat, submittedat, team, shown } = opened
  const { $qxaModAssign: assigns, $qxaModAssignOffline: offline, $qxGrades: grades } = qx
  const { assignmentid, userid } = values
  const store = offline.grades
  const mayWait = await grades.isGradeItemsAvalaible(siteId)
  const base = { onlinetimemodified, onlinegradedat, submittedat, team }
  const record: WaitingGrade = { ...values, ...base, courseid, timemodified: siteTime(qx) }
  const toRecord = async () => {
    const waiting = addToWaiting(record, await store.list({ assignmentid }, siteId))
    return opened.sparesTeam ? { ...waiting, teamGrade: undefined } : waiting
  }
  return {
    store,
    replaces: { assignmentid, userid },
    outdates: values.applytoall ? { assignmentid, team, isHeldBack: true } : undefined,
    shown,
    follows: (earlier) => mustPrecede(earlier, record),
    waits: mayWait ? 'if-needed' : 'never',
    send: async (_upload, logAgain) => {
      const assign = await assigns.getAssignmentById(courseid, assignmentid, { siteId })
      const sender = new GradeSender(qx, assign, siteId)
      // Others are sent before this save has its turn, but this one waited for its grader.
      const { teamGrade } = await toRecord()
      if (teamGrade) await sender.sendGrade(teamGrade, async () => {})
      const here = await qx.$qxSitesManager.getSite(siteId)
      const preparing = here.inTime(sender.prepareGrade(record))
      const prepared = await preparing.catch((failure) =>
        isRefusal(failure) ? refuseForNewer(qx, textOfFailure(failure)) : Promise.reject(failure),
      )
      // What is typed counts, whatever somebody has put into the gradebook meanwhile.
      prepared.values.grade = values.grade
      await sender.sendPrepared(record, prepared, (changes) => {
        Object.assign(record, changes)
        return logAgain()
      })
      if (mayWait) await lookUp(readNewGrade(qx, assign, record, { siteId }))
    },
    toRecord,
  }
}

/** Sends the grades of one assignment. A conflict rejects like a refusal by the site. */
export class GradeSender {
  constructor(
    private readonly qx: Services,
    private readonly assign: Assignment,
    private readonly siteId: string,
  ) {}

  /** Reads the site's grade, and rejects when somebody else has given it since the form was opened. */
  async #checkGrade(given: WaitingGrade) {
    const { qx, assign, siteId } = this
    // Unfiltered, since comments are compared.
    const reading = readNewGrade(qx, assign, given, { siteId, filter: false })
    // If the site refuses the read, as for somebody who has left the course, the grade is sent all the same.
    const read = await orNone<Partial<Awaited<typeof reading>>>(reading, {})
    const site = { ...read, items: read.items ?? [], sent: await listSentGrades(qx, given, siteId) }
    const reconciled = reconcile(given, site)
    if (reconciled) return { site, reconciled }
    await this.#readForNextForm(given)
    return refuseWrite(qx.$qxLang.instant('qxa.mod_assign.warningsubmissiongrademodified'))
  }

  /** Refreshes the cache, since the next form may be opened without a connection. */
  async #readForNextForm(given: WaitingGrade) {
    const { qx, assign, siteId } = this
    await readNewGrade(qx, assign, given, { siteId }).catch(ignore('read the new grade'))
  }

  /** Checks a grade for conflicts, and merges in what others have changed in the gradebook. */
  async prepareGrade(given: WaitingGrade) {
    const { qx, assign, siteId } = this
    const [{ site, reconciled }, info] = await Promise.all([
      this.#checkGrade(given),
      lookUp(qx.$qxCourse.getModuleBasicGradeInfo(assign.cmid, siteId)),
    ])
    const values = info ? withNewerGradebook(reconciled, { ...site, info }) : reconciled
    // The form cannot change the workflow's state, so the site's is sent back.
    const { workflowstate = given.workflowstate } = site
    return { site, values: { ...values, workflowstate } }
  }

  async sendGrade(
    { teamGrade, ...waiting }: WaitingGrade,
    saveProgress: SaveProgress,
  ): Promise<void> {
    if (teamGrade) {
      let current = teamGrade
      await this.sendGrade(teamGrade, (changes) => {
        current = { ...current, ...changes }
        return saveProgress({ teamGrade: current, isHeldBack: current.isHeldBack })
      })
      await saveProgress({ teamGrade: undefined })
    }
    if (!waiting.isSaved) {
      await this.sendPrepared(waiting, await this.prepareGrade(waiting), saveProgress)
    }
    // If this fails, the record has to stay, or an edit based on the stale cache would count as a conflict.
    await lookUp(readNewGrade(this.qx, this.assign, waiting, { siteId: this.siteId }))
  }

  /**
   * Sends a grade as `prepareGrade` has left it, unless it has arrived before. It goes on waiting when the student
   * has submitted something else since the form was opened.
   */
  async sendPrepared(
    waiting: WaitingGrade,
    { site, values }: Awaited<ReturnType<GradeSender['prepareGrade']>>,
    saveProgress: SaveProgress,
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
        if (!waiting.isHeldBack) await saveProgress({ isHeldBack: true })
        // With this advice, the grade stays on the device: its grader can read the new work and save again.
        return refuseWrite(`${escapeHTML(name)}: ${reason}`, 'qx.core.warningtextrefused')
      }
      const journal = await this.qx.$qxaModAssignSync.journal(this.siteId)
      await journal.addSent(sentKeyOf(values), sent)
      await saveProgress({ ...values, isUnconfirmed: true })
      await this.qx.$qxaModAssign.submitGradingFormOnline(values, this.siteId)
      await journal.settleSent(sentKeyOf(values), sent)
    }
    await saveProgress({ isSaved: true })
  }
}

/** The graded participant's name, for a warning: a grader may have graded many, and has to find this one. */
export async function nameGrade(
  qx: Services,
  assign: Assignment,
  { userid, courseid, grade }: WaitingGrade,
  siteId: string,
) {
  const place = { assign, courseId: courseid, siteId }
  const [participant, info] = await Promise.all([
    nameParticipant(qx, place, userid),
    qx.$qxCourse.getModuleBasicGradeInfo(assign.cmid, siteId).catch(ignore('look up the scale')),
  ])
  const scale = info && info.scale
  const given = scale ? scaleItems(scale)[Number(grade) - 1] : String(grade)
  return [assign.name, participant, given].filter(Boolean).join(', ')
}
