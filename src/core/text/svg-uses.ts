/** The elements that a text's copies may add up to. Nested uses could multiply without end. */
const maxCopied = 50_000

const linkAttributes = ['href', 'xlink:href']
const boxAttributes = ['x', 'y', 'width', 'height']

/**
 * Replaces each SVG `<use>` with a copy of the element of the same text that it refers to. The browser
 * would look for that in the whole document, where other texts and screens have the same ids.
 */
export function expandUses(text: Element) {
  let left = maxCopied
  for (const use of text.querySelectorAll('use')) {
    const target = left > 0 && findTarget(text, use)
    if (target) left -= 1 + target.querySelectorAll('*').length
    // Uses are expanded in document order, so one that is left inside the target may be a cycle.
    if (!target || left < 0 || target.querySelector('use')) use.remove()
    else use.replaceWith(makeCopy(use, target))
  }
}

function findTarget(text: Element, use: Element): SVGElement | undefined {
  const link = linkAttributes.map((name) => use.getAttribute(name)).find(Boolean)
  const target = link?.startsWith('#') && text.querySelector(`[id="${CSS.escape(link.slice(1))}"]`)
  return target instanceof SVGElement && target !== use ? target : undefined
}

function makeCopy(use: Element, target: SVGElement): Element {
  const group = createLike(target, 'g')
  const ownAttributes = [...use.attributes].filter(
    ({ name }) => !linkAttributes.includes(name) && !boxAttributes.includes(name),
  )
  for (const { name, value } of ownAttributes) group.setAttribute(name, value)
  const [x, y] = ['x', 'y'].map((name) => parseFloat(use.getAttribute(name) ?? '') || 0)
  if (x || y) {
    const transform = `${use.getAttribute('transform') ?? ''} translate(${x}, ${y})`
    group.setAttribute('transform', transform.trim())
  }
  group.append(copyTarget(use, target))
  for (const element of group.querySelectorAll('[id]')) element.removeAttribute('id')
  return group
}

/** A `<symbol>` is shown like a nested `<svg>`. Only these two take the size of their use. */
function copyTarget(use: Element, target: SVGElement): Element {
  const copy = target.cloneNode(true) as SVGElement
  if (target.localName !== 'symbol' && target.localName !== 'svg') return copy
  const box = createLike(target, 'svg')
  for (const { name, value } of copy.attributes) box.setAttribute(name, value)
  for (const name of ['width', 'height']) {
    const size = use.getAttribute(name)
    if (size) box.setAttribute(name, size)
  }
  box.append(...copy.childNodes)
  return box
}

function createLike({ ownerDocument, namespaceURI }: Element, tag: string): Element {
  return ownerDocument.createElementNS(namespaceURI, tag)
}
