import { isWindowSeen } from '@/core/ui/attention'
import type { Messages } from '../messages'
import type { ListedMessage } from '../records'
import { identify } from './rows'

interface Loaded {
  /** How many pages were asked for. */
  pages: number
  /** Page by page, the newest first. */
  messages: ListedMessage[]
  canLoadMore: boolean
  /** The last page, as a copy: the loaded messages are marked read in place. */
  oldest: ListedMessage[]
  /** The site's lists have shifted between two pages, so messages may be missing there. */
  isShifted?: boolean
}

/** Reads a conversation's newest pages; queued messages come with the first. */
export class PageReader {
  #last?: Loaded

  constructor(
    private readonly service: Messages,
    private readonly userId: number,
    private readonly siteId: string,
  ) {}

  /**
   * Reads the newest page, and all of them only when the oldest has changed. A message that is read or
   * deleted in between shifts the site's lists, and with them the oldest page.
   */
  async read(pages: number): Promise<Loaded> {
    const last = this.#last
    if (last?.pages !== pages || last.isShifted || pages <= 2) return this.#readAll(pages)
    const newest = await this.#readPageAfter([])
    const loaded = { ...last, messages: replaceNewest(last.messages, newest.messages) }
    return (await this.#isOldestSame(loaded)) ? (this.#last = loaded) : this.#readAll(pages)
  }

  /** Adds one page to those that were read last. What has changed in these waits for the next read. */
  async readPrevious(pages: number): Promise<Loaded> {
    const last = this.#last
    if (last?.pages !== pages - 1) return this.#readAll(pages)
    const isShifted = last.isShifted || !(await this.#isOldestSame(last))
    const page = await this.#readPageAfter(last.messages)
    const known = new Set(last.messages.map(identify))
    const previous = page.messages.filter((message) => !known.has(identify(message)))
    return (this.#last = {
      pages,
      messages: [...last.messages, ...previous],
      canLoadMore: page.canLoadMore,
      oldest: structuredClone(previous),
      isShifted,
    })
  }

  /** For a message that the user has deleted. */
  forget(message: ListedMessage) {
    if (!this.#last) return
    const without = (messages: ListedMessage[]) =>
      messages.filter((one) => identify(one) !== identify(message))
    const { messages, oldest } = this.#last
    this.#last = { ...this.#last, messages: without(messages), oldest: without(oldest) }
  }

  /** Reads all pages, one after the other. */
  async #readAll(pages: number): Promise<Loaded> {
    this.#last = undefined
    const loaded: Loaded = { pages, messages: [], canLoadMore: true, oldest: [] }
    for (let count = 0; count < pages && loaded.canLoadMore; count++) {
      const page = await this.#readPageAfter(loaded.messages)
      loaded.messages.push(...page.messages)
      loaded.canLoadMore = page.canLoadMore
      loaded.oldest = structuredClone(page.messages)
    }
    return (this.#last = loaded)
  }

  /** Passes over older messages, which move up to this page when one of it is deleted. */
  async #isOldestSame({ messages, oldest }: Loaded): Promise<boolean> {
    const known = new Set(messages.map(identify))
    const page = await this.#readPageAfter(messages.slice(0, messages.length - oldest.length))
    const found = page.messages.filter((message) => known.has(identify(message)))
    return JSON.stringify(found) === JSON.stringify(oldest)
  }

  /** The site counts the messages before a page by direction, and the read and unread ones apart. */
  #readPageAfter(messages: ListedMessage[]) {
    const count = (isReceived: boolean, read: 0 | 1) =>
      messages.filter(
        (one) =>
          !one.pending && (one.useridfrom === this.userId) === isReceived && one.read === read,
      ).length
    const offsets = [count(true, 0), count(true, 1), count(false, 0), count(false, 1)] as const
    const isLater = offsets.some(Boolean)
    const toDisplay = isWindowSeen()
    return this.service.getDiscussion(this.userId, isLater, ...offsets, toDisplay, this.siteId)
  }
}

/** Also drops what the site no longer lists among the newest, such as the unread copy of a read message. */
function replaceNewest(messages: ListedMessage[], newest: ListedMessage[]): ListedMessage[] {
  const ids = new Set(newest.map(identify))
  const since = Math.min(...newest.flatMap((one) => (one.pending ? [] : one.timecreated)))
  const older = messages.filter(
    (one) => !one.pending && one.timecreated <= since && !ids.has(identify(one)),
  )
  return [...newest, ...older]
}
