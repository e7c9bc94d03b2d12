/*
 * Manages the contacts and blocked users of the caller and searches for people. Each other user
 * stands in at most one relation to the caller: contact, blocked or none. Filing sets that
 * relation, removal clears it, and the lists are filtered by it, so someone who is blocked appears
 * in none of the contact lists.
 */
import { now } from '../content/dates.ts'
import type { Relation } from '../content/messages.ts'
import { pictureOf } from '../files/files.ts'
import { checkSelf, defineMessaging, historyOf, relate, relationOf } from '../rules/messaging.ts'
import { flag, int, list, optional, text } from '../parameters.ts'
import { findUser, fullName } from '../records.ts'
import type { User } from '../state.ts'
import type { Call, Functions } from './define.ts'

/** Seconds after their last message in which somebody counts as online. */
const onlineTime = 3600

function describe({ site }: Call, user: User) {
  // Deleted users keep their entry in the lists but lose their picture.
  const picture = user.isDeleted ? undefined : pictureOf(site, user)
  const { id } = user
  return { id, fullname: fullName(user), profileimageurl: picture, profileimageurlsmall: picture }
}

/**
 * Without a kind this finds the users with whom no relation is filed, because relationOf is then
 * compared with undefined. The caller is never included.
 */
const usersFiledAs = ({ state, user }: Call, kind?: Relation['kind']) =>
  state.users.filter(({ id }) => id !== user.id && relationOf(state, user.id, id) === kind)

const defineFiling = (kind: Relation['kind']) =>
  defineMessaging({ userids: list(int) }, ({ state, user }, { userids }) => {
    // Filing replaces an earlier relation: blocking a contact leaves a blocked user, not both.
    for (const id of userids) relate(state, user.id, findUser(state, id).id, kind)
    return []
  })

const defineRemoval = (kind: Relation['kind']) =>
  defineMessaging({ userids: list(int) }, ({ state, user }, { userids }) => {
    // Clears a relation only if it is of the expected kind, so deleting somebody from the contacts
    // does not lift a block.
    for (const id of userids)
      if (relationOf(state, user.id, id) === kind) relate(state, user.id, id)
    return null
  })

export const contactFunctions: Functions = {
  core_message_get_contacts: defineMessaging({}, (call) => {
    const { state, user } = call
    // Online is derived from messages sent to anybody: one sent less than 3600 seconds ago counts,
    // one exactly that old does not.
    const isOnline = ({ id }: User) =>
      state.messages.some((one) => one.useridfrom === id && one.timecreated > now() - onlineTime)
    // The history can include the caller's own messages; that does no harm, as usersFiledAs leaves
    // the caller out.
    const senders = new Set(historyOf(state, user.id).map(({ useridfrom }) => useridfrom))
    const contacts = usersFiledAs(call, 'contact')
    const all = (users: User[]) => users.map((one) => describe(call, one))
    // Contacts fall into exactly one of the first two lists. Strangers are people who appear as
    // senders in the history but are neither contacts nor blocked.
    return {
      online: all(contacts.filter(isOnline)),
      offline: all(contacts.filter((one) => !isOnline(one))),
      strangers: all(usersFiledAs(call).filter(({ id }) => senders.has(id))),
    }
  }),

  core_message_get_blocked_users: defineMessaging({ userid: int }, (call, { userid }) => {
    // The user id is a parameter, yet the list is built for the caller, so the two have to be the
    // same person.
    checkSelf(call, userid)
    return { users: usersFiledAs(call, 'blocked').map((one) => describe(call, one)), warnings: [] }
  }),

  core_message_search_contacts: defineMessaging(
    { searchtext: text, onlymycourses: optional(flag, false) },
    (call, { searchtext }) =>
      call.state.users
        .filter(({ id, isDeleted }) => id !== call.user.id && !isDeleted)
        .filter((user) => fullName(user).toLowerCase().includes(searchtext.toLowerCase()))
        .map((user) => describe(call, user)),
  ),

  core_message_create_contacts: defineFiling('contact'),
  core_message_block_contacts: defineFiling('blocked'),
  core_message_delete_contacts: defineRemoval('contact'),
  core_message_unblock_contacts: defineRemoval('blocked'),
}
