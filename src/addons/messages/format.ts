import { replaceNewLines, toPlainText } from '@/core/text/markup'

const breakTag = /<br\s*\/?>/gi

/** Typed text as the HTML that is sent. Unescaped, "a<b" would open a tag and hide the rest. */
export function toMessageHtml(typed: string): string {
  const escaped = typed.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  return replaceNewLines(escaped, '<br>')
}

/** A message as plain text, with its line breaks. */
export function toTypedText(html: string): string {
  return toPlainText(html.replace(breakTag, '\n'))
}

/** For previews: merely dropping the tags would glue the lines together. */
export function toOneLine(html: string): string {
  return html.replace(breakTag, ' ')
}

/** Tidies a message that the site formatted for email. */
export function qxaMessagesFormat(text: string): string {
  return replaceNewLines(text.replace(/-{4,}/g, '').replace(/<br \/><br \/>/gi, '<br>'), '<br>')
}
