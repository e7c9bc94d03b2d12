import type { Messages } from '../messages'
import type { ListedMessage } from '../records'

/** Reads a conversation's newest pages, one after the other; queued messages come with the first. */
export async function readPages(service: Messages, userId: number, pages: number, siteId: string) {
  const messages: ListedMessage[] = []
  const count = (isReceived: boolean, read: 0 | 1) =>
    messages.filter(
      (one) => !one.pending && (one.useridfrom === userId) === isReceived && one.read === read,
    ).length
  let canLoadMore = true
  for (let index = 0; index < pages && canLoadMore; index++) {
    const offsets = [count(true, 0), count(true, 1), count(false, 0), count(false, 1)] as const
    const page = await service.getDiscussion(userId, index > 0, ...offsets, true, siteId)
    messages.push(...page.messages)
    canLoadMore = page.canLoadMore
  }
  return { messages, canLoadMore }
}
