import { replaceNewLines } from '@/core/text/markup'

/** Tidies a message that the site formatted for email. */
export function qxaMessagesFormat(text: string): string {
  return replaceNewLines(text.replace(/-{4,}/g, '').replace(/<br \/><br \/>/gi, '<br>'), '<br>')
}
