import type {} from '../../../core/sites/wire.ts'

export interface ChatRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  /** The start of the next session, in seconds. */
  chattime?: number
  /** Above 0 when sessions are scheduled. */
  schedule?: number
}

export interface SiteMessage {
  userid: number
  /** The site's notice of somebody entering or leaving. */
  system: boolean
  /** A text, "enter" or "exit" in a notice, or "beep" and a user id. */
  message: string
  /** Seconds. */
  timestamp: number
}

export interface LatestMessages {
  messages?: SiteMessage[]
  /** To be sent with the next poll. */
  chatnewlasttime: number
}

export interface ChatUser {
  id: number
  fullname: string
  profileimageurl?: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_chat_get_chats_by_courses: { chats: ChatRecord[] }
    mod_chat_login_user: { chatsid?: string }
    mod_chat_get_chat_users: { users?: ChatUser[] }
    mod_chat_send_chat_message: { messageid?: number }
    mod_chat_get_chat_latest_messages: LatestMessages
    mod_chat_view_chat: { status: boolean }
  }
}
