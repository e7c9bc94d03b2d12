import type { Services } from '@/kernel/services'
import { escapeInventedTags, isUnknownElement } from '@/core/text/markup'
import { removeRiskyValues } from '@/core/text/sanitise'
import { parseInertly, serialise } from '@/core/util/inert'
import { held, holdExternalContent, useOf, type ExternalContentOptions } from '../external-content'
import { chooseAddress } from '../external-content/addresses'
import { removeActive } from './active'
import { toPreview, type ParkedMarkup } from './parked'

/*
 * Turns a site's HTML into the DOM that is edited. The sanitiser decides what may be in that DOM.
 * Whatever it removes or changes is parked, and `toSiteHtml` puts it back; only what would run is
 * dropped.
 */

const fileAttributes = ['src', 'poster', 'background']
/** A form control in the text must not take part in the form around the editor. */
const controlAttributes = ['name', 'for', 'required', 'pattern']
const controls = 'button, fieldset, input, label, output, select, textarea'

/** Parked whole: editing would break drawings and formulas, and style sheets would apply to the screen. */
const unbreakable = 'math, style, svg, template'
/** The parser would move a visible placeholder out of these elements. */
const strictParents = 'colgroup, datalist, optgroup, select, table, tbody, tfoot, thead, tr'

/** Numbers the elements of a text, to find them again in what the sanitiser returns. */
const mark = 'data-qx-element'

/** Sanitises HTML for editing. Nothing in the result loads before `showFiles`. */
export function toEditable(qx: Services, html: string, parked: ParkedMarkup): HTMLElement {
  const original = parseInertly(escapeInventedTags(html))
  removeActive(original)
  const elements = [...original.querySelectorAll('*')]
  for (const [index, element] of elements.entries()) element.setAttribute(mark, String(index))
  const accepted = markedElements(qx.$qxText.sanitise(serialise(original)))
  for (const [index, element] of elements.entries()) {
    if (!original.contains(element)) continue
    if (element.matches(unbreakable)) parkNode(qx, element, parked)
    else if (!accepted.has(index) && isUnknownElement(element)) replaceBySpan(element)
    else if (!accepted.has(index)) parkNode(qx, element, parked)
  }
  for (const comment of findComments(original)) parkNode(qx, comment, parked)

  const content = qx.$qxText.sanitise(serialise(original))
  disable(content)
  for (const element of elements) element.removeAttribute(mark)
  for (const [index, element] of markedElements(content)) {
    element.removeAttribute(mark)
    parkAttributes(element, elements[index], parked)
  }
  return content
}

function markedElements(content: Element): Map<number, Element> {
  const elements = [...content.querySelectorAll(`[${mark}]`)]
  return new Map(elements.map((element) => [Number(element.getAttribute(mark)), element]))
}

function findComments(content: Element): Comment[] {
  const comments = document.createNodeIterator(content, NodeFilter.SHOW_COMMENT)
  const found: Comment[] = []
  for (let node = comments.nextNode(); node; node = comments.nextNode()) found.push(node as Comment)
  return found
}

/** An unknown element has no effect of its own, so a span can stand in for it. */
function replaceBySpan(element: Element) {
  const span = element.ownerDocument.createElement('span')
  for (const attribute of element.attributes) {
    span.setAttributeNode(attribute.cloneNode() as Attr)
  }
  span.append(...element.childNodes)
  element.replaceWith(span)
}

function parkNode(qx: Services, node: Element | Comment, parked: ParkedMarkup) {
  const isHidden = node instanceof Comment || !!node.parentElement?.matches(strictParents)
  const preview = isHidden ? [] : previewOf(qx, node)
  const placeholder = createIn(node, preview.length ? 'span' : 'template')
  parked.park(placeholder, preview.length ? { node, preview } : { node })
  // This text is never shown, but Jodit deletes a paragraph without text.
  if (preview.length) placeholder.textContent = node.nodeName
  node.replaceWith(placeholder)
}

function createIn({ ownerDocument }: Node, tag: string): HTMLElement {
  return (ownerDocument ?? document).createElement(tag)
}

function previewOf(qx: Services, element: Element): Node[] {
  if (element.matches('style, template')) return []
  // The formula of a "math/tex" script.
  if (element.localName === 'script') return [new Text(element.textContent)]
  return toPreview(qx.$qxText.sanitise(element.outerHTML))
}

/** Prevents sanitised content from loading files, and from taking part in a form. */
function disable(content: HTMLElement) {
  holdExternalContent(content)
  for (const frame of content.querySelectorAll('iframe')) frame.removeAttribute('src')
  for (const control of content.querySelectorAll(controls)) {
    for (const name of controlAttributes) control.removeAttribute(name)
    control.setAttribute('form', '')
  }
  // These values could turn into markup when pasting parses the content again.
  removeRiskyValues(content)
}

function parkAttributes(element: Element, source: Element, parked: ParkedMarkup) {
  const changed = [...source.attributes].flatMap(({ name, value }) => {
    const edited = element.getAttribute(name)
    return edited === value ? [] : [[name, edited] as const]
  })
  const added = [...element.attributes].filter(({ name }) => !source.hasAttribute(name))
  const isRenamed = element.localName !== source.localName
  if (!changed.length && !added.length && !isRenamed) return
  parked.park(element, {
    // The sanitiser empties iframes, so their text for old browsers is kept as well.
    source: source.cloneNode(source.localName === 'iframe') as Element,
    editedTag: element.localName,
    changed: new Map(changed),
    added: added.map(({ name }) => name),
  })
}

/** Loads the images and media that are still held, from the file pool where it has them. */
export function showFiles(qx: Services, content: Element, owner: ExternalContentOptions) {
  async function show(element: Element, name: string) {
    const use = name === 'src' ? useOf(element) : 'image'
    const url = await chooseAddress(qx, element.getAttribute(held(name)) ?? '', use, owner)
    if (!url) return
    element.setAttribute(name, url)
    // A player does not notice that one of its sources has changed.
    if (element.localName === 'source') element.closest<HTMLMediaElement>('audio, video')?.load()
  }

  for (const name of fileAttributes) {
    const waiting = content.querySelectorAll(`[${held(name)}]:not([${name}])`)
    for (const element of waiting) void show(element, name)
  }
}
