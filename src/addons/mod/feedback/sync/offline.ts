import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { escapeHTML } from '@/core/text/markup'
import type { Responses } from '../pages'
import type { CurrentValue } from '../wire'

export const qxaModFeedbackResponsesStore = 'qxa_mod_feedback_responses'

export const responsesSchema: StoreSchema = {
  name: qxaModFeedbackResponsesStore,
  keyPath: ['feedbackid', 'page'],
  indexes: indexesOn('feedbackid', 'page', 'courseid', 'responses', 'timemodified'),
}

/** The answers to one page of a form. */
export interface WaitingPage {
  feedbackid: number
  page: number
  courseid: number
  responses: Responses
  /** Seconds, by the site's clock. Those of one form differ, so that the newest answer counts. */
  timemodified: number
  /** Whether the page was left forwards without errors; absent means yes. Only such a page may submit. */
  finished?: boolean
  /** Whether the user has ended the form with it, and counts on a submission; absent means perhaps. */
  submits?: boolean
  /** The answers that the site had when the user opened the page. Without them, no conflict is noticed. */
  basedOn?: CurrentValue[]
}

/** The key under which the journal has a page. */
export const pageKey = (feedbackId: number, page: number) => `${feedbackId}#${page}`

export class FeedbackOffline {
  readonly pages: WaitingStore<WaitingPage>

  constructor(qx: Services) {
    this.pages = new WaitingStore(qx, responsesSchema, {
      textsOf: ({ responses }) =>
        Object.entries(responses).map(([name, value]) => /^text/.test(name) && escapeHTML(value)),
    })
  }

  /** A form's waiting pages, in their order. */
  getFeedbackResponses(feedbackid: number, siteId?: string): Promise<WaitingPage[]> {
    return this.pages.list({ feedbackid }, siteId)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFeedbackOffline: FeedbackOffline
  }
}
