import { parseInertly, serialise } from '@/core/util/inert'
import { isStillWrapper } from './loose-text'
import { parkedKey, type ParkedAttributes, type ParkedMarkup } from './parked'

const textBlocks = 'blockquote, div, h1, h2, h3, h4, h5, h6, li, p, pre, td, th'
/** Elements that show nothing without text. */
const formattingOnly = 'blockquote, br, div, em, h3, h4, li, ol, p, pre, strong, ul'

/** Elements whose first newline the parser drops. The browser's serialiser does not double it. */
const firstLine = /<(listing|pre|textarea)\b[^>]*>(?=\n)/g

/** The inverse of `toEditable`. Formatting without any content gives an empty text. */
export function toSiteHtml(editedHtml: string, parked: ParkedMarkup): string {
  const content = parseInertly(editedHtml.replace(firstLine, '$&\n'))
  const placeholders = [...content.querySelectorAll(`[${parkedKey}]`)]
  const records = placeholders.map((placeholder) => parked.find(placeholder))
  for (const placeholder of placeholders) placeholder.removeAttribute(parkedKey)
  for (const [index, record] of records.entries()) {
    const placeholder = placeholders[index]
    if (!record) continue
    if ('node' in record) placeholder.replaceWith(record.node.cloneNode(true))
    else if ('source' in record) restoreAttributes(placeholder, record)
    // Two wrappers with the same record are the halves of a paragraph that the user has split, so they stay.
    else if (records.indexOf(record) === records.lastIndexOf(record)) unwrap(placeholder)
  }
  const isEmpty = !content.textContent.trim() && !content.querySelector(`:not(${formattingOnly})`)
  return isEmpty ? '' : serialise(content)
}

function unwrap(wrapper: Element) {
  if (isStillWrapper(wrapper)) wrapper.replaceWith(...wrapper.childNodes)
}

function restoreAttributes(
  element: Element,
  { source, editedTag, changed, added }: ParkedAttributes,
) {
  const restored = element.localName === editedTag ? cloneBare(source) : cloneBare(element)
  for (const attribute of source.attributes) {
    const edited = element.getAttributeNode(attribute.name)
    const isLinkChanged =
      attribute.name === 'href' && edited && edited.value !== changed.get('href')
    const kept = changed.has(attribute.name) && !isLinkChanged ? attribute : edited
    if (kept) restored.setAttributeNode(kept.cloneNode() as Attr)
  }
  for (const attribute of element.attributes) {
    const isOwn = source.hasAttribute(attribute.name) || added.includes(attribute.name)
    if (!isOwn) restored.setAttributeNode(attribute.cloneNode() as Attr)
  }
  restored.append(...element.childNodes, ...source.cloneNode(true).childNodes)
  element.replaceWith(restored)
}

/** A clone, because the parser allows names that `createElement` refuses, such as `<ana@example.org>`. */
function cloneBare(element: Element): Element {
  const clone = element.cloneNode() as Element
  for (const { name } of element.attributes) clone.removeAttribute(name)
  return clone
}

/** The HTML of a range, inside the formatting, list or table that surrounds it. */
export function htmlOfRange(range: Range, root: Element): string {
  const { commonAncestorContainer: common } = range
  let content: Node = range.cloneContents()
  let parent = common instanceof Element ? common : common.parentElement
  while (parent && parent !== root && !parent.matches(textBlocks)) {
    const wrapper = parent.cloneNode()
    wrapper.appendChild(content)
    content = wrapper
    parent = parent.parentElement
  }
  const container = parseInertly('')
  container.append(content)
  return container.innerHTML
}
