import { parseInertly } from '@/core/util/inert'

const lineBreak = /\r\n|\r|\n/g

const lineSeparator = '\u2028'
/** Elements whose text is not for readers. An annotation repeats a formula, and an iframe has text for old browsers. */
const hidden = 'annotation, annotation-xml, iframe, script, style'
const lineTag = new RegExp(
  '</?(?:address|article|aside|blockquote|br|caption|dd|div|dl|dt|fieldset|figcaption|figure|footer|' +
    'form|h[1-6]|header|hr|li|main|nav|ol|option|p|pre|section|table|td|th|tr|ul)\\b',
  'gi',
)

/**
 * Strips tags and decodes entities; `separator` goes between lines. The result is plain text, and unsafe to
 * use as HTML.
 */
export function toPlainText(html: string, separator = ' '): string {
  if (!/[<&]/.test(html)) return html
  const separated = escapeInventedTags(html).replace(lineTag, `${lineSeparator}$&`)
  const content = parseInertly(separated)
  for (const element of content.querySelectorAll(hidden)) element.remove()
  const text = content.textContent
  return text.replace(/\u2028+/g, (separators, index: number) => {
    const isBetweenWords = text[index - 1]?.trim() && text[index + separators.length]?.trim()
    return isBetweenWords ? separator : ''
  })
}

/** Plain text that keeps its lines: the inverse of `typedToHtml`. */
export function toPlainLines(html: string): string {
  return toPlainText(html.replace(/<br\s*\/?>(?:\r\n|\r|\n)?/gi, '\n'), '\n')
}

/** A tag other than the common ones. Texts without any are spared a second parse. */
const uncommonTag =
  /<(?=[a-z])(?!(?:a|b|br|div|em|h[1-6]|hr|i|img|input|label|li|ol|option|p|pre|select|span|strong|su[bp]|table|tbody|td|th|tr|u|ul)[\s/>])/i

/** Scripts and styles. Their content is no markup, so the patterns below skip them. */
const rawText = '<(?:script|style)\\b[^]*?</(?:script|style)'

/** A "<" that begins no tag: in comparisons such as "a<b && c>d" and "0<p and p>1", in PHP, and in "</3". */
const noTag = new RegExp(
  `${rawText}|<(?=[abipqsu]\\s+(?:[^\\w\\s/>"':@]|(?!hidden|nowrap)\\w[\\w ]*>)|\\?(?:php\\b|=)|/\\d)`,
  'gi',
)

/** An opening tag that may be typed text, unlike "<o:p/>" or `<bgsound src="a.mid">` in old markup. */
const openingTag = new RegExp(
  `${rawText}|<(?!\\w{1,3}:\\w)([^\\s/>]+)(?=[\\s/>])(?!\\s*/>|\\s+[\\w:-]+\\s*=)`,
  'gi',
)

/** Whether it is a custom element, or none that HTML knows, such as a filter's `<nolink>`. */
export function isUnknownElement(element: Element): boolean {
  const isCustom = element instanceof HTMLElement && element.localName.includes('-')
  return isCustom || element instanceof HTMLUnknownElement
}

/**
 * Escapes what only looks like a tag, such as "vector<int>", "<ana@school.example>" or "a <b" at the end
 * of a text: the parser would drop it, and the words in it.
 */
export function escapeInventedTags(html: string): string {
  const end = html.lastIndexOf('>') + 1
  const checked = html.slice(0, end).replace(noTag, (found) => (found === '<' ? '&lt;' : found))
  const closed = checked + html.slice(end).replaceAll('<', '&lt;')
  if (!uncommonTag.test(closed)) return closed
  const ended = new Set([...closed.matchAll(/<\/([^\s>]+)/g)].map(([, name]) => name.toLowerCase()))
  const isInvented = (element: Element) =>
    isUnknownElement(element) && !ended.has(element.localName)
  const elements = [...parseInertly(closed).querySelectorAll('*')].filter(isInvented)
  const names = new Set(elements.map(({ localName }) => localName))
  return closed.replace(openingTag, (tag, name?: string) =>
    name && names.has(name.toLowerCase()) ? `&lt;${name}` : tag,
  )
}

/** Typed text as HTML. Unescaped, "a<b" would open a tag and hide the rest. */
export function typedToHtml(typed: string): string {
  const escaped = typed.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  return replaceNewLines(escaped, '<br>')
}

/**
 * Adds the words that the site has not taken, and that would otherwise be lost, to the reason, which is HTML.
 */
export function withUnsentText(reason: string, ...texts: unknown[]): string {
  const lines = texts.flatMap((text) => (typeof text === 'string' ? toPlainLines(text).trim() : []))
  const words = lines.filter(Boolean).join('\n')
  return words ? `${reason} “${typedToHtml(words)}”` : reason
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

/** Signs of HTML: elements that need no end tag, and attributes with a value. */
const markupSign = /<(?:(?:br|hr|img|li|p)\b|[a-z]+\s+[\w\s:-]+=\s*["'])[^<>]*>/i
const paragraphs = /<(?:blockquote|div|h[1-6]|ol|p|pre|table|ul)[\s>]/i

/** Whether somebody has written HTML, not just text with a "<" in it. */
function isMarkup(text: string): boolean {
  const isElement = (name: string) =>
    /^(lang|math|svg)$/i.test(name) || !(document.createElement(name) instanceof HTMLUnknownElement)
  const ended = [...text.matchAll(/<\/([a-z][a-z\d]*)\s*>/gi)].map(([, name]) => name)
  return markupSign.test(text) || ended.some(isElement)
}

/**
 * Makes HTML of what was typed into a plain text field. Plain text becomes one paragraph with its line breaks;
 * HTML gets a paragraph around it if it has none. `given` is what the field had at first: if that was a single
 * line, the user has typed all line breaks, so those in HTML become "<br>", too.
 */
export function formatHtmlLines(text: string, given?: string): string {
  if (text === given) return text
  const html = escapeInventedTags(text)
  if (!isMarkup(html)) {
    const escaped = text.replace(/&(?=[a-z#])(?!#?\w+;)/gi, '&amp;').replaceAll('<', '&lt;')
    return `<p>${replaceNewLines(escaped, '<br>')}</p>`
  }
  const isOneLine = !!given && splitLines(given).length === 1
  const lined = isOneLine ? replaceNewLines(html, '<br>') : html
  return paragraphs.test(lined) ? lined : `<p>${lined}</p>`
}

export function hasHTMLTags(text: string): boolean {
  return /<[a-z][^]*>/i.test(text)
}

/** Joins messages as HTML, with one paragraph for each that is not empty. */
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

/** Escapes as the site does: numeric character references stay, and values such as `false` become "0". */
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
  // A text whose emoji was removed may still have its joiners, or other characters without a width.
  const nothing = `<(?!(${media})\\b)[^>]*>|&nbsp;|\\s|\\p{Default_Ignorable_Code_Point}`
  return !html.replace(new RegExp(nothing, 'giu'), '')
}

export function countWords(text: string): number {
  const withoutTags = text
    .replace(/<script[^>]*>[^]*?<\/script>/gi, '')
    .replace(/<\/?(?!!)[^>]*>/g, '')
  return String(decodeHTMLEntities(withoutTags)).replaceAll('_', ' ').match(/\S+/g)?.length ?? 0
}
