/*
 * Reads and changes a user's private messages and contacts through the site's web service
 * functions. Reads are mostly cached under the keys in `cacheKeys`, and several writes drop the
 * keys they make stale. Conversations merge two sources: lists from the site, which `MessageLists`
 * fetches, and messages queued on the device, which come last. Sending runs the other way: the
 * message is queued first, then handed to the sync service, with a direct request as the fallback
 * when queueing fails. Methods that wait more than once settle on a site early, so that later
 * steps stay on it.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { UnreadCount } from '@/core/background/notifications/pushes'
import type { Site } from '@/core/sites/site'
import { siteTime } from '@/core/sites/time'
import type { PreSets } from '@/core/sites/types'
import { isWindowSeen } from '@/core/ui/attention'
import { failWrite, refuseWrite, toWriteFailure } from '@/core/util/failures'
import { copy } from '@/core/util/records'
import {
  qxaMessagesLimitMessages as limit,
  qxaMessagesLimitSearchMessages,
  qxaMessagesNewMessageEvent,
} from './constants'
import { MessageLists, noCache } from './message-lists'
import {
  collectDiscussions,
  countSenders,
  cutPage,
  sortMessages,
  toPending,
  type Discussion,
  type ListedMessage,
  type QueuedMessage,
} from './records'
import type { Contact, ContactType, OutgoingMessage } from './wire'

/**
 * `getAllContacts` adds the `blocked` group; `getContacts` returns just the groups that the site
 * itself sends.
 */
export type ContactGroups = Partial<Record<ContactType | 'blocked', Contact[]>>

/**
 * With `sent: false` the message is still in the queue, and `message` is its stored record. A
 * refusal by the site is a rejection, not a result.
 */
export type SendResult = { sent: true } | { sent: false; message: QueuedMessage }

/**
 * A read and its invalidation must use the same key, so both take it from here.
 */
const cacheKeys = {
  contacts: 'qxaMessages:contacts',
  blocked: (userId: number) => `qxaMessages:blockedContacts:${userId}`,
  // The key of the whole list, `qxaMessages:discussions`, starts with the same characters as these
  // keys. `deleteMessageOnline` relies on that to clear both kinds with one prefix.
  discussion: (userId: number) => `qxaMessages:discussion:${userId}`,
  discussions: 'qxaMessages:discussions',
  enabled: 'qxaMessages:enabled',
  preferences: 'qxaMessages:messagePreferences',
}

/**
 * A missing group counts as empty. Ids may arrive as strings, so "5" is turned into 5 before the
 * strict comparison; text that is no number becomes NaN and matches nobody.
 */
const includesUser = (users: Contact[] = [], userId: number | string) =>
  users.some(({ id }) => id === Number(userId))

/** The site's private messaging. Without a site id every operation works on the current site. */
export class Messages {
  /**
   * Lets users of the service sort the unsorted pages of `getDiscussion`. It reorders the array it
   * is given.
   */
  readonly sortMessages = sortMessages

  constructor(private readonly qx: Services) {}

  async getContacts(): Promise<ContactGroups> {
    const preSets = { cacheKey: cacheKeys.contacts }
    const groups = await this.qx.$qxSite.read('core_message_get_contacts', {}, preSets)
    // Entries without a positive id are dropped from each group, while the group itself stays,
    // possibly empty.
    return Object.fromEntries(
      Object.entries(groups).map(([type, users]) => [type, users.filter(({ id }) => id > 0)]),
    )
  }

  async getBlockedContacts() {
    const site = await this.#site()
    // A site without this function gives an empty list instead of an error, so `isBlocked` then
    // answers false.
    if (!site.wsAvailable('core_message_get_blocked_users')) return { users: [], warnings: [] }
    const userid = site.getUserId()
    const preSets = { cacheKey: cacheKeys.blocked(userid) }
    return site.read('core_message_get_blocked_users', { userid }, preSets)
  }

  async getAllContacts(): Promise<ContactGroups> {
    // Taken before the first wait, so that the users are stored for the site that was current at
    // the call, even if the user switches sites meanwhile.
    const siteId = this.qx.$qxSite.getId()
    const contacts = await this.getContacts()
    // The contacts are still useful without the blocked users, so a failure here leaves `blocked`
    // empty rather than rejecting the whole call.
    const blocked = await this.getBlockedContacts().catch(ignore('read the blocked users'))
    const groups = { ...contacts, blocked: blocked?.users ?? [] }
    // Not awaited: the caller gets the groups without waiting for the storage, and a failure there
    // does not reach it.
    this.qx.$qxUser.storeUsers(Object.values(groups).flat(), siteId).catch(ignore('store users'))
    return groups
  }

  async isContact(userId: number | string): Promise<boolean> {
    // Being in some other group, such as `blocked`, does not make a user a contact.
    const { online, offline } = await this.getContacts()
    return includesUser(online, userId) || includesUser(offline, userId)
  }

  async isBlocked(userId: number | string): Promise<boolean> {
    return includesUser((await this.getBlockedContacts()).users, userId)
  }

  addContact(userId: number): Promise<void> {
    return this.#changeContact('core_message_create_contacts', userId)
  }

  removeContact(userId: number): Promise<void> {
    return this.#changeContact('core_message_delete_contacts', userId, { responseExpected: false })
  }

  blockContact(userId: number): Promise<void> {
    return this.#changeContact('core_message_block_contacts', userId)
  }

  unblockContact(userId: number): Promise<void> {
    return this.#changeContact('core_message_unblock_contacts', userId, { responseExpected: false })
  }

  /** The conversations with recent or queued messages, by the partner's id. */
  async getDiscussions(): Promise<Record<number, Discussion>> {
    // Fixed before the wait, so that names and pictures are looked up on the site the discussions
    // were read from.
    const siteId = this.qx.$qxSite.getId()
    const { discussions } = await this.readDiscussions(limit)
    return this.getDiscussionsUserImg(discussions, siteId)
  }

  /**
   * Like `getDiscussions`, from the newest messages of each direction, and without pictures. `isWhole`: there
   * are no others.
   */
  async readDiscussions(messageCount: number, preSets?: PreSets) {
    const site = await this.#site()
    const [siteId, ownId] = [site.getId(), site.getUserId()]
    // The caller's settings are spread last and may therefore replace the cache key, too.
    const lists = new MessageLists(
      this.qx,
      site,
      { cacheKey: cacheKeys.discussions, ...preSets },
      isWindowSeen(),
    )
    // A user id of 0 stands for anyone, so one query covers the messages of all partners.
    const incoming = { useridto: ownId, useridfrom: 0, limitnum: messageCount }
    const unread = await lists.getMessages({ ...incoming, read: 0, limitfrom: 0 })
    // Sent messages get what the unread ones left of the limit, or all of it when nothing is left.
    const limitnum = messageCount - unread.length || messageCount
    // With a count of 50 and 20 unread messages, `limitnum` is 30. With 50 unread it would be 0,
    // so `||` makes it 50 and sent messages are not left out.
    const [received, sent] = await Promise.all([
      lists.fillUp(unread, incoming),
      lists.getRecentMessages({ useridto: 0, useridfrom: ownId, limitnum }),
    ])
    const queued = await this.qx.$qxaMessagesOffline.getAllMessages(siteId)
    // The order of joining does not decide which message a discussion shows: `collectDiscussions`
    // compares them, and a pending one outranks those from the site.
    const discussions = collectDiscussions([...received, ...sent, ...queued.map(toPending)], ownId)
    // Only lists shorter than what was asked for prove that nothing is left. Exactly 50 received
    // messages for a count of 50 give false, since there may be a 51st.
    return { discussions, isWhole: received.length < messageCount && sent.length < limitnum }
  }

  /** Fills in missing pictures and names from the profiles, and stores the partners. */
  async getDiscussionsUserImg(discussions: Record<number, Discussion>, siteId?: string) {
    // `collectDiscussions` leaves every picture empty, so its results all pass this filter;
    // discussions that already have a picture are left untouched.
    const bare = Object.values(discussions).filter(({ profileimageurl }) => !profileimageurl)
    const partners = bare.map(({ message }) => message.user)
    const people = await this.qx.$qxUser.getSummaries(partners, 1, siteId)
    // Changes the given discussions in place; the record returned at the end is the one passed in.
    for (const discussion of bare) {
      const user = people.get(discussion.message.user)
      discussion.profileimageurl = user?.profileimageurl ?? ''
      // A name that came with a message is kept. The profile's name fills the gap for partners
      // known only from queued messages.
      discussion.fullname ||= user?.fullname ?? ''
    }
    // Partners still without a name are left out, so that no nameless user is stored. The id is
    // added because a discussion holds it only inside its message.
    const named = bare
      .filter(({ fullname }) => fullname)
      .map((discussion) => ({ ...discussion, id: discussion.message.user }))
    this.qx.$qxUser.storeUsers(named, siteId).catch(ignore('store users'))
    return discussions
  }

  /** One unsorted page of a conversation. The offsets count the messages of the earlier pages. */
  async getDiscussion(
    userId: number,
    excludePending = false,
    lfReceivedUnread = 0,
    lfReceivedRead = 0,
    lfSentUnread = 0,
    lfSentRead = 0,
    toDisplay = true,
    siteId?: string,
  ): Promise<{ messages: ListedMessage[]; canLoadMore: boolean }> {
    const site = await this.#site(siteId)
    // One offset above 0 is enough to make this a later page. The first page alone is cached under
    // the conversation's key, which `invalidateDiscussionCache` clears.
    const isLaterPage = lfReceivedUnread + lfReceivedRead + lfSentUnread + lfSentRead > 0
    const preSets = isLaterPage ? noCache : { cacheKey: cacheKeys.discussion(userId) }
    const lists = new MessageLists(this.qx, site, preSets, toDisplay)
    const incoming = { useridto: site.getUserId(), useridfrom: userId, limitnum: limit }
    const outgoing = { useridto: userId, useridfrom: site.getUserId(), limitnum: limit }
    // Both directions are read with the full limit, because the newest messages may all come from
    // one side. If the limit were 50, 30 received and 40 sent would make 70, of which `cutPage`
    // keeps the newest 50 and reports that more can be loaded.
    const [received, sent] = await Promise.all([
      lists.getRecentMessages(incoming, lfReceivedUnread, lfReceivedRead),
      lists.getRecentMessages(outgoing, lfSentUnread, lfSentRead),
    ])
    const page = cutPage(received, sent)
    if (excludePending) return page
    // Queued messages are added after the cut. They take no place from the site's messages and do
    // not affect `canLoadMore`, but the result can exceed the limit.
    const queued = await this.qx.$qxaMessagesOffline.getMessages(userId, site.getId())
    return { ...page, messages: [...page.messages, ...queued.map(toPending)] }
  }

  /** The newest unread messages from anyone. */
  async getUnreadReceivedMessages(
    toDisplay = true,
    forceCache = false,
    ignoreCache = false,
    siteId?: string,
  ) {
    const site = await this.#site(siteId)
    // `forceCache` wins when both flags are set.
    const preSets: PreSets = forceCache ? { omitExpires: true } : ignoreCache ? noCache : {}
    const query = { useridto: site.getUserId(), useridfrom: 0, limitfrom: 0, limitnum: limit }
    const lists = new MessageLists(this.qx, site, preSets, toDisplay)
    return { messages: await lists.getMessages({ ...query, read: 0 }) }
  }

  async getUnreadConversationsCount(userId?: number, siteId?: string): Promise<UnreadCount> {
    const count = async (site: Site) => {
      // A missing user id, or 0, means the site's own user.
      const useridto = userId || site.getUserId()
      if (site.wsAvailable('core_message_get_unread_conversations_count')) {
        return site.read('core_message_get_unread_conversations_count', { useridto }, noCache)
      }
      // One more than the limit lets `countSenders` see that there are too many. If the limit were
      // 50, 51 messages from 51 senders would give "51+", while 51 messages from 3 senders give 3.
      const query = { useridto, useridfrom: 0, read: 0, limitfrom: 0, limitnum: limit + 1 } as const
      return countSenders(await new MessageLists(this.qx, site, noCache, false).getMessages(query))
    }
    return count(await this.#site(siteId))
  }

  /**
   * The user's own id is part of the name, so two accounts on the device do not share an event for
   * the same partner.
   */
  getDiscussionEventName(userId: number): string {
    return `${qxaMessagesNewMessageEvent}_${this.qx.$qxSite.getUserId()}_${userId}`
  }

  /**
   * Sends a message, or leaves it queued when it cannot arrive now. Rejects with the site's text when the
   * site refuses it. The message is stored first, so that quitting during the request loses nothing. If the
   * disk is full, it is only sent.
   */
  async sendMessage(
    to: number,
    text: string,
    siteId = this.qx.$qxSite.getId() ?? '',
  ): Promise<SendResult> {
    // A failure to store is swallowed and leaves `message` undefined, which selects the direct way
    // below.
    const message = await this.qx.$qxaMessagesOffline
      .saveMessage(to, text, siteId)
      .catch(ignore('queue a message'))
    if (!message) {
      // Nothing is queued here, so any failure, even a lost connection, must reject; otherwise the
      // text would vanish unnoticed. The `WriteFailure` is unwrapped, so that callers get the
      // plain error.
      const sending = this.sendMessageOnline(to, text, siteId)
      await sending.catch((failure) => Promise.reject(toWriteFailure(failure).error))
      return { sent: true }
    }
    const sent = await this.qx.$qxaMessagesSync.sendNow(message, siteId)
    return sent ? { sent } : { sent, message }
  }

  /** Sends a message without queueing it. Rejects with a `WriteFailure`. */
  async sendMessageOnline(to: number, message: string, siteId?: string): Promise<void> {
    const outgoing = [{ touserid: to, text: message, textformat: 1 }]
    // One message goes out, so its outcome is the first of the answer. A failed request becomes a
    // `WriteFailure` here.
    const outcomes = await this.sendMessagesOnline(outgoing, siteId).catch(failWrite)
    // An answer that lacks the outcome of the message is neither a receipt nor a refusal.
    if (outcomes[0]?.msgid === undefined)
      return failWrite(this.qx.$qxLang.instant('qx.core.errorinvalidresponse'))
    // An id of -1 is the site's refusal, which comes with its own text.
    if (outcomes[0].msgid === -1) return refuseWrite(outcomes[0].errormessage)
    // The message has arrived by now. If a failure to clear the cache rejected, it would look
    // unsent and might be sent twice.
    await Promise.all([
      this.invalidateDiscussionCache(to, siteId),
      this.#invalidate(cacheKeys.discussions, siteId),
    ]).catch(ignore('invalidate the conversation'))
  }

  /**
   * Resolves even when the site refused some messages. Callers must check each outcome's `msgid`,
   * as `sendMessageOnline` does, and clear the caches themselves.
   */
  async sendMessagesOnline(messages: OutgoingMessage[], siteId?: string) {
    return (await this.#site(siteId)).write('core_message_send_instant_messages', { messages })
  }

  async markMessageRead(messageId: number, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    // The time follows the site's clock, in seconds, unlike the milliseconds of `Message`.
    const params = { messageid: messageId, timeread: siteTime(this.qx, site) }
    await site.write('core_message_mark_message_read', params)
  }

  async markAllMessagesRead(userIdFrom: number, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    const params = { useridto: site.getUserId(), useridfrom: userIdFrom }
    await site.write('core_message_mark_all_messages_as_read', params)
  }

  /** Deletes a message on the site, for this user only, or takes it out of the queue. */
  deleteMessage(message: ListedMessage, siteId?: string): Promise<void> {
    // `listedRead` is passed, not `read`: the device may have set `read` since, while the site
    // looks for the id in the list it came from.
    if (!message.pending)
      return this.deleteMessageOnline(message.id, message.listedRead, undefined, siteId)
    // A queued message has no id; these three values together are its key in the queue.
    const { touserid, smallmessage, timecreated } = message
    return this.qx.$qxaMessagesOffline.deleteMessage(touserid, smallmessage, timecreated, siteId)
  }

  async deleteMessageOnline(
    id: number,
    read: 0 | 1,
    userId?: number,
    siteId?: string,
  ): Promise<void> {
    const site = await this.#site(siteId)
    const userid = userId || site.getUserId()
    await site.write('core_message_delete_message', { messageid: id, userid, read })
    // The prefix covers every conversation and their list.
    await site.invalidateWsCacheForKeyStartingWith('qxaMessages:discussion')
  }

  /** A limit of 0 keeps all results. */
  async searchContacts(query: string, maxResults = 100): Promise<Contact[]> {
    const site = await this.#site()
    const params = { searchtext: query, onlymycourses: 0 }
    const found = await site.read('core_message_search_contacts', params, { getFromCache: 0 })
    // The limit is applied after the answer has arrived. 0 becomes undefined, with which `slice`
    // keeps everything; only the users kept here are stored.
    const users = found.slice(0, maxResults || undefined)
    this.qx.$qxUser.storeUsers(users, site.getId()).catch(ignore('store users'))
    return users
  }

  async searchMessages(query: string, userId?: number, limitFrom = 0, limitNum = 0) {
    const site = await this.#site()
    const params = {
      userid: userId || site.getUserId(),
      search: query,
      limitfrom: limitFrom,
      limitnum: limitNum || qxaMessagesLimitSearchMessages,
    }
    const method = 'core_message_data_for_messagearea_search_messages'
    const preSets = { getFromCache: false }
    return (await site.read(method, params, preSets)).contacts
  }

  async getMessagePreferences(siteId?: string) {
    const site = await this.#site(siteId)
    const preSets = { cacheKey: cacheKeys.preferences }
    const answer = await site.read('core_message_get_user_message_preferences', {}, preSets)
    // The flag comes beside the preferences and is merged into them; 0 or a missing value becomes
    // false.
    return { ...copy(answer.preferences), blocknoncontacts: !!answer.blocknoncontacts }
  }

  /** Whether messaging is on, according to what the site reports about itself. */
  async isPluginEnabled(siteId?: string): Promise<boolean> {
    // A feature that is off or a missing function resolves to false, but a rejection of
    // `_isMessagingEnabled` passes through to the caller.
    const site = await this.#site(siteId)
    return site.canUseAdvancedFeature('messaging') && site.wsAvailable('core_message_get_messages')
      ? this._isMessagingEnabled(site.getId())
      : false
  }

  /** Rejects when messaging is off; otherwise resolves. Tries a call only if the site does not report it. */
  async _isMessagingEnabled(siteId?: string): Promise<true> {
    const site = await this.#site(siteId)
    // The default tells "not reported" from "off". The word is truthy, so after a successful probe
    // the last line returns true; a failed probe rejects before that.
    const reported = site.canUseAdvancedFeature('messaging', 'unknown')
    if (reported === 'unknown') await this.#probe(site)
    return reported ? true : Promise.reject()
  }

  /** Like `_isMessagingEnabled`, but if the site reports that messaging is on, a call checks that, too. */
  async isMessagingEnabledForSite(siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    if (!site.canUseAdvancedFeature('messaging')) return Promise.reject()
    return site.wsAvailable('core_message_get_messages') ? this.#probe(site) : Promise.reject()
  }

  /**
   * These checks ask the current site anew at each call, so the answer can change when the user
   * switches sites.
   */
  canDeleteMessages = () => this.#offers('core_message_delete_message')
  isMarkAllMessagesReadEnabled = () => this.#offers('core_message_mark_all_messages_as_read')
  isMessagePreferencesEnabled = () => this.#offers('core_message_get_user_message_preferences')
  isSearchContactsEnabled = () => this.#offers('core_message_search_contacts')
  isSearchMessagesEnabled = () => this.#offers('core_message_data_for_messagearea_search_messages')
  /**
   * The fallback counts because `getUnreadConversationsCount` can work out the number from the
   * unread messages.
   */
  isMessageCountEnabled = (useFallback = false) =>
    this.#offers('core_message_get_unread_conversations_count') ||
    (useFallback && this.#offers('core_message_get_messages'))

  /** @deprecated Use `isSearchContactsEnabled`. */
  isSearchEnabled(): boolean {
    this.#log.debug('isSearchEnabled is deprecated, use isSearchContactsEnabled.')
    return this.isSearchContactsEnabled()
  }

  invalidateContactsCache = (siteId?: string) => this.#invalidate(cacheKeys.contacts, siteId)
  invalidateEnabledCache = (siteId?: string) => this.#invalidate(cacheKeys.enabled, siteId)
  invalidateMessagePreferences = (siteId?: string) =>
    this.#invalidate(cacheKeys.preferences, siteId)
  /**
   * `userId` is the owner of the list, not somebody on it.
   */
  invalidateBlockedContactsCache = (userId: number, siteId?: string) =>
    this.#invalidate(cacheKeys.blocked(userId), siteId)
  /**
   * Here `userId` is the conversation partner.
   */
  invalidateDiscussionCache = (userId: number, siteId?: string) =>
    this.#invalidate(cacheKeys.discussion(userId), siteId)

  async invalidateAllContactsCache(userId: number, siteId?: string): Promise<void> {
    await this.invalidateContactsCache(siteId)
    await this.invalidateBlockedContactsCache(userId, siteId)
  }

  async invalidateDiscussionsCache(siteId?: string): Promise<void> {
    await this.#invalidate(cacheKeys.discussions, siteId)
    await this.invalidateContactsCache(siteId)
  }

  async #changeContact(method: string, userId: number, preSets?: PreSets): Promise<void> {
    const site = await this.#site()
    await site.write(method, { userids: [userId] }, preSets)
    // Both lists are dropped after any of the four changes, so that `isContact` and `isBlocked`
    // read the new state next. If the write fails, the caches stay.
    await this.invalidateAllContactsCache(site.getUserId(), site.getId())
  }

  /** Tries a messaging function. Rejects when messaging is off, since the site then refuses all of them. */
  async #probe(site: Site): Promise<void> {
    this.#log.debug('Using WS call to check if messaging is enabled.')
    // What the search finds is dropped; it only matters whether the call succeeds. Its own cache
    // key lets `invalidateEnabledCache` force a new try.
    const params = { searchtext: 'CheckingIfMessagingIsEnabled', onlymycourses: 0 }
    const preSets = {
      cacheKey: cacheKeys.enabled,
      emergencyCache: false,
    } as const
    await site.read('core_message_search_contacts', params, preSets)
  }

  async #invalidate(key: string, siteId?: string): Promise<void> {
    await (await this.#site(siteId)).invalidateWsCacheForKey(key)
  }

  #offers(method: string): boolean {
    return !!this.qx.$qxSite.wsAvailable(method)
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxaMessages')
  }
}

/**
 * Adds the service to the shared type, so that `qx.$qxaMessages` is typed elsewhere; it creates
 * nothing at run time.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxaMessages: Messages
  }
}
