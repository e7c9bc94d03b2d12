import { ignore } from '@/kernel/log'
import { qxaNotificationsListLimit as pageSize } from './constants'

export interface PageSource<T> {
  /** `mustBeNew` allows no cached answer, which would still list items that were marked read since. */
  getUnread(offset: number, limit: number, mustBeNew?: boolean): Promise<T[]>
  getRead(offset: number, limit: number): Promise<T[]>
  /** Identifies an item in both lists. Its id does not, since a site may change it when the item is read. */
  keyOf(item: T): unknown
  /** Marks items as read, and resolves with how many the site has marked. Never rejects. */
  markRead(items: T[]): Promise<number>
}

/**
 * Pages through the unread notifications and then the read ones, marking each page read. Marking
 * moves an item from one list to the other, so the unread list shrinks while it is being paged, and
 * the read list repeats what was returned before.
 */
export class NotificationPager<T> {
  canLoadMore = false
  readonly #seen = new Set<unknown>()
  #unreadOffset = 0
  #readOffset = 0
  #hasMarked = false
  #marking: Promise<unknown> = Promise.resolve()

  constructor(private readonly source: PageSource<T>) {}

  /**
   * The next items, none of them returned before. Empty only at the end. After a failure it can be tried
   * again.
   */
  async next(): Promise<T[]> {
    let page: T[]
    do page = await this.#fetchPage()
    while (!page.length && this.canLoadMore)
    return page
  }

  /** Resolves when the last page has been marked, and the site's lists stand still again. */
  async settled(): Promise<void> {
    await this.#marking
  }

  async #fetchPage(): Promise<T[]> {
    await this.settled()
    const unread = await this.source.getUnread(this.#unreadOffset, pageSize, this.#hasMarked)
    this.#unreadOffset += unread.length
    const fresh = this.#dropSeen(unread)

    if (unread.length >= pageSize) {
      this.canLoadMore = true
      this.#marking = this.#markRead(fresh).then((marked) => (this.#unreadOffset -= marked))
      return fresh
    }

    const reading = this.#fetchRead(pageSize - unread.length)
    const readLater = ignore('get read notifications', (): T[] => {
      this.canLoadMore = true
      return []
    })
    const read = await (fresh.length ? reading.catch(readLater) : reading)
    this.#marking = this.#markRead(fresh)
    return [...fresh, ...read]
  }

  async #fetchRead(limit: number): Promise<T[]> {
    const read = await this.source.getRead(this.#readOffset, limit)
    this.#readOffset += read.length
    this.canLoadMore = read.length >= limit
    return this.#dropSeen(read)
  }

  async #markRead(items: T[]): Promise<number> {
    const marked = items.length ? await this.source.markRead(items) : 0
    this.#hasMarked ||= marked > 0
    return marked
  }

  #dropSeen(items: T[]): T[] {
    const fresh = items.filter((item) => !this.#seen.has(this.source.keyOf(item)))
    for (const item of fresh) this.#seen.add(this.source.keyOf(item))
    return fresh
  }
}
