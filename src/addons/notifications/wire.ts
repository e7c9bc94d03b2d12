import type { OutputPreferences } from '@/core/components/settings/wire'

/** What `core_message_get_messages` lists for the type "notifications". */
export type NotificationRecord = {
  id: number
  /** Negative when the site itself is the sender. */
  useridfrom: number
  userfromfullname: string
  /** Plain text. */
  smallmessage: string | null
  /** Plain text. */
  fullmessage?: string | null
  fullmessagehtml?: string | null
  /** The page that the notification is about. */
  contexturl?: string | null
  /** Seconds. */
  timecreated: number
  /** Seconds; null or 0 while unread. */
  timeread?: number | null
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_message_get_user_notification_preferences: { preferences: OutputPreferences }
    message_popup_get_unread_popup_notification_count: number
  }
}
