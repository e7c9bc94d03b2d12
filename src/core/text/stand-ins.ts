import { getLastFileWithoutParams, removeProtocolAndWWW } from './addresses'
import { toPlainText } from './markup'
import { safeDecodeURIComponent } from '@/core/util/decoding'

const addressAttributes: Record<string, string | undefined> = {
  a: 'href',
  embed: 'src',
  iframe: 'src',
  object: 'data',
}

/**
 * What a text shows in place of an element that the sanitiser removes: a link to an embedded file, or
 * the label of an SVG drawing.
 */
export function standInFor(element: Element): Element | undefined {
  const tag = element.localName
  if (tag === 'object' || tag === 'embed') return linkToFile(element)
  return tag === 'foreignObject' ? labelOf(element) : undefined
}

function addressOf(element: Element): string {
  return element.getAttribute(addressAttributes[element.localName] ?? '') ?? ''
}

/** A link to what an element embeds from the web, if anything. */
export function linkToFile(element: Element): Element | undefined {
  const address = addressOf(element)
  if (URL.canParse(address) && !/^https?:$/.test(new URL(address).protocol)) return undefined
  // The fallback inside an object often offers the same file, which then needs no second link.
  const inner = [...element.querySelectorAll(Object.keys(addressAttributes).join())]
  if (!address || inner.some((other) => addressOf(other) === address)) return undefined
  const link = element.ownerDocument.createElement('a')
  link.setAttribute('href', address)
  const file = getLastFileWithoutParams(address)
  const isFileName = /.\.\w+$/.test(file)
  const name = safeDecodeURIComponent(isFileName ? file : removeProtocolAndWWW(address))
  link.textContent = element.getAttribute('title') || name
  return link
}

function labelOf(element: Element): Element | undefined {
  // In a <switch>, the next element is the author's own fallback.
  if (element.parentElement?.localName === 'switch' && element.nextElementSibling) return undefined
  const text = element.ownerDocument.createElementNS(element.namespaceURI, 'text')
  const [x, y, width, height] = ['x', 'y', 'width', 'height'].map((name) => {
    const value = element.getAttribute(name) ?? ''
    return value.endsWith('%') ? 0 : parseFloat(value) || 0
  })
  text.setAttribute('x', String(x + width / 2))
  text.setAttribute('y', String(y + height / 2))
  text.setAttribute('text-anchor', 'middle')
  text.setAttribute('dominant-baseline', 'central')
  const separated = element.innerHTML.replace(/<(br|\/p|\/div|\/li)\b/g, ' $&')
  text.textContent = toPlainText(separated).replace(/\s+/g, ' ').trim()
  return text
}
