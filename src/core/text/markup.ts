import { parseInertly } from '@/core/util/inert'

const lineBreak = /\r\n|\r|\n/g

/** Strips tags and decodes entities. The result is plain text, and unsafe to use as HTML. */
export function toPlainText(html: string): string {
  return parseInertly(html.replace(/<[^>]+>/g, '')).textContent
}

/** Plain text with line breaks as "<br>" or spaces. Values other than strings pass through. */
export function cleanTags<T>(text: T, singleLine?: boolean): T | string {
  if (typeof text !== 'string') return text ?? ''
  return replaceNewLines(toPlainText(text), singleLine ? ' ' : '<br>')
}

export function splitLines(text: string): string[] {
  return text.split(lineBreak)
}

export function replaceNewLines(text: string, newValue: string): string {
  return text.replace(lineBreak, () => newValue)
}

/** Wraps a text in a paragraph; in plain text, line breaks become "<br>". */
export function formatHtmlLines(text: string): string {
  const hasTags = hasHTMLTags(text)
  const wrapped = text.includes('<p>') ? text : `<p>${text}</p>`
  return hasTags ? wrapped : replaceNewLines(wrapped, '<br>')
}

export function hasHTMLTags(text: string): boolean {
  return /<[a-z][^]*>/i.test(text)
}

/** One paragraph for each message that is not empty. */
export function buildMessage(messages: (string | null | undefined)[]): string {
  return messages
    .filter(Boolean)
    .map((message) => `<p>${message}</p>`)
    .join('')
}

/** Escapes plain text, such as a name, for a dialog that takes HTML. */
export function plainMessage(text: string): string {
  return buildMessage([escapeHTML(text)])
}

const entities = [
  ['&', '&amp;'],
  ['<', '&lt;'],
  ['>', '&gt;'],
  ['"', '&quot;'],
  ["'", '&#039;'],
]

function toText(value: unknown): string {
  return value === undefined || value === null || Number.isNaN(value) ? '' : String(value)
}

/** Converts any value to a string and escapes it for HTML. */
export function escapeHTML(value: unknown): string {
  if (typeof value !== 'string') return toText(value)
  return entities.reduce((text, [character, entity]) => text.replaceAll(character, entity), value)
}

export function decodeHTML(value: unknown): string {
  if (typeof value !== 'string') return toText(value)
  return [...entities, [' ', '&nbsp;']].reduce(
    (text, [character, entity]) => text.replaceAll(entity, character),
    value,
  )
}

/** Decodes a dialog message's entities. Real tags stay tags, and escaped ones stay escaped. */
export function decodeMessage(message: string): string {
  const decoded = decodeHTML(message)
  if (!hasHTMLTags(decoded)) return decoded
  const markup = message.replace(/[^<]+/g, (part) => decodeHTML(part).replaceAll('<', '&lt;'))
  return hasHTMLTags(markup) ? markup : buildMessage([markup])
}

/** Decodes all entities and drops the tags. */
export function decodeHTMLEntities<T>(text: T): T | string {
  return typeof text === 'string' && text ? parseInertly(text).textContent : text
}

/** Escapes as the site does: numeric character references stay, and falsy values become "0". */
export function s(value: unknown): string {
  if (!value && value !== '') return '0'
  return escapeHTML(value).replace(/&amp;#(\d+|x[0-9a-f]+);/gi, '&#$1;')
}

/**
 * The text without markup and whitespace, for telling whether two texts read the same: a site cleans
 * and filters the markup that it is given.
 */
export function wordsOf(html: string): string {
  return toPlainText(html).replace(/\s/g, '')
}

/** Whether a text, possibly with markup, shows neither characters nor media. */
export function isBlank(html: string): boolean {
  const media = 'audio|embed|iframe|img|input|math|object|svg|video'
  return !html.replace(new RegExp(`<(?!(${media})\\b)[^>]*>|&nbsp;|\\s`, 'gi'), '')
}

export function countWords(text: string): number {
  const withoutTags = text
    .replace(/<script[^>]*>[^]*?<\/script>/gi, '')
    .replace(/<\/?(?!!)[^>]*>/g, '')
  return String(decodeHTMLEntities(withoutTags)).replaceAll('_', ' ').match(/\S+/g)?.length ?? 0
}
