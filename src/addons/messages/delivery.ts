/*
 * A send may fail although the site took the message: only the answer was lost. The site has no
 * idempotency key, so the sent messages are counted before each attempt and again before the retry.
 * Only the site's own times are compared. In doubt the message is sent again.
 */

import type { Services } from '@/kernel/services'
import type { Sender } from '@/core/background/sync-run'
import { wordsOf } from '@/core/text/markup'
import { lookUp, lookUpFirst } from '@/core/util/failures'
import { MessageLists, noCache } from './message-lists'
import type { DeliveryMark, Message, QueuedMessage } from './records'

type Sent = Pick<Message, 'id' | 'smallmessage' | 'timecreated'>

/**
 * Sends queued messages to one recipient, except those of which an earlier attempt has arrived, or that the
 * user has just deleted. Consecutive messages share one look at the site, as nothing else sends meanwhile.
 */
export function sendUnlessArrived(qx: Services, siteId: string): Sender<QueuedMessage>['send'] {
  let known: Sent[] | undefined
  return async (message, saveProgress) => {
    const { touserid, smallmessage: text, mark } = message
    const site = await qx.$qxSitesManager.getSite(siteId)
    const read = () => readSent(qx, touserid, siteId, mark?.since)
    const sent = await (mark ? read() : (known ?? lookUpFirst(read())))
    known = undefined
    if (sent && mark && hasArrived(sent, text, mark)) return
    const next = sent && makeMark(sent, await site.asSent(text))
    if (next) await saveProgress({ mark: next })
    if (!(await qx.$qxaMessagesOffline.store.reread(message, siteId))) return
    await qx.$qxaMessages.sendMessageOnline(touserid, text, siteId)
    // Adds the message just sent to the known ones. Its time on the site is not known, so `since` stands in.
    if (next) {
      known = [...sent, { id: -sent.length, smallmessage: next.text, timecreated: next.since }]
    }
  }
}

/** A site may clean the markup of a message, or list it as plain text, so only the words can be compared. */
function countCopies(sent: Sent[], text: string, since: number): number {
  const words = wordsOf(text)
  const isCopy = ({ smallmessage, timecreated }: Sent) =>
    timecreated >= since && wordsOf(smallmessage) === words
  const copies = sent.filter(isCopy)
  return new Set(copies.map(({ id }) => id)).size
}

function makeMark(sent: Sent[], text: string): Required<DeliveryMark> {
  const since = Math.max(0, ...sent.map(({ timecreated }) => timecreated))
  return { since, copies: countCopies(sent, text, since), text }
}

function hasArrived(sent: Sent[], typed: string, mark: DeliveryMark): boolean {
  const { since, copies, text = typed } = mark
  return countCopies(sent, text, since) > copies
}

/**
 * The user's newest messages to somebody, at least those from the time `since` on; undefined when the
 * site does not list them. Rejects when the site cannot be reached.
 */
async function readSent(qx: Services, useridto: number, siteId: string, since?: number) {
  const site = await qx.$qxSitesManager.getSite(siteId)
  const lists = new MessageLists(qx, site, noCache, false)
  const query = { useridto, useridfrom: site.getUserId(), limitfrom: 0 }
  const read = (read: 0 | 1) =>
    readBackTo(since, (limitnum) => lists.getMessages({ ...query, read, limitnum }))
  const readBoth = async () => {
    const unread = read(0)
    // One after the other, so that a message that is read meanwhile is listed twice, and not missed.
    if (since !== undefined) await unread
    return (await Promise.all([unread, read(1)])).flat()
  }
  return lookUp(readBoth())
}

/** Reads a list, newest first, back to the time `since`, by default that of its newest message. */
async function readBackTo(
  since: number | undefined,
  readNewest: (limit: number) => Promise<Message[]>,
): Promise<Message[]> {
  // Not page by page: a message that is read meanwhile leaves the unread list, and another would be missed.
  for (let limit = 10; ; limit *= 4) {
    const messages = await readNewest(limit)
    const oldest = messages.at(-1)
    const isWhole = !oldest || messages.length < limit
    if (isWhole || oldest.timecreated < (since ?? messages[0].timecreated)) return messages
  }
}
