import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { siteTime } from '@/core/sites/time'
import { lookUp } from '@/core/util/failures'
import type { WaitingPage } from './sync/offline'
import { readKnownForm, type SiteForm } from './sync/site-form'
import {
  buildPage,
  fillValues,
  findNextPage,
  newestAnswers,
  withResponses,
  type AnsweredItem,
  type Responses,
  type Step,
} from './pages'
import type { CurrentValue, ItemPage } from './wire'

/** What the user has seen of a page. */
export interface SeenPage {
  /** The answers that the site had when the page was read. Without them, no conflict is noticed. */
  basedOn?: CurrentValue[]
  /** The answers to the page that waited on the device. */
  shown?: Shown<WaitingPage>
}

/** A page that the user leaves. */
export interface LeftPage extends SeenPage {
  feedbackid: number
  courseid: number
  page: number
  responses: Responses
  goPrevious: boolean
  /** A required answer is missing, or a number is out of range. */
  formHasErrors: boolean
  /** Whether no page follows, as far as the user has seen. */
  isLast?: boolean
}

/** Gives the form its pages and takes their answers, with the site or without it. */
export class FeedbackHelper {
  constructor(private readonly qx: Services) {}

  /** A page with the user's answers. Those `typed` last may not be stored anywhere yet. */
  async getPageItemsWithValues(
    id: number,
    page: number,
    typed: Responses = {},
  ): Promise<ItemPage<AnsweredItem> & SeenPage> {
    const { $qxaModFeedback: feedbacks, $qxaModFeedbackOffline: offline, $qxSite: site } = this.qx
    const siteId = site.getId()
    const waiting = await offline.getFeedbackResponses(id, siteId)
    // Not asked while earlier pages wait here: without them, the site could show the wrong questions.
    const isAhead = waiting.some((each) => each.page < page)
    const reading = isAhead
      ? undefined
      : site.unlessSilent(feedbacks.getPageItems(id, page, siteId))
    const [answer, basedOn] = await Promise.all([
      reading?.catch(ignore('ask for the page')),
      this.#readSavedValues(id, siteId),
    ])
    const items = answer?.data.items ?? (await feedbacks.getItems(id, { siteId }))
    const answered = toAnswered({ items, saved: basedOn }, waiting, typed)
    const built = answer ? { ...answer.data, items: answered } : buildPage(answered, page)
    const found = waiting.find((each) => each.page === page)
    return { ...built, basedOn, shown: found ? { responses: found.responses } : 'nothing' }
  }

  /** Sends the page, or stores it and works out by itself what comes next. */
  async processPage(left: LeftPage): Promise<Step> {
    const { $qxaModFeedbackOffline: offline, $qxaModFeedbackSync: sync, $qxSite: site } = this.qx
    const { goPrevious, formHasErrors, isLast = false, shown, ...answers } = left
    const { feedbackid, page, responses } = answers
    const siteId = site.getId()
    const waiting = await offline.getFeedbackResponses(feedbackid, siteId)
    const stay = { jumpto: page, completed: false }
    // Invalid answers must not replace valid ones that are about to be submitted.
    if (formHasErrors && waiting.some(({ submits }) => submits)) return stay

    const known = await readKnownForm(this.qx, feedbackid, siteId)
    const form = toAnswered(known, waiting, responses)
    const findNext = () => {
      if (formHasErrors && !goPrevious) return stay
      // Without the form, nobody knows the next page, and the user stays until the site tells it.
      if (!form.length) return { ...stay, completed: isLast && !goPrevious }
      return findNextPage(form, page, goPrevious)
    }
    const next = findNext()
    const latest = Math.max(0, ...waiting.map(({ timemodified }) => timemodified))
    const record = {
      ...answers,
      finished: !goPrevious && !formHasErrors,
      submits: next.completed,
      timemodified: Math.max(siteTime(this.qx), latest + 1),
    }
    const saved = await sync.savePage(record, goPrevious, siteId, shown)
    return saved.sent ? saved.answer : { ...next, offline: true }
  }

  /** The answers on the site; none if it refuses. Other failures reject: blank fields could replace them. */
  async #readSavedValues(id: number, siteId?: string): Promise<CurrentValue[] | undefined> {
    const { $qxaModFeedback: feedbacks, $qxaModFeedbackSync: sync, $qxSite: site } = this.qx
    const read = () => lookUp(feedbacks.getCurrentValues(id, { siteId, cache: 'fallback' }))
    const values = await read()
    if (values?.length || !site.isAnswering()) return values
    const isBegun = await sync.startAttempt(id, siteId).catch(ignore('begin an attempt'))
    return isBegun ? read() : values
  }
}

/** Adds the user's answers to the form: typed ones before those that wait, and these before the site's. */
function toAnswered(
  { items, saved = [] }: SiteForm,
  waiting: WaitingPage[],
  typed: Responses,
): AnsweredItem[] {
  const stored = newestAnswers(waiting).map(({ responses }) => responses)
  return withResponses(fillValues(items, saved, stored), typed)
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFeedbackHelper: FeedbackHelper
  }
}
