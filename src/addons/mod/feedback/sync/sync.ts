import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import type { SaveResult } from '@/core/components/course/activity/sync/save'
import { clockTolerance } from '@/core/components/course/activity/sync/send-once'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { refuseWrite } from '@/core/util/failures'
import {
  qxaModFeedbackAutomSyncedEvent,
  qxaModFeedbackComponent,
  qxaModFeedbackSyncTime,
} from '../constants'
import type { WaitingPage } from './offline'
import type { Responses } from '../pages'
import type { PageResult } from '../wire'

export interface FeedbackSyncItem {
  instance: number
  /** The page that the form is leaving. Only earlier ones are sent: it or a later one might submit. */
  before?: number
}

/*
 * The ids under which times are stored: of this device's last page, of its last page that may have
 * submitted, and of the last such page before the one that is now being sent.
 */
const lastSendId = (feedbackId: number) => `sent#${feedbackId}`
const lastSubmissionId = (feedbackId: number) => `submitted#${feedbackId}`
const earlierSubmissionId = (feedbackId: number) => `submittedbefore#${feedbackId}`

/** Sends the pages of a form, in order: at once if it can, and otherwise later. */
export class FeedbackSync extends ActivitySync<FeedbackSyncItem> {
  override readonly component = qxaModFeedbackComponent
  protected override readonly moduleName = 'feedback'
  override readonly syncInterval = qxaModFeedbackSyncTime

  idOf({ instance }: FeedbackSyncItem): number {
    return instance
  }

  /** Sends the earlier pages that wait, then this one. It never overtakes them. */
  async savePage(
    record: WaitingPage,
    goPrevious: boolean,
    siteId?: string,
  ): Promise<SaveResult<PageResult>> {
    const { feedbackid, page, responses } = record
    const item = { instance: feedbackid, before: page }
    await this.sync(item, { siteId, ignoreBlock: true }).catch(ignore('send the earlier pages'))
    const send = () => this.#send(feedbackid, page, responses, goPrevious, siteId)
    return this.sendOrKeep(
      item,
      {
        store: this.#store,
        replaces: { feedbackid, page },
        waits: (await this.hasPagesBefore(feedbackid, page, siteId)) ? 'always' : 'if-needed',
        send: () => this.#submitOnce(record, send, siteId),
        keep: () => record,
      },
      siteId,
    )
  }

  /**
   * Has the site open an attempt for a user without saved answers, unless pages wait; tells whether it
   * did. The empty page goes backwards: forwards it submits a form that has no further page to show.
   */
  startAttempt(feedbackid: number, siteId?: string): Promise<boolean> {
    return this.inTurn(feedbackid, siteId, async () => {
      if (await this.#store.has({ feedbackid }, siteId)) return false
      await this.#send(feedbackid, 0, {}, true, siteId)
      return true
    })
  }

  async hasPagesBefore(feedbackid: number, page: number, siteId?: string): Promise<boolean> {
    return (await this.#store.list({ feedbackid }, siteId)).some((each) => each.page < page)
  }

  async listFinishedPagesFrom(feedbackid: number, page: number, siteId?: string) {
    const pages = await this.#store.list({ feedbackid }, siteId)
    return pages.filter((each) => each.page >= page && each.finished !== false)
  }

  /** These pages will be saved on the site, but cannot submit. */
  markUnfinished(feedbackid: number, pages: WaitingPage[], siteId?: string): Promise<void> {
    return this.inTurn(feedbackid, siteId, async () => {
      for (const record of pages) {
        await this.#store.replaceUnchanged(record, { ...record, finished: false }, siteId)
      }
    })
  }

  /** For a form that ends at `page`: its final answers hide the later pages. */
  discardPagesAfter(feedbackid: number, page: number, siteId?: string): Promise<void> {
    return this.inTurn(feedbackid, siteId, async () => {
      for (const record of await this.#store.list({ feedbackid }, siteId)) {
        if (record.page > page) await this.#store.remove(record, siteId)
      }
    })
  }

  protected async waitingItems(siteId: string): Promise<FeedbackSyncItem[]> {
    return (await this.#store.list({}, siteId)).map(({ feedbackid }) => ({ instance: feedbackid }))
  }

  protected async work({ instance: id, before = Infinity }: FeedbackSyncItem, run: SyncRun) {
    const { $qxaModFeedback: feedbacks, $qxApp: app } = this.qx
    const { siteId } = run
    const pages = (await this.#store.list({ feedbackid: id }, siteId)).filter(
      ({ page }) => page !== before,
    )
    if (!pages.length) return
    if (!app.isOnline()) return Promise.reject()
    const feedback = await feedbacks.getFeedbackById(pages[0].courseid, id, { siteId })
    const isTooLate =
      !feedback.multiple_submit && (await feedbacks.isCompleted(id, { siteId, cache: 'never' }))
    const due = isTooLate
      ? pages
      : (await this.#dropStale(id, pages, siteId)).filter(({ page }) => page < before)
    const send = (record: WaitingPage) =>
      isTooLate
        ? this.#refuse('qxa.mod_feedback.this_feedback_is_already_submitted')
        : this.#sendWaiting(record, siteId)
    await run.send(this.#store, due, {
      send: (record) => this.#submitOnce(record, () => send(record), siteId),
      warning: (_record, error) => this.deletedWarning(feedback.name, error),
      lane: () => id,
    })
  }

  protected invalidate({ instance }: FeedbackSyncItem, siteId: string) {
    return this.qx.$qxaModFeedback.invalidateFeedbackWSData(instance, siteId)
  }

  protected announce({ instance }: FeedbackSyncItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, feedbackid: instance, warnings }
    this.qx.$qxEvents.trigger(qxaModFeedbackAutomSyncedEvent, data)
  }

  /** Deletes the pages that are older than answers saved from elsewhere; resolves with the others. */
  async #dropStale(id: number, pages: WaitingPage[], siteId: string): Promise<WaitingPage[]> {
    const how = { siteId, cache: 'never' } as const
    const savedAt = await this.qx.$qxaModFeedback.getCurrentCompletedTimeModified(id, how)
    const sentAt = (await this.getSyncTime(lastSendId(id), siteId)) / 1000
    if (savedAt <= sentAt + clockTolerance) return pages
    const stale = pages.filter(({ timemodified }) => timemodified < savedAt)
    for (const record of stale) await this.#store.removeUnchanged(record, siteId)
    return pages.filter((record) => !stale.includes(record))
  }

  async #sendWaiting(record: WaitingPage, siteId: string): Promise<PageResult> {
    const { feedbackid, page, responses, finished = true } = record
    const result = await this.#send(feedbackid, page, responses, !finished, siteId)
    // Staying on the page is how the site rejects its answers.
    const isRejected = finished && !result.completed && Number(result.jumpto) === page
    return isRejected ? this.#refuse('qxa.mod_feedback.pagenotaccepted') : result
  }

  async #send(id: number, page: number, answers: Responses, goPrevious: boolean, siteId?: string) {
    // Beforehand, since the page may arrive although its reply does not.
    await this.setSyncTime(lastSendId(id), siteId)
    if (!goPrevious) await this.setSyncTime(lastSubmissionId(id), siteId)
    const { $qxaModFeedback: feedbacks } = this.qx
    const result = await feedbacks.processPageOnline(id, page, answers, goPrevious, siteId)
    if (!goPrevious && !result.completed) {
      await this.#copyTime(earlierSubmissionId(id), lastSubmissionId(id), siteId).catch(
        ignore('note that nothing was submitted'),
      )
    }
    return result
  }

  /** A page that submitted the form, but whose reply was lost, would be refused or submit again. */
  async #submitOnce(record: WaitingPage, send: () => Promise<PageResult>, siteId?: string) {
    const { feedbackid: id, page, responses: version, finished = true } = record
    if (!finished) return send()
    const key = `${id}#${page}`
    if (!(await this.isUnconfirmed(key, siteId))) {
      await this.#copyTime(lastSubmissionId(id), earlierSubmissionId(id), siteId)
    }
    // One object for all versions of the page: the site does not tell which of them it has.
    const submitted: PageResult = { jumpto: page, completed: true }
    const findSent = async (since: number) =>
      (await this.#hasUnconfirmedSubmission(id, since, siteId)) ? submitted : undefined
    const isWaiting = () => this.#store.has({ feedbackid: id, page }, siteId)
    return this.sendOnce({ key, version, send, findSent, isWaiting }, siteId)
  }

  async #copyTime(from: string, to: string, siteId?: string): Promise<void> {
    await this.setSyncTime(to, siteId, await this.getSyncTime(from, siteId))
  }

  async #hasUnconfirmedSubmission(id: number, since: number, siteId?: string): Promise<boolean> {
    const { $qxaModFeedback: feedbacks } = this.qx
    const how = { siteId, cache: 'never' } as const
    const earlierAt = (await this.getSyncTime(earlierSubmissionId(id), siteId)) / 1000
    // An attempt that is still open has not been submitted.
    if (await feedbacks.getCurrentCompletedTimeModified(id, how)) return false
    const submittedAt = (await feedbacks.getLastCompleted(id, how))?.timemodified ?? 0
    return submittedAt >= Math.max(since, earlierAt + clockTolerance)
  }

  #refuse(message: string): Promise<never> {
    return refuseWrite(this.qx.$qxLang.instant(message))
  }

  get #store() {
    return this.qx.$qxaModFeedbackOffline.pages
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFeedbackSync: FeedbackSync
  }
}
