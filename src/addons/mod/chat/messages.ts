import { dayjs } from '@/core/util/dates'
import type { SiteMessage } from './wire'

export interface ChatMessage extends SiteMessage {
  userfullname: string
  userprofileimageurl?: string
}

const notices: Record<string, string | undefined> = {
  enter: 'qxa.mod_chat.messageenter',
  exit: 'qxa.mod_chat.messageexit',
}

/** The language key for a message that shows as a notice. */
export function noticeOf({ system, message }: SiteMessage, userId: number): string | undefined {
  if (message === `beep ${userId}`) return 'qxa.mod_chat.messagebeepsyou'
  return system ? notices[message] : undefined
}

/** Whether a message is shown. Beeps for other users and unknown system messages are not. */
export function isShown(message: SiteMessage, userId: number): boolean {
  return !!noticeOf(message, userId) || !(message.system || /^beep \d+$/.test(message.message))
}

export function startsDay(message: SiteMessage, previous?: SiteMessage): boolean {
  return !previous || !dayjs.unix(message.timestamp).isSame(dayjs.unix(previous.timestamp), 'day')
}
