import type { Services } from '@/kernel/services'
import { isSameTitle } from '@/core/components/course/activity/sync/look-alikes'
import type { Reading } from '@/core/components/course/activity/service'
import { forDisplay, lookUp, lookUpFirst } from '@/core/util/failures'
import { itemIdOf, toCurrentValues, type AnsweredItem, type Responses } from '../pages'
import type { CurrentValue, FeedbackItem } from '../wire'
import type { WaitingPage } from './offline'

/** What the site has of a user's form. It is read once before pages are sent, and all checks go by that. */
export interface SiteForm {
  /** The whole form; empty if the site does not tell. */
  items: FeedbackItem[]
  /** The answers to it that are not submitted yet; absent if the site does not tell. */
  saved?: CurrentValue[]
}

export async function readSiteForm(qx: Services, id: number, how: Reading): Promise<SiteForm> {
  const [items = [], saved] = await Promise.all([
    // The site can take answers without being asked where their questions are.
    lookUpFirst(qx.$qxaModFeedback.getItems(id, how)),
    lookUp(qx.$qxaModFeedback.getCurrentValues(id, how)),
  ])
  return { items, saved }
}

/**
 * What the device knows of the form, perhaps nothing. Good for what the user is shown: before anything is sent,
 * the site is asked.
 */
export async function readKnownForm(qx: Services, id: number, siteId?: string): Promise<SiteForm> {
  const reading = readSiteForm(qx, id, { siteId, cache: 'any-age' })
  return (await forDisplay('read the known form', reading)) ?? { items: [] }
}

type Answer = AnsweredItem['rawValue']

/**
 * Whether the site has an answer to one of the page's questions that the user had not seen and that
 * none of the versions `sent` by this device has.
 */
export function isAnsweredElsewhere(
  { saved = [] }: SiteForm,
  { responses, basedOn }: Pick<WaitingPage, 'responses' | 'basedOn'>,
  sent: Responses[],
): boolean {
  if (!basedOn) return false
  const known = [basedOn, ...[responses, ...sent].map(toCurrentValues)]
  // The site itself answers the items of the type "info".
  const asked = Object.keys(responses).filter((name) => !name.startsWith('info_'))
  const answerTo = (id: number, values: CurrentValue[]) =>
    values.find(({ item }) => Number(item) === id)?.value
  return asked.map(itemIdOf).some((id) => {
    const onSite = answerTo(id, saved)
    return !isBlank(onSite) && !known.some((each) => isSameAnswer(answerTo(id, each), onSite))
  })
}

/** A choice of 0 is none. */
const isBlank = (answer: Answer) => !answer || answer === '0'

function isSameAnswer(known: Answer = '', onSite: Answer = ''): boolean {
  return isSameTitle(String(onSite), String(known)) || Number(known) === Number(onSite)
}
