import type { SyncRun } from '@/core/background/sync-run'
import type { SaveResult, Shown } from '@/core/components/course/activity/sync/save'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { qxCoreDontShowError } from '@/core/constants'
import { lookUp, lookUpFirst, refuseWrite } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import {
  qxaModFeedbackAutomSyncedEvent,
  qxaModFeedbackComponent,
  qxaModFeedbackSyncTime,
} from '../constants'
import { pageKey, type WaitingPage } from './offline'
import { findSubmitted, readProgress, type PageAttempt, type Progress } from './progress'
import { isAnsweredElsewhere, readKnownForm, readSiteForm, type SiteForm } from './site-form'
import {
  byCurrentPage,
  endsForm,
  fillValues,
  isOutdated,
  lastPageOf,
  newestAnswers,
  staysOn,
  withOtherAnswers,
  withResponses,
  type AnsweredItem,
  type Responses,
  type Step,
} from '../pages'
import type { PageResult } from '../wire'

type SentPage = Pick<WaitingPage, 'feedbackid' | 'page' | 'responses' | 'finished'>

export interface FeedbackSyncItem {
  instance: number
  /** The page that the user is leaving. Only those before it are sent, and do not submit the form. */
  before?: number
}

const alreadySubmitted = 'qxa.mod_feedback.this_feedback_is_already_submitted'
const answeredElsewhere = 'qxa.mod_feedback.pageansweredelsewhere'

/** Sends the pages of a form, in order: at once if it can, and otherwise later. */
export class FeedbackSync extends ActivitySync<FeedbackSyncItem> {
  override readonly component = qxaModFeedbackComponent
  protected override readonly moduleName = 'feedback'
  override readonly syncInterval = qxaModFeedbackSyncTime

  idOf({ instance }: FeedbackSyncItem): number {
    return instance
  }

  /** Sends the waiting pages before this page, then the page. If one of them is not sent, it waits, too. */
  async savePage(
    given: WaitingPage,
    goPrevious: boolean,
    siteId?: string,
    shown?: Shown<WaitingPage>,
  ): Promise<SaveResult<Step>> {
    const { feedbackid, page, finished = true } = given
    const replaced = await this.#store.find({ feedbackid, page }, siteId)
    const complete = ({ items }: SiteForm): WaitingPage => {
      if (!replaced) return given
      const responses = withOtherAnswers(items, page, given.responses, replaced.responses)
      return { ...given, responses }
    }
    const isStale = async (form: SiteForm) => {
      const known = shown === 'nothing' ? [] : await this.#listSent(given, siteId)
      return isAnsweredElsewhere(form, complete(form), known)
    }
    return this.sendOrKeep(
      { instance: feedbackid, before: page },
      {
        store: this.#store,
        replaces: { feedbackid, page },
        shown,
        follows: (other) => other.feedbackid === feedbackid && other.page < page,
        onFollowed: async ({ updated, warnings }) => {
          if (!finished || !updated || !warnings.length) return
          // Stops, since this page could submit the form without the page that was just given up.
          await this.showSyncWarnings([feedbackid], siteId)
          return Promise.reject(qxCoreDontShowError)
        },
        key: pageKey(feedbackid, page),
        send: async () => {
          const site = await this.qx.$qxSitesManager.getSite(siteId)
          const form = await site.inTime(this.#readForm(feedbackid, siteId))
          if (await this.#isSubmittedSince(given, form, siteId))
            return this.#refuse(alreadySubmitted)
          if (await isStale(form)) return this.#refuse(answeredElsewhere)
          const step = await this.#sendShownPage(complete(form), form, goPrevious, siteId)
          // The form has ended with this page, whose answers hide the pages after it.
          if (step.completed) await this.#dropPages(feedbackid, siteId)
          return step
        },
        toRecord: async () => {
          // Looks for newer answers offline, too, since the cache has those that another window has sent.
          const known = await readKnownForm(this.qx, feedbackid, siteId)
          // If the user has left the account, the answers are kept, since nobody could correct them.
          return this.qx.$qxSitesManager.isCurrentSite(siteId) && (await isStale(known))
            ? this.qx.$qxLang.translateAndReject(answeredElsewhere)
            : { ...complete(known), basedOn: (replaced ?? given).basedOn }
        },
      },
      siteId,
    )
  }

  /** Makes the site begin an attempt, unless pages wait here. Resolves to whether it did. */
  startAttempt(feedbackid: number, siteId?: string): Promise<boolean> {
    return this.inTurn(feedbackid, siteId, async () => {
      if (await this.#store.has({ feedbackid }, siteId)) return false
      await this.#begin(feedbackid, siteId)
      return true
    })
  }

  /**
   * Deletes the waiting answers to a page at the user's request. The other pages then do not submit the form,
   * which would lack these answers.
   */
  async discardPage(feedbackid: number, page: number): Promise<void> {
    const store = this.#store
    for (const record of await store.list({ feedbackid })) {
      if (record.page !== page) await store.replaceUnchanged(record, { ...record, submits: false })
    }
    const discarded = await store.find({ feedbackid, page })
    if (discarded) await this.discard({ instance: feedbackid }, store, discarded)
  }

  protected async waitingItems(siteId: string): Promise<FeedbackSyncItem[]> {
    return (await this.#store.list({}, siteId)).map(({ feedbackid }) => ({ instance: feedbackid }))
  }

  protected async work({ instance: id, before = Infinity }: FeedbackSyncItem, run: SyncRun) {
    const { $qxaModFeedback: feedbacks } = this.qx
    const { siteId } = run
    const pages = (await this.#store.list({ feedbackid: id }, siteId)).filter(
      ({ page }) => page !== before,
    )
    if (!pages.length) return
    const reading = Promise.all([
      this.#readForm(id, siteId),
      lookUp(feedbacks.getFeedbackById(pages[0].courseid, id, { siteId })),
      lookUpFirst(feedbacks.isCompleted(id, { siteId, cache: 'never' })),
    ])
    // A user who turns a page does not wait for a silent site; a synchronisation in the background does.
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const [form, feedback, isCompleted] = await (before < Infinity ? site.inTime(reading) : reading)
    const isTooLate = isCompleted && !!feedback && !feedback.multiple_submit
    const newest = newestAnswers(pages)
    const answered = fillValues(
      form.items,
      form.saved ?? [],
      newest.map(({ responses }) => responses),
    )
    // Once a page was given up, the user decides whether the others are submitted.
    let maySubmit = before === Infinity
    let isSubmitted = false
    const warning = (error: string) => {
      maySubmit = false
      return this.deletedWarning(feedback?.name ?? '', error)
    }
    for (const [index, record] of isTooLate ? [] : pages.entries()) {
      const sent = await this.#listSent(record, siteId)
      if (!isAnsweredElsewhere(form, newest[index], sent)) continue
      await run.discard(this.#store, record, warning(this.qx.$qxLang.instant(answeredElsewhere)))
    }
    const due = isTooLate ? pages : pages.filter(({ page }) => page < before)
    await run.send(this.#store, due, {
      send: async (record) => {
        // The form has ended on an earlier page, whose answers hide this one.
        if (isSubmitted) return
        const { responses } = newest[pages.findIndex(({ page }) => page === record.page)]
        const submits = maySubmit && (record.submits ?? true)
        const send = () =>
          isTooLate
            ? this.#refuse(alreadySubmitted)
            : this.#sendWaiting({ ...record, responses, submits }, answered, siteId)
        isSubmitted = (await this.#submitOnce(record, send, siteId)).completed
        // The teacher has made the form longer, so the user has to go on.
        if (record.submits && submits && !isSubmitted) await this.#refusePage()
      },
      warning: (_record, error) => warning(error),
      lane: () => id,
    })
  }

  /** Refreshes the cache, whose old answers would let the user begin again without a connection. */
  protected override readAgain({ instance }: FeedbackSyncItem, siteId: string) {
    const { $qxaModFeedback: feedbacks } = this.qx
    return Promise.all([
      feedbacks.getCurrentValues(instance, { siteId }),
      feedbacks.getFeedbackAccessInformation(instance, { siteId }),
    ])
  }

  protected announce({ instance }: FeedbackSyncItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, feedbackid: instance, warnings }
    this.qx.$qxEvents.trigger(qxaModFeedbackAutomSyncedEvent, data)
  }

  #readForm(feedbackid: number, siteId?: string): Promise<SiteForm> {
    return readSiteForm(this.qx, feedbackid, { siteId, cache: 'never' })
  }

  /** Whether the form that the user answers was submitted since this page was opened. */
  async #isSubmittedSince(
    { feedbackid, basedOn }: WaitingPage,
    { saved }: SiteForm,
    siteId?: string,
  ): Promise<boolean> {
    if (!basedOn?.length || !saved || saved.length) return false
    // The answers can also be gone because a teacher has deleted their questions. The form is open then.
    const how = { siteId, cache: 'never' } as const
    return !(await this.qx.$qxaModFeedback.getCurrentCompletedTimeModified(feedbackid, how))
  }

  /**
   * Sends the page that the user leaves. The site would drop the answers whose questions are on another page
   * by now: these are saved there, without leaving any page.
   */
  async #sendShownPage(
    record: WaitingPage,
    { items, saved = [] }: SiteForm,
    goPrevious: boolean,
    siteId?: string,
  ): Promise<Step> {
    const { page, responses, finished = true } = record
    await this.#noteVersion(record, siteId)
    if (!isOutdated(items, page, responses, goPrevious)) {
      const answered = withResponses(fillValues(items, saved, []), responses)
      const submits = finished && endsForm(answered, page)
      const send = () => this.#process(record, goPrevious, siteId)
      return this.#submitOnce({ ...record, submits }, send, siteId)
    }
    for (const [current, answers] of byCurrentPage(items, page, responses)) {
      const part = { ...record, page: current, responses: answers, finished: false }
      await this.#process(part, true, siteId)
    }
    return { jumpto: Math.min(page, lastPageOf(items)), completed: false, isOutdated: true }
  }

  /**
   * Sends a waiting page to where the teacher has put its questions since. Left forwards, the last page
   * submits the form. So it is left backwards unless the user expects a submission.
   */
  async #sendWaiting(record: WaitingPage, form: AnsweredItem[], siteId: string) {
    const { page, responses, finished = true, submits } = record
    await this.#noteVersion(record, siteId)
    let result: PageResult = { jumpto: page, completed: false }
    for (const [current, answers] of byCurrentPage(form, page, responses)) {
      const goesOn = finished && (submits || !endsForm(form, current))
      const part = { ...record, page: current, responses: answers, finished: goesOn }
      result = await this.#process(part, !goesOn, siteId)
    }
    return result
  }

  async #noteVersion({ feedbackid, page, responses }: WaitingPage, siteId?: string): Promise<void> {
    await (await this.journal(siteId)).addSent(pageKey(feedbackid, page), responses)
  }

  async #listSent({ feedbackid, page }: WaitingPage, siteId?: string): Promise<Responses[]> {
    return (await this.journal(siteId)).listSent(pageKey(feedbackid, page))
  }

  async #process(
    { feedbackid, page, responses, finished }: SentPage,
    goPrevious: boolean,
    siteId?: string,
  ): Promise<PageResult> {
    const sent = [feedbackid, page, responses, goPrevious, siteId] as const
    const result = await this.qx.$qxaModFeedback.processPageOnline(...sent)
    // By staying on the page, the site rejects answers that the device cannot judge, such as to a captcha.
    return finished && staysOn(page, result) ? this.#refusePage() : result
  }

  /** Sends a page unless an earlier try, whose reply was lost, has submitted the form with it. */
  async #submitOnce(
    record: WaitingPage,
    send: () => Promise<Step>,
    siteId?: string,
  ): Promise<Step> {
    const { feedbackid: id, page, responses: version, submits = true } = record
    if (!submits) return send()
    const key = pageKey(id, page)
    const journal = await this.journal(siteId)
    let before: Progress | undefined
    const write = {
      key,
      version,
      readMark: async () => (before = await readProgress(this.qx, id, siteId)),
      send: async () => {
        // Some sites do not tell of submissions. There, one can be recognised only by an open form that is
        // gone afterwards, so a form has to be open first.
        if (before && !before.savedAt && before.submittedAt === undefined) {
          await this.#begin(id, siteId)
          before = await readProgress(this.qx, id, siteId)
        }
        await journal.addSent<PageAttempt>(`submission#${key}`, { version, before })
        return send()
      },
      findSent: async (sought: Responses): Promise<Step[]> => {
        const now = (before = await readProgress(this.qx, id, siteId))
        const made = await journal.listSent<PageAttempt>(`submission#${key}`)
        const submitted = findSubmitted(made, now)
        return isSameJson(submitted, sought) ? [{ jumpto: page, completed: true }] : []
      },
      isWaiting: () => this.#store.has({ feedbackid: id, page }, siteId),
    }
    return this.sendOnce(write, siteId)
  }

  /** Begins an attempt with an empty page and "Previous", since "Next" would submit a form of one page. */
  #begin(feedbackid: number, siteId?: string): Promise<PageResult> {
    return this.#process({ feedbackid, page: 0, responses: {} }, true, siteId)
  }

  async #dropPages(feedbackid: number, siteId?: string): Promise<void> {
    for (const record of await this.#store.list({ feedbackid }, siteId)) {
      await this.#store.removeUnchanged(record, siteId)
    }
  }

  /** Refuses a page that the user can correct: it goes on waiting, and a warning asks them to look at it. */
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
