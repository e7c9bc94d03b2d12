import { ignore } from '@/kernel/log'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import type { ChatMessage } from './messages'
import type { ChatRecord, ChatUser, LatestMessages, SiteMessage } from './wire'

const qxaModChatComponent = 'qxaModChat'

/** Chat rooms. They work online only. */
export class Chat extends ActivityService<ChatRecord> {
  readonly component = qxaModChatComponent
  protected override readonly needs = [
    'mod_chat_get_chats_by_courses',
    'mod_chat_login_user',
    'mod_chat_get_chat_users',
    'mod_chat_send_chat_message',
    'mod_chat_get_chat_latest_messages',
  ]
  protected override readonly times = ['chattime']

  getChat(courseId: number, moduleId: number): Promise<ChatRecord> {
    return this.find(courseId, 'coursemodule', moduleId)
  }

  /** Enters a chat room. Resolves to the session id that every call of the room names. */
  async loginUser(chatid: number): Promise<string> {
    const site = await this.site()
    return (await site.write('mod_chat_login_user', { chatid })).chatsid || Promise.reject()
  }

  /** Sends a message or, if `beepid` is a user's id, a beep to that user. */
  async sendMessage(
    chatsid: string,
    messagetext: string,
    beepid: number | '',
    siteId?: string,
  ): Promise<number> {
    const site = await this.site(siteId)
    const answer = await site.write('mod_chat_send_chat_message', { chatsid, messagetext, beepid })
    return answer.messageid || Promise.reject()
  }

  /** Reads the messages since `chatlasttime`. Called as a write, since answers to reads are cached. */
  async getLatestMessages(
    chatsid: string,
    chatlasttime: number,
    siteId?: string,
  ): Promise<LatestMessages> {
    const site = await this.site(siteId)
    return site.write('mod_chat_get_chat_latest_messages', { chatsid, chatlasttime })
  }

  /** Adds the senders' names and pictures; an unknown sender is named by their id. */
  getMessagesUserData(messages: SiteMessage[], courseId: number): Promise<ChatMessage[]> {
    const completed = messages.map(async (message) => {
      const user = await this.qx.$qxUser
        .getProfile(message.userid, courseId, true)
        .catch(ignore('look up a sender'))
      const userfullname = user?.fullname ?? String(message.userid)
      return { ...message, userfullname, userprofileimageurl: user?.profileimageurl }
    })
    return Promise.all(completed)
  }

  async getChatUsers(chatsid: string): Promise<ChatUser[]> {
    const site = await this.site()
    const preSets = { getFromCache: false, saveToCache: false }
    return (await site.read('mod_chat_get_chat_users', { chatsid }, preSets)).users ?? []
  }

  async logView(chatid: number): Promise<void> {
    if (!chatid) return Promise.reject()
    await this.report('mod_chat_view_chat', { chatid })
  }

  invalidateAnswers(_moduleId: number, courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  protected list(courseId: number, how?: Reading) {
    return this.readList('mod_chat_get_chats_by_courses', 'chats', courseId, how)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModChat: Chat
  }
}
