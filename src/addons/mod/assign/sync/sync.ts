import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import type { CopyFiles, Shown, Upload } from '@/core/components/course/activity/sync/save'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import type { Attachment } from '@/core/files/attachments'
import { siteTime } from '@/core/sites/time'
import { isRefusal, textOfFailure, toWriteFailure } from '@/core/util/failures'
import { settleAll } from '@/core/util/promises'
import {
  qxaModAssignComponent,
  qxaModAssignEventAutomSynced,
  qxaModAssignEventManualSynced,
  qxaModAssignSyncTime,
} from '../constants'
import {
  filesFolder,
  hasPluginData,
  type GradingValues,
  type WaitingGrade,
  type WaitingSubmission,
} from './offline'
import {
  contentOf,
  getSubmissionPluginAttachments,
  type InputData,
  type ShownSubmission,
} from '../plugins/plugins'
import { inOrder, laneOf } from './grade-order'
import { GradeSender, nameGrade, toSave, type OpenedGrade } from './grade-sender'
import { SubmissionSender, type Outgoing } from './submission'
import { digestOf } from './version'
import type { Assignment, Plugin } from '../wire'

export interface AssignItem {
  instance: number
  courseid: number
}

/** The signed-in user's submission as a screen shows it. */
export interface OwnWork {
  assign: Assignment
  courseId: number
  submission: ShownSubmission
  /** What waited when the form was filled. */
  shown?: Shown<WaitingSubmission>
  /** The newer submission of which a refused save has told the user. The next save replaces it. */
  toldOf?: ShownSubmission
}

/**
 * Sends submissions and grades at once or, when the site cannot be reached, stores them and sends them
 * later. The saving methods resolve to whether the work was sent.
 */
export class AssignSync extends ActivitySync<AssignItem> {
  override readonly component = qxaModAssignComponent
  protected override readonly moduleName = 'assign'
  protected override readonly filesFolder = filesFolder
  override readonly syncInterval = qxaModAssignSyncTime

  idOf({ instance }: AssignItem): number {
    return instance
  }

  /** Saves the edit form's `input`. */
  saveSubmission(work: OwnWork, input: InputData): Promise<boolean> {
    const { assign, toldOf: submission = work.submission } = work
    const { $qxaModAssignSubmissionDelegate: plugins, $qxSite: site } = this.qx
    const [userid, siteId] = [site.getUserId() ?? 0, site.getId() ?? '']
    const prepare = (copyFiles: CopyFiles | false) =>
      plugins.prepareSubmissionPluginData(assign, submission, input, copyFiles, userid, siteId)
    const build = async (earlier: WaitingSubmission, copyFiles: CopyFiles) => ({
      // If content waits, the form was filled from that, not from newer work: keeps what that was based on.
      ...earlier,
      ...{ isSaved: false, isSubmitted: false, isRefused: false, triedAt: undefined },
      submitted: !assign.submissiondrafts || earlier.submitted,
      plugindata: await prepare(copyFiles),
    })
    return this.#save(work, build, () => prepare(false))
  }

  /** Submits for grading what the user has seen. */
  submitForGrading(work: OwnWork, submissionstatement: boolean): Promise<boolean> {
    const step = { submitted: true, submissionstatement }
    return this.#save(work, async (earlier) => ({ ...earlier, ...step }))
  }

  /** Saves an earlier attempt as the current one, unless that has been begun elsewhere. It needs a connection. */
  async copyPreviousAttempt(work: OwnWork, previous: Plugin[]): Promise<void> {
    const { $qxaModAssignSubmissionDelegate: plugins, $qxLang: language } = this.qx
    const { assign } = work
    const siteId = this.qx.$qxSite.getId() ?? ''
    const waiting = this.#blankRecord(work)
    if (hasPluginData(await this.#offline.submissions.reread(waiting, siteId))) {
      return language.translateAndReject('qx.core.errorotherworkwaits')
    }
    let isSaved = false
    const copying = new SubmissionSender(this.qx, assign, siteId).send({
      waiting,
      files: previous.flatMap(getSubmissionPluginAttachments),
      prepare: () => plugins.copyPluginSubmissionData(assign, previous, siteId),
      note: () => (isSaved = true),
    })
    await copying.catch((failure) => {
      if (!isSaved) throw failure
      ignore('read the copy back')(failure)
    })
  }

  /**
   * Saves a grade. It is stored for later only on sites that list grade items, which tell whether the
   * gradebook has changed.
   */
  async submitGradingForm(
    values: GradingValues,
    courseid: number,
    opened: OpenedGrade,
  ): Promise<boolean> {
    const siteId = this.qx.$qxSite.getId() ?? ''
    const save = await toSave(this.qx, values, courseid, opened, siteId)
    const saving = this.sendOrKeep({ instance: values.assignmentid, courseid }, save, siteId)
    const { sent } = await saving.catch((failure) => {
      opened.isOutdated = isRefusal(failure)
      return Promise.reject(failure)
    })
    return sent
  }

  protected async waitingItems(siteId: string): Promise<AssignItem[]> {
    const records = (await this.#listRecords({}, siteId)).flat()
    return records.map(({ assignmentid, courseid }) => ({ instance: assignmentid, courseid }))
  }

  protected async work({ instance, courseid }: AssignItem, run: SyncRun) {
    const { siteId } = run
    const [submissions, grades] = await this.#listRecords({ assignmentid: instance }, siteId)
    if (!submissions.length && !grades.length) return
    if (!this.qx.$qxApp.isOnline()) return Promise.reject()
    const waiting = submissions.length
      ? this.#offline.submissions.placeOf(submissions[0])
      : this.#offline.grades.placeOf(grades[0])
    const how = { siteId, cache: 'fallback' } as const
    const reading = this.qx.$qxaModAssign.getAssignmentById(courseid, instance, how)
    const assign = await this.findActivity(reading, run, courseid, waiting)
    const sender = new SubmissionSender(this.qx, assign, siteId)
    const gradeSender = new GradeSender(this.qx, assign, siteId)
    const tellWhyUnread = async (failure: unknown) => {
      const { error, wserror } = toWriteFailure(failure)
      // The site has not refused the work, but to show what that would replace.
      const isUnread = !wserror && isRefusal(error)
      if (isUnread) await this.warnOfWaiting(textOfFailure(error), run, courseid, waiting)
      return Promise.reject(failure)
    }
    const discardPart = (part: WaitingSubmission, reason: string) =>
      run.discardPart(this.#offline.submissions, part, this.deletedWarning(assign.name, reason))
    const sending = [
      run.send<WaitingSubmission>(this.#offline.submissions, submissions, {
        send: (record, saveProgress) =>
          sender.sendStored(record, saveProgress, discardPart).catch(tellWhyUnread),
        warning: (_record, error) => this.deletedWarning(assign.name, error),
      }),
      run.send<WaitingGrade>(this.#offline.grades, inOrder(grades), {
        send: (record, saveProgress) => gradeSender.sendGrade(record, saveProgress),
        warning: async (grade, error) =>
          this.deletedWarning(await nameGrade(this.qx, assign, grade, siteId), error),
        lane: laneOf,
      }),
    ]
    await settleAll(sending)
    for (const record of submissions) {
      if (!sender.current || (await this.#offline.submissions.reread(record, siteId))) continue
      await this.qx.$qxaModAssignSubmissionDelegate
        .deletePluginOfflineData(assign, sender.current, record, siteId)
        .catch(ignore("delete a plug-in's offline data"))
    }
    await Promise.all(sending)
  }

  protected announce(item: AssignItem, synced: Synced) {
    this.qx.$qxEvents.trigger(qxaModAssignEventAutomSynced, toEvent(item, synced))
  }

  protected override announceManual(item: AssignItem, synced: Synced) {
    this.qx.$qxEvents.trigger(qxaModAssignEventManualSynced, toEvent(item, synced))
  }

  /** Sends what `build` makes of the waiting record, or keeps it. `prepare` uploads what is to be saved. */
  async #save(
    work: OwnWork,
    build: (earlier: WaitingSubmission, copyFiles: CopyFiles) => Promise<WaitingSubmission>,
    prepare?: Outgoing['prepare'],
  ): Promise<boolean> {
    const siteId = this.qx.$qxSite.getId() ?? ''
    const blank = this.#blankRecord(work)
    const { assignmentid, userid } = blank
    const store = this.#offline.submissions
    const findEarlier = async () => (await store.reread(blank, siteId)) ?? blank
    const taken: Partial<WaitingSubmission> = {}
    const toRecord = async (copyFiles: CopyFiles) => ({
      ...(await build(await findEarlier(), copyFiles)),
      ...taken,
    })
    const send = async (_upload: Upload, logAgain: () => Promise<void>) => {
      // Keeps this save, too, if earlier content waits: both are sent together soon.
      if (hasPluginData(await findEarlier())) return Promise.reject()
      const files: Attachment[] = []
      const waiting = await toRecord(async (_folder, added) => {
        // Names the files without copying them, since this record is only sent, and the disk may be full.
        files.push(...added)
        return { online: [], offline: added.length }
      })
      const note = (changes: Partial<WaitingSubmission>) => {
        Object.assign(taken, changes)
        return logAgain()
      }
      const sender = new SubmissionSender(this.qx, work.assign, siteId)
      const sending = sender.send({ waiting, files, prepare, note, isOpen: !!prepare })
      await sending.catch((failure) => {
        if (prepare && isRefusal(failure)) work.toldOf = sender.current
        throw failure
      })
    }
    const save = { store, replaces: { assignmentid, userid }, shown: work.shown, send, toRecord }
    return (await this.sendOrKeep(itemOf(work), save, siteId)).sent
  }

  #listRecords(match: { assignmentid?: number }, siteId: string) {
    const { submissions, grades } = this.#offline
    return Promise.all([submissions.list(match, siteId), grades.list(match, siteId)])
  }

  /** A record without content. It starts from what the user has seen of the site. */
  #blankRecord(work: OwnWork): WaitingSubmission {
    const { assign, courseId, toldOf: submission = work.submission } = work
    const now = siteTime(this.qx)
    return {
      assignmentid: assign.id,
      userid: this.qx.$qxSite.getUserId() ?? 0,
      courseid: courseId,
      plugindata: {},
      submitted: false,
      timecreated: now,
      timemodified: now,
      onlinetimemodified: submission.timemodified ?? 0,
      basedOn: digestOf(submission),
      seen: contentOf(submission),
    }
  }

  get #offline() {
    return this.qx.$qxaModAssignOffline
  }
}

const toEvent = ({ instance: assignid }: AssignItem, { siteId: siteid, warnings }: Synced) => ({
  siteid,
  assignid,
  warnings,
})

export function itemOf({ assign, courseId }: Omit<OwnWork, 'submission'>): AssignItem {
  return { instance: assign.id, courseid: courseId }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignSync: AssignSync
  }
}
