/*
 * Runs the chats by polling. Logging in creates a session, or finds the one still alive, and
 * returns its id; the requests for users, messages and sending pass that id to openSession, which
 * renews it. Nothing runs in the background: users who fell silent are removed when somebody logs
 * in or makes such a request, and their leaving is posted as a system message.
 */
import { now } from '../../content/dates.ts'
import { pictureOf } from '../../files/files.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { int, optional, text } from '../../parameters.ts'
import { findById, findUser, fullName } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import { defineList, defineView, describeInstance, openInstance } from '../modules.ts'
import type { Chat } from './content.ts'

/** Seconds without a poll after which a user has left. */
const sessionLifetime = 35
/**
 * How many messages a client gets when it first asks, without a time.
 */
const historyLength = 20

function findChat({ state }: Call, id: number): Chat {
  return findById(state.chats, id, 'chat')
}

/** Polls ask for what came after a time, so no two messages share one. Returns the message's id. */
function post(chat: Chat, userid: number, message: string, system = false): number {
  const timestamp = Math.max(now(), (chat.messages.at(-1)?.timestamp ?? 0) + 1)
  // push returns the new length, so ids are positions counted from 1. They would no longer fit if
  // messages were removed or reordered.
  return chat.messages.push({ userid, system, message, timestamp })
}

function dropSilentUsers(chat: Chat) {
  const silent = chat.sessions.filter(({ lastping }) => lastping < now() - sessionLifetime)
  chat.sessions = chat.sessions.filter((session) => !silent.includes(session))
  for (const { userid } of silent) post(chat, userid, 'exit', true)
}

/** The chat of one of the caller's sessions, which this keeps alive. */
function openSession({ state, user }: Call, chatsid: string): Chat {
  for (const chat of state.chats) {
    const session = chat.sessions.find((each) => each.chatsid === chatsid)
    // Also passes over an unknown id, for which the user id is undefined. Somebody else's session
    // id therefore ends in the same refusal.
    if (session?.userid !== user.id) continue
    // Must come before the silent users are dropped, or a caller returning after 40 seconds would
    // lose the very session in use.
    session.lastping = now()
    dropSilentUsers(chat)
    return chat
  }
  throw new Refusal('notlogged', 'You are not logged in to this chat.')
}

export const chatFunctions: Functions = {
  mod_chat_get_chats_by_courses: defineList('chat', 'chats', (call, module) => ({
    ...describeInstance(call, module),
    chattime: findChat(call, module.instance).chattime,
    schedule: 3,
  })),

  mod_chat_login_user: define({ chatid: int }, (call, { chatid }) => {
    const chat = findChat(call, openInstance(call, 'chat', chatid).instance)
    // Comes before the search, so that a caller's expired session ends with an 'exit' and a new
    // one begins with an 'enter'. A live session is reused without either.
    dropSilentUsers(chat)
    let session = chat.sessions.find(({ userid }) => userid === call.user.id)
    if (!session) {
      session = { chatsid: crypto.randomUUID(), userid: call.user.id, lastping: now() }
      chat.sessions.push(session)
      post(chat, call.user.id, 'enter', true)
    }
    return { chatsid: session.chatsid, warnings: [] }
  }),

  mod_chat_get_chat_users: define({ chatsid: text }, (call, { chatsid }) => ({
    users: openSession(call, chatsid).sessions.map(({ userid }) => {
      const user = findUser(call.state, userid)
      return { id: userid, fullname: fullName(user), profileimageurl: pictureOf(call.site, user) }
    }),
    warnings: [],
  })),

  mod_chat_send_chat_message: define(
    { chatsid: text, messagetext: text, beepid: optional(text, '') },
    (call, { chatsid, messagetext, beepid }) => {
      const chat = openSession(call, chatsid)
      // A beep takes the place of the text. A message of nothing but spaces is not posted and gets
      // the id 0, which no real message has.
      const message = beepid ? `beep ${beepid}` : messagetext.trim()
      return { messageid: message ? post(chat, call.user.id, message) : 0, warnings: [] }
    },
  ),

  mod_chat_get_chat_latest_messages: define(
    { chatsid: text, chatlasttime: optional(int, 0) },
    (call, { chatsid, chatlasttime }) => {
      const all = openSession(call, chatsid).messages
      // The comparison is strict, so a client that passes back the last time it received does not
      // see that message twice.
      const messages = chatlasttime
        ? all.filter(({ timestamp }) => timestamp > chatlasttime)
        : all.slice(-historyLength)
      // With nothing new, the client gets its own time back and goes on from there.
      return { messages, chatnewlasttime: messages.at(-1)?.timestamp ?? chatlasttime, warnings: [] }
    },
  ),

  mod_chat_view_chat: defineView('chat', 'chatid'),
}
