import { ref, shallowRef } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { tick } from '@/core/sites/calls/logical-clock'
import { siteTime } from '@/core/sites/time'
import { typedToHtml, withUnsentText } from '@/core/text/markup'
import { isWindowSeen } from '@/core/ui/attention'
import { textOfFailure } from '@/core/util/failures'
import { limitTo, promiseFails, promiseWorks } from '@/core/util/promises'
import { qxaMessagesNewMessageEvent, qxaMessagesReadChangedEvent } from '../constants'
import { toPending, type Message } from '../records'
import { countMessages, findUnreadFrom, mergeRows, toRows, unreadMessages, type Row } from './rows'

const readFailure = 'qxa.messages.errorwhileretrievingmessages'

/** The state and the actions of one open conversation. The actions show their own errors. */
export class Conversation {
  /** The messages on screen. The array is replaced, never changed in place, and only if something is new. */
  readonly rows = shallowRef<Row[]>([])
  readonly isLoaded = ref(false)
  /** Whether the site has listed the messages. Before that, an empty list means nothing. */
  readonly isListed = ref(false)
  readonly canLoadMore = ref(false)
  readonly isLoadingPrevious = ref(false)
  /** The key of the row below the "New messages" label. */
  readonly unreadFrom = ref<string>()

  readonly siteId: string
  readonly #ownId: number
  readonly #inTurn = limitTo(1)
  /** Drops a fetch that is under way when a message is sent or deleted: its answer would be outdated. */
  readonly #latest = new Latest()
  #sending = 0
  #written = 0
  #isPolling = false
  #isClosed = false
  #isLabelDecided = false
  #notified = { message: '', timecreated: 0 }

  constructor(
    private readonly qx: Services,
    readonly userId: number,
    /** Whether the user can see the conversation, so that what it shows counts as read. */
    private readonly isSeen: () => boolean,
  ) {
    this.siteId = qx.$qxSite.getId() ?? ''
    this.#ownId = qx.$qxSite.getUserId() ?? 0
  }

  /** Opens the conversation. `isAsked` is false when the list does so by itself: no failure is shown then. */
  async open(isAsked = true): Promise<void> {
    this.isLoaded.value = false
    await this.#sendQueued()
    try {
      await this.#fetchMessages()
    } catch (error) {
      if (isAsked) this.#showReadError(error)
      await this.#showQueued().catch(ignore('read the queued messages'))
    }
    this.isLoaded.value = true
  }

  /** The user leaves. From here on, only a message that could not be sent shows an error. */
  close() {
    this.#isClosed = true
  }

  /** Sends queued messages again, since they hold up every later one, and reads new messages. */
  async poll(): Promise<void> {
    if (this.#isPolling) return
    this.#isPolling = true
    if (this.rows.value.some(({ record }) => record?.pending)) await this.#sendQueued()
    await this.#fetchMessages().catch(ignore('poll the conversation'))
    this.#isPolling = false
  }

  /** Shows the outcome after another window or the background has sent queued messages. */
  async showSynchronised(): Promise<void> {
    await this.#showWarnings()
    await this.#fetchMessages().catch(ignore('reload the conversation'))
  }

  async loadPrevious(): Promise<void> {
    if (this.isLoadingPrevious.value) return
    this.isLoadingPrevious.value = true
    await this.#inTurn(() => this.#fetchPrevious()).catch((error) => this.#showReadError(error))
    this.isLoadingPrevious.value = false
  }

  /** Shows the message at once. Resolves with false when it was neither sent nor queued. */
  async sendMessage(typed: string): Promise<boolean> {
    const text = typedToHtml(typed)
    const key = `written ${++this.#written}`
    const row = {
      key,
      text,
      smallmessage: text,
      timecreated: siteTime(this.qx) * 1000,
      isOwn: true,
    }
    this.unreadFrom.value = undefined
    this.rows.value = [...this.rows.value, { ...row, pending: true }]
    this.#latest.cancel()
    this.#sending++
    try {
      const result = await this.qx.$qxaMessages.sendMessage(this.userId, text, this.siteId)
      // A queued row takes the stored record's key, or the next fetch would render it anew.
      this.#replace(
        key,
        result.sent
          ? [{ ...row, pending: false }]
          : toRows([toPending(result.message)], this.#ownId),
      )
      this.#notifyNewMessage()
      return true
    } catch (error) {
      this.#replace(key, [])
      this.qx.$qxApp.closeKeyboard()
      const failure = 'qxa.messages.messagenotsent'
      const reason = textOfFailure(error) || this.qx.$qxLang.instant(failure)
      // An open conversation puts the text back into its field; otherwise the error quotes it.
      this.#showError(this.#isClosed ? withUnsentText(reason, text) : error, failure)
      return false
    } finally {
      this.#sending--
      this.#fetchMessages().catch(ignore('reload the conversation'))
    }
  }

  async deleteMessage(row: Row): Promise<void> {
    const { $qxaMessages: messages, $qxLang: language, $qxUtil: util } = this.qx
    const question = row.pending ? 'qx.core.areyousure' : 'qxa.messages.deletemessageconfirmation'
    if (await promiseFails(util.confirmDelete(language.instant(question)))) return
    const remove = async () => {
      if (row.record) {
        // The message may have been read since, and some sites give a message another id once it is read.
        if (!row.record.pending)
          await this.#fetchMessages().catch(ignore('find the message under a new id'))
        await messages.deleteMessage(row.record, this.siteId)
      }
      this.#latest.cancel()
      this.#replace(row.key, [])
      this.#notifyNewMessage()
      this.#fetchMessages().catch(ignore('reload the conversation'))
    }
    await util.perform(remove, 'qxa.messages.errordeletemessage', 'qx.core.deleting')
  }

  /**
   * Reads the newest page and shows it, one fetch at a time. While a message is being sent nothing is merged,
   * since the site may or may not list it yet; the send fetches afterwards.
   */
  #fetchMessages(): Promise<void> {
    const { $qxaMessages: messages, $qxaMessagesSync: sync, $qxSite: site } = this.qx
    return this.#inTurn(async () => {
      if (this.#sending) return
      const isCurrent = this.#latest.begin()
      const start = tick()
      await site.unlessSilent(sync.waitForSync(this.userId, this.siteId))
      await messages
        .invalidateDiscussionCache(this.userId, this.siteId)
        .catch(ignore('invalidate the conversation'))
      const page = await this.#readPageBefore([])
      // A cached answer lacks what was sent since, and has what was deleted, so it replaces no list.
      const isOld = !site.isAnswering() || !!site.findMissed(start)
      if (!isCurrent() || (isOld && this.isListed.value)) return
      this.isListed.value = true
      const newest = toRows(page.messages, this.#ownId)
      this.rows.value = mergeRows(this.rows.value, newest)
      if (this.rows.value.length === newest.length) this.canLoadMore.value = page.canLoadMore
      this.#notifyNewMessage()
      void this.markMessagesAsRead()
    })
  }

  async #fetchPrevious(): Promise<void> {
    const page = await this.#readPageBefore(this.rows.value)
    const shown = new Set(this.rows.value.map(({ key }) => key))
    // The site lists read and unread messages apart, so one that was read since may come a second time.
    const previous = toRows(page.messages, this.#ownId).filter(({ key }) => !shown.has(key))
    this.rows.value = [...previous, ...this.rows.value]
    this.canLoadMore.value = page.canLoadMore
    void this.markMessagesAsRead()
  }

  /** Reads the messages before these rows; without any, the newest page, with the queued messages. */
  #readPageBefore(rows: Row[]) {
    const offsets = countMessages(rows)
    return this.qx.$qxaMessages.getDiscussion(
      this.userId,
      offsets.some(Boolean),
      ...offsets,
      isWindowSeen(),
      this.siteId,
    )
  }

  /** Sends queued messages before the conversation opens, but does not wait for a silent site. */
  async #sendQueued(): Promise<void> {
    const sending = this.qx.$qxaMessagesSync
      .syncDiscussion(this.userId, this.siteId)
      .catch(ignore('send the queued messages'))
      .then(() => this.#showWarnings())
    await this.qx.$qxSite.unlessSilent(sending)
  }

  async #showWarnings(): Promise<void> {
    await this.qx.$qxaMessagesSync.showSyncWarnings([this.userId], this.siteId)
  }

  /** Shows what waits to be sent if the site's messages cannot be read. */
  async #showQueued(): Promise<void> {
    const queued = await this.qx.$qxaMessagesOffline.getMessages(this.userId, this.siteId)
    if (!this.#sending) this.rows.value = toRows(queued.map(toPending), this.#ownId)
  }

  async markMessagesAsRead(): Promise<void> {
    if (!this.isSeen()) return
    const { $qxaMessages: messages, $qxEvents: events } = this.qx
    const unread = unreadMessages(this.rows.value)
    const canMarkAll = messages.isMarkAllMessagesReadEnabled()
    if (unread.length || !canMarkAll) this.#setUnreadLabelPosition()
    if (!unread.length) return
    const markAll = canMarkAll && messages.markAllMessagesRead(this.userId, this.siteId)
    const mark = async (message: Message) => {
      const marked = markAll || messages.markMessageRead(message.id, this.siteId)
      if (await promiseWorks(marked)) message.read = 1
    }
    await Promise.all(unread.map(mark))
    if (!unread.some(({ read }) => read)) return
    await messages.invalidateDiscussionsCache(this.siteId).catch(ignore('invalidate the list'))
    events.triggerEverywhere(qxaMessagesReadChangedEvent, {
      siteid: this.siteId,
      userid: this.userId,
    })
  }

  /** Decides, once while the conversation is open, which message the "New messages" label stands above. */
  #setUnreadLabelPosition() {
    if (!this.#isLabelDecided) this.unreadFrom.value = findUnreadFrom(this.rows.value)?.key
    this.#isLabelDecided = true
  }

  #notifyNewMessage() {
    const { text: message = '', timecreated = 0 } = this.rows.value.at(-1) ?? {}
    const isKnown = message === this.#notified.message && timecreated === this.#notified.timecreated
    if (isKnown && timecreated) return
    this.#notified = { message, timecreated }
    const conversation = { siteid: this.siteId, userid: this.userId }
    this.qx.$qxEvents.trigger(qxaMessagesNewMessageEvent, { ...conversation, ...this.#notified })
  }

  #replace(key: string, replacement: Row[]) {
    this.rows.value = this.rows.value.flatMap((row) => (row.key === key ? replacement : row))
  }

  #showReadError(error: unknown) {
    if (!this.#isClosed) this.#showError(error, readFailure)
  }

  #showError(error: unknown, fallback: string) {
    // No error after a logout, which makes all requests under way fail.
    if (this.qx.$qxSitesManager.isCurrentSite(this.siteId)) {
      this.qx.$qxUtil.showErrorModalDefault(error, fallback)
    }
  }
}
