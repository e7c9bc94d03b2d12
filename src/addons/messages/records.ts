import { qxaMessagesLimitMessages } from './constants'
import type { SiteMessage } from './wire'

/** A message of the site, with its times in milliseconds. */
export interface Message extends SiteMessage {
  timeread: number
  /** Also set on the device, once the user has seen the message. */
  read: 0 | 1
  /** The list that the id belongs to: some sites number the read messages apart from the unread ones. */
  listedRead: 0 | 1
  pending?: undefined
}

/** What the site held just before a message was sent; see `delivery.ts`. */
export interface DeliveryMark {
  /** The site's time of the user's newest message to the recipient; 0 without any. */
  since: number
  /** How many messages from that time on had the same text. */
  copies: number
  /** That text, as the site got it. Absent in records of earlier versions. */
  text?: string
}

/** A message that waits on the device. */
export interface QueuedMessage {
  touserid: number
  useridfrom: number
  smallmessage: string
  textformat: 1
  /** Milliseconds, by the site's clock. */
  timecreated: number
  /** 1: it is sent as soon as the device comes online. */
  deviceoffline: 0 | 1
  /** Present once sending was tried: the site may have the message already. */
  mark?: DeliveryMark
}

/** A queued message as conversations list it. */
export interface PendingMessage extends QueuedMessage {
  id?: undefined
  text: string
  pending: true
}

export type ListedMessage = Message | PendingMessage

/** A conversation partner with the last message. */
export interface Discussion {
  fullname: string
  profileimageurl: string
  unread?: boolean
  message: { id?: number; user: number; message: string; timecreated: number; pending?: boolean }
}

export function toMessage(message: SiteMessage, read: 0 | 1): Message {
  const timecreated = (message.timecreated || 0) * 1000
  const timeread = (message.timeread || 0) * 1000
  return { ...message, read, listedRead: read, timecreated, timeread }
}

export function toPending(queued: QueuedMessage): PendingMessage {
  return { ...queued, pending: true, text: queued.smallmessage }
}

interface Sortable {
  id?: number
  timecreated: number
  pending?: boolean
}

function compareMessages(a: Sortable, b: Sortable): number {
  return (
    Number(!!a.pending) - Number(!!b.pending) ||
    a.timecreated - b.timecreated ||
    (a.id && b.id ? a.id - b.id : 0)
  )
}

/** Sorts in place: oldest first, pending messages last. */
export function sortMessages<M extends Sortable>(messages: M[]): M[] {
  return messages.sort(compareMessages)
}

/** The newest messages of a conversation. `received` and `sent` were each read with the full limit. */
export function cutPage(received: Message[], sent: Message[]) {
  const messages = [...received, ...sent]
  if (messages.length > qxaMessagesLimitMessages) {
    return { messages: sortMessages(messages).slice(-qxaMessagesLimitMessages), canLoadMore: true }
  }
  const canLoadMore = Math.max(received.length, sent.length) === qxaMessagesLimitMessages
  return { messages, canLoadMore }
}

/** One discussion for each partner. A partner known only from queued messages has no name. */
export function collectDiscussions(messages: ListedMessage[], ownId: number) {
  const discussions: Record<number, Discussion> = {}
  for (const listed of messages) {
    const [user, fullname] = partnerOf(listed, ownId)
    const { id, text, timecreated, pending } = listed
    const message = { id, user, message: text, timecreated, pending }
    const discussion = (discussions[user] ??= { fullname, profileimageurl: '', message })
    if (compareMessages(message, discussion.message) > 0) discussion.message = message
    if (!listed.pending && !listed.timeread && listed.useridfrom !== ownId) discussion.unread = true
  }
  return discussions
}

/** The id and name of the other person. */
export function partnerOf(message: ListedMessage, ownId: number): [number, string] {
  if (message.pending) return [message.touserid, '']
  return message.useridto === ownId
    ? [message.useridfrom, message.userfromfullname]
    : [message.useridto, message.usertofullname]
}

/** The number of senders; a lower bound when there are more than a page of them. */
export function countSenders(messages: Message[]): number | string {
  const { size } = new Set(messages.map(({ useridfrom }) => useridfrom))
  return size > qxaMessagesLimitMessages ? `${size}+` : size
}
