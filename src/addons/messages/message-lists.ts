import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import type { PreSets } from '@/core/sites/types'
import { orNone } from '@/core/util/failures'
import { qxaMessagesPushSimulationComponent } from './constants'
import { toMessage, type Message } from './records'
import type { MessageQuery } from './wire'

export const noCache: PreSets = { getFromCache: 0, saveToCache: 0, emergencyCache: 0 }

type Direction = Pick<MessageQuery, 'useridfrom' | 'useridto' | 'limitnum'>

/** Reads a site's message lists. The site lists read and unread messages apart, newest first. */
export class MessageLists {
  constructor(
    private readonly qx: Services,
    private readonly site: Site,
    private readonly preSets: PreSets = {},
    /** Whether the user gets to see the messages, so that the desktop need not notify of them. */
    private readonly toDisplay = true,
  ) {}

  async getMessages(query: MessageQuery): Promise<Message[]> {
    const params = { ...query, type: 'conversations', newestfirst: 1 }
    const answer = await this.site.read('core_message_get_messages', params, this.preSets)
    const messages = answer.messages.map((message) => toMessage(message, query.read))
    const isNewestUnread =
      !query.read && !query.limitfrom && query.useridto === this.site.getUserId()
    if (isNewestUnread && this.toDisplay && this.qx.$qxApp.isDesktop()) {
      this.#storeLastReceivedMessageIfNeeded(query.useridfrom, messages.at(0)).catch(
        ignore('record the last received message'),
      )
    }
    return messages
  }

  /** The unread messages of one direction, filled up to the limit with read ones. */
  async getRecentMessages(direction: Direction, fromUnread = 0, fromRead = 0): Promise<Message[]> {
    const unread = await this.getMessages({ ...direction, read: 0, limitfrom: fromUnread })
    return this.fillUp(unread, direction, fromRead)
  }

  /** Adds read messages up to the limit. */
  async fillUp(unread: Message[], direction: Direction, fromRead = 0): Promise<Message[]> {
    const limitnum = direction.limitnum - unread.length
    if (limitnum <= 0) return unread
    const reading = this.getMessages({
      ...direction,
      read: 1,
      limitfrom: fromRead,
      limitnum,
    })
    return [...unread, ...(await orNone(reading, []))]
  }

  async #storeLastReceivedMessageIfNeeded(senderId: number, newest?: Message): Promise<void> {
    const { $qxEmulatorHelper: helper } = this.qx
    const component = qxaMessagesPushSimulationComponent
    const last = await helper.getLastReceivedNotification(component, this.site.getId())
    // A conversation lacks the messages of other senders, so only the list of all senders may create or
    // empty the record.
    if (senderId > 0 && (!newest || !last)) return
    if (newest && last && newest.timecreated <= last.timecreated) return
    await helper.storeLastReceivedNotification(component, newest, this.site.getId())
  }
}
