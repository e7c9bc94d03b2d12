import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import type { Reading } from '@/core/components/course/activity/service'
import type { SaveResult, Shown } from '@/core/components/course/activity/sync/save'
import type { Origin } from '@/core/components/course/activity/sync/attempts'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { qxCoreDontShowError } from '@/core/constants'
import { isWriteFailure, lookUp, refuseWrite } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import {
  qxaModFeedbackAutomSyncedEvent,
  qxaModFeedbackComponent,
  qxaModFeedbackSyncTime,
} from '../constants'
import { pageKey, type WaitingPage } from './offline'
import { findSubmitted, readProgress, type Attempt, type Progress } from './progress'
import { findObjection, findStalePages } from './stale'
import {
  byCurrentPage,
  isOutdated,
  itemIdOf,
  lastPageOf,
  staysOn,
  withOtherAnswers,
  withoutAnswers,
  type Responses,
  type Step,
} from '../pages'
import type { PageResult } from '../wire'

export interface FeedbackSyncItem {
  instance: number
  /** The page that the user is leaving. Only those before it are sent: the others could submit. */
  before?: number
}

type SentPage = Pick<WaitingPage, 'feedbackid' | 'page' | 'responses' | 'finished'>

/** Sends the pages of a form, in order: at once if it can, and otherwise later. */
export class FeedbackSync extends ActivitySync<FeedbackSyncItem> {
  override readonly component = qxaModFeedbackComponent
  protected override readonly moduleName = 'feedback'
  override readonly syncInterval = qxaModFeedbackSyncTime

  idOf({ instance }: FeedbackSyncItem): number {
    return instance
  }

  /** Sends the waiting pages before this one, then this. If one of them is not sent, this waits as well. */
  async savePage(
    given: WaitingPage,
    goPrevious: boolean,
    siteId?: string,
    shown?: Shown<WaitingPage>,
  ): Promise<SaveResult<Step>> {
    const { feedbackid, page, finished = true } = given
    const replaced = await this.#store.find({ feedbackid, page }, siteId)
    const complete = async (cache: Reading['cache']) =>
      replaced ? this.#withOtherAnswers(given, replaced, { siteId, cache }) : given
    // Of waiting answers, the site may have these already.
    const object = async (cache: Reading['cache']) =>
      replaced ? undefined : findObjection(this.qx, record, shown, { siteId, cache })
    let record = await complete('any-age')
    const result = await this.sendOrKeep(
      { instance: feedbackid, before: page },
      {
        store: this.#store,
        replaces: { feedbackid, page },
        shown,
        follows: (other) => other.feedbackid === feedbackid && other.page < page,
        onFollowed: async ({ updated, warnings }) => {
          if (!finished || !updated || !warnings.length) return
          // This page could submit the form without one that was just given up.
          await this.showSyncWarnings([feedbackid], siteId)
          return Promise.reject(qxCoreDontShowError)
        },
        key: pageKey(feedbackid, page),
        send: async () => {
          record = await complete('fallback')
          const objection = await object('never')
          if (objection) return this.#refuse(objection)
          const send = () => this.#sendShownPage(record, goPrevious, siteId)
          return this.#submitOnce(record, send, 'form', siteId)
        },
        keep: async () => {
          // Without a connection, too, the device knows what another window has sent.
          const known = await object('any-age').catch(ignore('compare with the known answers'))
          // What a user has saved and left behind is kept.
          return known && this.qx.$qxSitesManager.isCurrentSite(siteId)
            ? this.qx.$qxLang.translateAndReject(known)
            : this.#withBase(record, siteId)
        },
      },
      siteId,
    )
    await this.#dropEarlierAnswers(given, siteId).catch(ignore('drop the earlier answers'))
    return result
  }

  /** The teacher may have moved a question, whose earlier answer then waits with another page. */
  #dropEarlierAnswers({ feedbackid, page, responses }: WaitingPage, siteId?: string) {
    const answered = Object.keys(responses).map(itemIdOf)
    return this.inTurn(feedbackid, siteId, async () => {
      for (const record of await this.#store.list({ feedbackid }, siteId)) {
        const left = withoutAnswers(record.responses, answered)
        if (record.page === page || isSameJson(left, record.responses)) continue
        await this.#store.replaceUnchanged(record, { ...record, responses: left }, siteId)
      }
    })
  }

  async #withOtherAnswers(given: WaitingPage, replaced: WaitingPage, how: Reading) {
    const { feedbackid, page } = given
    const form = await this.qx.$qxaModFeedback
      .getItems(feedbackid, how)
      .catch(ignore('read the form', () => []))
    const responses = withOtherAnswers(form, page, given.responses, replaced.responses)
    return { ...given, responses }
  }

  /** Makes the site begin an attempt, unless pages wait here. Resolves to whether it did. */
  startAttempt(feedbackid: number, siteId?: string): Promise<boolean> {
    return this.inTurn(feedbackid, siteId, async () => {
      if (await this.#store.has({ feedbackid }, siteId)) return false
      await this.#begin(feedbackid, siteId)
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
    return this.inTurn(feedbackid, siteId, () => this.#markUnfinished(pages, siteId))
  }

  /** Notes which page has ended the form, and removes the waiting ones after it: its answers hide them. */
  endForm(feedbackid: number, page: number, siteId?: string): Promise<void> {
    return this.inTurn(feedbackid, siteId, async () => {
      for (const record of await this.#store.list({ feedbackid }, siteId)) {
        if (record.page > page) await this.#store.remove(record, siteId)
        if (record.page === page) await this.#store.put({ ...record, submits: true }, siteId)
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
    const feedback = await lookUp(feedbacks.getFeedbackById(pages[0].courseid, id, { siteId }))
    const isTooLate =
      !!feedback &&
      !feedback.multiple_submit &&
      (await feedbacks.isCompleted(id, { siteId, cache: 'never' }))
    const warning = (error: string) => this.deletedWarning(feedback?.name ?? '', error)
    const due = isTooLate
      ? pages
      : (await this.#discardStale(id, pages, run, warning)).filter(({ page }) => page < before)
    const lastPage = before === Infinity ? due.at(-1)?.page : undefined
    await run.send(this.#store, due, {
      send: async (record) => {
        const isLast = record.page === lastPage
        const send = () =>
          isTooLate
            ? this.#refuse('qxa.mod_feedback.this_feedback_is_already_submitted')
            : this.#sendWaiting(record, isLast, siteId)
        const { completed } = await this.#submitOnce(record, send, 'record', siteId)
        // The teacher has made the form longer, so the user has to go on.
        if (record.submits && isLast && !completed) await this.#refusePage()
      },
      warning: (_record, error) => warning(error),
      lane: () => id,
    })
  }

  protected announce({ instance }: FeedbackSyncItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, feedbackid: instance, warnings }
    this.qx.$qxEvents.trigger(qxaModFeedbackAutomSyncedEvent, data)
  }

  /** Adds the site's answers that the user saw. A page that replaces a waiting one takes them from that. */
  async #withBase(record: WaitingPage, siteId?: string): Promise<WaitingPage> {
    const { feedbackid, page } = record
    const earlier = await this.#store.find({ feedbackid, page }, siteId)
    const basedOn = earlier
      ? earlier.basedOn
      : (record.basedOn ??
        (await this.qx.$qxaModFeedback
          .getCurrentValues(feedbackid, { siteId, cache: 'any-age' })
          .catch(ignore('read the saved answers'))))
    return { ...record, basedOn }
  }

  /**
   * Gives up the pages that the user has since answered elsewhere, and resolves with the others. These
   * no longer submit the form: the user decides that once both versions have come together.
   */
  async #discardStale(
    id: number,
    pages: WaitingPage[],
    run: SyncRun,
    warning: (error: string) => string,
  ): Promise<WaitingPage[]> {
    const { siteId } = run
    const stale = await findStalePages(this.qx, id, pages, siteId)
    if (!stale.length) return pages
    await this.#markUnfinished(
      pages.filter((each) => !stale.includes(each)),
      siteId,
    )
    const reason = this.qx.$qxLang.instant('qxa.mod_feedback.pageansweredelsewhere')
    for (const record of stale) await run.discard(this.#store, record, warning(reason))
    return this.#store.list({ feedbackid: id }, siteId)
  }

  async #markUnfinished(pages: WaitingPage[], siteId?: string): Promise<void> {
    for (const record of pages) {
      const next = { ...record, finished: false, submits: false }
      await this.#store.replaceUnchanged(record, next, siteId)
    }
  }

  /** The pages after one that is given up no longer submit the form. */
  async #sendWaiting(record: WaitingPage, isLast: boolean, siteId: string): Promise<PageResult> {
    const { feedbackid, page } = record
    try {
      return await this.#sendToCurrentPages(record, isLast, siteId)
    } catch (failure) {
      if (isWriteFailure(failure) && failure.wserror && !failure.advice) {
        const waiting = await this.#store.list({ feedbackid }, siteId)
        await this.#markUnfinished(
          waiting.filter((each) => each.page > page),
          siteId,
        )
      }
      throw failure
    }
  }

  /**
   * Sends a waiting page to where the teacher has put its questions since. Left forwards, the last page of
   * the form submits it, which only the last answers may do.
   */
  async #sendToCurrentPages(record: WaitingPage, isLast: boolean, siteId: string) {
    const { feedbackid, page, responses, finished = true, submits } = record
    await this.#noteVersion(record, siteId)
    // The search for stale pages has just read it.
    const form = (await lookUp(this.qx.$qxaModFeedback.getItems(feedbackid, { siteId }))) ?? []
    const lastPage = lastPageOf(form)
    let result: PageResult = { jumpto: page, completed: false }
    for (const [current, answers] of byCurrentPage(form, page, responses)) {
      const maySubmit = isLast && (submits || current === page)
      const goesOn = finished && (current !== lastPage || maySubmit)
      const part = { feedbackid, page: current, responses: answers, finished: goesOn }
      result = await this.#process(part, !goesOn, siteId)
    }
    return result
  }

  /**
   * Sends the page that the user leaves. The site would drop the answers whose questions are on another page
   * by now: these are saved there, without leaving any page.
   */
  async #sendShownPage(record: WaitingPage, goPrevious: boolean, siteId?: string): Promise<Step> {
    const { feedbackid, page, responses } = record
    const reading = this.qx.$qxaModFeedback.getItems(feedbackid, { siteId, cache: 'never' })
    const form = (await lookUp(reading)) ?? []
    if (!isOutdated(form, page, responses, goPrevious))
      return this.#send(record, goPrevious, siteId)
    await this.#noteVersion(record, siteId)
    for (const [current, answers] of byCurrentPage(form, page, responses)) {
      const part = { feedbackid, page: current, responses: answers, finished: false }
      await this.#process(part, true, siteId)
    }
    return { jumpto: Math.min(page, lastPageOf(form)), completed: false, isOutdated: true }
  }

  async #send(sent: SentPage, goPrevious: boolean, siteId?: string): Promise<PageResult> {
    await this.#noteVersion(sent, siteId)
    return this.#process(sent, goPrevious, siteId)
  }

  async #noteVersion({ feedbackid, page, responses }: SentPage, siteId?: string): Promise<void> {
    await (await this.sentVersions(siteId)).add(pageKey(feedbackid, page), responses)
  }

  async #process(
    { feedbackid, page, responses, finished = true }: SentPage,
    goPrevious: boolean,
    siteId?: string,
  ): Promise<PageResult> {
    const sent = [feedbackid, page, responses, goPrevious, siteId] as const
    const result = await this.qx.$qxaModFeedback.processPageOnline(...sent)
    // This is how the site rejects answers that the device could not judge, such as a wrong captcha.
    return finished && staysOn(page, result) ? this.#refusePage() : result
  }

  /** A page that submitted the form, but whose reply was lost, would be refused or submit again. */
  async #submitOnce(
    record: WaitingPage,
    send: () => Promise<Step>,
    origin: Origin,
    siteId?: string,
  ): Promise<Step> {
    const { feedbackid: id, page, responses: version, finished = true } = record
    if (!finished) return send()
    const key = pageKey(id, page)
    const attempts = await this.sentVersions(siteId)
    let before: Progress | undefined
    const write = {
      key,
      version,
      origin,
      readMark: async () => (before = await readProgress(this.qx, id, siteId)),
      send: async () => {
        // If the site names no submission, only the end of an open form tells that it was submitted.
        if (before && !before.savedAt && before.submittedAt === undefined) {
          await this.#begin(id, siteId)
          before = await readProgress(this.qx, id, siteId)
        }
        await attempts.add<Attempt>(`submission#${key}`, { version, before })
        return send()
      },
      findSent: async (sought: Responses): Promise<Step[]> => {
        const now = (before = await readProgress(this.qx, id, siteId))
        const made = await attempts.list<Attempt>(`submission#${key}`)
        const submitted = findSubmitted(made, now)
        return isSameJson(submitted, sought) ? [{ jumpto: page, completed: true }] : []
      },
      isWaiting: () => this.#store.has({ feedbackid: id, page }, siteId),
    }
    const result = await this.sendOnce(write, siteId)
    if (result.completed) {
      // Without a connection the old answer would let the user begin again.
      await this.qx.$qxaModFeedback
        .getFeedbackAccessInformation(id, { siteId, cache: 'never' })
        .catch(ignore('read what the user may do now'))
    }
    return result
  }

  /** An empty page that is left with "Previous": "Next" would submit a form of one page. */
  #begin(feedbackid: number, siteId?: string): Promise<PageResult> {
    return this.#send({ feedbackid, page: 0, responses: {}, finished: false }, true, siteId)
  }

  /** The answers keep waiting, and the user is told to look at them. */
  #refusePage(): Promise<never> {
    return this.#refuse('qxa.mod_feedback.answersnotaccepted', 'qxa.mod_feedback.pagenotaccepted')
  }

  #refuse(message: string, advice?: string): Promise<never> {
    return refuseWrite(this.qx.$qxLang.instant(message), advice)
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
