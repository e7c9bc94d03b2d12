import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { uniqueArray } from '@/core/util/records'
import { timestamp } from '@/core/util/times'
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
  type Key,
  type WaitingGrade,
  type WaitingSubmission,
} from './offline'
import type { InputData, ShownSubmission } from '../plugins/plugins'
import { WaitingSender } from './send-waiting'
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
}

/** Sends submissions and grades: at once if it can, and otherwise later. Saves resolve to whether they were sent. */
export class AssignSync extends ActivitySync<AssignItem> {
  override readonly component = qxaModAssignComponent
  protected override readonly moduleName = 'assign'
  protected override readonly filesFolder = filesFolder
  override readonly syncInterval = qxaModAssignSyncTime

  idOf({ instance }: AssignItem): number {
    return instance
  }

  /** `input` is that of the edit form. Behind waiting data it waits too. */
  async saveSubmission(work: OwnWork, input: InputData): Promise<boolean> {
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const { assign, submission } = work
    const siteId = this.qx.$qxSite.getId()
    const blank = this.#blankRecord(work)
    const key = { assignmentid: assign.id, userid: blank.userid }
    const store = this.#offline.submissions
    const readNewStatus = () => this.#readNewStatus(key, siteId)
    let mayHaveArrived = false
    let isSaved = false
    const { sent } = await this.sendOrKeep(itemOf(work), {
      store,
      replaces: key,
      waits: hasPluginData(await store.find(key)) ? 'always' : 'if-needed',
      async send() {
        const data = await plugins.prepareSubmissionPluginData(assign, submission, input, false)
        mayHaveArrived = true
        if (!Object.keys(data).length) return
        await assigns.saveSubmissionOnline(assign.id, data, siteId)
        isSaved = true
        await readNewStatus()
      },
      async keep(keepFiles) {
        const plugindata = await plugins.prepareSubmissionPluginData(
          assign,
          submission,
          input,
          keepFiles,
        )
        const earlier = (await store.find(key, siteId))?.unconfirmed ?? []
        const own = mayHaveArrived ? [plugins.getFingerprint(submission, plugindata)] : []
        const unconfirmed = uniqueArray([...earlier, ...own])
        return { ...blank, plugindata, submitted: !assign.submissiondrafts, unconfirmed, isSaved }
      },
    })
    return sent
  }

  /** Saves an earlier attempt as the current one. It needs a connection. */
  async copyPreviousAttempt(work: OwnWork, previous: Plugin[]): Promise<void> {
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const { assign } = work
    const siteId = this.qx.$qxSite.getId()
    const blank = this.#blankRecord(work)
    const data = await plugins.copyPluginSubmissionData(assign, previous)
    if (!Object.keys(data).length) return
    await assigns.saveSubmissionOnline(assign.id, data, siteId)
    try {
      await assigns.getSubmissionStatus(assign.id, blank.userid, { siteId, cache: 'never' })
    } catch {
      // The next edit starts from the stale cache, and must not conflict with this copy.
      const unconfirmed = [plugins.getFingerprint({ plugins: previous })]
      await this.#offline.submissions.put({ ...blank, unconfirmed }, siteId)
    }
  }

  /** Behind waiting data the step waits too, and goes after it. */
  async submitForGrading(work: OwnWork, acceptStatement: boolean): Promise<boolean> {
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const siteId = this.qx.$qxSite.getId()
    const blank = this.#blankRecord(work)
    const key = { assignmentid: work.assign.id, userid: blank.userid }
    const store = this.#offline.submissions
    // A running synchronisation may be about to send the waiting data.
    await this.waitForSync(work.assign.id)
    let mayHaveArrived = false
    let isSubmitted = false
    const { sent } = await this.sendOrKeep(itemOf(work), {
      store,
      replaces: key,
      waits: hasPluginData(await store.find(key)) ? 'always' : 'if-needed',
      send: async () => {
        mayHaveArrived = true
        await assigns.submitForGradingOnline(work.assign.id, acceptStatement, siteId)
        isSubmitted = true
        await this.#readNewStatus(key, siteId)
      },
      async keep() {
        const stored = (await store.find(key, siteId)) ?? blank
        // Without drafts the work can still be edited, which must not conflict with this step.
        const isEditable = !work.assign.submissiondrafts
        const own = mayHaveArrived && isEditable ? [plugins.getFingerprint(work.submission)] : []
        const unconfirmed = uniqueArray([...(stored.unconfirmed ?? []), ...own])
        const step = { submitted: true, submissionstatement: acceptStatement, isSubmitted }
        return { ...stored, ...step, unconfirmed }
      },
    })
    return sent
  }

  /** A grade waits only on sites whose gradebook can tell later whether it has changed. */
  async submitGradingForm(values: GradingValues, courseid: number): Promise<boolean> {
    const { assignmentid, userid } = values
    const siteId = this.qx.$qxSite.getId()
    const mayWait = await this.qx.$qxGrades.isGradeItemsAvalaible(siteId)
    const { sent } = await this.sendOrKeep(
      { instance: assignmentid, courseid },
      {
        store: this.#offline.grades,
        replaces: { assignmentid, userid },
        waits: mayWait ? 'if-needed' : 'never',
        send: () => this.qx.$qxaModAssign.submitGradingFormOnline(values, siteId),
        keep: () => ({ ...values, courseid, timemodified: timestamp() }),
      },
    )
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
    const assign = await this.qx.$qxaModAssign.getAssignmentById(courseid, instance, { siteId })
    const sender = new WaitingSender(this.qx, assign, siteId)
    const warning = (_record: object, error: string) => this.deletedWarning(assign.name, error)
    const sending = [
      run.send<WaitingSubmission>(this.#offline.submissions, submissions, {
        send: (record, saveProgress) => sender.sendSubmission(record, saveProgress),
        warning,
      }),
      run.send<WaitingGrade>(this.#offline.grades, grades, {
        send: (record) => sender.sendGrade(record),
        warning,
      }),
    ]
    await Promise.allSettled(sending)
    for (const record of submissions) {
      const submission = sender.submissions.get(record.userid)
      if (!submission || (await this.#offline.submissions.reread(record, siteId))) continue
      await this.qx.$qxaModAssignSubmissionDelegate
        .deletePluginOfflineData(assign, submission, record, siteId)
        .catch(ignore("delete a plug-in's offline data"))
    }
    await Promise.all(sending)
  }

  protected async invalidate({ instance, courseid }: AssignItem, siteId: string) {
    const { $qxaModAssign: assigns } = this.qx
    const assign = await assigns.getAssignmentById(courseid, instance, { siteId })
    await assigns.invalidateAssignment(courseid, assign, siteId)
  }

  protected announce({ instance }: AssignItem, { siteId, warnings }: Synced) {
    this.qx.$qxEvents.trigger(qxaModAssignEventAutomSynced, {
      siteid: siteId,
      assignid: instance,
      warnings,
    })
  }

  protected override announceManual({ instance }: AssignItem, { siteId, warnings }: Synced) {
    this.qx.$qxEvents.trigger(qxaModAssignEventManualSynced, {
      siteid: siteId,
      assignid: instance,
      warnings,
    })
  }

  /** Rejects with nothing: even a refusal of this read is no refusal of the work before it. */
  #readNewStatus({ assignmentid, userid }: Key, siteId?: string) {
    return this.qx.$qxaModAssign
      .getSubmissionStatus(assignmentid, userid, { siteId, cache: 'never' })
      .catch(() => Promise.reject())
  }

  #listRecords(match: { assignmentid?: number }, siteId: string) {
    const { submissions, grades } = this.#offline
    return Promise.all([submissions.list(match, siteId), grades.list(match, siteId)])
  }

  #blankRecord({ assign, courseId, submission }: OwnWork): WaitingSubmission {
    const now = timestamp()
    return {
      assignmentid: assign.id,
      userid: this.qx.$qxSite.getUserId() ?? 0,
      courseid: courseId,
      plugindata: {},
      submitted: false,
      timecreated: now,
      timemodified: now,
      onlinetimemodified: submission.timemodified ?? 0,
    }
  }

  get #offline() {
    return this.qx.$qxaModAssignOffline
  }
}

export function itemOf({ assign, courseId }: Omit<OwnWork, 'submission'>): AssignItem {
  return { instance: assign.id, courseid: courseId }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignSync: AssignSync
  }
}
