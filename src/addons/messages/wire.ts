import type { OutputPreferences } from '@/core/components/settings/wire'

export interface SiteMessage {
  id: number
  useridfrom: number
  useridto: number
  userfromfullname: string
  usertofullname: string
  /** Formatted for display. */
  text: string
  /** As the sender gave it. */
  smallmessage: string
  /** Seconds. */
  timecreated: number
  timeread?: number | null
}

/** A user id of 0 means anyone. */
export type MessageQuery = {
  useridto: number
  useridfrom: number
  read: 0 | 1
  limitfrom: number
  limitnum: number
}

export interface Contact {
  id: number
  fullname: string
  /** A deleted user has neither picture. */
  profileimageurl?: string
  profileimageurlsmall?: string
}

/** "strangers" have written to the user without being contacts. */
export type ContactType = 'online' | 'offline' | 'strangers'

export interface FoundMessage {
  userid: number
  fullname: string
  profileimageurl: string
  lastmessage: string
}

export type OutgoingMessage = { touserid: number; text: string; textformat: number }

export interface SendOutcome {
  /** -1 for a message that was not sent. */
  msgid: number
  errormessage?: string
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_message_data_for_messagearea_search_messages: { contacts: FoundMessage[] }
    core_message_get_blocked_users: { users: Contact[]; warnings: unknown[] }
    core_message_get_contacts: Partial<Record<ContactType, Contact[]>>
    core_message_get_messages: { messages: SiteMessage[] }
    core_message_get_unread_conversations_count: number
    core_message_get_user_message_preferences: {
      preferences: OutputPreferences
      blocknoncontacts: boolean | number
    }
    core_message_mark_all_messages_as_read: boolean
    core_message_search_contacts: Contact[]
    core_message_send_instant_messages: SendOutcome[]
  }
}
