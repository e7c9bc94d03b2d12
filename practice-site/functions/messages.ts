/*
 * Answers the messaging calls: reading, sending, marking as read, deleting, counting and searching
 * the signed-in user's messages, plus their message preferences. Messages come from historyOf,
 * which is given the caller's id, so looking up an id outside that history fails. Two of the calls
 * also serve notifications and pass those requests to the notifications module. Each of these two
 * hands defineMessaging a predicate that is true for a notification request. Nothing is copied on
 * the way: marking and deleting change the message objects found in the history.
 */
import { now } from '../content/dates.ts'
import type { Message } from '../content/messages.ts'
import { firstNotificationId } from '../content/notifications.ts'
import { pictureOf } from '../files/files.ts'
import { toPlain } from '../html.ts'
import {
  addMessage,
  checkSelf,
  defineMessaging,
  expectAnswer,
  findObstacle,
  historyOf,
} from '../rules/messaging.ts'
import { describePreferences, type Provider } from '../rules/output-preferences.ts'
import { flag, int, list, optional, record, text } from '../parameters.ts'
import { findAuthor, fullName } from '../records.ts'
import { need } from '../refusal.ts'
import type { Call, Functions } from './define.ts'
import { listNotifications, markNotificationRead } from './notifications.ts'

const personalMessages: Provider = {
  component: 'System',
  displayname: 'Personal messages between users',
  preferencekey: 'message_provider_kelvra_instantmessage',
  defaults: { loggedin: 'popup', loggedoff: 'popup,email' },
  locked: ['popup'],
}

/**
 * Shared by the functions that return pages. Both values default to 0, which pageOf reads as "from
 * the start" and "no limit".
 */
const paging = { limitfrom: optional(int, 0), limitnum: optional(int, 0) }

/**
 * With limitfrom 20 and limitnum 10 this gives items 20 to 29. A limitnum of 0 leaves the end
 * open, because slice(20, 20) would give an empty page.
 */
const pageOf = <T>(all: T[], { limitfrom, limitnum }: { limitfrom: number; limitnum: number }) =>
  all.slice(limitfrom, limitnum ? limitfrom + limitnum : undefined)

const findMessage = ({ state, user }: Call, messageid: number) =>
  need(
    historyOf(state, user.id).find(({ id }) => id === messageid),
    `message ${messageid}`,
  )

/**
 * Messages the user sent are left out even when the recipient has not read them.
 */
const unreadOf = ({ state, user }: Call) =>
  historyOf(state, user.id).filter(({ useridto, timeread }) => useridto === user.id && !timeread)

/**
 * Gives the text twice, once through call.text and once reduced to plain text. A timeread of 0
 * goes out as null, and notification is 0 here where the notifications module sends 1.
 */
function describe(call: Call, message: Message) {
  const { id, useridfrom, useridto, timecreated, timeread } = message
  return {
    id,
    useridfrom,
    useridto,
    userfromfullname: fullName(findAuthor(call.state, useridfrom)),
    usertofullname: fullName(findAuthor(call.state, useridto)),
    text: call.text(message.text),
    smallmessage: toPlain(message.text),
    notification: 0,
    timecreated,
    timeread: timeread || null,
  }
}

export const messageFunctions: Functions = {
  core_message_get_messages: defineMessaging(
    {
      useridto: int,
      useridfrom: optional(int, 0),
      type: optional(text, 'both'),
      read: optional(flag, true),
      newestfirst: optional(flag, true),
      ...paging,
    },
    (call, asked) => {
      const { state, user } = call
      checkSelf(call, asked.useridto, asked.useridfrom)
      if (asked.type === 'notifications') {
        // listNotifications returns oldest first in a freshly mapped array, so the in-place
        // reverse below does not touch the stored notifications.
        const inbox = listNotifications(call, asked.useridto, asked.read)
        return {
          messages: pageOf(asked.newestfirst ? inbox.reverse() : inbox, asked),
          warnings: [],
        }
      }
      // Reading messages also records the user as present in state.answering. The check keeps the
      // id from being added again on each call.
      if (!state.answering.present.includes(user.id)) state.answering.present.push(user.id)
      // An id of 0 for sender or recipient switches that filter off. The read flag selects one
      // side only, so read and unread messages take two calls.
      const found = historyOf(state, user.id)
        .filter(({ useridto }) => !asked.useridto || useridto === asked.useridto)
        .filter(({ useridfrom }) => !asked.useridfrom || useridfrom === asked.useridfrom)
        .filter(({ timeread }) => !!timeread === asked.read)
      // The history is taken to be newest first, the reverse of the notifications above, so here
      // it is the oldest-first request that needs turning round. The filters have already made a
      // new array, so the history keeps its order.
      const page = pageOf(asked.newestfirst ? found : found.reverse(), asked)
      return { messages: page.map((message) => describe(call, message)), warnings: [] }
    },
    ({ type }) => type === 'notifications',
  ),

  core_message_send_instant_messages: defineMessaging(
    { messages: list(record({ touserid: int, text, textformat: optional(int, 0) })) },
    ({ state, user }, { messages }) =>
      messages.map(({ touserid, text }) => {
        // Each message is judged by itself: an obstacle gives msgid -1 with its reason in that
        // place of the result, and the remaining messages are still sent.
        const errormessage = findObstacle(state, user.id, touserid)
        if (errormessage) return { msgid: -1, errormessage }
        const msgid = addMessage(state, user.id, touserid, text)
        expectAnswer(state, msgid)
        return { msgid }
      }),
  ),

  core_message_mark_message_read: defineMessaging(
    { messageid: int, timeread: int },
    (call, { messageid, timeread }) => {
      // Notifications are tried first. When the id is none of the caller's notifications this
      // returns false, and the id is looked up among the messages.
      if (markNotificationRead(call, messageid, timeread)) return { messageid, warnings: [] }
      const message = findMessage(call, messageid)
      // The history is searched for received and sent messages alike, so the recipient is checked
      // as well before the time is set.
      checkSelf(call, message.useridto)
      message.timeread = timeread
      return { messageid, warnings: [] }
    },
    ({ messageid }) => messageid >= firstNotificationId,
  ),

  core_message_mark_all_messages_as_read: defineMessaging(
    { useridto: int, useridfrom: optional(int, 0) },
    (call, { useridto, useridfrom }) => {
      checkSelf(call, useridto)
      // unreadOf has built its whole list before the loop starts, so setting timeread inside it
      // cannot make the loop skip a message.
      for (const message of unreadOf(call)) {
        if (!useridfrom || message.useridfrom === useridfrom) message.timeread = now()
      }
      return true
    },
  ),

  core_message_delete_message: defineMessaging(
    { messageid: int, userid: int, read: optional(flag, true) },
    (call, { messageid, userid, read }) => {
      checkSelf(call, userid)
      const message = findMessage(call, messageid)
      // Older sites keep read and unread messages apart.
      need(!!message.timeread === read || undefined, `message ${messageid}`)
      // The message stays in the state and only gains the id of the user who deleted it, so a
      // deletion is recorded per user.
      message.deletedBy = [...(message.deletedBy ?? []), userid]
      return { status: true, warnings: [] }
    },
  ),

  core_message_get_unread_conversations_count: defineMessaging(
    { useridto: int },
    (call, { useridto }) => {
      checkSelf(call, useridto)
      // Counts senders, not messages: three unread messages from user 5 and one from user 8 give
      // 2.
      return new Set(unreadOf(call).map(({ useridfrom }) => useridfrom)).size
    },
  ),

  core_message_data_for_messagearea_search_messages: defineMessaging(
    { userid: int, search: text, ...paging },
    (call, asked) => {
      checkSelf(call, asked.userid)
      const found = historyOf(call.state, asked.userid).filter(({ text }) =>
        text.toLowerCase().includes(asked.search.toLowerCase()),
      )
      // Each matching message gives one entry, so a partner with two matches is listed twice, and
      // paging counts matches rather than people.
      const contacts = pageOf(found, asked).map(({ useridfrom, useridto, text: lastmessage }) => {
        // The partner is whichever side of the message is not the searching user.
        const partner = findAuthor(call.state, useridfrom === asked.userid ? useridto : useridfrom)
        const profileimageurl = pictureOf(call.site, partner)
        return { userid: partner.id, fullname: fullName(partner), profileimageurl, lastmessage }
      })
      return { contacts }
    },
  ),

  core_message_get_user_message_preferences: defineMessaging({}, ({ user }) => ({
    preferences: describePreferences(user, [personalMessages]),
    blocknoncontacts: user.preferences?.message_blocknoncontacts === '1',
    warnings: [],
  })),
}
