import { Dom } from 'jodit/esm/core/dom/index.js'
import type { ParkedMarkup } from './parked'

/** Elements besides Jodit's own blocks that cannot stand in a paragraph, or need none. */
export const outsideParagraphs = new Set([
  ...['br', 'center', 'details', 'dialog', 'hr', 'menu', 'search', 'style', 'template'],
])

/**
 * Puts text that stands in no paragraph into one, as Jodit would, but so that it can be told from the
 * author's own.
 */
export function wrapLooseText(content: Element, parked: ParkedMarkup) {
  for (const first of [...content.childNodes]) {
    const isStart = first.parentNode === content && isLoose(first)
    if (!isStart) continue
    const paragraph = content.ownerDocument.createElement('p')
    parked.park(paragraph, { isWrapper: true })
    first.before(paragraph)
    let next: ChildNode | null = first
    while (next && (isLoose(next) || next instanceof Text)) {
      paragraph.append(next)
      next = paragraph.nextSibling
    }
  }
}

function isLoose(node: Node): boolean {
  if (node instanceof Text) return !!node.data.trim()
  return !Dom.isBlock(node) && !outsideParagraphs.has(node.nodeName.toLowerCase())
}

/** Whether its text can stand without a paragraph: unchanged, and beside no other such text. */
export function isStillWrapper(paragraph: Element): boolean {
  const neighbours = [paragraph.previousSibling, paragraph.nextSibling]
  const touchesText = neighbours.some((node) => node && isLoose(node))
  return paragraph.localName === 'p' && !paragraph.hasAttributes() && !touchesText
}
