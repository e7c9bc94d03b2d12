import { Dom } from 'jodit/esm/core/dom/index.js'
import { parseInertly } from '@/core/util/inert'
import type { ParkedMarkup } from './parked'

/** Elements besides Jodit's own blocks that cannot stand in a paragraph, or need none. */
export const outsideParagraphs = new Set([
  ...['br', 'center', 'details', 'dialog', 'hr', 'menu', 'search', 'style', 'template'],
])

/**
 * Wraps text outside of any paragraph in one, as Jodit would, but so that `toSiteHtml` can unwrap it again.
 * Text with blocks in it gets a `<div>`.
 */
export function wrapLooseText(content: Element, parked: ParkedMarkup) {
  for (const first of [...content.childNodes]) {
    const isStart = first.parentNode === content && isLoose(first)
    if (!isStart) continue
    const nodes = looseNodesFrom(first)
    const wrapper = content.ownerDocument.createElement(nodes.some(holdsBlock) ? 'div' : 'p')
    parked.park(wrapper, { isWrapper: true })
    first.before(wrapper)
    wrapper.append(...nodes)
  }
}

function looseNodesFrom(first: ChildNode): ChildNode[] {
  const nodes: ChildNode[] = []
  let next: ChildNode | null = first
  while (next && (isLoose(next) || next instanceof Text)) {
    nodes.push(next)
    next = next.nextSibling
  }
  return nodes
}

/** Whether the parser would end a `<p>` inside the node, as in `<a><div>`. */
function holdsBlock(node: Node): boolean {
  return node instanceof Element && parseInertly(`<p>${node.outerHTML}</p>`).childElementCount > 1
}

function isLoose(node: Node): boolean {
  if (node instanceof Text) return !!node.data.trim()
  return !Dom.isBlock(node) && !outsideParagraphs.has(node.nodeName.toLowerCase())
}

/** Whether a wrapper can be removed again: it is unchanged, and touches no other loose text. */
export function isStillWrapper(wrapper: Element): boolean {
  const neighbours = [wrapper.previousSibling, wrapper.nextSibling]
  const touchesText = neighbours.some((node) => node && isLoose(node))
  return wrapper.matches('div, p') && !wrapper.hasAttributes() && !touchesText
}
