/** The limit for all copies in a text, in elements and hundreds of characters: nested uses multiply. */
const maxCopied = 100_000

/** The HTML parser nests elements no deeper. The browser's layout recurses, and would crash. */
const maxDepth = 512

const linkAttributes = ['href', 'xlink:href']
const boxAttributes = ['x', 'y', 'width', 'height']

/**
 * Replaces each SVG `<use>` with a copy of the element of the same text that it refers to. The browser
 * would look for that in the whole document, where other texts and screens have the same ids.
 */
export function expandUses(text: Element) {
  const targets = findTargets(text)
  const pending = new Set<Element>()
  let left = maxCopied

  /** Expands the uses in the target first, so that no copy holds any. */
  function expand(use: Element) {
    if (!use.parentNode) return
    if (left <= 0 || pending.size === maxDepth) return use.remove()
    const link = linkOf(use)
    pending.add(use)
    const inner = usesIn(targets.get(link))
    const isCycle = inner.some((other) => pending.has(other))
    if (!isCycle) inner.forEach(expand)
    pending.delete(use)

    const target = targets.get(link)
    if (target) left -= sizeOf(target)
    if (!target || left < 0 || usesIn(target).length || !fitsInto(use, target)) return use.remove()
    const copy = makeCopy(use, target)
    use.replaceWith(copy)
    if (targets.get(`#${use.id}`) === use) targets.set(`#${use.id}`, copy)
  }
  text.querySelectorAll('use').forEach(expand)
}

/** The elements that a `<use>` can name, by the links to them. Of several with one id the first counts. */
function findTargets(text: Element): Map<string, SVGElement> {
  const elements = [...text.querySelectorAll('[id]')].filter((found) => found instanceof SVGElement)
  return new Map(elements.reverse().map((element) => [`#${element.id}`, element]))
}

function usesIn(target: Element | undefined): Element[] {
  if (!target) return []
  return target.localName === 'use' ? [target] : [...target.querySelectorAll('use')]
}

function sizeOf(target: Element): number {
  return 1 + target.querySelectorAll('*').length + target.outerHTML.length / 100
}

function fitsInto(use: Element, target: Element): boolean {
  return depthOf(use) + heightOf(target) <= maxDepth
}

function linkOf(use: Element): string {
  return linkAttributes.map((name) => use.getAttribute(name)).find(Boolean) ?? ''
}

function depthOf(element: Element): number {
  let depth = 0
  for (let parent = element.parentElement; parent; parent = parent.parentElement) depth++
  return depth
}

function heightOf(element: Element): number {
  let height = 0
  for (const child of element.children) height = Math.max(height, heightOf(child))
  return height + 1
}

function makeCopy(use: Element, target: SVGElement): SVGElement {
  const group = createLike(target, 'g')
  copyAttributes(use, group, [...linkAttributes, ...boxAttributes])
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
  copyAttributes(copy, box)
  for (const name of ['width', 'height']) {
    const size = use.getAttribute(name)
    if (size) box.setAttribute(name, size)
  }
  box.append(...copy.childNodes)
  return box
}

/** Copies attribute nodes, since the parser allows names that `setAttribute` refuses. */
function copyAttributes(from: Element, to: Element, except: string[] = []) {
  for (const attribute of from.attributes) {
    if (!except.includes(attribute.name)) to.setAttributeNode(attribute.cloneNode() as Attr)
  }
}

function createLike({ ownerDocument }: Element, tag: string): SVGElement {
  return ownerDocument.createElementNS('http://www.w3.org/2000/svg', tag)
}
