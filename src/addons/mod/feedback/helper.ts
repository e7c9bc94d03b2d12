import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { siteTime } from '@/core/sites/time'
import { lookUp } from '@/core/util/failures'
import type { WaitingPage } from './sync/offline'
import {
  buildPage,
  endsForm,
  fillValues,
  findNextPage,
  withResponses,
  type AnsweredItem,
  type Responses,
  type Step,
} from './pages'
import type { CurrentValue, FeedbackItem, ItemPage } from './wire'

/** A page that the user leaves. */
export interface LeftPage {
  feedbackid: number
  courseid: number
  page: number
  responses: Responses
  goPrevious: boolean
  /** A required answer is missing, or a number is out of range. */
  formHasErrors: boolean
  /** The site's answers to the form when the page was opened. Without them, none on the site is a conflict. */
  basedOn?: CurrentValue[]
  /** The answers to the page that waited when the form was filled. */
  shown?: Shown<WaitingPage>
}

/** Gives the form its pages and takes their answers, with the site or without it. */
export class FeedbackHelper {
  constructor(private readonly qx: Services) {}

  async getPageItemsWithValues(
    id: number,
    page: number,
    how: Reading = {},
  ): Promise<ItemPage<AnsweredItem>> {
    const { $qxaModFeedback: feedbacks, $qxaModFeedbackSync: sync } = this.qx
    // The site would judge the dependencies without the answers that still wait here.
    const onSite = (await sync.hasPagesBefore(id, page, how.siteId))
      ? undefined
      : await feedbacks.getPageItems(id, page, how.siteId).catch(ignore('ask for the page'))
    const items = onSite?.items ?? (await feedbacks.getItems(id, { siteId: how.siteId }))
    const reading = this.#readKnownValues(id, how)
    // Blank fields would overwrite answers that the site has and cannot tell at the moment.
    const saved = this.qx.$qxApp.isOnline()
      ? await lookUp(reading)
      : await reading.catch(ignore('read the saved answers'))
    const answered = await this.#withValues(id, items, saved, how.siteId)
    return onSite ? { ...onSite, items: answered } : buildPage(answered, page)
  }

  /** Sends the page, or stores it and works out by itself what comes next. */
  async processPage(left: LeftPage): Promise<Step> {
    const { $qxaModFeedbackSync: sync, $qxSite: site } = this.qx
    const { goPrevious, formHasErrors, shown, ...answers } = left
    const { feedbackid, page, responses } = answers
    const siteId = site.getId()
    const finished = !goPrevious && !formHasErrors
    const record = { ...answers, finished, timemodified: siteTime(this.qx) }
    const stay = { jumpto: page, completed: false }

    const waiting = await sync.listFinishedPagesFrom(feedbackid, page, siteId)
    if (waiting.length) {
      const form = await this.#readKnownForm(feedbackid, siteId)
      const changed = withResponses(form, responses)
      const submits = waiting.some((each) => endsForm(form, each.page))
      // Invalid answers must not replace valid ones that wait, or be submitted with a later page.
      if (formHasErrors && (submits || !goPrevious)) return stay
      // A page left with "Next" would submit once these answers hide everything after it.
      const becomesLast = (each: WaitingPage) =>
        each.page > page && !endsForm(form, each.page) && endsForm(changed, each.page)
      const last = waiting.filter(becomesLast)
      if (last.length) await sync.markUnfinished(feedbackid, last, siteId)
    }

    const navigateOffline = async () =>
      formHasErrors && !goPrevious
        ? stay
        : findNextPage(await this.#readKnownForm(feedbackid, siteId), page, goPrevious)

    const saved = await sync.savePage(record, goPrevious, siteId, shown)
    const result = saved.sent
      ? saved.answer
      : { ...(await navigateOffline()), offline: true as const }
    if (result.completed) await sync.endForm(feedbackid, page, siteId)
    return result
  }

  /** The whole form with the answers that the device knows of. */
  async #readKnownForm(id: number, siteId?: string): Promise<AnsweredItem[]> {
    const how = { siteId, cache: 'any-age' } as const
    const items = await this.qx.$qxaModFeedback.getItems(id, how)
    const saved = await this.#readKnownValues(id, how).catch(ignore('read the saved answers'))
    return this.#withValues(id, items, saved, siteId)
  }

  async #withValues(
    id: number,
    items: FeedbackItem[],
    saved: CurrentValue[] = [],
    siteId?: string,
  ): Promise<AnsweredItem[]> {
    const waiting = await this.qx.$qxaModFeedbackOffline
      .getFeedbackResponses(id, siteId)
      .catch(ignore('read the waiting pages'))
    return fillValues(items, saved, waiting?.map(({ responses }) => responses) ?? [])
  }

  /** The latest answers on the site, or else the last known ones. */
  #readKnownValues(id: number, how: Reading): Promise<CurrentValue[]> {
    const { siteId } = how
    const readKnown = () =>
      this.qx.$qxaModFeedback.getCurrentValues(id, { siteId, cache: 'any-age' })
    return this.#readSavedValues(id, how).catch(ignore('read the latest answers', readKnown))
  }

  async #readSavedValues(id: number, how: Reading): Promise<CurrentValue[]> {
    const { $qxaModFeedback: feedbacks, $qxaModFeedbackSync: sync } = this.qx
    const values = await feedbacks.getCurrentValues(id, how)
    if (values.length || how.cache === 'any-age') return values
    return (await sync.startAttempt(id, how.siteId)) ? feedbacks.getCurrentValues(id, how) : values
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFeedbackHelper: FeedbackHelper
  }
}
