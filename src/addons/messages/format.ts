import { replaceNewLines } from '@/core/text/markup'

/** Why a message was not sent, with its text (HTML), which is found nowhere else any more. */
export function withUnsentText(reason: string, text: string): string {
  return `${reason} “${text}”`
}

/** Tidies a message that the site formatted for email. */
export function qxaMessagesFormat(text: string): string {
  return replaceNewLines(text.replace(/-{4,}/g, '').replace(/<br \/><br \/>/gi, '<br>'), '<br>')
}
