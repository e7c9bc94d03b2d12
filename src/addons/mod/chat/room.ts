import { ref, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { typedToHtml, withUnsentText, wordsOf } from '@/core/text/markup'
import { textOfFailure } from '@/core/util/failures'
import { limitTo } from '@/core/util/promises'
import type { ChatMessage } from './messages'
import type { ChatUser } from './wire'

/** Milliseconds between two polls. */
const qxaChatPollInterval = 4000

const pollFailure = 'qxa.mod_chat.errorwhileretrievingmessages'
const sendFailure = 'qxa.mod_chat.errorwhilesendingmessage'

/** A user's stay in a chat room: the session, the messages, and the polling. It shows its failures. */
export class Room {
  readonly messages = shallowRef<ChatMessage[]>([])
  /** False before entering, and after a poll has failed for good. */
  readonly isConnected = ref(false)

  readonly userId: number
  readonly #siteId: string
  /** Sends one message at a time, so that they arrive in the order in which they were written. */
  readonly #inTurn = limitTo(1)
  /** The texts that may have arrived although no answer came, each with the number of messages before it. */
  readonly #doubtful = new Map<string, number>()
  #chatsid = ''
  #lastTime = 0
  #isPaused = false
  #runningPoll?: Promise<boolean>
  #cancelTimer?: () => void

  constructor(
    private readonly qx: Services,
    private readonly chatId: number,
    private readonly courseId: number,
  ) {
    this.userId = qx.$qxSite.getUserId() ?? 0
    this.#siteId = qx.$qxSite.getId() ?? ''
  }

  /** Logs in, reads the first messages and starts polling. Resolves to whether that worked. */
  async enter(): Promise<boolean> {
    let failure = 'qxa.mod_chat.errorwhileconnecting'
    try {
      await this.#login()
      failure = pollFailure
      await this.#getMessages()
    } catch (error) {
      return this.#disconnect(error, failure)
    }
    this.isConnected.value = true
    this.#schedule()
    return true
  }

  /** Stops polling while the screen is not shown. */
  pause() {
    this.#isPaused = true
    this.#cancelTimer?.()
  }

  resume() {
    if (!this.#isPaused) return
    this.#isPaused = false
    this.#schedule(0)
  }

  async reconnect(): Promise<void> {
    const loading = this.qx.$qxUtil.showModalLoading()
    this.isConnected.value = await this.poll()
    loading.dismiss()
    this.#schedule()
  }

  /** Sends a message, and resolves to whether the site has taken it. Typing can go on meanwhile. */
  async send(text: string): Promise<boolean> {
    if (!text.trim()) return false
    const html = typedToHtml(text)
    return this.#inTurn(async () => {
      if (this.#doubtful.has(text)) {
        const isReading = await this.poll()
        if (this.hasArrived(text)) return true
        // Without a look at the room, the message could arrive twice. The poll has told the user, if they are there.
        if (!isReading) {
          if (this.#isPaused) this.#showUnsent(html, undefined)
          return false
        }
      }
      const older = this.messages.value.length
      try {
        const isSent = await this.#post(html, '')
        if (isSent) this.#doubtful.delete(text)
        return isSent
      } catch (error) {
        this.#doubtful.set(text, older)
        // Looks whether the message has arrived. If this poll fails as well, it tells the user itself.
        const isReading = await this.poll()
        if (this.hasArrived(text)) return true
        if (isReading || this.#isPaused) this.#showUnsent(html, error)
        return false
      }
    })
  }

  /** Whether a text whose sending has failed is in the room after all: only the answer was lost. */
  hasArrived(text: string): boolean {
    const older = this.#doubtful.get(text)
    if (older === undefined) return false
    const words = wordsOf(typedToHtml(text))
    const isThis = ({ userid, message }: ChatMessage) =>
      userid === this.userId && wordsOf(message) === words
    return this.messages.value.slice(older).some(isThis) && this.#doubtful.delete(text)
  }

  beep(userId: number): Promise<boolean> {
    return this.qx.$qxUtil.perform(() => this.#post('', userId), sendFailure, 'qx.core.sending')
  }

  getUsers(): Promise<ChatUser[]> {
    return this.qx.$qxaModChat.getChatUsers(this.#chatsid)
  }

  async #post(text: string, beepId: number | ''): Promise<boolean> {
    if (!this.qx.$qxApp.isOnline())
      return this.#isPaused && this.qx.$qxLang.translateAndReject('qx.core.networkerrormsg')
    await this.qx.$qxaModChat.sendMessage(this.#chatsid, text, beepId, this.#siteId)
    // A poll that has begun earlier may lack the message, and `poll` starts no second one beside it.
    await this.#runningPoll
    void this.poll()
    return true
  }

  /**
   * Says why a message was not sent. While the room is open, its text field has the message again. Once the
   * user has left, the message is quoted here.
   */
  #showUnsent(text: string, error: unknown) {
    const { $qxApp: app, $qxLang: language, $qxSitesManager: sites, $qxUtil: util } = this.qx
    if (!sites.isCurrentSite(this.#siteId)) return
    app.closeKeyboard()
    const reason = textOfFailure(error) || language.instant(sendFailure)
    util.showErrorModal(this.#isPaused ? withUnsentText(reason, text) : reason)
  }

  /**
   * Schedules the next poll. Each timer is set after a request, not by the timer before it: Chromium slows
   * chained timers down to one a minute in a covered window.
   */
  #schedule(delay = qxaChatPollInterval) {
    const { $qxClock: clock } = this.qx
    this.#cancelTimer?.()
    if (this.#isPaused || !this.isConnected.value) return
    this.#cancelTimer = clock.after(delay, async () => {
      const due = clock.now() + qxaChatPollInterval
      await this.poll()
      this.#schedule(Math.min(due - clock.now(), qxaChatPollInterval))
    })
  }

  /** Reads new messages, unless a poll is running already. */
  async poll(): Promise<boolean> {
    if (!this.qx.$qxApp.isOnline()) return false
    this.#runningPoll ??= this.#getMessages()
      .catch(ignore('poll the chat', () => this.#renewSession()))
      .then(
        () => true,
        (error) => this.#disconnect(error, pollFailure),
      )
      .finally(() => (this.#runningPoll = undefined))
    return this.#runningPoll
  }

  /**
   * Enters the room again, as the session may have expired. Not after the user has left, since this announces
   * them to the others.
   */
  async #renewSession(): Promise<void> {
    if (this.#isPaused) return
    await this.#login()
    await this.#getMessages()
  }

  async #login(): Promise<void> {
    this.#chatsid = await this.qx.$qxaModChat.loginUser(this.chatId)
  }

  async #getMessages(): Promise<void> {
    const { $qxaModChat: chats } = this.qx
    const answer = await chats.getLatestMessages(this.#chatsid, this.#lastTime, this.#siteId)
    this.#lastTime = answer.chatnewlasttime
    const arrived = await chats.getMessagesUserData(answer.messages ?? [], this.courseId)
    if (arrived.length) this.messages.value = [...this.messages.value, ...arrived]
  }

  #disconnect(error: unknown, failure: string): false {
    this.isConnected.value = false
    this.#cancelTimer?.()
    if (!this.#isPaused) this.qx.$qxUtil.showErrorModalDefault(error, failure)
    return false
  }
}
