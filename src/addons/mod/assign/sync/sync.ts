import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import type { KeepFiles, Save, Shown } from '@/core/components/course/activity/sync/save'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { uniqueFilenames } from '@/core/files/attachments'
import { siteTime } from '@/core/sites/time'
import { isRefusal } from '@/core/util/failures'
import { settleAll } from '@/core/util/promises'
import { uniqueArray } from '@/core/util/records'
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
import { versionOf, type InputData, type ShownSubmission } from '../plugins/plugins'
import { inOrder, laneOf } from './grade-order'
import { GradeSender, nameGrade, toSave, type OpenedGrade } from './grades'
import { tellOfNewer, WaitingSender, whyUnread } from './send-waiting'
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
  /** The site may have a newer submission, which a save must not overwrite. */
  isCached?: boolean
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

  /**
   * Saves the edit form's `input`. If the form was filled from an earlier version on the device, or from
   * the cache, it is only stored: the next synchronisation checks it for conflicts before it sends it.
   */
  async saveSubmission(work: OwnWork, input: InputData): Promise<boolean> {
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const known = { ...work, submission: work.toldOf ?? work.submission }
    const { assign, submission } = known
    const siteId = this.qx.$qxSite.getId() ?? ''
    const blank = this.#blankRecord(known)
    const key = { assignmentid: assign.id, userid: blank.userid }
    const store = this.#offline.submissions
    const prepare = (keepFiles: KeepFiles | false) =>
      plugins.prepareSubmissionPluginData(assign, submission, input, keepFiles, key.userid, siteId)
    const mayConflict = work.isCached || hasPluginData(await store.find(key))
    let unconfirmed = await this.#listSeen(known)
    let isTried = false
    let isSaved = false
    const save: Save<WaitingSubmission, void> = {
      store,
      replaces: key,
      shown: work.shown,
      waits: mayConflict ? 'always' : 'if-needed',
      send: async (_upload, keepNow) => {
        const earlier = await store.find(key, siteId)
        const own = uniqueArray([...(earlier?.unconfirmed ?? []), ...unconfirmed])
        const sender = new WaitingSender(this.qx, assign, siteId)
        const site = await this.qx.$qxSitesManager.getSite(siteId)
        const check = () =>
          site.inTime(sender.checkSubmission({ ...blank, unconfirmed: own })).catch((failure) => {
            if (isRefusal(failure)) work.toldOf = sender.submissions.get(key.userid)
            return tellOfNewer(this.qx, failure)
          })
        await check()
        const data = await prepare(false)
        if (!Object.keys(data).length) return
        // Teammates may have saved while the files were uploaded.
        if (assign.teamsubmission) await check()
        const sent = await site.asSent(await prepare(listFiles))
        const fingerprint = plugins.getFingerprint(submission, sent)
        unconfirmed = uniqueArray([...own, fingerprint])
        isTried = true
        await keepNow()
        await assigns.saveSubmissionOnline(assign.id, data, siteId)
        isSaved = true
        await this.#readNewStatus(key, siteId)
      },
      async keep(keepFiles) {
        const plugindata = await prepare(keepFiles)
        const earlier = await store.find(key, siteId)
        return {
          ...blank,
          // The form was filled from the stored version, so it lacks what others have saved since.
          ...(earlier &&
            hasPluginData(earlier) && { onlinetimemodified: earlier.onlinetimemodified }),
          plugindata,
          submitted: !assign.submissiondrafts || !!earlier?.submitted,
          submissionstatement: earlier?.submissionstatement,
          unconfirmed: isTried ? unconfirmed : withSeen(earlier, unconfirmed),
          isSaved,
        }
      },
    }
    return (await this.sendOrKeep(itemOf(work), save, siteId)).sent
  }

  /** Saves an earlier attempt as the current one, unless that has been begun elsewhere. It needs a connection. */
  async copyPreviousAttempt(work: OwnWork, previous: Plugin[]): Promise<void> {
    const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    const { assign } = work
    const siteId = this.qx.$qxSite.getId() ?? ''
    const blank = this.#blankRecord(work)
    if (hasPluginData(await this.#offline.submissions.reread(blank, siteId))) {
      return this.qx.$qxLang.translateAndReject('qx.core.errorotherworkwaits')
    }
    await new WaitingSender(this.qx, assign, siteId).checkSubmission(blank)
    const data = await plugins.copyPluginSubmissionData(assign, previous, siteId)
    if (!Object.keys(data).length) return
    await assigns.saveSubmissionOnline(assign.id, data, siteId)
    try {
      await assigns.getSubmissionStatus(assign.id, blank.userid, { siteId, cache: 'never' })
    } catch (failure) {
      ignore('confirm the copy')(failure)
      // The cached status is now stale. The record keeps the next edit from conflicting with this copy.
      const unconfirmed = [plugins.getFingerprint({ plugins: previous })]
      await this.#offline.submissions.put({ ...blank, unconfirmed }, siteId)
    }
  }

  /**
   * Submits for grading what the user has seen. If content is still stored on the device, this step is sent
   * after it.
   */
  async submitForGrading(work: OwnWork, acceptStatement: boolean): Promise<boolean> {
    const { $qxaModAssign: assigns } = this.qx
    const siteId = this.qx.$qxSite.getId() ?? ''
    const blank = this.#blankRecord(work)
    const key = { assignmentid: work.assign.id, userid: blank.userid }
    const store = this.#offline.submissions
    const shown = await store.find(key, siteId)
    const seen = await this.#listSeen({ ...work, shown: shown ?? 'nothing' })
    const known = uniqueArray([...(shown?.unconfirmed ?? []), ...seen])
    let isSubmitted = false
    const save: Save<WaitingSubmission, void> = {
      store,
      replaces: key,
      send: async () => {
        // It then waits with that, and both are sent soon.
        if (hasPluginData(await store.find(key, siteId))) return Promise.reject()
        const sender = new WaitingSender(this.qx, work.assign, siteId)
        await sender.checkSubmission({ ...blank, unconfirmed: known })
        await assigns.submitForGradingOnline(work.assign.id, acceptStatement, siteId)
        isSubmitted = true
        await this.#readNewStatus(key, siteId)
      },
      async keep() {
        const stored = (await store.find(key, siteId)) ?? blank
        const step = { submitted: true, submissionstatement: acceptStatement, isSubmitted }
        return { ...stored, ...step, unconfirmed: withSeen(stored, known) }
      },
    }
    return (await this.sendOrKeep(itemOf(work), save, siteId)).sent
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
    const sender = new WaitingSender(this.qx, assign, siteId)
    const gradeSender = new GradeSender(this.qx, assign, siteId)
    const tellWhyUnread = async (failure: unknown) => {
      const reason = whyUnread(failure)
      if (reason) await this.warnOfWaiting(reason, run, courseid, waiting)
      return Promise.reject(failure)
    }
    const sending = [
      run.send<WaitingSubmission>(this.#offline.submissions, submissions, {
        send: (record, saveProgress) =>
          sender
            .sendSubmission(record, saveProgress, (part, reason) =>
              run.discardPart(
                this.#offline.submissions,
                part,
                this.deletedWarning(assign.name, reason),
              ),
            )
            .catch(tellWhyUnread),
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
      const submission = sender.submissions.get(record.userid)
      if (!submission || (await this.#offline.submissions.reread(record, siteId))) continue
      await this.qx.$qxaModAssignSubmissionDelegate
        .deletePluginOfflineData(assign, submission, record, siteId)
        .catch(ignore("delete a plug-in's offline data"))
    }
    await Promise.all(sending)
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

  /** Rejects with nothing, so that a refused read is not mistaken for a refusal of the save before it. */
  #readNewStatus({ assignmentid, userid }: Key, siteId?: string) {
    return this.qx.$qxaModAssign
      .getSubmissionStatus(assignmentid, userid, { siteId, cache: 'never' })
      .catch(ignore('read the new status', () => Promise.reject()))
  }

  /**
   * What the user has seen: the work that waited, which may have been sent since, or else the site's version,
   * which a teammate may have submitted since.
   */
  async #listSeen({ submission, shown }: OwnWork): Promise<string[]> {
    if (!shown) return []
    const waiting = shown === 'nothing' ? {} : (shown.plugindata ?? {})
    if (!Object.keys(waiting).length) return [versionOf(submission)]
    const { $qxSite: site, $qxaModAssignSubmissionDelegate: plugins } = this.qx
    return [plugins.getFingerprint(submission, await site.asSent(waiting))]
  }

  #listRecords(match: { assignmentid?: number }, siteId: string) {
    const { submissions, grades } = this.#offline
    return Promise.all([submissions.list(match, siteId), grades.list(match, siteId)])
  }

  #blankRecord({ assign, courseId, submission }: OwnWork): WaitingSubmission {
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
    }
  }

  get #offline() {
    return this.qx.$qxaModAssignOffline
  }
}

/** Describes files as `KeepFiles` does, but copies none. */
const listFiles: KeepFiles = async (_folder, files) => ({
  online: uniqueFilenames(files).map((filename) => ({ filename, fileurl: '' })),
  offline: 0,
})

/**
 * What the site may have without being in conflict, as a waiting record notes it. Content that still waits has
 * not been sent, so that files of the same names on the site are somebody else's.
 */
function withSeen(waiting: WaitingSubmission | undefined, seen: string[]): string[] {
  return uniqueArray([...(waiting?.unconfirmed ?? []), ...(hasPluginData(waiting) ? [] : seen)])
}

export function itemOf({ assign, courseId }: Omit<OwnWork, 'submission'>): AssignItem {
  return { instance: assign.id, courseid: courseId }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignSync: AssignSync
  }
}
