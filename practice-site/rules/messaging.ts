/*
 * Holds the rules of messaging between users: who may read, who may write to whom, and the
 * automatic answers that a sent message can bring. No timer runs for the answers. expectAnswer
 * queues them in the state with a due time, and the next call of a function made by
 * defineMessaging delivers those that are due before it does its own work.
 */
import { now } from '../content/dates.ts'
import type { Message, Relation } from '../content/messages.ts'
import { define, type Call } from '../functions/define.ts'
import type { Shape, Values } from '../parameters.ts'
import { nextId } from '../records.ts'
import { Refusal } from '../refusal.ts'
import type { SiteState } from '../state.ts'

/**
 * A messaging function: refused while messaging is off, and run after the answers that are due.
 * Calls about notifications, which share some functions, are never refused for that.
 */
export function defineMessaging<S extends Shape, A>(
  shape: S,
  answer: (call: Call, parameters: Values<S>) => A,
  isAboutNotifications = (_: Values<S>) => false,
) {
  return define(shape, (call, parameters) => {
    // Only an explicit false switches messaging off; a site without the setting has it on.
    if (
      call.state.settings.advancedfeatures.messaging === false &&
      !isAboutNotifications(parameters)
    ) {
      throw new Refusal('disabled', 'Messaging is disabled on this site')
    }
    deliverAnswers(call.state)
    return answer(call, parameters)
  })
}

/**
 * Passes when the caller is at least one of the given users, so both sides of a conversation can
 * be named.
 */
export function checkSelf({ user }: Call, ...userids: number[]) {
  if (!userids.includes(user.id)) {
    throw new Refusal('accessdenied', 'You cannot see the messages of other people.')
  }
}

/**
 * Relations have a direction: this is how userid has filed otherid, and the reverse may differ.
 */
export function relationOf({ relations }: SiteState, userid: number, otherid: number) {
  return relations.find((one) => one.userid === userid && one.otherid === otherid)?.kind
}

/** Files a user as contact or as blocked, which exclude each other, or as neither. */
export function relate(state: SiteState, userid: number, otherid: number, kind?: Relation['kind']) {
  state.relations = state.relations.filter(
    (one) => one.userid !== userid || one.otherid !== otherid,
  )
  if (kind) state.relations.push({ userid, otherid, kind })
}

/** The messages that a user has sent or received and not deleted, newest first. */
export function historyOf({ messages }: SiteState, userid: number): Message[] {
  // The filters make a new array, so sorting leaves the stored order alone. Equal times fall back
  // to the higher id.
  return messages
    .filter(({ useridfrom, useridto }) => useridfrom === userid || useridto === userid)
    .filter(({ deletedBy }) => !deletedBy?.includes(userid))
    .sort((a, b) => b.timecreated - a.timecreated || b.id - a.id)
}

/** Why a message would not be delivered, if so. */
export function findObstacle(state: SiteState, from: number, to: number): string | undefined {
  const recipient = state.users.find(({ id, isDeleted }) => id === to && !isDeleted)
  if (!recipient) return `There is no user with the id ${to}.`
  // What counts is how the recipient has filed the sender, hence the swapped order of the ids.
  const relation = relationOf(state, to, from)
  if (relation === 'blocked') return 'This user has blocked you from sending messages to them.'
  if (recipient.preferences?.message_blocknoncontacts === '1' && relation !== 'contact') {
    return `${recipient.firstname} only accepts messages from their contacts.`
  }
  return undefined
}

export function addMessage(state: SiteState, from: number, to: number, text: string, time = now()) {
  const id = nextId(state.messages)
  state.messages.push({ id, useridfrom: from, useridto: to, text, timecreated: time, timeread: 0 })
  return id
}

/** Has the recipient answer after a moment; several messages in a row get one answer. */
export function expectAnswer({ answering, messages }: SiteState, messageid: number) {
  if (answering.delay === undefined) return
  const pair = (id: number) => {
    const message = messages.find((one) => one.id === id)
    return `${message?.useridfrom} ${message?.useridto}`
  }
  // An earlier answer due for the same sender and recipient is dropped, so the wait starts again
  // with the latest message.
  answering.due = answering.due.filter((due) => pair(due.messageid) !== pair(messageid))
  answering.due.push({ messageid, time: now() + answering.delay })
}

function deliverAnswers(state: SiteState) {
  const { answering, messages } = state
  const due = answering.due.filter(({ time }) => time <= now())
  // Taken out of the queue before they are handled, so an answer that cannot be given is not tried
  // again.
  answering.due = answering.due.filter((one) => !due.includes(one))
  for (const { messageid, time } of due) {
    const asked = messages.find(({ id }) => id === messageid)
    if (!asked || answering.present.includes(asked.useridto)) continue
    const { useridfrom: asker, useridto: answerer } = asked
    // The answerer has read everything from the asker by then; messages read earlier keep their
    // time.
    for (const message of messages) {
      if (message.useridfrom === asker && message.useridto === answerer) message.timeread ||= time
    }
    // Checked in the direction of the answer: an asker who has blocked the answerer gets none,
    // though the messages count as read.
    if (!findObstacle(state, answerer, asker)) {
      addMessage(state, answerer, asker, composeAnswer(asked), time)
    }
  }
}

const smallTalk = ['Sounds good to me.', 'Thanks for letting me know!', 'Got it. Talk later?']

/**
 * The first match wins, so "Thanks, all right?" is answered as thanks and not as a question.
 * Otherwise the id picks the sentence: 7 % 3 = 1 gives the second.
 */
function composeAnswer({ id, text }: Message): string {
  if (/\bthank/i.test(text)) return 'You are welcome!'
  if (text.includes('?')) return 'Good question. Let me check, and I will tell you tomorrow.'
  if (/^(hi|hello|hey)\b/i.test(text)) return 'Hello! How is your week going?'
  return smallTalk[id % smallTalk.length]
}
