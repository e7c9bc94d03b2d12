import { dayjs } from '@/core/util/dates'
import { sortMessages, type ListedMessage, type Message } from '../records'

/** A message on screen. */
export interface Row {
  /** Stays the same from poll to poll, although the site may change a message's id once it is read. */
  key: string
  text: string
  smallmessage: string
  timecreated: number
  isOwn: boolean
  /** Not on the site yet: queued, or being sent. */
  pending: boolean
  /** What is stored on the site or in the queue; absent for a message that was only just written. */
  record?: ListedMessage
}

/** Sorted rows. Equal texts within one second are told apart by their position. */
export function toRows(loaded: ListedMessage[], ownId: number): Row[] {
  // Drops duplicates: a message is listed twice when it is read, or a newer one arrives, between two
  // requests. Compares the time, too, since an unread message can have the id of a read one.
  const distinct = new Map(loaded.map((one) => [`${one.id}#${one.timecreated}`, one]))
  const occurrences = new Map<string, number>()
  return sortMessages([...distinct.values()]).map((record) => {
    const { text, smallmessage, timecreated, useridfrom, pending = false } = record
    const content = `${useridfrom}#${timecreated}#${smallmessage}`
    const position = occurrences.get(content) ?? 0
    occurrences.set(content, position + 1)
    const key = `${position}#${content}`
    return { key, text, smallmessage, timecreated, pending, record, isOwn: useridfrom === ownId }
  })
}

/**
 * Joins the newest page to the older rows on screen, or replaces them if messages are missing in between.
 * Reuses the rows on screen so that only news is rendered, and returns `shown` itself when there is none.
 */
export function mergeRows(shown: Row[], newest: Row[]): Row[] {
  const known = new Map(shown.map((row) => [row.key, row]))
  const olderCount = shown.findIndex(({ key }) => key === newest.at(0)?.key)
  const page = newest.map((fresh) => {
    const row = known.get(fresh.key)
    if (!row) return fresh
    // Deleting needs the current id and read flag. A cached page may still call a read message unread.
    if (!isRead(row) || isRead(fresh)) row.record = fresh.record
    return row
  })
  const merged = [...shown.slice(0, Math.max(0, olderCount)), ...page]
  const isSame = merged.length === shown.length && merged.every((row, at) => row === shown[at])
  return isSame ? shown : merged
}

const isRead = ({ record }: Row) => !!record && !record.pending && !!record.read

/** The numbers of messages on the site: received unread and read ones, sent unread and read ones. */
export function countMessages(rows: Row[]): [number, number, number, number] {
  const count = (isSent: boolean, read: 0 | 1) =>
    rows.filter(
      ({ record, isOwn }) => record && !record.pending && isOwn === isSent && record.read === read,
    ).length
  return [count(false, 0), count(false, 1), count(true, 0), count(true, 1)]
}

/** The partner's messages that the site still counts as unread. */
export function unreadMessages(rows: Row[]): Message[] {
  return rows.flatMap(({ record, isOwn }) =>
    record && !record.pending && !record.read && !isOwn ? record : [],
  )
}

/** The partner's first unread message that follows a read one. */
export function findUnreadFrom(rows: Row[]): Row | undefined {
  const received = rows.filter(({ isOwn }) => !isOwn)
  return received.find((row, at) => at > 0 && !isRead(row) && isRead(received[at - 1]))
}

export function showDate(row: Row, previous?: Row): boolean {
  return !previous || (!row.pending && !dayjs(row.timecreated).isSame(previous.timecreated, 'day'))
}

/** Milliseconds within which messages of one sender are drawn as a group. */
const groupTime = 5 * 60000

export function continuesGroup(row: Row, previous?: Row): boolean {
  return previous?.isOwn === row.isOwn && row.timecreated - previous.timecreated < groupTime
}
