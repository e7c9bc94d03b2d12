import { parseInertly } from './inert'

const lineBreak = /\r\n|\r|\n/g

/** What is left of markup without its tags. The result is text: read as markup it may come to life. */
export function toPlainText(html: string): string {
  return parseInertly(html.replace(/<[^>]+>/g, '')).textContent
}

/** The same on one line, or with "<br>" for line breaks; what is no text comes back unchanged. */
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

/** A text as paragraphs; the lines of one that holds no markup are kept apart. */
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

/** A message for a dialog that holds plain text of a site, such as a cleaned name, and stays text. */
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

/** Makes any value a text that stays as it is when read as markup. */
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

/** Decodes a message for a dialog. Its own tags stay tags; those that it only spells stay text. */
export function decodeMessage(message: string): string {
  const decoded = decodeHTML(message)
  if (!hasHTMLTags(decoded)) return decoded
  const markup = message.replace(/[^<]+/g, (part) => decodeHTML(part).replaceAll('<', '&lt;'))
  return hasHTMLTags(markup) ? markup : buildMessage([markup])
}

/** Decodes every entity there is, and drops the tags. */
export function decodeHTMLEntities<T>(text: T): T | string {
  return typeof text === 'string' && text ? parseInertly(text).textContent : text
}

/** Escapes like the site does: numbered references stay, and nothing counts as 0. */
export function s(value: unknown): string {
  if (!value && value !== '') return '0'
  return escapeHTML(value).replace(/&amp;#(\d+|x[0-9a-f]+);/gi, '&#$1;')
}

export function countWords(text: string): number {
  const withoutTags = text
    .replace(/<script[^>]*>[^]*?<\/script>/gi, '')
    .replace(/<\/?(?!!)[^>]*>/g, '')
  return String(decodeHTMLEntities(withoutTags)).replaceAll('_', ' ').match(/\S+/g)?.length ?? 0
}
