import type { Messages } from '../messages'
import type { ListedMessage } from '../records'

/** How many messages come before a page: received unread, received read, sent unread, sent read. */
type Offsets = readonly [number, number, number, number]

interface Loaded {
  /** How many pages were asked for. */
  pages: number
  messages: ListedMessage[]
  canLoadMore: boolean
  /** Each page as the site gave it, in JSON, since `messages` are marked read in place. */
  answers: { offsets: Offsets; json: string }[]
}

/** Reads a conversation's newest pages; queued messages come with the first. */
export class PageReader {
  #last?: Loaded

  constructor(
    private readonly service: Messages,
    private readonly userId: number,
    private readonly siteId: string,
  ) {}

  /** Reads all pages, one after the other. */
  async read(pages: number): Promise<Loaded> {
    this.#last = undefined
    const loaded: Loaded = { pages, messages: [], canLoadMore: true, answers: [] }
    while (loaded.answers.length < pages && loaded.canLoadMore) {
      const offsets = this.#offsetsAfter(loaded.messages)
      const page = await this.#readPage(offsets)
      loaded.answers.push({ offsets, json: JSON.stringify(page) })
      loaded.messages.push(...page.messages)
      loaded.canLoadMore = page.canLoadMore
    }
    return (this.#last = loaded)
  }

  /**
   * Reads all pages only when the newest or the oldest has changed. A message that is read or deleted
   * in between shifts the site's lists, and with them the oldest page.
   */
  async poll(pages: number): Promise<Loaded> {
    const last = this.#last
    if (last?.pages !== pages || last.answers.length <= 2) return this.read(pages)
    for (const { offsets, json } of [last.answers[0], ...last.answers.slice(-1)]) {
      if (JSON.stringify(await this.#readPage(offsets)) !== json) return this.read(pages)
    }
    return last
  }

  #readPage(offsets: Offsets) {
    const isLater = offsets.some(Boolean)
    return this.service.getDiscussion(this.userId, isLater, ...offsets, true, this.siteId)
  }

  #offsetsAfter(messages: ListedMessage[]): Offsets {
    const count = (isReceived: boolean, read: 0 | 1) =>
      messages.filter(
        (one) =>
          !one.pending && (one.useridfrom === this.userId) === isReceived && one.read === read,
      ).length
    return [count(true, 0), count(true, 1), count(false, 0), count(false, 1)]
  }
}
