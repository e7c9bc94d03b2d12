import { escapeHTML, replaceNewLines, toPlainLines } from '@/core/text/markup'
import { qxCreateLinks } from '@/core/ui/filters'
import type { NotificationRecord } from './wire'

export interface SiteNotification extends NotificationRecord {
  /** The plain text to show. */
  mobiletext: string
  courseid?: string
  /** The sender's picture; set some time after the page has been returned. */
  profileimageurlfrom?: string
}

export function formatNotification(record: NotificationRecord): SiteNotification {
  // The full text of a forum notification is the whole email, with its headers and footers.
  const isForumPost = record.contexturl?.includes('/mod/forum/')
  const { smallmessage, fullmessage, fullmessagehtml } = record
  const plain = (!isForumPost && fullmessage) || smallmessage || fullmessage
  const mobiletext = plain || toPlainLines(fullmessagehtml ?? '')
  const courseid = fullmessagehtml?.match(/course\/view\.php\?id=([^"]*)/)?.[1]
  return { ...record, mobiletext, ...(courseid && { courseid }) }
}

/** The course's id. The site's `courseid` is cut out of a URL: other parameters may follow the number. */
export function courseIdOf({ courseid = '' }: SiteNotification): number | undefined {
  return parseInt(courseid, 10) || undefined
}

/** Removes the rules of dashes that divide a plain-text email. */
export function removeRules(text: string): string {
  return text.replace(/-{4,}/g, '')
}

export function qxaNotificationsFormat(text: string): string {
  return replaceNewLines(removeRules(text), '<br>')
}

/** A notification as HTML. Escapes the text first: it is plain, and often quotes what another user typed. */
export function notificationHtml({ mobiletext }: SiteNotification): string {
  return qxaNotificationsFormat(qxCreateLinks(escapeHTML(mobiletext.trim())))
}
