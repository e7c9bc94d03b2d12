import type { Messages } from '../messages'
import type { ListedMessage } from '../records'
import { identify } from './rows'

/** How many messages come before a page: received unread, received read, sent unread, sent read. */
type Offsets = readonly [number, number, number, number]

/** A page as the site gave it, in JSON, since the loaded messages are marked read in place. */
interface Answer {
  offsets: Offsets
  json: string
}

interface Loaded {
  /** How many pages were asked for. */
  pages: number
  messages: ListedMessage[]
  canLoadMore: boolean
  answers: Answer[]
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
    if (last?.pages !== pages || last.isShifted || last.answers.length <= 2) {
      return this.read(pages)
    }
    const isSame =
      (await this.#isSame(last.answers[0])) && (await this.#isSame(last.answers.at(-1)))
    return isSame ? last : this.read(pages)
  }

  /** Adds one page to those that were read last. What has changed in these waits for the next poll. */
  async readPrevious(pages: number): Promise<Loaded> {
    const last = this.#last
    if (last?.pages !== pages - 1) return this.read(pages)
    const isShifted = last.isShifted || !(await this.#isSame(last.answers.at(-1)))
    const offsets = this.#offsetsAfter(last.messages)
    const page = await this.#readPage(offsets)
    const known = new Set(last.messages.map(identify))
    const previous = page.messages.filter((message) => !known.has(identify(message)))
    return (this.#last = {
      pages,
      messages: [...last.messages, ...previous],
      canLoadMore: page.canLoadMore,
      answers: [...last.answers, { offsets, json: JSON.stringify(page) }],
      isShifted,
    })
  }

  async #isSame(answer?: Answer): Promise<boolean> {
    return !!answer && JSON.stringify(await this.#readPage(answer.offsets)) === answer.json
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
