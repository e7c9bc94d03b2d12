import type { Services } from '@/kernel/services'
import { isSameTitle } from '@/core/components/course/activity/sync/look-alikes'
import type { Reading } from '@/core/components/course/activity/service'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { lookUp } from '@/core/util/failures'
import { fillValues, type AnsweredItem, type Responses } from '../pages'
import type { CurrentValue, FeedbackItem } from '../wire'
import { pageKey, type WaitingPage } from './offline'

type Answer = AnsweredItem['rawValue']

/** The waiting pages that the user has since answered elsewhere. */
export async function findStalePages(
  qx: Services,
  id: number,
  pages: WaitingPage[],
  siteId: string,
): Promise<WaitingPage[]> {
  const { $qxaModFeedback: feedbacks, $qxaModFeedbackSync: sync } = qx
  // The pages are then sent by this form, too.
  const form = (await lookUp(feedbacks.getItems(id, { siteId, cache: 'never' }))) ?? []
  const values = feedbacks.getCurrentValues(id, { siteId, cache: 'never' })
  const onSite = (await lookUp(values)) ?? []
  const versions = await sync.sentVersions(siteId)
  const stale: WaitingPage[] = []
  for (const record of pages) {
    const sent = await versions.list<Responses>(pageKey(id, record.page))
    if (isAnsweredElsewhere(form, record, onSite, sent)) stale.push(record)
  }
  return stale
}

/**
 * Why a page that is saved from its form may not replace what the site has: as a language key, if the user has
 * answered it or submitted the form since the page was opened, on another device or in another window.
 */
export async function findObjection(
  qx: Services,
  record: WaitingPage,
  shown: Shown<WaitingPage> | undefined,
  how: Reading,
): Promise<string | undefined> {
  const { feedbackid: id, basedOn } = record
  if (!basedOn) return undefined
  const [form, onSite] = await Promise.all([
    lookUp(qx.$qxaModFeedback.getItems(id, how)),
    lookUp(qx.$qxaModFeedback.getCurrentValues(id, how)),
  ])
  if (!form || !onSite) return undefined
  if (basedOn.length && !onSite.length) {
    return 'qxa.mod_feedback.this_feedback_is_already_submitted'
  }
  // Waiting answers that the form has shown may have been sent since.
  const seen = shown === 'nothing' ? undefined : shown?.responses
  const isStale = isAnsweredElsewhere(form, record, onSite, seen ? [seen] : [])
  return isStale ? 'qxa.mod_feedback.pageansweredelsewhere' : undefined
}

/**
 * Whether the site has an answer to one of the page's questions that the user had not seen and that
 * none of the versions `sent` by this device has.
 */
function isAnsweredElsewhere(
  form: FeedbackItem[],
  { responses, basedOn }: WaitingPage,
  onSite: CurrentValue[],
  sent: Responses[],
): boolean {
  if (!basedOn) return false
  const own = fillValues(form, [], [responses])
  const known = [
    own,
    fillValues(form, basedOn, []),
    ...sent.map((version) => fillValues(form, [], [version])),
  ]
  return fillValues(form, onSite, []).some(
    ({ typ, rawValue }, index) =>
      own[index].rawValue !== undefined &&
      // The site itself answers the items of this type.
      typ !== 'info' &&
      !isBlank(rawValue) &&
      !known.some((items) => isSameAnswer(items[index].rawValue, rawValue)),
  )
}

/** A choice of 0 is none. */
const isBlank = (answer: Answer) => !answer || answer === '0'

function isSameAnswer(known: Answer = '', onSite: Answer = ''): boolean {
  return isSameTitle(String(onSite), String(known)) || Number(known) === Number(onSite)
}
